/*
 * Shows and hides a caption that appears only on demand, and carries out its buttons. Where a
 * CaptionState is attached, showing, hiding and button presses are passed on to it; without one,
 * the buttons act on the window directly. In system mode the caption can't be shown.
 */
#include "vantor/window/on_demand_caption.h"

#include <utility>

#include "vantor/window/window.h"

namespace vantor {

CaptionMode caption_mode(const Window& window) {
  const CaptionState* state = window.caption_state.get();
  bool is_drawn = state && !state->high_contrast.on && !window.is_fullscreen();
  return is_drawn ? CaptionMode::Drawn : CaptionMode::System;
}

bool OnDemandCaption::is_shown() const {
  return phase != Phase::Hidden && mode != CaptionMode::System && (!state || state->is_shown);
}

void OnDemandCaption::show() {
  if (mode == CaptionMode::System) return;
  phase = Phase::Shown;
  if (state) state->show();
}

void OnDemandCaption::hide() {
  phase = Phase::Hidden;
  // A press that began on the caption must not take effect once it is gone.
  press->armed = false;
  if (state) state->clear_hover();
}

bool OnDemandCaption::dismiss() {
  bool was_shown = is_shown();
  hide();
  return was_shown;
}

void OnDemandCaption::attach(std::shared_ptr<CaptionState> found) {
  if (state || !found) return;
  state = std::move(found);
  // The caption may have been shown before the state was found, so the state catches up here.
  if (phase != Phase::Hidden) state->show();
}

bool OnDemandCaption::update(const Material& now, CaptionMode window_mode) {
  // The new material is stored before any return, so the next call compares with it.
  bool changed = std::exchange(material, now) != now;
  if (window_mode != CaptionMode::System || phase == Phase::Hidden) return changed;
  hide();
  return true;
}

void OnDemandCaption::press_button(Phase button, Window& window) {
  // Hides the caption before acting; if it wasn't showing, the button does nothing.
  if (!dismiss()) return;
  switch (button) {
    case Phase::Minimize:
      if (state) return state->carry_out(CaptionHit::Minimize);
      return window.iconify();
    case Phase::MaximizeOrRestore:
      if (state) return state->carry_out(CaptionHit::MaximizeOrRestore);
      return window.platform_window->zoom();
    case Phase::Close:
      if (state) return state->carry_out(CaptionHit::Close);
      window.removed = true;
      return;
    case Phase::Shown:
    case Phase::Hidden: return;
  }
}

}  // namespace vantor
