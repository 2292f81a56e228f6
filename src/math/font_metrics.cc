/*
 * Looks up the metrics of a character by binary search, which needs each font's table sorted by
 * character, and the constants of a level.
 */
#include "math/font_metrics.h"

#include <algorithm>
#include <span>
#include <utility>

namespace math {
namespace {

#include "math/font_metrics.inc"

}  // namespace

const CharMetrics* find_char(Font font, char32_t character) {
  if (font == Font::Fallback) return nullptr;
  std::span<const CharMetrics> all = char_metrics[std::to_underlying(font)];
  auto found = std::ranges::lower_bound(all, character, {}, &CharMetrics::character);
  return found != all.end() && found->character == character ? &*found : nullptr;
}

const MathConstants& math_constants(Level level) {
  // Display shares the entry of Text: both give index 0, Script gives 1 and ScriptScript 2.
  return constants_by_size[std::max(std::to_underlying(level), std::to_underlying(Level::Text)) -
                           1];
}

}  // namespace math
