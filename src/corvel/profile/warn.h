#pragma once
#include <string_view>

namespace corvel {

/// Writes "Corvel: TEXT" to the console: for failures that the client lives with.
void warn(std::string_view text);
/// "Corvel ABOUT: TEXT"
void warn(std::string_view about, std::string_view text);

}  // namespace corvel
