/*
 * Works out where a terminal's typeset formulas and their buttons stand in the window.
 * prepare_frame has to run first in each frame: it keeps the view and layout, brings the formulas
 * up to date and places them. The other functions only read what it stored, and those for the
 * buttons need a panel in the frame. Placements are in device pixels; all that is handed to the
 * window passes through bounds_of or is divided by the scale.
 */
#include "corvel/formulas/view/formula_overlay.h"

#include <algorithm>

#include "corvel/chrome/corner.h"

namespace corvel {

using vantor::Bounds;

namespace {

constexpr float strip_width = 34;
constexpr float button_height = 20;

}  // namespace

void FormulaOverlay::prepare_frame(std::shared_ptr<const ScreenViewState> view,
                                   const std::optional<FormulaLayout>& layout,
                                   vantor::Window& window, vantor::App& app) {
  // Emptied before the early returns, so that listeners of an earlier frame find no panel and drop
  // their events.
  frame_ = {};
  view_ = std::move(view);
  if (!layout || layout->colors.foreground == layout->colors.background) return;
  layout_ = *layout;
  screen_.update(view_->content, layout_, typesetting_->cache);
  typesetting_->start(window.id, app);
  frame_ = screen_.place(layout_.metrics);
  if (!frame_.panel) return;
  window_size_ = window.viewport_size();
  const CellMetrics& metrics = layout_.metrics;
  // The hitbox spans every row, not just the panel; on_move narrows that down itself.
  const FormulaPlacement all_rows{.top = static_cast<int>(metrics.row_top(0)),
                                  .bottom = static_cast<int>(metrics.row_top(metrics.rows))};
  hitbox_ = window.insert_hitbox(bounds_of(all_rows), vantor::HitboxBehavior::Normal).id;
}

// ---- Places ----

Bounds FormulaOverlay::bounds_of(const FormulaPlacement& placed) const {
  const CellMetrics& metrics = layout_.metrics;
  auto logical = [&](auto pixels) { return static_cast<float>(pixels) / metrics.scale; };
  return Bounds::from_corners({logical(metrics.column_left(0)), logical(placed.top)},
                              {logical(metrics.column_left(metrics.cols)), logical(placed.bottom)});
}

Bounds FormulaOverlay::button_strip() const {
  Bounds strip = bounds_of(*frame_.panel);
  const float width = std::min(strip_width, strip.size.width);
  strip.origin.x += strip.size.width - width;
  strip.size.width = width;
  // Below the corner in which the window is closed, or beside it.
  const Bounds corner = CornerZone::of_window(window_size_.width).box;
  if (strip.intersect(corner).is_empty()) return strip;
  const float below = strip.bottom() - corner.bottom();
  // A strip from 20 to 40 with a corner that ends at 30 keeps only 10, too little for a button of
  // 20, so it moves beside the corner at its old height.
  if (below < button_height) {
    strip.origin.x = corner.left() - width;
  } else {
    strip = {{strip.left(), corner.bottom()}, {width, below}};
  }
  return strip;
}

std::optional<float> FormulaOverlay::free_top(const Bounds& strip, float height) const {
  const FormulaPlacement& panel = *frame_.panel;
  const float scale = layout_.metrics.scale;
  const float left = bounds_of(panel).left();
  float top = strip.top();
  for (const FlowItem& item : panel.block->items) {
    // Text that ends left of the strip can't be covered.
    if (left + static_cast<float>(item.x + item.width) / scale <= strip.left()) continue;
    const float item_top = static_cast<float>(panel.top + item.y - panel.offset) / scale;
    const float item_bottom = item_top + static_cast<float>(item.height) / scale;
    // With a height of 20 and a top of 20, an item from 20 to 40 pushes the top to 40. One that
    // starts at 60 only touches the buttons then and doesn't count.
    if (item_top < top + height && item_bottom > top) top = item_bottom;
  }
  if (top + height > strip.bottom()) return std::nullopt;
  return top;
}

std::vector<FormulaOverlay::PlacedButton> FormulaOverlay::buttons() const {
  if (pointer_ == Pointer::Away) return {};
  std::vector<Button> shown{Button::Source};
  if (!screen_.shows_source) {
    shown.push_back(Button::Copy);
    if (view_->scrollback() != 0) shown.push_back(Button::End);
  }
  const Bounds strip = button_strip();
  const float height = std::min(strip.size.height, button_height);
  // The small addition keeps a quotient like 1.9999 from losing a button. As height is at most
  // that of the strip, there is room for one, and Source stays; Copy is dropped before End.
  const auto room = static_cast<size_t>(strip.size.height / height + 0.01f);
  while (shown.size() > room) shown.erase(shown.begin() + 1);

  // Buttons that would cover text wait until the pointer comes for them.
  const std::optional<float> free = free_top(strip, static_cast<float>(shown.size()) * height);
  if (!free && pointer_ != Pointer::AtStrip) return {};
  const float top = free.value_or(strip.top());
  std::vector<PlacedButton> placed;
  for (Button button : shown) {
    const float y = top + static_cast<float>(placed.size()) * height;
    placed.push_back({button, {{strip.left(), y}, {strip.size.width, height}}});
  }
  return placed;
}

}  // namespace corvel
