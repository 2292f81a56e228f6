// Versions of the server's programs: "0.5.57", or "0.5.57-dev.3" on the way there.
#pragma once
#include <compare>
#include <cstdint>
#include <optional>
#include <string_view>

namespace headless {

/// In order, a release comes after all that were on the way to it.
struct HeadlessVersion {
  uint64_t major = 0;
  uint64_t minor = 0;
  uint64_t patch = 0;
  bool release = true;
  /// The number behind "-dev.".
  uint64_t dev = 0;
  friend auto operator<=>(const HeadlessVersion&, const HeadlessVersion&) = default;
};

std::optional<HeadlessVersion> parse_headless_version(std::string_view text);

/// Is the first one newer? Not where either is no version.
bool compare_headless_versions(std::string_view first, std::string_view second);

}  // namespace headless
