// The beginning and the end of a program with windows.
#pragma once
#include "platform/desktop/types.h"

namespace platform {

/// Connects to the display that the environment names. Everything that is seen
/// or typed needs it; message-only windows don't. Main thread, before its first
/// window. `reserved` is null.
HRESULT OleInitialize(void* reserved);
/// Leaves what was copied to the desktop's clipboard manager, and disconnects.
void OleUninitialize();

}  // namespace platform
