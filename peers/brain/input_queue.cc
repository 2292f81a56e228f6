#include "peers/brain/input_queue.h"

#include <algorithm>
#include <utility>

#include "peers/brain/attachment.h"

namespace brain {
namespace {

constexpr std::string_view paste_start = "\033[200~";
constexpr std::string_view paste_end = "\033[201~";
/// More than a client ever sends again.
constexpr size_t most_remembered = 8192;

/// A paste between its marks. It can't end itself and go on as typed keys.
std::string fence(std::string_view text) {
  std::string fenced(paste_start);
  fenced.reserve(text.size() + 2 * paste_start.size());
  for (char c : text) {
    fenced += c;
    if (c == paste_end.back() && fenced.ends_with(paste_end)) {
      fenced.resize(fenced.size() - paste_end.size());
    }
  }
  return fenced += paste_end;
}

}  // namespace

// ---- Adding ----

bool InputQueue::add(Input input, uint64_t typist) {
  Sent sent{typist, input.seq};
  const bool is_new = !is_known(sent);
  if (!is_new) {
    input.bytes.clear();
    input.fenced = false;
  } else if (refusing_ || bytes_ + input.bytes.size() > most_bytes) {
    // What follows must not be typed either, or it would lack its middle.
    refusing_ = true;
    input.from->input_dropped(input.seq, most_bytes, "");
    return false;
  } else {
    remember(sent);
  }
  bytes_ += input.bytes.size();
  inputs_.push_back(std::move(input));
  return is_new;
}

void InputQueue::add_answer(std::string bytes) {
  if (answer_bytes_ + bytes.size() > most_answers) return;
  answer_bytes_ += bytes.size();
  bytes_ += bytes.size();
  inputs_.push_back({.bytes = std::move(bytes), .is_answer = true});
}

void InputQueue::forget(const Attachment* from) {
  for (Input& input : inputs_) {
    if (input.from == from) input.from = nullptr;
  }
}

bool InputQueue::is_known(const Sent& input) const {
  return input.seq <= highest_ && std::ranges::count(sent_, input) > 0;
}

void InputQueue::remember(const Sent& input) {
  highest_ = std::max(highest_, input.seq);
  sent_.push_back(input);
  if (sent_.size() > most_remembered) sent_.pop_front();
}

// ---- Typing ----

void InputQueue::write_to(Program& program, bool takes_bracketed_paste, base::Instant now) {
  while (!inputs_.empty()) {
    Input& next = inputs_.front();
    if (next.fenced && !takes_bracketed_paste) {
      drop_first("the pane's program takes no bracketed paste now");
      continue;
    }
    if (std::exchange(next.fenced, false)) {
      bytes_ -= next.bytes.size();
      next.bytes = fence(next.bytes);
      bytes_ += next.bytes.size();
    }
    while (written_ < next.bytes.size()) {
      auto count = program.write(std::string_view(next.bytes).substr(written_));
      if (!count) return;  // full, or the program is ending
      written_ += *count;
    }
    typed_ += written_;
    const Input typed = take_first();
    if (typed.from) typed.from->input_typed(typed.seq, typed_, now);
  }
  refusing_ = false;
}

Input InputQueue::take_first() {
  Input first = std::move(inputs_.front());
  inputs_.pop_front();
  written_ = 0;
  bytes_ -= first.bytes.size();
  if (first.is_answer) answer_bytes_ -= first.bytes.size();
  return first;
}

void InputQueue::drop_first(std::string_view reason) {
  const Input first = take_first();
  if (first.from) first.from->input_dropped(first.seq, 0, reason);
}

void InputQueue::refuse_all(std::string_view reason) {
  while (!inputs_.empty()) drop_first(reason);
}

}  // namespace brain
