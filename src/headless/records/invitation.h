// Invitations: the short text that a server's owner gives away, so that a client finds the server,
// knows it again and is let in once.
//
//   auto invitation = parse_pairing_text(pasted);
//   if (!invitation) return show(invitation.error());
#pragma once
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/record.h"
#include "platform/os/clock.h"

namespace headless {

/// An invitation as it is written.
struct PairPayload {
  uint32_t v = 2;
  std::string host;
  uint16_t port = 0;
  std::string token;
  /// SHA-256 of the server's certificate.
  std::string fp;
  std::optional<std::string> ts;  // has no meaning
};

/// How a server's own command hands one out.
struct PairResponse {
  bool ok = true;
  /// A whole invitation.
  std::string payload;
  /// Its token.
  std::optional<std::string> code;
  /// When it ends, in seconds since 1970, and how many of them are left.
  std::optional<uint64_t> until;
  std::optional<uint64_t> life_s;
};

/// What a client needs of an invitation. The token is a secret.
struct PairingInvitation {
  /// Host and port, joined by ":", in the only form that the list of servers takes.
  std::string dial;
  /// In lower case.
  std::string fingerprint;
  std::string token;
};

/// Reads either of the two texts. The errors are fixed sentences, which callers compare.
std::expected<PairingInvitation, std::string_view> parse_pairing_text(
    std::string_view text, const platform::Clock& clock = platform::system_clock());

/// A host in the form that `dial` has; none where there can't be such a host.
std::optional<std::string> normalize_pairing_host(std::string_view host);

const json::Record& describe(json::For<PairPayload>);
const json::Record& describe(json::For<PairResponse>);

}  // namespace headless
