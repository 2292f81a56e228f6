// The list of SHA-256 sums that comes with a release, "SHA256SUMS". Its
// signature has been verified before any of it is trusted.
#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace headless {

struct FileSum {
  /// 64 lower-case hexadecimal digits.
  std::string digest;
  std::string name;
  friend bool operator==(const FileSum&, const FileSum&) = default;
};

/// Takes lines from the front of `text` up to the next one that is a sum, and
/// skips what is none. Nothing at the end.
std::optional<FileSum> parse_sum_line(std::string_view& text);

/// Does a name repeat, or hold more than letters, digits and "+-._"? A folder
/// of its own ("." or "..") is no name either.
bool sum_list_has_bad_name(std::span<const FileSum> sums);

}  // namespace headless
