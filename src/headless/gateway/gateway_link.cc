/*
 * Speaks the handshakes that follow dial_gateway(). open_gateway_link() and open_gateway_place()
 * send a greeting, check the replies step by step and end in go_live(), which turns the socket
 * into a tunnel; fetch_gateway_catalog() reads a list and closes the socket. The deadline in
 * DialedGateway moves on from phase to phase, and a reply that doesn't fit the current step ends
 * the handshake.
 */
#include "headless/gateway/gateway_link.h"

#include <utility>

#include "base/trim.h"
#include "headless/gateway/gateway_store.h"
#include "headless/gateway/greeting.h"
#include "headless/gateway/tunnel.h"

namespace headless {

using namespace gateway;
using platform::Wake;
using platform::WebSocket;
using Phase = LinkDeadline::Phase;

namespace {

constexpr uint64_t protocol_version = 2;
// Long because a person has to answer; the two below wait for programs.
constexpr std::chrono::seconds admission_time{190};
constexpr std::chrono::seconds mux_time{30};
constexpr std::chrono::seconds catalog_time{10};
constexpr std::chrono::seconds stall_limit{10};
constexpr uint64_t longest_catalog = 16 << 20;

const GatewayLinkError refused{"Corvel gateway refused access"};

std::unexpected<GatewayLinkError> fail(std::string text, bool retryable = false) {
  return std::unexpected(GatewayLinkError{std::move(text), retryable});
}

/// Whether files may be read; an error where nobody could type or the answer makes no sense.
LinkResult<bool> read_rights(const std::string& rights, const std::string& files) {
  if (rights != "full") return fail("Corvel requires full terminal access");
  // An unknown word is an error and isn't taken for "none", so a gateway that means something else
  // can't pass unnoticed.
  if (files != "read" && files != "none") return refuse_handshake();
  return files == "read";
}

// ---- To the brain beside the gateway ----

LinkResult<HelloReply> receive_hello(DialedGateway& gateway) {
  auto reply = TRY(receive_reply<HelloReply>(gateway));
  if (const auto* error = std::get_if<HelloError>(&reply)) {
    // An error without a code counts as "mux_unavailable", but that only matters in the MuxStart
    // phase, where it may be retried. The same reply while the device is still being let in means
    // refused.
    bool is_mux = error->code.value_or("mux_unavailable") == "mux_unavailable";
    if (gateway.deadline.phase == Phase::MuxStart && is_mux)
      return fail("the gateway's mux is unavailable", true);
    return std::unexpected(refused);
  }
  if (std::holds_alternative<HelloRefused>(reply)) return std::unexpected(refused);
  return reply;
}

/// Waits until somebody at the gateway has let the device in.
LinkResult<HelloReply> await_admission(DialedGateway& gateway, const GatewayAdmission& admission) {
  // Comes before the first read, since the gateway may keep silent until somebody has decided.
  gateway.deadline.extend(Phase::Admission, admission_time);
  auto reply = TRY(receive_hello(gateway));
  if (admission.confirm_owner) {
    // With `confirm_owner` set, nothing but a request for the owner's answer will do: a gateway
    // that lets the device in without it, or sends an empty nonce, is turned down.
    auto* pending = std::get_if<HelloOwnerPending>(&reply);
    if (!pending || pending->nonce.empty()) return refuse_handshake();
    if (!admission.confirm_owner(std::move(pending->nonce)))
      return fail("Headless не подтвердил допуск этого окна. Обновите список устройств.");
    return receive_hello(gateway);
  }
  // Anything but "pending" is already the final answer and goes to the caller, who checks what it
  // is. After "pending" exactly one more reply is read.
  if (!std::holds_alternative<HelloPending>(reply)) return reply;
  if (admission.pending) admission.pending();
  return receive_hello(gateway);
}

/// A device that is let in gets a key of its own, one that has it gets none.
LinkResult<> take_key(const HelloDeck& deck, const std::string& invitation,
                      const std::optional<GatewayAdmission>& admission) {
  // Without an admission the device has its key already, so a new one is out of place.
  if (!admission) return deck.token ? refuse_handshake() : LinkResult<>();
  std::string_view key = deck.token ? base::trim(*deck.token) : std::string_view();
  // Compared without surrounding blanks, so that the invitation can't come back as the personal
  // key with just a space added.
  if (key.empty() || key == base::trim(invitation)) return refuse_handshake();
  if (!admission->save_key(*deck.token)) return fail("could not save the personal Corvel key");
  return {};
}

// ---- To other machines ----

LinkResult<OpenReply> receive_open(DialedGateway& gateway) {
  // Turns the replies that mean failure into errors of their own, so that callers only have to
  // look for the one they expect. Of these, only an unavailable mux may be retried.
  auto reply = TRY(receive_reply<OpenReply>(gateway));
  if (std::holds_alternative<OpenRefused>(reply)) return std::unexpected(refused);
  if (std::holds_alternative<OpenStale>(reply))
    return fail("Corvel place changed; refresh the catalog");
  if (std::holds_alternative<OpenUnavailable>(reply))
    return fail("the selected mux is unavailable", true);
  if (std::holds_alternative<OpenConfine>(reply))
    return fail("the selected mux did not prove Corvel file confinement");
  return reply;
}

LinkResult<std::string> receive_catalog_text(DialedGateway& gateway, uint64_t size) {
  // Checked before anything is read, so the announced size also bounds the memory used. In
  // messages of 64 KiB, the longest catalog takes 256 pieces.
  if (size > longest_catalog) return refuse_handshake();
  std::string text;
  while (text.size() < size) {
    WebSocket::Message piece = TRY(receive_message(gateway));
    // An empty piece is refused because the loop would get no further with it. One that goes past
    // the announced size is refused too: with 60 of 100 bytes read, 40 more are fine and 41
    // aren't. A size of 0 reads nothing.
    if (piece.kind != WebSocket::Binary || piece.bytes.empty() ||
        piece.bytes.size() > size - text.size()) {
      return refuse_handshake();
    }
    text += piece.bytes;
  }
  return text;
}

GatewayLink go_live(DialedGateway gateway, bool allows_files, MoreRoads more) {
  FarTunnelOptions options;
  // Takes a copy of the grant, as the returned link gets the original below. The store is also
  // given `options.state`, so this has to happen before the options are moved into the tunnel.
  options.side =
      std::make_shared<GatewayStore>(gateway.image_grant, options.state, std::move(more));
  return {start_far_tunnel(std::move(gateway.socket), stall_limit, std::move(options)),
          allows_files, std::move(gateway.image_grant)};
}

}  // namespace

LinkResult<GatewayLink> open_gateway_link(GatewayRoad road, const GatewayAccess& access,
                                          const std::optional<GatewayAdmission>& admission,
                                          const Wake* cancel, MoreRoads more) {
  DialedGateway gateway = TRY(dial_gateway(std::move(road), access, subprotocol::link, cancel));
  TRY(send_greeting(gateway, json::Object{{"t", "hello"},
                                          {"token", access.token},
                                          {"proto", protocol_version},
                                          {"device", json::to_value(access.device)},
                                          {"mux", true}}));
  HelloReply reply = TRY(admission ? await_admission(gateway, *admission) : receive_hello(gateway));
  // Points into `reply`, which therefore has to stay as it is until the key is taken.
  const auto* deck = std::get_if<HelloDeck>(&reply);
  if (!deck) return refuse_handshake();
  bool allows_files = TRY(read_rights(deck->rights, deck->files));
  // The key is kept before the mux is started. If that fails, the device is still known to the
  // gateway the next time and needs no second admission.
  TRY(take_key(*deck, access.token, admission));

  gateway.deadline.extend(Phase::MuxStart, mux_time);
  if (gateway.socket.write_sign()) (void)gateway.socket.flush();  // the next answer follows at once
  // The mux gets a time of its own, set above, so a long wait for admission takes nothing from it.
  if (!std::holds_alternative<HelloMuxReady>(TRY(receive_hello(gateway))))
    return refuse_handshake();
  return go_live(std::move(gateway), allows_files, std::move(more));
}

LinkResult<GatewayLink> open_gateway_place(GatewayRoad road, const GatewayAccess& access,
                                           const Route& place, const Wake* cancel, MoreRoads more) {
  // The brain beside the gateway is reached through open_gateway_link(); here "local" is refused
  // before anything is dialed.
  if (base::trim(place.id).empty() || place.id == "local")
    return fail("expected a remote Corvel place");
  DialedGateway gateway = TRY(dial_gateway(std::move(road), access, subprotocol::places, cancel));
  TRY(send_greeting(gateway, json::Object{{"t", "open"},
                                          {"token", access.token},
                                          {"device", json::to_value(access.device)},
                                          {"route", json::to_value(place)}}));
  gateway.deadline.extend(Phase::MuxStart, mux_time);
  OpenReply reply = TRY(receive_open(gateway));
  const auto* ready = std::get_if<OpenMuxReady>(&reply);
  // The gateway has to repeat the whole route that was asked for, so that the link can't end at
  // another machine than the one chosen.
  if (!ready || ready->route != place || ready->rights != "full") return refuse_handshake();
  bool allows_files = TRY(read_rights(ready->rights, ready->files));
  return go_live(std::move(gateway), allows_files, std::move(more));
}

LinkResult<Catalog> fetch_gateway_catalog(GatewayRoad road, const GatewayAccess& access,
                                          const Wake* cancel) {
  DialedGateway gateway = TRY(dial_gateway(std::move(road), access, subprotocol::places, cancel));
  TRY(send_greeting(gateway, json::Object{{"t", "catalog"},
                                          {"token", access.token},
                                          {"device", json::to_value(access.device)}}));
  // One span of 10 s for the announcement, the pieces and the closing reply together.
  gateway.deadline.extend(Phase::Dial, catalog_time);
  OpenReply announced = TRY(receive_open(gateway));
  const auto* head = std::get_if<OpenCatalog>(&announced);
  if (!head) return refuse_handshake();
  std::string text = TRY(receive_catalog_text(gateway, head->bytes));
  // The text is parsed only after the gateway has declared it complete, and returned only once
  // validate_catalog() accepts it.
  if (!std::holds_alternative<OpenComplete>(TRY(receive_open(gateway)))) return refuse_handshake();
  auto catalog = json::from_text<Catalog>(text);
  if (!catalog || !validate_catalog(*catalog)) return refuse_handshake();
  gateway.socket.close();
  return *std::move(catalog);
}

}  // namespace headless
