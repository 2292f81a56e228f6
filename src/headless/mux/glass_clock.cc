/*
 * Keeps one deadline per sleeper and calls wake_up() on those whose time has come. schedule() may
 * run in any thread and rouses the clock's own thread, which alternates between run_due() and a
 * wait for the earliest deadline. The entries are guarded by lock_, while due_ belongs to the
 * thread in run_due().
 */
#include "headless/mux/glass_clock.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/log.h"
#include "base/thread.h"

namespace headless {

void GlassClock::schedule(const std::weak_ptr<Sleeper>& sleeper, base::Instant deadline) {
  std::lock_guard lock(lock_);
  // Compares the owners, which also works for a sleeper that has died.
  auto is_same = [&](const Entry& entry) {
    return !entry.sleeper.owner_before(sleeper) && !sleeper.owner_before(entry.sleeper);
  };
  auto entry = std::ranges::find_if(entries_, is_same);
  if (entry == entries_.end()) {
    entries_.push_back({sleeper, deadline});
  } else if (deadline < entry->deadline) {
    entry->deadline = deadline;
  } else {
    // A later time is dropped: the sleeper is woken at the earlier one and has to ask again.
    return;
  }
  if (wants_thread_) start_thread();
  changed_.notify_one();
}

/// Where the system has no thread to give, the next call tries again.
void GlassClock::start_thread() {
  auto thread = base::Thread::start("ondrel-mux-glass-clock", [this] { run_forever(); });
  if (!thread) {
    return base::log(base::LogLevel::Error, "headless::glass_clock", "{}", thread.error().text);
  }
  thread->detach();
  wants_thread_ = false;
}

void GlassClock::run_due() {
  {
    std::lock_guard lock(lock_);
    // Entries not yet due go to the front, and the returned range is the due tail.
    auto due = std::ranges::partition(
        entries_, [now = now()](const Entry& entry) { return entry.deadline > now; });
    due_.assign(std::move_iterator(due.begin()), std::move_iterator(due.end()));
    entries_.erase(due.begin(), due.end());
  }
  // The lock is released by now, so wake_up() may call schedule().
  for (const Entry& entry : due_) {
    if (std::shared_ptr<Sleeper> sleeper = entry.sleeper.lock()) sleeper->wake_up();
  }
  due_.clear();
}

void GlassClock::run_forever() {
  while (true) {
    run_due();
    std::unique_lock lock(lock_);
    if (entries_.empty()) {
      changed_.wait(lock);
    } else {
      // A copy: it is read again after the wait, in which others change the entries.
      const base::Instant next = std::ranges::min_element(entries_, {}, &Entry::deadline)->deadline;
      // Waking too early does no harm, as run_due() compares the times again.
      changed_.wait_until(lock, next);
    }
  }
}

GlassClock& glass_clock() {
  // Never destroyed, because its thread never ends.
  static GlassClock& clock = *[] {
    auto* clock = new GlassClock(platform::system_clock());
    clock->wants_thread_ = true;
    return clock;
  }();
  return clock;
}

}  // namespace headless
