// The line at the lower edge of the main window: where the user is, what waits for them, and how
// things look. A view of its own, so that a terminal that prints doesn't draw it again:
//
//   bar.update(app, [&](StatusBar& bar, auto& cx) { bar.show(facts, cx); });
//   root.child(vantor::cached(bar, style().absolute().bottom(0)...));
#pragma once
#include <functional>

#include "corvel/status_bar/status_chip.h"
#include "corvel/status_bar/status_facts.h"
#include "vantor/window/element.h"
#include "vantor/window/window.h"

namespace corvel {

class StatusBar {
 public:
  using Context = vantor::EntityContext<StatusBar>;
  using Click = std::function<void(StatusChipAction, vantor::Window&, vantor::App&)>;

  /// `click` carries out what a chip is for.
  explicit StatusBar(Click click) : click_(std::move(click)) {}

  /// Cheap where nothing is different.
  void show(const StatusFacts& facts, Context& cx);

  vantor::AnyElement render(vantor::Window& window, Context& cx);

 private:
  const Click click_;
  StatusFacts facts_;
  /// Until the agent's text says something else.
  vantor::TaskHandle<void> next_change_;
};

}  // namespace corvel
