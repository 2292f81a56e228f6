// What can be opened on a screen: links, and words that name files.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace corvel {

/// Columns of one row: from `first` up to but without `end`.
struct LinkRange {
  int row = 0;
  int first = 0;
  int end = 0;
  friend bool operator==(const LinkRange&, const LinkRange&) = default;
};
/// All that belongs to one item; a long one goes on in the next rows.
using LinkRanges = std::vector<LinkRange>;

struct ScreenLink {
  std::string url;
  LinkRanges ranges;
  /// The text doesn't say where the link leads: the user is asked first.
  bool confirm = false;
  friend bool operator==(const ScreenLink&, const ScreenLink&) = default;
};

struct ScreenPath {
  std::string path;
  std::optional<uint64_t> line;
  std::optional<uint64_t> column;

  /// The column doesn't make another file of it.
  friend bool operator==(const ScreenPath& a, const ScreenPath& b) {
    return a.path == b.path && a.line == b.line;
  }
};

using ScreenItem = std::variant<ScreenLink, ScreenPath>;

}  // namespace corvel
