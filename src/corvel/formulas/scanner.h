// Finds formulas in what programs print: "$$x$$" and "\[x\]" stand for themselves, "\(x\)" in a
// line of text. Most of it decides by what stands around two delimiters that there is no formula
// between them: terminals are full of dollar signs and backslashes.
#pragma once
#include <cstddef>
#include <string_view>
#include <vector>

namespace corvel {

/// Bytes of the text, with both delimiters, each of which has two.
struct MathSpan {
  size_t start = 0;
  size_t end = 0;
  bool is_display = false;
  friend bool operator==(const MathSpan&, const MathSpan&) = default;
};

/// The formulas of a text that has no code blocks in it, in their order.
std::vector<MathSpan> scan_spans(std::string_view text);

}  // namespace corvel
