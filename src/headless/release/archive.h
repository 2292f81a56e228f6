// The archive of a release holds exactly the server's two programs and an installer, laid out in
// one fixed way, so that nothing in it can land elsewhere or run on the wrong machine.
#pragma once
#include <cstdint>
#include <stop_token>
#include <string>

#include "headless/release/managed_release.h"

namespace headless {

/// Packed, and all members together.
inline constexpr uint64_t largest_archive = 512 << 20;

/// Errors are texts for the user.
base::Result<> check_release_archive(const ManagedRelease& release, const std::stop_token& stop);

/// The two programs themselves.
struct ReleasePair {
  std::string gateway;
  std::string mux;
};
/// Verifies the release once more. Nothing is written to the disk, where it would stay if this
/// program ended meanwhile.
base::Result<ReleasePair> unpack_release_pair(const ManagedRelease& release,
                                              const OfficialReleases& official,
                                              const std::stop_token& stop);

}  // namespace headless
