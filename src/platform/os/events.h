// Events and other things that a thread can wait for, several at once. A watcher
// thread sleeps until its folder changes or it is told to stop:
//
//   HANDLE both[] = {stop, changed};
//   if (WaitForMultipleObjects(2, both, false, INFINITE) == WAIT_OBJECT_0) return;
//
// Each handle also offers a descriptor, for loops that poll other things besides.
#pragma once
#include "platform/os/descriptor.h"
#include "platform/os/win32.h"

namespace platform {

/// What a handle stands for. Other layers add kinds of their own.
class Waitable {
 public:
  virtual ~Waitable() = default;

  /// Becomes readable when the object may have been signalled; is_signalled() decides.
  virtual const Descriptor& descriptor() const = 0;
  /// An auto-reset event is taken by whoever gets the answer true.
  virtual bool is_signalled() = 0;
};

using HANDLE = Waitable*;
inline const HANDLE INVALID_HANDLE_VALUE = reinterpret_cast<HANDLE>(-1);

inline constexpr DWORD INFINITE = 0xFFFFFFFF;
inline constexpr DWORD WAIT_OBJECT_0 = 0;
inline constexpr DWORD WAIT_TIMEOUT = 258;
inline constexpr DWORD WAIT_FAILED = 0xFFFFFFFF;

/// Null when the system has no room for another event. Events have no names and
/// no access lists here: both arguments are null.
HANDLE CreateEventW(const void* security, BOOL manual_reset, BOOL initially_set, const char* name);
BOOL SetEvent(HANDLE event);
BOOL CloseHandle(HANDLE handle);

DWORD WaitForSingleObject(HANDLE handle, DWORD milliseconds);
/// Waits for any one of them and gives the first that is signalled. `all` is false.
DWORD WaitForMultipleObjects(DWORD count, const HANDLE* handles, BOOL all, DWORD milliseconds);

}  // namespace platform
