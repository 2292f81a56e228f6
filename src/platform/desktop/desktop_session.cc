/*
 * Keeps the last known state of the user's session and turns its changes into Windows messages for
 * the windows that watch. The first watch queues the start of a thread, which follows the services
 * and calls back with whole states. Queries read the copy in `state_` and don't wait for a
 * service. One lock guards the state and the list of watchers, which the windows' threads and the
 * session's thread share.
 */
#include "platform/desktop/desktop_session.h"

#include <algorithm>
#include <utility>

#include "base/log.h"
#include "platform/desktop/messages.h"
#include "platform/desktop/queue.h"

namespace platform {

bool DesktopSession::watch(HWND window) {
  {
    std::lock_guard held(lock_);
    watchers_.push_back(window);
  }
  // A window shows its first frame before it comes to its messages. The services
  // can wait until then: asking takes processor time that the frame needs.
  if (!std::exchange(started_, true)) queue().notify([this] { start(); });
  return true;
}

void DesktopSession::unwatch(HWND window) {
  std::lock_guard held(lock_);
  if (auto found = std::ranges::find(watchers_, window); found != watchers_.end())
    watchers_.erase(found);
}

// Before the first report this reads the defaults of SessionState.
bool DesktopSession::is_local_and_unlocked() {
  std::lock_guard held(lock_);
  return state_.in_front && !state_.locked;
}

bool DesktopSession::saves_battery() {
  std::lock_guard held(lock_);
  return state_.saves_battery;
}

void DesktopSession::start() {
  auto thread = base::Thread::start("corvel-session", [this] {
    // Occupies the thread until the destructor requests a stop through the token.
    follow_session(stop_.get_token(),
                   {.changed = [this](const SessionState& now) { take_over(now); },
                    .sleeps =
                        [this](bool sleeps) {
                          // `tell` needs the lock held by its caller. Sleep isn't part of the
                          // state, so it is passed on without a comparison.
                          std::lock_guard held(lock_);
                          tell(WM_POWERBROADCAST, sleeps ? PBT_APMSUSPEND : PBT_APMRESUMEAUTOMATIC);
                        }});
  });
  if (thread) {
    thread_ = std::move(*thread);
  } else {
    base::log(base::LogLevel::Warn, "platform::session", "the user's session isn't watched: {}",
              thread.error().text);
  }
}

// Sends one message per changed field, so a report equal to the last one is silent. Going from
// locked to unlocked posts WTS_SESSION_UNLOCK alone.
void DesktopSession::take_over(const SessionState& now) {
  std::lock_guard held(lock_);
  SessionState before = std::exchange(state_, now);
  if (now.in_front != before.in_front)
    tell(WM_WTSSESSION_CHANGE, now.in_front ? WTS_CONSOLE_CONNECT : WTS_CONSOLE_DISCONNECT);
  if (now.locked != before.locked)
    tell(WM_WTSSESSION_CHANGE, now.locked ? WTS_SESSION_LOCK : WTS_SESSION_UNLOCK);
  if (now.saves_battery != before.saves_battery) tell(WM_POWERBROADCAST, PBT_APMPOWERSTATUSCHANGE);
}

void DesktopSession::tell(UINT message, WPARAM what) {
  // Posted rather than sent: no window procedure runs under the lock, where a call of `unwatch`
  // would block forever.
  for (HWND window : watchers_) PostMessageW(window, message, what, 0);
}

}  // namespace platform
