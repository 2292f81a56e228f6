// The user's session as the desktop's services know it. They are asked on a thread of
// its own, and only once a window watches. Until they answer, and where there are
// none, somebody sits in front of a machine with enough power.
#pragma once
#include <mutex>
#include <stop_token>
#include <vector>

#include "base/thread.h"
#include "platform/desktop/session.h"
#include "platform/desktop/session_bus.h"

namespace platform {

class DesktopSession : public UserSession {
 public:
  DesktopSession() = default;
  ~DesktopSession() override { stop_.request_stop(); }

  bool watch(HWND window) override;
  void unwatch(HWND window) override;
  bool is_local_and_unlocked() override;
  bool saves_battery() override;

 private:
  void start();
  void take_over(const SessionState& now);
  /// Under `lock_`: nothing comes after `unwatch`.
  void tell(UINT message, WPARAM what);

  std::mutex lock_;
  std::vector<HWND> watchers_;
  SessionState state_;
  bool started_ = false;
  std::stop_source stop_;
  base::Thread thread_;
};

}  // namespace platform
