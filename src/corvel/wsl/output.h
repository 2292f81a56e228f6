// What `wsl.exe` says: mostly in UTF-16, and in the user's language.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace corvel {

std::string wsl_output_text(std::string_view bytes);

/// The first line that says something, short enough to be shown. Where none does, the user reads
/// that the brain isn't running.
std::string first_diagnostic_line(std::string_view text);
/// The first such line of a program's output; none where that says nothing.
std::optional<std::string> first_output_line(std::string_view bytes);

/// The names in a list of distributions, without the sentences around them.
std::vector<std::string> parse_wsl_list_output(std::string_view text);

}  // namespace corvel
