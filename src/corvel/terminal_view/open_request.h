// What the user does while the window waits for another pane. It was meant for that pane, so it
// waits too:
//
//   input.take_input(TypedInput{"ls\r"})  ->  open_request.queue(...)
//   the pane arrives                                ->  open_request.finish(), then take_next()
#pragma once
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <variant>

#include "corvel/backend/far_command.h"
#include "corvel/screen/key_bytes.h"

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
using InputItem = std::variant<TypedInput, PressedKey, PastedText, PaneStep, PaneWalk>;

/// At most one pane is waited for.
class OpenRequest {
 public:
  /// The number that the command carries, and its answer.
  uint64_t begin();
  /// A new terminal, which comes without a number.
  void begin_new_terminal();

  bool is_pending() const { return awaited_.has_value(); }
  bool awaits_new_terminal() const { return awaited_ == new_terminal; }
  bool matches(std::optional<uint64_t> answer) const {
    return awaited_ && *awaited_ == answer.value_or(new_terminal);
  }

  /// The pane is here: what waited can be had by take_next().
  void finish() { awaited_.reset(); }
  /// It won't come, and what was meant for it goes.
  void clear();

  void queue(InputItem item) { queue_.push_back(std::move(item)); }
  /// None while a pane is awaited. Steps that follow each other are one walk.
  std::optional<InputItem> take_next();

 private:
  static constexpr uint64_t new_terminal = 0;

  uint64_t last_ = 0;
  std::optional<uint64_t> awaited_;
  std::deque<InputItem> queue_;
};

}  // namespace corvel
