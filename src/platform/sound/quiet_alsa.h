// ALSA writes its errors to standard error by itself. Whoever opens a device calls this before:
// what went wrong is in the calls' results.
#pragma once

namespace platform {

void quiet_alsa();

}  // namespace platform
