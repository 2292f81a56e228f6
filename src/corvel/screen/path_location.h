// File names as programs print them: with a line and a column behind, or in quotes.
//
//   path_location_in_token("src/main.cc:12:5")    "src/main.cc", line 12, column 5
//   path_location_in_token("`my notes.txt`")      "my notes.txt"
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

namespace corvel {

struct PathLocation {
  std::string_view path;
  /// Both count from 1. There is no column without a line.
  std::optional<uint64_t> line;
  std::optional<uint64_t> column;
  friend bool operator==(const PathLocation&, const PathLocation&) = default;
};

/// How many bytes of the text belong to the word that it begins with. What stands in quotes may
/// hold blanks.
size_t link_token_end(std::string_view text);

/// Splits "path:line:column", "path:line" and "path#Lline". None where a number is none.
std::optional<PathLocation> parse_path_location(std::string_view text);

/// None where the word can't be a path, for example because it's a web address.
std::optional<PathLocation> path_location_in_token(std::string_view token);

}  // namespace corvel
