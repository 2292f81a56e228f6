/*
 * Turns pasted pairing text into an address with port, a lower-case fingerprint and a token, or
 * into a message for the user. The text is either the invitation itself or a response that carries
 * the invitation as a JSON string within; a response is opened first, with its code and expiry
 * checked. Both ways then meet in the same checks of version, port, token, fingerprint and host.
 */
#include "headless/records/invitation.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>

#include "base/ascii.h"
#include "base/hex.h"
#include "base/trim.h"
#include "base/unicode/url_host.h"
#include "platform/os/socket.h"

namespace headless {
namespace {

// 16384 bytes; a text of exactly this size still passes.
constexpr size_t longest_text = 16 << 10;
// The limits of DNS: 253 characters for a name without its final dot, 63 for a label.
constexpr size_t longest_name = 253;
constexpr size_t longest_label = 63;

constexpr std::string_view unreadable =
    "Expected a pairing invitation or a successful pair --json response.";

// The error is only a view, so it must point to text that outlives the call, such as a literal.
template <class T>
using Parsed = std::expected<T, std::string_view>;
using Refusal = std::unexpected<std::string_view>;

Parsed<PairPayload> parse_pair_payload(std::string_view text) {
  // A record can also be read from a JSON array, so the first character has to show that this is
  // an object.
  if (!base::trim(text).starts_with('{')) return Refusal(unreadable);
  auto payload = json::from_text<PairPayload>(text);
  if (!payload) return Refusal(unreadable);
  return *std::move(payload);
}

Parsed<PairPayload> open_response(const PairResponse& response, const platform::Clock& clock) {
  if (!response.ok) return Refusal(unreadable);
  PairPayload payload = TRY(parse_pair_payload(response.payload));
  // A response without a code passes; one with a code must repeat the token of the invitation.
  if (response.code && response.code != payload.token)
    return Refusal("Pairing code does not match the invitation.");
  auto now = std::chrono::floor<std::chrono::seconds>(clock.time()).time_since_epoch().count();
  // A clock before 1970 is taken as 0, since a negative number would turn into a huge unsigned
  // one. The end itself is too late: with until 1000, second 999 passes and second 1000 does not.
  bool is_over =
      response.until && static_cast<uint64_t>(std::max<int64_t>(now, 0)) >= *response.until;
  // An absent lifetime does not equal 0, so only an explicit zero counts as expired.
  if (is_over || response.life_s == 0) return Refusal("Pairing invitation has expired.");
  return payload;
}

bool is_label(std::string_view label) {
  return !label.empty() && label.size() <= longest_label && !label.starts_with('-') &&
         !label.ends_with('-') && std::ranges::all_of(label, [](char c) {
           return base::is_ascii_letter_or_digit(static_cast<unsigned char>(c)) || c == '-';
         });
}

// One final dot is allowed. Labels are cut off at each dot and the rest is the last one, so "a..b"
// fails on its empty middle label.
bool is_dns_name(std::string_view name) {
  if (name.ends_with('.')) name.remove_suffix(1);
  if (name.size() > longest_name) return false;
  for (size_t dot = name.find('.'); dot != name.npos; dot = name.find('.')) {
    if (!is_label(name.substr(0, dot))) return false;
    name.remove_prefix(dot + 1);
  }
  return is_label(name);
}

/// The address without its port, which SocketAddress needs.
std::optional<std::string> address_text(const std::string& host) {
  auto address = platform::SocketAddress::parse(host + ":1");
  if (!address) return std::nullopt;
  std::string text = address->text();
  return text.substr(0, text.size() - 2);
}

}  // namespace

std::optional<std::string> normalize_pairing_host(std::string_view host) {
  // A host in brackets is held back even if it parses, because it must pass the scope check below
  // first.
  if (auto ipv4 = address_text(std::string(host)); ipv4 && !host.starts_with('[')) return ipv4;
  std::string_view bare = host;
  if (host.size() >= 2 && host.starts_with('[') && host.ends_with(']'))
    bare = host.substr(1, host.size() - 2);
  // No scope: it names an interface of one machine.
  if (!bare.contains('%')) {
    // "::1" and "[::1]" both give "[::1]", so a port can be appended without ambiguity.
    if (auto ipv6 = address_text(fmt::format("[{}]", bare))) return ipv6;
  }
  if (!is_dns_name(host)) return std::nullopt;
  auto domain = base::read_web_host(host);
  // The name must be read as a domain and come back unchanged except for case. "Lab.Example" gives
  // "lab.example"; a name that the host reader turns into something else is refused.
  if (!domain || domain->kind != base::HostKind::Domain ||
      !std::ranges::equal(domain->text, host, {}, {}, base::ascii_lower)) {
    return std::nullopt;
  }
  return std::move(domain->text);
}

Parsed<PairingInvitation> parse_pairing_text(std::string_view text, const platform::Clock& clock) {
  if (text.size() > longest_text) return Refusal("Pairing invitation is too large.");
  auto response = json::from_text<PairResponse>(text);
  // A bare invitation lacks the response's required fields, so it fails as a response and is tried
  // as an invitation.
  bool is_response = response && base::trim(text).starts_with('{');
  PairPayload payload =
      TRY(is_response ? open_response(*response, clock) : parse_pair_payload(text));

  if (payload.v != 2) return Refusal("Unsupported pairing version. Expected version 2.");
  if (payload.port == 0) return Refusal("Invalid pairing port.");
  // Visible ASCII only: blanks, control characters and bytes above 0x7E are refused, whether char
  // is signed or not.
  bool is_token = !payload.token.empty() &&
                  std::ranges::all_of(payload.token, [](char c) { return c > ' ' && c < 0x7F; });
  if (!is_token) return Refusal("Missing or invalid pairing code.");
  // 64 hex digits are the 32 bytes of a SHA-256 digest. Either case is accepted, and the result is
  // lower case.
  if (!base::is_hex(payload.fp, 64)) return Refusal("Expected a SHA-256 certificate fingerprint.");
  auto host = normalize_pairing_host(payload.host);
  if (!host) return Refusal("Invalid pairing host.");
  return PairingInvitation{fmt::format("{}:{}", *host, payload.port),
                           base::to_ascii_lower(payload.fp), std::move(payload.token)};
}

const json::Record& describe(json::For<PairPayload>) {
  static constexpr json::Field fields[] = {
      json::required<&PairPayload::v>("v"),
      json::required<&PairPayload::host>("host"),
      json::required<&PairPayload::port>("port"),
      json::required<&PairPayload::token>("token"),
      json::required<&PairPayload::fp>("fp"),
      json::left_out_when_null(json::optional<&PairPayload::ts>("ts")),
  };
  static constexpr json::Record record{"struct PairPayload", json::Unknown::Refused, fields};
  return record;
}

// The last three may be missing; each check above applies only to a value that is there.
const json::Record& describe(json::For<PairResponse>) {
  static constexpr json::Field fields[] = {
      json::required<&PairResponse::ok>("ok"),
      json::required<&PairResponse::payload>("payload"),
      json::optional<&PairResponse::code>("code"),
      json::optional<&PairResponse::until>("until"),
      json::optional<&PairResponse::life_s>("life_s"),
  };
  static constexpr json::Record record{"struct PairResponse", json::Unknown::Refused, fields};
  return record;
}

}  // namespace headless
