/*
 * Lets the dictation act on the terminal's window. Each entry point wraps the references of the
 * current update in a short-lived Scene and hands it to the Dictation, which asks through it where
 * a phrase may go, sends commands and requests redraws. Steps that the dictation starts itself
 * arrive through the callback given to it in the constructor, which enters the view by a weak
 * handle and builds the same kind of Scene. Rendering follows the dictation's card.
 */
#include "corvel/terminal_view/dictation_errand.h"

#include <utility>

#include "corvel/terminal_view/corvel.h"
#include "vantor/elements/div.h"

namespace corvel {

/// The window, as its dictation sees it during an update.
class DictationErrand::Scene final : public DictationWindow {
 public:
  // Holds references alone, so it must not outlive the update in which it was made.
  Scene(const Connections& connections, Corvel& corvel, const Window& window, Context& cx)
      : connections_(connections), corvel_(corvel), window_(window), cx_(cx) {}

  vantor::App& app() override { return cx_.app(); }
  // Worked out anew at each call, because focus, covers and pauses can change between two steps of
  // one dictation.
  std::optional<PaneInUse> pane() override {
    const bool has_keys =
        window_.is_active() && corvel_.has_focus(window_) && corvel_.is_uncovered();
    // A phrase is typed only where a key would be.
    if (!has_keys || !corvel_.typing().types_at_once() || corvel_.shown()->glass->is_input_paused())
      return std::nullopt;
    return corvel_.shown()->in_use();
  }
  // Whatever is not a plain Yes counts as a failure. The command is given away in both cases, so
  // the caller must not use it again.
  bool send(FarCommand&& command) override {
    return connections_.send(std::move(command)) == Connections::Sent::Yes;
  }
  void redraw() override { cx_.notify(); }
  void show_typed_text() override { corvel_.show_typed_text(cx_); }
  void lose_input(const PaneKey& pane, std::string_view why) override {
    corvel_.lose_input_in(pane, std::string(why), cx_);
  }

 private:
  const Connections& connections_;
  Corvel& corvel_;
  const Window& window_;
  Context& cx_;
};

DictationErrand::DictationErrand(const Connections& connections, SpeechService service,
                                 const Window& window, Context& cx)
    : connections_(connections),
      dictation_(
          [&connections, view = cx.weak(), app = cx.app().to_async_context(),
           window = window.id](const std::function<void(DictationWindow&)>& step) {
            (void)view.update(app, window, [&](Corvel& corvel, Window& window, Context& cx) {
              // Runs only while the view can still be updated; otherwise the step is dropped and
              // the result is ignored on purpose. The window is kept by its id, not by reference,
              // because steps may come long after the constructor has returned. The connections
              // are kept by reference and have to outlive the dictation.
              Scene scene(connections, corvel, window, cx);
              step(scene);
            });
          },
          [service = std::move(service)](platform::Secret key, SpeechChoice choice) {
            // The service is not moved here, unlike the key and the choice: the same function
            // starts every later turn and needs it again.
            return start_voice_turn(std::move(key), std::move(choice), service);
          }) {}

bool DictationErrand::press(const vantor::KeyPress& press, Corvel& corvel, const Window& window,
                            Context& cx) {
  Scene scene(connections_, corvel, window, cx);
  return dictation_.press(press, scene);
}

void DictationErrand::check(Corvel& corvel, const Window& window, Context& cx) {
  Scene scene(connections_, corvel, window, cx);
  dictation_.check(scene);
}

void DictationErrand::drop(Corvel& corvel, const Window& window, Context& cx) {
  Scene scene(connections_, corvel, window, cx);
  dictation_.drop(scene);
}

void DictationErrand::render(vantor::Div& root, const Corvel& corvel, Window& window) {
  if (auto card = dictation_.card()) {
    const std::optional<int> caret_row = corvel.shown().screen().content.look.cursor.row;
    root.child(view_.render(*card, corvel.metrics(), caret_row, window));
  } else {
    // Without a card the view's state is thrown away, so the next card starts afresh.
    view_ = {};
  }
}

}  // namespace corvel
