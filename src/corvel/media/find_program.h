#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace corvel {

/// The path of a program in one of the folders that `PATH` names. Relative ones don't count: what
/// lies there depends on where this program was started.
std::optional<std::string> find_program(std::string_view name);

}  // namespace corvel
