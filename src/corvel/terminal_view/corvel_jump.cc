// Finding a pane by typing, and going there.
#include <utility>

#include "corvel/terminal_view/corvel.h"

namespace corvel {

void Corvel::open_jump_list(Context& cx) {
  pointer_.discard_selection();
  jump_.open(favorite_panes(), *this, cx);
  cx.notify();
}

// Favourites are kept for panes on many servers. Just those with the shown pane's target and
// server instance are passed on, as bare pane ids. With no pane shown, the set is empty.
std::set<std::string> Corvel::favorite_panes() const {
  std::set<std::string> panes;
  if (!shown_) return panes;
  const PaneKey shown = shown_->key().pane;
  for (const PaneKey& pane : settings_.now().favorites) {
    if (pane.target == shown.target && pane.instance_uuid == shown.instance_uuid)
      panes.insert(pane.pane_id);
  }
  return panes;
}

// Repaints only if set_panes() reports a change.
void Corvel::apply(SessionEvent::JumpListChanged& changed, Window&, Context& cx) {
  if (jump_.set_panes(std::move(changed))) cx.notify();
}

}  // namespace corvel
