#include "vantor/window/on_demand_caption.h"

#include <utility>

namespace vantor {

void OnDemandCaption::hide() {
  phase = Phase::Hidden;
  if (state) state->clear_hover();
}

bool OnDemandCaption::update(const Material& now, CaptionMode mode) {
  bool changed = std::exchange(material, now) != now;
  if (mode != CaptionMode::System || phase == Phase::Hidden) return changed;
  hide();
  return true;
}

}  // namespace vantor
