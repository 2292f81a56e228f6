// The archive of a release holds exactly the server's two programs and an installer, laid out in
// one fixed way, so that nothing in it can land elsewhere or run on the wrong machine.
#pragma once
#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>

#include "headless/release/managed_release.h"

namespace headless {

/// Packed, and all members together.
inline constexpr uint64_t largest_archive = 512 << 20;

/// With a folder it also writes the two programs there, as new files. Errors are texts for the
/// user.
base::Result<> check_release_archive(const ManagedRelease& release,
                                     const std::optional<std::string>& target,
                                     const std::stop_token& stop);

/// Puts the two programs into "bin" in this folder, which is made where it is missing. There is
/// either all of it or nothing. The release is verified once more.
base::Result<> install_release_pair(const ManagedRelease& release, const std::string& folder,
                                    const OfficialReleases& official);

}  // namespace headless
