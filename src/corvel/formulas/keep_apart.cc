#include "corvel/formulas/keep_apart.h"

#include <algorithm>

#include "math/typesetter.h"

namespace corvel {

static bool nearly_touch(const FlowItem& upper, const FlowItem& lower, int gap) {
  constexpr int margins = 2 * math::FormulaPicture::margin;
  return upper.x < lower.x + lower.width && lower.x < upper.x + upper.width &&
         lower.y - (upper.y + upper.height) + margins < gap;
}

bool keep_apart(std::span<const FlowItem> items, std::span<ShownSpan> spans, FormulaCache& cache,
                const MathSnapshot& snapshot, Formulas& formulas) {
  bool has_changed = false;
  auto draw_smaller = [&](const FlowItem& item) {
    auto span = std::ranges::lower_bound(spans, item.range.start, {},
                                         [](const ShownSpan& span) { return span.range.start; });
    for (auto* shown : {&span->formula, &span->small}) {
      if (*shown != item.formula || item.formula->key.is_display) continue;
      FormulaKey key = item.formula->key;
      key.most_height = static_cast<int>(snapshot.line_height) - snapshot.free_edge();
      formulas.push_back(cache.get(std::move(key)));
      if (!formulas.back()->image) continue;
      *shown = formulas.back();
      has_changed = true;
    }
  };
  for (auto upper = items.begin(); upper != items.end(); ++upper) {
    if (!upper->formula) continue;
    const int end = upper->y + upper->height + static_cast<int>(snapshot.line_height);
    for (auto lower = upper + 1; lower != items.end() && lower->y < end; ++lower) {
      if (!lower->formula || !nearly_touch(*upper, *lower, snapshot.free_edge())) continue;
      draw_smaller(*upper);
      draw_smaller(*lower);
    }
  }
  return has_changed;
}

}  // namespace corvel
