// What the user does while the window waits for another pane, or for a picture on its way into
// this one. It was meant to come after that, so it waits too:
//
//   corvel.take_input(TypedInput{"ls\r"})  ->  request.queue(...)
//   the pane arrives                       ->  request.finish(), then take_next()
//   the picture's path is typed            ->  request.end_picture(), then take_next()
#pragma once
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "corvel/backend/far_command.h"
#include "corvel/picture_paste/picture_paste.h"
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
struct PastedPicture {
  std::shared_ptr<PicturePaste> paste;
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
using InputItem = std::variant<TypedInput, PressedKey, PastedText, PastedPicture, PaneStep,
                               PaneWalk, PaneSearch, PauseToggle>;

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
  /// Does all that is typed now wait?
  bool must_queue() const { return is_pending() || picture_ || lacks_picture_; }
  bool awaits_new_terminal() const { return awaited_ == Awaited::NewTerminal; }
  bool awaits_return() const { return awaited_ == Awaited::Return; }
  bool matches(std::optional<uint64_t> answer) const;

  /// The pane is here: what waited can be had by take_next().
  void finish();
  /// It won't come, and what was meant for it goes.
  void clear();

  /// Null where none is on its way.
  const std::shared_ptr<PicturePaste>& picture() const { return picture_; }
  void begin_picture(std::shared_ptr<PicturePaste> picture) { picture_ = std::move(picture); }
  void end_picture() { picture_.reset(); }
  /// It won't arrive, and what was to follow it goes: a command would lack its file. Returns
  /// whether there was any.
  bool give_up_picture();
  /// The same where the connection broke. The user types on before they read of that, and all of
  /// it goes until the pane is back.
  void lose_picture();
  bool lacks_picture() const { return lacks_picture_; }

  void queue(InputItem item);
  /// The user is about to type. How old that is counts from the first that waits.
  void note_typing(vantor::Instant now) {
    if (!holds_input()) waits_since_ = now;
  }
  /// Comes before all that is queued: it was typed earlier, and the connection broke.
  void put_first(std::vector<InputItem> items);
  /// Something was typed that the pane may never have got.
  void note_unconfirmed() { is_unconfirmed_ = true; }
  /// Would something typed be lost if the pane didn't come?
  bool holds_input() const { return is_unconfirmed_ || !queue_.empty(); }
  /// A command that was typed long ago must not run when somebody goes back to the pane.
  /// Returns whether there was any.
  bool drop_old_input(vantor::Instant now);

  /// None while it must wait. Steps that follow each other are one walk.
  std::optional<InputItem> take_next();

 private:
  enum class Awaited : uint8_t { Nothing, Answer, NewTerminal, Return };

  Awaited awaited_ = Awaited::Nothing;
  uint64_t last_ = 0;
  vantor::Instant waits_since_;
  bool is_unconfirmed_ = false;
  std::shared_ptr<PicturePaste> picture_;
  bool lacks_picture_ = false;
  std::deque<InputItem> queue_;
};

}  // namespace corvel
