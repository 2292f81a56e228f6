// What the calls that have Windows' own names share here. They keep their
// names, arguments, numbers and return values, so that the code above reads as
// Windows code. One thing differs everywhere: text is UTF-8, also in calls whose
// names end in W, because their callers are part of this tree and Corvel knows
// no other text.
#pragma once
#include <cstdint>

#include "base/result.h"

namespace platform {

using BOOL = int;
using DWORD = uint32_t;

/// Steps of 100 nanoseconds since 1601.
struct FILETIME {
  DWORD dwLowDateTime;
  DWORD dwHighDateTime;
};

inline constexpr DWORD ERROR_SUCCESS = 0;
inline constexpr DWORD ERROR_FILE_NOT_FOUND = 2;
inline constexpr DWORD ERROR_PATH_NOT_FOUND = 3;
inline constexpr DWORD ERROR_ACCESS_DENIED = 5;
inline constexpr DWORD ERROR_INVALID_HANDLE = 6;
inline constexpr DWORD ERROR_INVALID_DATA = 13;
inline constexpr DWORD ERROR_GEN_FAILURE = 31;
inline constexpr DWORD ERROR_INVALID_PARAMETER = 87;
inline constexpr DWORD ERROR_FILE_TOO_LARGE = 223;
inline constexpr DWORD ERROR_MORE_DATA = 234;
inline constexpr DWORD ERROR_NO_MORE_ITEMS = 259;
inline constexpr DWORD ERROR_NOT_FOUND = 1168;
inline constexpr DWORD ERROR_NO_SUCH_LOGON_SESSION = 1312;
inline constexpr DWORD ERROR_NO_SYSTEM_RESOURCES = 1450;
inline constexpr DWORD ERROR_TIMEOUT = 1460;

/// Why the calling thread's last call with one of Windows' names failed.
DWORD GetLastError();
void SetLastError(DWORD number);
/// Sets it, and returns the false that tells the caller to ask for it.
BOOL fail_with(DWORD number);

void GetSystemTimeAsFileTime(FILETIME* time);

/// An error number as the rest of Corvel passes failures on.
base::Error windows_error(DWORD number);

}  // namespace platform
