// A phrase that the user dictates into the terminal, and the card that tells of it.
#pragma once
#include <optional>

#include "corvel/dictation/view/dictation_view.h"
#include "corvel/terminal_view/connections.h"
#include "corvel/terminal_view/errand.h"

namespace vantor {
class Div;
}

namespace corvel {

class DictationErrand final : public Errand {
 public:
  DictationErrand(const Connections& connections, SpeechService service, const Window& window,
                  Context& cx);

  /// Whether the key was meant for it.
  bool press(const vantor::KeyPress& press, Corvel& corvel, const Window& window, Context& cx);
  bool release(const vantor::KeyRelease& release) { return dictation_.release(release); }
  bool drops_input() { return dictation_.drops_input(); }
  /// Ends it without a word.
  void drop(Corvel& corvel, const Window& window, Context& cx);

  std::optional<DictationCard> card() const { return dictation_.card(); }
  void render(vantor::Div& root, const Corvel& corvel, Window& window);

  void check(Corvel& corvel, const Window& window, Context& cx) override;
  void lose_keyboard(Context&) override { dictation_.forget_held_keys(); }

 private:
  class Scene;

  const Connections& connections_;
  Dictation dictation_;
  DictationView view_;
};

}  // namespace corvel
