/*
 * Keeps a Windows-style last error for each thread, gives the time in Windows' units and turns
 * error numbers into base::Error. A failing call returns fail_with(), and its caller then asks
 * GetLastError() on the same thread and may pass the number to windows_error(). Nothing here
 * resets the number on success, so it tells something only after a failure.
 */
#include "platform/os/win32.h"

#include <fmt/format.h>

#include <chrono>

#include "platform/os/clock.h"

namespace platform {

using base::ErrorKind;

namespace {

// One for each thread, so that a failure elsewhere can't replace a number that hasn't been read
// yet.
thread_local DWORD last_error = ERROR_SUCCESS;

struct Meaning {
  DWORD number;
  ErrorKind kind;
  const char* text;
};

constexpr Meaning meanings[] = {
    {ERROR_FILE_NOT_FOUND, ErrorKind::NotFound, "The system cannot find the file specified."},
    {ERROR_PATH_NOT_FOUND, ErrorKind::NotFound, "The system cannot find the path specified."},
    {ERROR_ACCESS_DENIED, ErrorKind::AccessDenied, "Access is denied."},
    {ERROR_INVALID_HANDLE, ErrorKind::Other, "The handle is invalid."},
    {ERROR_INVALID_DATA, ErrorKind::InvalidData, "The data is invalid."},
    {ERROR_GEN_FAILURE, ErrorKind::Other, "A device attached to the system is not functioning."},
    {ERROR_INVALID_PARAMETER, ErrorKind::InvalidData, "The parameter is incorrect."},
    {ERROR_MORE_DATA, ErrorKind::Other, "More data is available."},
    {ERROR_NO_MORE_ITEMS, ErrorKind::Other, "No more data is available."},
    {ERROR_NOT_FOUND, ErrorKind::NotFound, "Element not found."},
    {ERROR_NO_SUCH_LOGON_SESSION, ErrorKind::Other, "A specified logon session does not exist."},
    {ERROR_NO_SYSTEM_RESOURCES, ErrorKind::Other, "Insufficient system resources exist."},
};

}  // namespace

DWORD GetLastError() {
  return last_error;
}
void SetLastError(DWORD number) {
  last_error = number;
}
BOOL fail_with(DWORD number) {
  SetLastError(number);
  return false;
}

void GetSystemTimeAsFileTime(FILETIME* time) {
  constexpr uint64_t seconds_before_1970 = 11'644'473'600;
  using Steps = std::chrono::duration<uint64_t, std::ratio<1, 10'000'000>>;
  auto since_1970 = std::chrono::duration_cast<Steps>(system_clock().time().time_since_epoch());
  // The sum takes the finer unit, so count() gives steps of 100 nanoseconds. For the start of 1970
  // that is 116,444,736,000,000,000, too much for 32 bits, hence the two halves.
  uint64_t steps = (since_1970 + std::chrono::seconds(seconds_before_1970)).count();
  *time = {static_cast<DWORD>(steps), static_cast<DWORD>(steps >> 32)};
}

base::Error windows_error(DWORD number) {
  for (const Meaning& meaning : meanings) {
    if (meaning.number == number) return {meaning.kind, static_cast<long>(number), meaning.text};
  }
  // A number without a row still gets through: ERROR_TIMEOUT becomes kind Other with the text
  // "error 1460".
  return {ErrorKind::Other, static_cast<long>(number), fmt::format("error {}", number)};
}

}  // namespace platform
