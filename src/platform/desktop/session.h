// Whether somebody sits in front of this machine, and whether it saves power.
// Windows that watch hear of changes by WM_WTSSESSION_CHANGE and WM_POWERBROADCAST.
#pragma once
#include <atomic>

#include "platform/desktop/types.h"

namespace platform {

// WM_POWERBROADCAST
inline constexpr WPARAM PBT_APMSUSPEND = 0x4;
inline constexpr WPARAM PBT_APMRESUMECRITICAL = 0x6;
inline constexpr WPARAM PBT_APMRESUMESUSPEND = 0x7;
inline constexpr WPARAM PBT_APMPOWERSTATUSCHANGE = 0xA;
inline constexpr WPARAM PBT_APMRESUMEAUTOMATIC = 0x12;
// WM_WTSSESSION_CHANGE
inline constexpr WPARAM WTS_CONSOLE_CONNECT = 0x1;
inline constexpr WPARAM WTS_CONSOLE_DISCONNECT = 0x2;
inline constexpr WPARAM WTS_REMOTE_CONNECT = 0x3;
inline constexpr WPARAM WTS_REMOTE_DISCONNECT = 0x4;
inline constexpr WPARAM WTS_SESSION_LOGON = 0x5;
inline constexpr WPARAM WTS_SESSION_LOGOFF = 0x6;
inline constexpr WPARAM WTS_SESSION_LOCK = 0x7;
inline constexpr WPARAM WTS_SESSION_UNLOCK = 0x8;

/// The answers here are those of a machine in use. The one in force asks the desktop's
/// services (desktop_session.h); a test puts its own in their place.
class UserSession {
 public:
  static std::atomic<UserSession*> in_force;

  constexpr UserSession() = default;
  virtual ~UserSession() = default;

  // Window thread.
  virtual bool watch(HWND) { return true; }
  virtual void unwatch(HWND) {}
  // Any thread.
  virtual bool is_local_and_unlocked() { return true; }
  virtual bool saves_battery() { return false; }
};

inline UserSession& user_session() {
  return *UserSession::in_force;
}

}  // namespace platform
