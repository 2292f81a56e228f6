#include "corvel/profile/state_writer.h"

#include <utility>
#include <variant>

namespace corvel {

void StateWriter::write(Work work) {
  std::lock_guard held(lock_);
  if (!work_) {
    auto [sender, receiver] = base::channel<Work>(base::unbounded);
    auto thread = base::Thread::start("corvel-state", [receiver = std::move(receiver)] {
      while (auto next = receiver.recv()) (*next)();
    });
    if (!thread) return work();  // the caller waits, but nothing is lost
    thread_ = *std::move(thread);
    work_ = std::move(sender);
  }
  work_.send(std::move(work));
}

void StateWriter::wait() {
  auto [done, is_done] = base::channel<std::monostate>(1);
  write([done = std::move(done)] { done.send({}); });
  (void)is_done.recv();
}

}  // namespace corvel
