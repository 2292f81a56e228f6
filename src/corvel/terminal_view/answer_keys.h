// Tells the keys that answer a message from those that were meant for the terminal behind it.
//
// Who is in the middle of typing when a message appears goes on for a moment. That must neither
// answer it, nor be lost if the terminal comes back.
#pragma once
#include <string>
#include <string_view>
#include <utility>

#include "vantor/platform/dispatcher.h"
#include "vantor/values/input_event.h"

namespace corvel {

class AnswerKeys {
 public:
  /// A key was pressed in front of a terminal.
  void typed_for_terminal(const vantor::KeyPress& press, vantor::Instant now);

  enum class Meaning { Answer, ForTerminal, Nothing };
  enum class Message {
    Question,  // Enter and Escape answer it
    Wait,      // Escape ends it, and all else is for the terminal that is on its way
  };
  Meaning press(const vantor::KeyPress& press, Message message, vantor::Instant now);

  /// Has answered a message and is still held: what it repeats is for nobody.
  bool is_held_answer(const vantor::KeyPress& press) const {
    return press.is_held && press.keystroke.key == answered_with_;
  }
  /// Something else in front of the terminal went away with this key.
  void note_answer(const vantor::KeyPress& press) { answered_with_ = press.keystroke.key; }
  /// A key was let go. Returns whether it was such an answer.
  bool release(std::string_view key) { return std::exchange(answered_with_, {}) == key; }
  /// All keys will be let go where nobody sees it.
  void release() { answered_with_.clear(); }

 private:
  vantor::Instant typed_at_;
  /// What is typed without a pause still belongs to a terminal.
  bool for_terminal_ = false;
  std::string answered_with_;
};

}  // namespace corvel
