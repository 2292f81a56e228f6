/*
 * Finds pairs of formulas whose drawn parts overlap sideways and lie closer than the free edge of
 * a row, and switches the spans of both to their low picture. The items are only read and keep
 * their old places, so the caller has to lay out again on true.
 */
#include "corvel/formulas/keep_apart.h"

#include <algorithm>

#include "math/typesetter.h"

namespace corvel {

static bool nearly_touch(const FlowItem& upper, const FlowItem& lower, int gap) {
  constexpr int margins = 2 * math::FormulaPicture::margin;
  return upper.x < lower.x + lower.width && lower.x < upper.x + upper.width &&
         lower.y - (upper.y + upper.height) + margins < gap;
}

bool keep_apart(std::span<const FlowItem> items, std::span<ShownSpan> spans,
                const MathSnapshot& snapshot) {
  bool has_changed = false;
  auto draw_low = [&](const FlowItem& item) {
    // Needs the spans sorted by their start, with one that begins where the item does.
    ShownSpan& span = *std::ranges::lower_bound(
        spans, item.range.start, {}, [](const ShownSpan& span) { return span.range.start; });
    if (item.formula != span.in_line.formula || span.keeps_apart || !item.image->low) return;
    span.in_line.image = item.image->low.get();
    span.keeps_apart = true;
    has_changed = true;
  };
  for (auto upper = items.begin(); upper != items.end(); ++upper) {
    if (!upper->formula) continue;
    const int end = upper->y + upper->height + snapshot.row_height();
    for (auto lower = upper + 1; lower != items.end() && lower->y < end; ++lower) {
      if (!lower->formula || !nearly_touch(*upper, *lower, snapshot.free_edge())) continue;
      draw_low(*upper);
      draw_low(*lower);
    }
  }
  return has_changed;
}

}  // namespace corvel
