// Reading the small languages that reports in operating-system commands use:
// escapes, URLs, paths, host names and numbers.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace ondrel_vt {

/// The text before the first `separator`, or all of it.
inline std::string_view first_field(std::string_view text, char separator = ';') {
  return text.substr(0, text.find(separator));
}
/// The text before and after the first `separator`; none without one.
std::optional<std::pair<std::string_view, std::string_view>> split_once(std::string_view text,
                                                                        char separator);

/// `%41` becomes "A"; what doesn't decode stays.
std::string percent_decoded(std::string_view text);
/// `\x41` becomes "A" and two backslashes one; what doesn't decode stays.
std::string backslash_decoded(std::string_view text);

/// A folder's name, trimmed; none where nothing is left or it holds control characters.
std::optional<std::string> checked_path(std::string_view text);
/// A host's name without its user; none where it can't be one.
std::optional<std::string> checked_host(std::string_view text);
/// The path of a "file://" URL: `/C:/work` is `C:/work`.
std::optional<std::string> file_url_path(std::string_view url);
/// The path of a "kitty-shell-cwd://" URL, which has no escapes.
std::optional<std::string> shell_url_path(std::string_view url);
/// The host of either URL.
std::optional<std::string> url_host(std::string_view url);

/// A command line fit for showing: one line, not too long; none where nothing is left.
std::optional<std::string> cleaned_command_line(std::string_view text);

/// A number from 0 to 100.
std::optional<uint8_t> percent(std::string_view text);

}  // namespace ondrel_vt
