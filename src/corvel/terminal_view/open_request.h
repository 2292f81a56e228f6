// What the user does while the window waits for another pane. It was meant for that pane, so it
// waits too:
//
//   corvel.take_input(TypedInput{"ls\r"})  ->  request.queue(...)
//   the pane arrives                       ->  request.finish(), then take_next()
#pragma once
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "corvel/backend/far_command.h"
#include "corvel/screen/key_bytes.h"
#include "vantor/platform/dispatcher.h"

namespace corvel {

struct TypedInput {
  std::string text;
};
/// A key that types no text. What the program is sent for it depends on the pane.
struct PressedKey {
  vantor::Keystroke keystroke;
  KeyEvent event = KeyEvent::Press;
  vantor::PlatformKey key;
  bool caps_lock = false;
};
struct PastedText {
  std::string text;
};
/// On to another pane of the session.
struct PaneStep {
  FarCommand::JumpTo to = FarCommand::JumpTo::Next;
};
/// So many panes forwards, or backwards.
struct PaneWalk {
  int64_t steps = 0;
};
/// The list of panes opens, and what is typed next is for it.
struct PaneSearch {};
/// Pauses the tab that is shown, or resumes it.
struct PauseToggle {};
using InputItem =
    std::variant<TypedInput, PressedKey, PastedText, PaneStep, PaneWalk, PaneSearch, PauseToggle>;

/// At most one pane is waited for.
class OpenRequest {
 public:
  /// The number that the command carries, and its answer.
  uint64_t begin();
  /// A new terminal, which comes without a number.
  void begin_new_terminal();
  /// The pane that was shown may come back on another connection, if nothing else is waited for.
  void begin_return(vantor::Instant now);

  bool is_pending() const { return awaited_ != Awaited::Nothing; }
  bool awaits_new_terminal() const { return awaited_ == Awaited::NewTerminal; }
  bool awaits_return() const { return awaited_ == Awaited::Return; }
  bool matches(std::optional<uint64_t> answer) const;

  /// The pane is here: what waited can be had by take_next().
  void finish();
  /// It won't come, and what was meant for it goes.
  void clear();

  void queue(InputItem item) { queue_.push_back(std::move(item)); }
  /// Comes before all that is queued: it was typed earlier, and the connection broke.
  void put_first(std::vector<InputItem> items);
  /// Something was typed that the pane may never have got.
  void note_unconfirmed() { is_unconfirmed_ = true; }
  /// Would something typed be lost if the pane didn't come?
  bool holds_input() const { return is_unconfirmed_ || !queue_.empty(); }
  /// A command that was typed long ago must not run when somebody goes back to the pane.
  void drop_old_input(vantor::Instant now);

  /// None while a pane is awaited. Steps that follow each other are one walk.
  std::optional<InputItem> take_next();

 private:
  enum class Awaited : uint8_t { Nothing, Answer, NewTerminal, Return };

  Awaited awaited_ = Awaited::Nothing;
  uint64_t last_ = 0;
  vantor::Instant broken_at_;
  bool is_unconfirmed_ = false;
  std::deque<InputItem> queue_;
};

}  // namespace corvel
