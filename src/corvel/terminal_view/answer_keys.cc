/*
 * Sorts keys by the pause since the last one that was not an answer. A run of typing that began
 * for the terminal stays with it until the pause is long enough.
 */
#include "corvel/terminal_view/answer_keys.h"

#include <chrono>

namespace corvel {

static constexpr std::chrono::milliseconds longest_typing_pause{600};

void AnswerKeys::typed_for_terminal(const vantor::KeyPress& press, vantor::Instant now) {
  if (!press.is_held) release();
  typed_at_ = now;
  for_terminal_ = true;
}

AnswerKeys::Meaning AnswerKeys::press(const vantor::KeyPress& press, Message message,
                                      vantor::Instant now) {
  if (is_held_answer(press)) return Meaning::Nothing;
  const std::string& key = press.keystroke.key;
  bool is_answer = !press.keystroke.modifiers.any() &&
                   (key == "escape" || (key == "enter" && message == Message::Question));
  bool is_typing = now - typed_at_ < longest_typing_pause;
  for_terminal_ = (for_terminal_ && is_typing) || (message == Message::Wait && !is_answer);
  // Answer keys do not move this time, or Enter pressed again and again would never get through.
  if (!is_answer) typed_at_ = now;
  if (for_terminal_) return Meaning::ForTerminal;
  if (!is_answer || is_typing || press.is_held) return Meaning::Nothing;
  answered_with_ = key;
  return Meaning::Answer;
}

}  // namespace corvel
