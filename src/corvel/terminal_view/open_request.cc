#include "corvel/terminal_view/open_request.h"

#include <utility>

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
  awaited_ = ++last_;
  return last_;
}

void OpenRequest::begin_new_terminal() {
  clear();
  awaited_ = new_terminal;
}

void OpenRequest::clear() {
  awaited_.reset();
  queue_.clear();
}

std::optional<InputItem> OpenRequest::take_next() {
  while (!awaited_ && !queue_.empty()) {
    if (!step_of(queue_.front())) {
      InputItem item = std::move(queue_.front());
      queue_.pop_front();
      return item;
    }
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
