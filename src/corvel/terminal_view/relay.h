// Brings what other threads tell to an entity of a window, in its order:
//
//   task = relay(std::move(events), *this, window, cx,
//                [](View& self, Event event, Window& window, auto& cx) { ...; return true; });
#pragma once
#include <optional>
#include <utility>

#include "base/channel.h"
#include "vantor/app/entity_context.h"
#include "vantor/platform/receive.h"
#include "vantor/window/window.h"

namespace corvel {

/// Calls `take` for as long as it returns true, the entity lives and somebody sends. What is
/// there already is taken before this returns, and so is in the window's next frame.
template <class Event, class View, class Take>
vantor::TaskHandle<void> relay(base::Receiver<Event> events, View& self, vantor::Window& window,
                               vantor::EntityContext<View>& cx, Take take) {
  while (auto event = events.try_recv()) {
    if (!take(self, *std::move(event), window, cx)) return {};
  }
  return cx.spawn(
      [events = std::move(events), take = std::move(take), window = window.id](
          vantor::WeakEntity<View> view, vantor::AsyncContext cx) -> vantor::Future<void> {
        bool is_wanted = true;
        while (is_wanted) {
          std::optional<Event> event = co_await vantor::next(events);
          if (!event) co_return;
          auto told = view.update(
              cx, window, [&](View& self, vantor::Window& window, vantor::EntityContext<View>& cx) {
                return take(self, *std::move(event), window, cx);
              });
          is_wanted = told.value_or(false);
        }
      });
}

}  // namespace corvel
