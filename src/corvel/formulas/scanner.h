// Finds formulas in what programs print: "$$x$$" and "\[x\]" stand for themselves, "\(x\)" in a
// line of text. Most of it decides what is none: terminals are full of dollar signs and
// backslashes.
#pragma once
#include <cstddef>
#include <string_view>
#include <vector>

#include "corvel/formulas/code_fence.h"

namespace corvel {

/// Bytes of the text, with both delimiters, each of which has two.
struct MathSpan {
  size_t start = 0;
  size_t end = 0;
  bool is_display = false;
  friend bool operator==(const MathSpan&, const MathSpan&) = default;
};

/// In their order. `fence` is the code block that the text begins in.
std::vector<MathSpan> scan_spans(std::string_view text, CodeFence fence = {});

/// A shell or an agent waits for input in this line, or did.
bool is_prompt_line(std::string_view line);
/// The same for a line in a code block, where "# ", "$ " and "> " are code.
bool is_prompt_in_code(std::string_view line);
/// An agent tells what it does. The line has no white space at its start.
bool is_agent_tool_line(std::string_view line);

}  // namespace corvel
