// Dictation in the terminal that is shown.
#include <utility>

#include "corvel/dictation/voice_settings.h"
#include "corvel/terminal_view/corvel.h"
#include "vantor/elements/div.h"

namespace corvel {

/// The window, as its dictation sees it during an update.
class Corvel::DictationScene final : public DictationWindow {
 public:
  // It holds only references, so a scene must not outlive the call that makes it. Each use here
  // builds one on the stack for a single step.
  DictationScene(Corvel& corvel, const Window& window, Context& cx)
      : corvel_(corvel), window_(window), cx_(cx) {}

  vantor::App& app() override { return cx_.app(); }
  std::optional<PaneInUse> pane() override {
    // The order of the tests matters: shown_ is dereferenced below only after can_use_terminal()
    // has held.
    const bool has_keys = window_.is_active() && window_.is_focused(corvel_.focus_) &&
                          !corvel_.shelf_.is_shown() && corvel_.can_use_terminal();
    // A phrase is typed only where a key would be.
    if (!has_keys || !corvel_.typing_.types_at_once() || corvel_.shown_->glass->is_input_paused())
      return std::nullopt;
    return corvel_.shown_->in_use();
  }
  bool send(FarCommand&& command) override {
    return corvel_.connections_.send(std::move(command)) == Connections::Sent::Yes;
  }
  void redraw() override { cx_.notify(); }
  // The same two steps, in the same order, that type_into_pane() takes before it sends bytes.
  void show_typed_text() override {
    corvel_.resume_before_input(cx_);
    corvel_.scroll_to_live_end(cx_);
  }

 private:
  Corvel& corvel_;
  const Window& window_;
  Context& cx_;
};

Dictation Corvel::make_dictation(SpeechService service, const Window& window, Context& cx) {
  // Dictation keeps this closure, so it holds the view weakly. Each step enters a fresh update
  // with a new scene, and a step that comes after the view is gone is dropped without a word.
  auto enter = [view = cx.weak(), app = cx.app().to_async_context(),
                window = window.id](const std::function<void(DictationWindow&)>& step) {
    (void)view.update(app, window, [&](Corvel& self, Window& window, Context& cx) {
      DictationScene scene(self, window, cx);
      step(scene);
    });
  };
  // The service stays in the closure for the turns to come, while the key and the choice are
  // handed over to this one turn.
  auto start_turn = [service = std::move(service)](platform::Secret key, SpeechChoice choice) {
    return start_voice_turn(std::move(key), std::move(choice), service);
  };
  return Dictation(std::move(enter), std::move(start_turn));
}

bool Corvel::press_for_dictation(const vantor::KeyPress& press, const Window& window, Context& cx) {
  DictationScene scene(*this, window, cx);
  return dictation_.press(press, scene);
}

void Corvel::check_dictation(const Window& window, Context& cx) {
  DictationScene scene(*this, window, cx);
  dictation_.check(scene);
}

void Corvel::drop_dictation(const Window& window, Context& cx) {
  DictationScene scene(*this, window, cx);
  dictation_.drop(scene);
}

void Corvel::render_dictation(vantor::Div& root, Window& window) {
  if (auto card = dictation_.card()) {
    // The cursor may have no row, and the view is then given none.
    const std::optional<int> caret_row = shown_.screen().content.look.cursor.row;
    root.child(dictation_view_.render(*card, metrics_, caret_row, window));
  } else {
    // With no card the view starts over, so nothing of the last card is carried into the next.
    dictation_view_ = {};
  }
}

}  // namespace corvel
