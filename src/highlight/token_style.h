// What a stretch of code is. Whoever shows it has a colour for each.
#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

namespace highlight {

enum class TokenStyle : uint8_t { Keyword, String, Comment, Number, Heading, Type, Meta };

/// Byte offsets. Those of a text are sorted and don't overlap.
struct StyleRun {
  uint32_t start = 0;
  uint32_t end = 0;
  TokenStyle style = TokenStyle::Keyword;
  friend bool operator==(const StyleRun&, const StyleRun&) = default;
};
using StyleRuns = std::vector<StyleRun>;

}  // namespace highlight
