// The line at the lower edge of the main window: where the user is, what waits for them, and how
// things look. A view of its own, so that a terminal that prints doesn't draw it again:
//
//   AnyView bar = vantor::cached(bar_, place);
//   bar.cache_revision = bar_.update(app, [&](StatusBar& bar, auto&) { return bar.show(facts); });
//   root.child(bar);
#pragma once
#include <cstdint>
#include <functional>
#include <string_view>

#include "corvel/status_bar/status_chip.h"
#include "corvel/status_bar/status_facts.h"
#include "vantor/window/element.h"
#include "vantor/window/window.h"

namespace corvel {

/// Why a window that could have glass has none; empty where there is nothing to tell.
std::string_view glass_reason(const vantor::GlassStatus& status);

class StatusBar {
 public:
  using Context = vantor::EntityContext<StatusBar>;
  using Click = std::function<void(StatusChipAction, vantor::Window&, vantor::App&)>;

  /// `click` carries out what a chip is for.
  explicit StatusBar(Click click) : click_(std::move(click)) {}

  /// To be called while a frame is made, or before. Gives a number that is another one when there
  /// is something new to draw. Cheap where nothing is different.
  uint64_t show(const StatusFacts& facts);

  vantor::AnyElement render(vantor::Window& window, Context& cx);

 private:
  const Click click_;
  StatusFacts facts_;
  uint64_t revision_ = 0;
  /// Has the bar drawn again when the agent's text says something else.
  vantor::TaskHandle<void> next_change_;
};

}  // namespace corvel
