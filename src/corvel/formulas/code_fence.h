// Code blocks as Markdown has them: between lines that begin with three or more "`" or "~".
#pragma once
#include <cstddef>
#include <string_view>

namespace corvel {

/// The block that a line stands in. Fed with one line after the other.
struct CodeFence {
  /// What the block began with; a NUL outside of one.
  char mark = 0;
  size_t length = 0;

  bool is_open() const { return mark != 0; }
  /// Whether the line belongs to a block, as its first and last one do.
  bool take(std::string_view line);

  friend bool operator==(const CodeFence&, const CodeFence&) = default;
};

}  // namespace corvel
