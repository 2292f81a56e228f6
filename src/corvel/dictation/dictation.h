// One spoken phrase on its way into a pane: the key is looked up, the turn is heard, and what was
// said is typed there without running it. It belongs to the pane that the user worked in when it
// began, and ends with every change there.
//
// The window owns a `Dictation` and hands itself over as a `DictationWindow` with each call. What
// takes time comes back by `EnterWindow`.
//
//   Scene scene(*this, window, cx);
//   if (dictation_.press(press, scene)) return cx.app().stop_propagation();
//   if (auto card = dictation_.card()) draw(*card);
//
// Main thread only.
#pragma once
#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string_view>

#include "corvel/backend/far_command.h"
#include "corvel/backend/pane_in_use.h"
#include "corvel/dictation/voice_paste.h"
#include "corvel/speech/voice_turn.h"
#include "vantor/app/app.h"
#include "vantor/platform/executor.h"
#include "vantor/platform/keyboard.h"
#include "vantor/values/input_event.h"

namespace corvel {

/// The window, while it is being updated.
class DictationWindow {
 public:
  virtual vantor::App& app() = 0;
  /// The pane that takes dictated text now. None while something lies in front of the terminal,
  /// another pane is on its way, the window isn't active or its terminal hasn't the focus, or the
  /// pane takes no input.
  virtual std::optional<PaneInUse> pane() = 0;
  /// Sends to the worker of the pane's connection, without waiting. False where it can't take it.
  virtual bool send(FarCommand&& command) = 0;
  /// Draws the card anew.
  virtual void redraw() = 0;
  /// The text stands in the pane: its tab isn't paused any more, and its live end is to be seen.
  virtual void show_typed_text() = 0;
  /// Something that was typed into this pane is lost, and the user reads so, and `why` if that is
  /// known.
  virtual void lose_input(const PaneKey& pane, std::string_view why) = 0;

 protected:
  ~DictationWindow() = default;
};

/// Calls the step with the window in an update of its own; not at all once the window is gone.
using EnterWindow = std::function<void(const std::function<void(DictationWindow&)>& step)>;

enum class DictationPhase : uint8_t {
  Connecting,
  Listening,
  Finishing,
  Pasting,
  /// The pane's program can't take several lines. The user may copy them.
  ReturnedText,
  /// It has ended, and the text says why.
  Message,
};

/// Begins to hear a phrase: `start_voice_turn()` with the service.
using StartTurn = std::function<SpeechResult<VoiceTurn>(platform::Secret key, SpeechChoice choice)>;

/// What is to be seen of a dictation.
struct DictationCard {
  DictationPhase phase;
  /// What was heard, or what the phase says. Lasts until the next change.
  std::string_view text;
};

class Dictation {
 public:
  Dictation(EnterWindow enter, StartTurn start_turn);
  Dictation(const Dictation&) = delete;
  Dictation& operator=(const Dictation&) = delete;
  ~Dictation();

  std::optional<DictationCard> card() const;

  /// Whether the key was meant for the dictation. To be asked before a terminal does anything with
  /// it.
  bool press(const vantor::KeyPress& press, DictationWindow& window,
             const vantor::PlatformKey& key = vantor::last_platform_key());
  /// Whether the press of this key was meant for the dictation.
  bool release(const vantor::KeyRelease& release,
               const vantor::PlatformKey& key = vantor::last_platform_key());
  /// Whether something typed is to be dropped: the phrase is on its way, and would come behind it
  /// or into its middle. The user reads so once the phrase is there.
  bool drops_input();
  /// The window has lost the focus, and won't hear of releases.
  void forget_held_keys() { held_ = {}; }

  /// Ends the dictation unless all is as it was when it began. To be called before each frame and
  /// key, and whenever the window is activated or left.
  void check(DictationWindow& window);
  /// Ends the dictation, for instance because something opens in front of the terminal. Only where
  /// something typed is lost with it the user reads so, and `why`.
  void drop(DictationWindow& window, std::string_view why = {});

 private:
  struct Active;
  enum Key : uint8_t { Space, Enter, Escape, Copy, KeyCount };

  static std::optional<Key> key_of(std::string_view name, const vantor::PlatformKey& key);
  /// Whether the key means anything now.
  bool act(Key key, const vantor::Keystroke& keystroke, const vantor::PlatformKey& platform_key,
           DictationWindow& window);
  void start(PaneInUse pane, DictationWindow& window);
  void finish(DictationWindow& window);

  // The steps of a dictation. Its task goes with `active_`, so that none comes too late.
  using KeyLookup = vantor::TaskHandle<SpeechResult<platform::Secret>>;
  vantor::Future<void> run(EnterWindow enter, KeyLookup lookup);
  using Events = base::Receiver<TurnEvent>;
  std::optional<Events> take(SpeechResult<platform::Secret> key, DictationWindow& window);
  using Reply = base::Receiver<TextPasteReply>;
  std::optional<Reply> take(TurnEvent event, DictationWindow& window);
  std::optional<Reply> paste(std::string_view phrase, DictationWindow& window);
  void take(TextPasteReply reply, DictationWindow& window);
  void end(std::string_view message, DictationWindow& window);

  const EnterWindow enter_;
  const StartTurn start_turn_;
  std::unique_ptr<Active> active_;
  std::array<bool, KeyCount> held_{};
};

}  // namespace corvel
