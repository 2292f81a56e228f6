// Short texts for the user, at the lower edge of the window.
#include <chrono>
#include <utility>

#include "corvel/controls/material.h"
#include "corvel/terminal_view/corvel.h"
#include "vantor/elements/div.h"

namespace corvel {

void Corvel::flash_notice(std::string text, Context& cx) {
  // The number ties the timer to this one text. With notices at 0 s and 1 s, the timers run out at
  // 2 s and 3 s, and each passes its own number to end(), so the first need not cut the second
  // short.
  const uint64_t number = notices_.flash(std::move(text));
  cx.notify();
  cx.spawn([number](vantor::WeakEntity<Corvel> view,
                    vantor::AsyncContext cx) -> vantor::Future<void> {
      co_await cx.timer(std::chrono::seconds(2));
      (void)cx.update([&](vantor::App& app) {
        return view.update(app, [&](Corvel& self, Context& cx) {
          if (self.notices_.end(number)) cx.notify();
        });
      });
    }).detach();
}

// Call this only while a notice is shown, because shown() is dereferenced without a check.
vantor::AnyElement Corvel::render_notice(Window& window) const {
  return vantor::div()
      .absolute()
      .left(12)
      .bottom(8)
      .text_color(Material::of_window(window).text())
      .text_size(13)
      .child(*notices_.shown());
}

}  // namespace corvel
