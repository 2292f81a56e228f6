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

  /// A layer as large as the window.
  vantor::AnyElement render(const Material& material, const vantor::Window& window) const;
  /// To be called in place of render() while something lies in front of the window's content.
  void hide() const;
  /// Whether the button is seen at this place.
  bool covers(vantor::Point point, const vantor::Window& window) const;

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace corvel
