#include "corvel/terminal_view/message_layer.h"

#include "corvel/terminal_view/corvel.h"
#include "corvel/terminal_view/message_screen.h"

namespace corvel {

/// A button's listener that calls one of the window's operations.
static auto call(void (Corvel::*operation)(vantor::Window&, Corvel::Context&),
                 Corvel::Context& cx) {
  return cx.listener([operation](Corvel& self, const auto&, vantor::Window& window,
                                 Corvel::Context& cx) { (self.*operation)(window, cx); });
}

vantor::AnyElement MessageLayer::render(Corvel& corvel, Window& window, Context& cx) {
  if (is_waiting()) {
    return message_screen(message_->text, window)
        .child(message_button("cancel-connection", "К серверам · Esc", window)
                   .on_click(call(&Corvel::cancel_connection, cx)));
  }
  auto& screen =
      message_screen(corvel.typing().notice(message_->text).value_or(message_->text), window)
          .child(message_button("new-terminal", "Новый терминал · Enter", window)
                     .on_click(call(&Corvel::open_new_terminal, cx)))
          .child(message_button("sessions", "Сессии · Ctrl+,", window)
                     .on_click(call(&Corvel::open_palette, cx)));
  return screen.child(message_button("back-to-terminal",
                                     corvel.can_go_back() ? vantor::SharedText("К терминалу · Esc")
                                                          : vantor::SharedText("К серверам · Esc"),
                                     window)
                          .on_click(call(&Corvel::go_back_to_terminal, cx)));
}

Layer::KeyUse MessageLayer::press(const vantor::KeyPress& key, Corvel& corvel, Window& window,
                                  Context& cx) {
  if (key.is_held || key.keystroke.modifiers.any()) return KeyUse::Done;
  if (key.keystroke.key == "enter") {
    corvel.open_new_terminal(window, cx);
  } else if (key.keystroke.key == "escape") {
    is_waiting() ? corvel.cancel_connection(window, cx) : corvel.go_back_to_terminal(window, cx);
  }
  return KeyUse::Done;
}

bool MessageLayer::takes_text(const Corvel& corvel) const {
  return corvel.typing().is_pending();
}

}  // namespace corvel
