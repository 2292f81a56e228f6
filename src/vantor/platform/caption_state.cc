/*
 * Switches between two sources of hit areas: the drawn regions while the title bar shows, the
 * hover strip while it is hidden.
 */
#include "vantor/platform/caption_state.h"

namespace vantor {

void CaptionState::show() {
  // Drops the old regions too, so that no button acts until a frame has set them anew.
  clear_hover();
  is_shown = !high_contrast.on;
}

void CaptionState::clear_hover() {
  is_shown = false;
  regions = {};
  hover_area.reset();
}

void CaptionState::hover(const std::optional<Bounds>& area) {
  hover_area = is_shown || high_contrast.on ? std::nullopt : area;
}

CaptionHit CaptionState::hit_test(Point point) const {
  if (is_shown) return regions.hit_test(point);
  return hover_area && hover_area->contains(point) ? CaptionHit::DragArea : CaptionHit::None;
}

bool CaptionState::is_button_at(CaptionHit button, Point point) const {
  return is_shown && regions.hit_test(point) == button;
}

void CaptionState::carry_out(CaptionHit button) const {
  if (on_carry_out) on_carry_out(button);
}

}  // namespace vantor
