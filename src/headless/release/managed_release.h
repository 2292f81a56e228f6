// A signed release of the two programs that a headless server runs, its gateway and its mux, for
// one kind of machine. Nothing of it is trusted before its signature has been verified.
//
//   ManagedRelease release =
//       TRY(prepare_release("x86_64", profile::Official{}, {}, official_releases(), stop));
//   ReleasePair pair = TRY(unpack_release_pair(release, official_releases(), stop));  // archive.h
//
// Errors are texts for the user.
#pragma once
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "headless/records/ssh_profile.h"

namespace headless {

/// Where the official releases come from, and who signs them.
struct OfficialReleases {
  /// "https://releases.example.org". Empty: this build knows of none.
  std::string origin;
  /// The public key in base64.
  std::string key;
  /// The authorities that may vouch for the server, as PEM blocks. None: those of the system.
  std::optional<std::string> roots = {};
};
/// What the build was set up with: CORVEL_RELEASE_ORIGIN and CORVEL_RELEASE_KEY.
OfficialReleases official_releases();

struct ManagedRelease {
  std::string version;
  /// "x86_64" or "aarch64".
  std::string arch;
  std::string sums;
  std::string signature;
  std::string archive;
  /// The key file of a release from a folder; none for an official one.
  std::optional<std::string> preview_key;
};

/// Fetches the newest release of a channel and checks every byte. `folder` has the releases of the
/// Preview channel.
base::Result<ManagedRelease> prepare_release(std::string_view arch, const profile::Channel& channel,
                                             const std::optional<std::string>& folder,
                                             const OfficialReleases& official,
                                             const std::stop_token& stop);

struct PreviewKey {
  std::string text;
  /// SHA-256 of the file in lower-case hexadecimal digits, for people to compare.
  std::string digest;
};
/// The key that signs the releases in a folder.
base::Result<PreviewKey> read_preview_key(const std::string& folder,
                                          const OfficialReleases& official);

/// Gives the digest that the signed list has for the archive.
base::Result<std::string> verify_release(const ManagedRelease& release,
                                         const OfficialReleases& official);

std::string archive_sha256(const ManagedRelease& release);

}  // namespace headless
