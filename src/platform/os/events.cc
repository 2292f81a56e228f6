/*
 * Builds Win32-style events and waits on poll(). An event wraps a Wake, and a wait sleeps on the
 * descriptors of its handles, then asks each handle in turn whether it is signalled. That answer
 * decides, not the descriptor, because another thread may have taken an auto-reset event in
 * between.
 */
#include "platform/os/events.h"

#include <poll.h>

#include <cerrno>
#include <chrono>
#include <memory>
#include <optional>
#include <vector>

#include "base/fatal.h"
#include "platform/os/wait.h"

namespace platform {
namespace {

class Event : public Waitable {
 public:
  Event(Wake flag, bool manual_reset) : flag_(std::move(flag)), manual_reset_(manual_reset) {}

  const Descriptor& descriptor() const override { return flag_.descriptor(); }

  bool is_signalled() override {
    // take() clears the flag while reading it, so one wait uses up the signal. The manual-reset
    // branch only looks, with a timeout of 0, and leaves it for later waits.
    if (!manual_reset_) return flag_.take();
    pollfd entry{descriptor().number(), POLLIN, 0};
    return poll(&entry, 1, 0) > 0;
  }

  void set() { flag_.set(); }

 private:
  Wake flag_;
  bool manual_reset_;
};

}  // namespace

HANDLE CreateEventW(const void* security, BOOL manual_reset, BOOL initially_set, const char* name) {
  if (security || name) base::fatal("events have neither names nor access lists");
  base::Result<Wake> flag = Wake::create();
  if (!flag) {
    SetLastError(ERROR_NO_SYSTEM_RESOURCES);
    return nullptr;
  }
  if (initially_set) flag->set();
  return new Event(std::move(*flag), manual_reset);
}

BOOL SetEvent(HANDLE handle) {
  // Handles of other kinds can be waited for but not set; for them, as for null, the cast gives
  // null.
  auto* event = dynamic_cast<Event*>(handle);
  if (!event) return fail_with(ERROR_INVALID_HANDLE);
  event->set();
  return true;
}

BOOL CloseHandle(HANDLE handle) {
  if (!handle || handle == INVALID_HANDLE_VALUE) return fail_with(ERROR_INVALID_HANDLE);
  delete handle;
  return true;
}

DWORD WaitForSingleObject(HANDLE handle, DWORD milliseconds) {
  return WaitForMultipleObjects(1, &handle, false, milliseconds);
}

DWORD WaitForMultipleObjects(DWORD count, const HANDLE* handles, BOOL all, DWORD milliseconds) {
  if (all) base::fatal("nothing waits for several objects at once");
  std::optional<base::Instant> deadline;
  if (milliseconds != INFINITE)
    deadline = base::Instant::clock::now() + std::chrono::milliseconds(milliseconds);

  std::vector<pollfd> entries;
  for (DWORD i = 0; i < count; ++i) {
    if (!handles[i] || handles[i] == INVALID_HANDLE_VALUE) {
      SetLastError(ERROR_INVALID_HANDLE);
      return WAIT_FAILED;
    }
    entries.push_back({handles[i]->descriptor().number(), POLLIN, 0});
  }
  while (true) {
    // Asking before looking at the deadline lets a wait of 0 ms still find a set event. Returning
    // at the first hit leaves later auto-reset events untaken.
    for (DWORD i = 0; i < count; ++i) {
      if (handles[i]->is_signalled()) return WAIT_OBJECT_0 + i;
    }
    int timeout = poll_timeout(deadline);
    if (timeout == 0) return WAIT_TIMEOUT;
    // A signal handler may interrupt the sleep. The loop then goes on towards the same fixed
    // deadline, so interruptions don't lengthen the wait.
    if (poll(entries.data(), entries.size(), timeout) < 0 && errno != EINTR) {
      SetLastError(ERROR_NO_SYSTEM_RESOURCES);
      return WAIT_FAILED;
    }
  }
}

}  // namespace platform
