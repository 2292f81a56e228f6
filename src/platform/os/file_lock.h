// Waiting for a lock on a file that other processes use too.
#pragma once
#include <chrono>

#include "platform/os/clock.h"
#include "platform/os/disk.h"

namespace platform {

/// Tries to lock `file` for this handle alone, again after each `pause`, and
/// gives up with "would block" once `patience` has passed since the first try.
/// The lock ends when the file is closed.
base::Result<> lock_within(const File& file, std::chrono::milliseconds patience,
                           std::chrono::milliseconds pause, const Clock& clock = system_clock());

}  // namespace platform
