// The host of a URL: a name that looks the same to everybody, or an address.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace base {

enum class HostKind : uint8_t {
  /// The URL has no "//".
  None,
  /// A name in ASCII and lower case, as DNS is asked for it: "xn--e1afmkfd.org".
  Domain,
  IPv4,
  IPv6,
  /// A host under a scheme that isn't one of the web: percent-encoded, but otherwise as written.
  Opaque,
};

struct UrlHost {
  HostKind kind = HostKind::None;
  /// As it stands in the URL: an IPv6 address with its brackets. It may be empty, as in
  /// "file:///etc".
  std::string text;

  friend bool operator==(const UrlHost&, const UrlHost&) = default;
};

/// The host of a web address, none where it can't be one. "ПРИМЕР.org", "example%2Eorg" and
/// "0x7f.1" are understood as a browser understands them.
std::optional<UrlHost> read_web_host(std::string_view text);
/// The host of a URL with any other scheme.
std::optional<UrlHost> read_opaque_host(std::string_view text);

}  // namespace base
