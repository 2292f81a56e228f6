// What the services on the system's message bus (D-Bus) tell about the user's session
// and the machine's power.
#pragma once
#include <functional>
#include <stop_token>

namespace platform {

struct SessionState {
  /// The user sits at this machine, and no other user was switched to.
  bool in_front = true;
  bool locked = false;
  /// On battery, with the power saver chosen.
  bool saves_battery = false;
};

struct SessionEvents {
  std::function<void(const SessionState&)> changed;
  /// The machine goes to sleep, or has woken up.
  std::function<void(bool)> sleeps;
};

/// Calls `events` on this thread until it is to stop or the bus is gone. Returns at
/// once where there is none.
void follow_session(const std::stop_token& stop, const SessionEvents& events);

}  // namespace platform
