/*
 * Draws the message that covers the window and turns its buttons and keys into operations of the
 * window. Both ways lead to the same methods of `Corvel`. `is_waiting` decides what is offered:
 * one button that gives up while a terminal is on its way, otherwise three, and it also decides
 * what Escape does.
 */
#include "corvel/terminal_view/message_layer.h"

#include "corvel/terminal_view/corvel.h"
#include "corvel/terminal_view/message_screen.h"

namespace corvel {

/// Calls one of the window's operations. Buttons lie where people click to bring the window to the
/// front, so they do nothing while nobody can have read the message.
static vantor::Div& action_button(vantor::ElementId id, vantor::SharedText label,
                                  void (Corvel::*operation)(vantor::Window&, Corvel::Context&),
                                  const vantor::Window& window, Corvel::Context& cx) {
  auto drop_unread = cx.listener(
      [](Corvel& self, const vantor::ButtonPress&, vantor::Window&, Corvel::Context& cx) {
        if (self.typing().is_unread(cx.app().now())) cx.app().stop_propagation();
      });
  return message_button(std::move(id), std::move(label), window)
      .on_any<vantor::ButtonPress>(
          [drop_unread](const vantor::ButtonPress& press, vantor::DispatchPhase phase,
                        vantor::HitboxId button, vantor::Window& window, vantor::App& app) {
            // In this phase the press is still on its way to the button, so stopping it here keeps
            // it from `on_click`. Without the hover check an unread message would swallow presses
            // beside the button too.
            if (phase == vantor::DispatchPhase::Capture && window.is_hovered(button))
              drop_unread(press, window, app);
          })
      .on_click(cx.listener([operation](Corvel& self, const auto&, vantor::Window& window,
                                        Corvel::Context& cx) { (self.*operation)(window, cx); }));
}

vantor::AnyElement MessageLayer::render(Corvel& corvel, Window& window, Context& cx) {
  if (is_waiting()) {
    return message_screen(message_->text, window)
        .child(action_button("cancel-connection", "К серверам · Esc", &Corvel::cancel_connection,
                             window, cx));
  }
  // Only the label differs. The click runs `go_back_to_terminal` in both cases.
  const vantor::SharedText back = corvel.can_go_back() ? vantor::SharedText("К терминалу · Esc")
                                                       : vantor::SharedText("К серверам · Esc");
  // `message_` must be set, as it is read unchecked. What `typing` has to say takes the place of
  // the text for this drawing, and the stored text stays as it was.
  return message_screen(corvel.typing().notice(message_->text).value_or(message_->text), window)
      .child(action_button("new-terminal", "Новый терминал · Enter", &Corvel::open_new_terminal,
                           window, cx))
      .child(action_button("sessions", "Сессии · Ctrl+,", &Corvel::open_palette, window, cx))
      .child(action_button("back-to-terminal", back, &Corvel::go_back_to_terminal, window, cx));
}

Layer::KeyUse MessageLayer::press(const vantor::KeyPress& key, Corvel& corvel, Window& window,
                                  Context& cx) {
  // A held Enter repeats, and each repeat would open one more terminal. Keys that are ignored
  // still count as done.
  if (key.is_held || key.keystroke.modifiers.any()) return KeyUse::Done;
  if (key.keystroke.key == "enter") {
    corvel.open_new_terminal(window, cx);
  } else if (key.keystroke.key == "escape") {
    is_waiting() ? corvel.cancel_connection(window, cx) : corvel.go_back_to_terminal(window, cx);
  }
  return KeyUse::Done;
}

// Text is taken only while typing is pending, so that it has something to wait for.
bool MessageLayer::takes_text(const Corvel& corvel) const {
  return corvel.typing().is_pending();
}

}  // namespace corvel
