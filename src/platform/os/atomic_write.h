// Replaces a file so that nobody ever sees half of it: readers find the old
// content or the new, also after a crash or on a full disk. How Corvel writes
// its profile and state files.
#pragma once
#include <string_view>

#include "platform/os/disk.h"

namespace platform {

/// Writes `bytes` to a scratch file beside `target` and renames it over the
/// target, whose missing folders it makes. A failure leaves the target as it was.
base::Result<> write_atomic(std::string_view target, std::string_view bytes);

/// A new file beside `target` with a name that no other writer uses.
base::Result<NamedFile> create_scratch_file(std::string_view target);

/// Removes what writers that died left beside `target` more than an hour before
/// it was last written. Looks into each folder once per process.
void sweep_stale_scratch(std::string_view target);

}  // namespace platform
