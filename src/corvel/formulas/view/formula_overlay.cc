#include "corvel/formulas/view/formula_overlay.h"

#include <algorithm>

namespace corvel {

using vantor::Bounds;

void FormulaOverlay::prepare_frame(const ScreenViewState& view,
                                   const std::optional<FormulaLayout>& layout,
                                   vantor::Window& window, vantor::App& app) {
  frame_ = {};
  if (!layout || layout->colors.foreground == layout->colors.background) return;
  layout_ = *layout;
  screen_.update(view.content, layout_, typesetting_->cache);
  typesetting_->start(window.id, app);
  frame_ = screen_.place(layout_.metrics);
  if (!frame_.panel) return;
  const Bounds area = screen_.reader.shows_source ? button_strip() : bounds_of(*frame_.panel);
  // What can't be scrolled here scrolls the terminal.
  hitbox_ = window.insert_hitbox(area, vantor::HitboxBehavior::BlockHover).id;
}

Bounds FormulaOverlay::bounds_of(const FormulaPlacement& placed) const {
  const CellMetrics& metrics = layout_.metrics;
  auto logical = [&](auto pixels) { return static_cast<float>(pixels) / metrics.scale; };
  return Bounds::from_corners({logical(metrics.column_left(0)), logical(placed.top)},
                              {logical(metrics.column_left(metrics.cols)), logical(placed.bottom)});
}

Bounds FormulaOverlay::button_strip() const {
  Bounds strip = bounds_of(*frame_.panel);
  const float width = std::min(button_strip_width, strip.size.width);
  strip.origin.x += strip.size.width - width;
  strip.size.width = width;
  return strip;
}

std::vector<FormulaOverlay::PlacedButton> FormulaOverlay::buttons() const {
  const Bounds strip = button_strip();
  const float height = std::min(strip.size.height, 20.0f);
  const bool is_reading = screen_.reader.place.has_value();
  std::vector<PlacedButton> placed;
  auto add = [&](Button button) {
    const float top = strip.top() + static_cast<float>(placed.size()) * height;
    placed.push_back({button, {{strip.left(), top}, {strip.size.width, height}}});
  };
  add(Button::Source);
  if (screen_.reader.shows_source) return placed;
  const int room = static_cast<int>(strip.size.height / height + 0.01f);
  if (room >= (is_reading ? 3 : 2)) add(Button::Copy);
  if (room >= 2 && is_reading) add(Button::End);
  return placed;
}

}  // namespace corvel
