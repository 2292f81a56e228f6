// Notice of changes in a folder, as handles to wait for (events.h). A handle
// reports one change: it stays signalled, and whoever wants to hear of the next
// one closes it and makes another. Folders inside aren't watched.
#pragma once
#include "platform/os/events.h"

namespace platform {

inline constexpr DWORD FILE_NOTIFY_CHANGE_FILE_NAME = 0x1;
inline constexpr DWORD FILE_NOTIFY_CHANGE_DIR_NAME = 0x2;
inline constexpr DWORD FILE_NOTIFY_CHANGE_LAST_WRITE = 0x10;

/// `INVALID_HANDLE_VALUE` on failure: ERROR_PATH_NOT_FOUND tells that there is
/// no such folder, so that the caller can watch the one above. `subtree` is false.
/// Also signalled when the folder itself goes away.
HANDLE FindFirstChangeNotificationW(const char* folder, BOOL subtree, DWORD filter);
BOOL FindCloseChangeNotification(HANDLE handle);

}  // namespace platform
