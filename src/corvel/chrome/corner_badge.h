// The button in the upper right corner that closes the main window. It comes when the pointer
// does, so that a full window loses nothing by it.
#pragma once
#include <memory>

#include "corvel/controls/material.h"
#include "vantor/elements/div.h"

namespace corvel {

/// Copies share the state.
class CornerBadge {
 public:
  CornerBadge();

  /// A layer as large as the window. `may_show` is false while something lies in front of the
  /// window's content.
  vantor::Div& render(const Material& material, bool may_show, const vantor::Window& window) const;

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace corvel
