/*
 * Keeps track of the one pane that is awaited and of the input that waits for it or for a picture.
 * Items go in through `queue` and come out through `take_next`, which gives nothing while
 * `must_queue` holds. `finish` opens that gate and leaves the queue alone, while `clear` empties
 * it as well.
 */
#include "corvel/terminal_view/open_request.h"

#include <iterator>
#include <utility>

#include "headless/mux/resend_store.h"

namespace corvel {

namespace {

/// None for what isn't a step to a neighbour.
std::optional<int64_t> step_of(const InputItem& item) {
  auto* step = std::get_if<PaneStep>(&item);
  if (!step) return std::nullopt;
  if (step->to == FarCommand::JumpTo::Next) return 1;
  if (step->to == FarCommand::JumpTo::Previous) return -1;
  return std::nullopt;
}

}  // namespace

uint64_t OpenRequest::begin() {
  awaited_ = Awaited::Answer;
  return ++last_;
}

void OpenRequest::begin_new_terminal() {
  clear();
  awaited_ = Awaited::NewTerminal;
}

// Another request that is pending wins, as its input was meant for a different pane.
void OpenRequest::begin_return(vantor::Instant now) {
  if (is_pending()) return;
  awaited_ = Awaited::Return;
  waits_since_ = now;
}

// An answer with a number must carry the latest one: after two calls of `begin`, 1 is stale and 2
// fits. One without a number fits only a new terminal.
bool OpenRequest::matches(std::optional<uint64_t> answer) const {
  return answer ? awaited_ == Awaited::Answer && *answer == last_ : awaits_new_terminal();
}

void OpenRequest::finish() {
  awaited_ = Awaited::Nothing;
  is_unconfirmed_ = false;
  lacks_picture_ = false;
}

void OpenRequest::clear() {
  finish();
  end_picture();
  queue_.clear();
}

bool OpenRequest::give_up_picture() {
  end_picture();
  return !std::exchange(queue_, {}).empty();
}

void OpenRequest::lose_picture() {
  if (give_up_picture()) note_unconfirmed();
  lacks_picture_ = true;
}

void OpenRequest::queue(InputItem item) {
  // The item is dropped, and only the fact that something was lost is kept.
  if (lacks_picture_) return note_unconfirmed();
  queue_.push_back(std::move(item));
}

bool OpenRequest::drop_old_input(vantor::Instant now) {
  // Input exactly as old as the lifetime goes too.
  if (now - waits_since_ < headless::ResendStore::lifetime) return false;
  // Asked first, because `clear` resets what it looks at.
  const bool held_some = holds_input();
  clear();
  return held_some;
}

void OpenRequest::put_first(std::vector<InputItem> items) {
  queue_.insert(queue_.begin(), std::make_move_iterator(items.begin()),
                std::make_move_iterator(items.end()));
}

std::optional<InputItem> OpenRequest::take_next() {
  while (!must_queue() && !queue_.empty()) {
    if (!step_of(queue_.front())) {
      InputItem item = std::move(queue_.front());
      queue_.pop_front();
      return item;
    }
    // Neighbouring steps are added up: next, next, previous is a walk of 1. If they cancel out,
    // the outer loop goes on to the item behind them.
    PaneWalk walk;
    while (!queue_.empty()) {
      std::optional<int64_t> step = step_of(queue_.front());
      if (!step) break;
      walk.steps += *step;
      queue_.pop_front();
    }
    if (walk.steps != 0) return walk;
  }
  return std::nullopt;
}

}  // namespace corvel
