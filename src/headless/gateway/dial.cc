/*
 * Brings a connection to a gateway from an address or a ready socket to an open WebSocket.
 * dial_gateway() checks the credentials, then reach() gets the socket, connect_pinned_tls()
 * encrypts it and upgrade_gateway_socket() agrees on the protocol, with one deadline for all of
 * it. Dialing by name runs on a detached thread that shares a Dial with its waiter, because the
 * waiter has to be able to leave while the resolver still hangs.
 */
#include "headless/gateway/dial.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <mutex>
#include <utility>

#include "base/decimal.h"
#include "base/hex.h"
#include "base/thread.h"
#include "base/trim.h"
#include "platform/os/network.h"

namespace headless {

using base::ErrorKind;
using base::Instant;
using base::Result;
using platform::Socket;
using platform::Wake;

namespace {

constexpr std::chrono::seconds dial_time{10};
/// A connection that was made just in time is still taken.
constexpr std::chrono::milliseconds grace{200};
/// No message is longer until the gateway has let us in.
constexpr size_t greeting_limit = 64 << 10;

const GatewayLinkError unreachable{"could not reach the Corvel gateway", true};
const GatewayLinkError outdated{"Corvel requires an updated standalone ondrel-gateway"};

// ---- Dialing by name ----

/// A dial that runs on a thread of its own: nothing can call off the system's resolver.
struct Dial {
  explicit Dial(Wake done) : done(std::move(done)) {}

  Wake done;
  std::mutex lock;
  // Under the lock.
  std::optional<Result<Socket>> result;
  // Set by a waiter that leaves before there is a result. It tells the thread to take itself off
  // `abandoned_dials` when it ends.
  bool is_abandoned = false;
};

/// Threads whose waiter has gone. A resolver that hangs must not collect them without end.
std::atomic<int> abandoned_dials = 0;
// With this many left hanging, further dials by name fail at once, until one of those threads
// comes to its end.
constexpr int most_abandoned_dials = 8;

Result<Socket> connect(std::string_view address, Instant deadline) {
  size_t colon = address.rfind(':');
  // Without a colon, `colon + 1` wraps around to 0 and the whole text is tried as a port; the next
  // line refuses that case whatever comes out. "[::1]:7000" splits at the last colon into port
  // 7000 and "[::1]", which then loses its brackets.
  auto port = base::decimal<uint16_t>(address.substr(std::min(colon + 1, address.size())));
  if (colon == address.npos || !port) return base::fail(ErrorKind::InvalidData, "no address");
  std::string_view host = address.substr(0, colon);
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
  auto found = TRY(platform::network().resolve(std::string(host), *port));
  // Takes the first IPv4 address, or the first of any kind where there is none. Only that one is
  // tried.
  auto chosen = std::ranges::find(found, false, &platform::SocketAddress::is_ipv6);
  if (chosen == found.end()) chosen = found.begin();
  if (chosen == found.end()) return base::fail(ErrorKind::NotFound, "no address");
  return platform::network().connect(*chosen, deadline);
}

void run_dial(Dial& dial, const std::string& address, Instant deadline) {
  Result<Socket> result = connect(address, deadline);
  {
    // The result is stored and `is_abandoned` read under one lock. So either the waiter finds the
    // result, or this thread finds that it was left and corrects the count; neither can miss the
    // other.
    std::lock_guard held(dial.lock);
    dial.result = std::move(result);
    if (dial.is_abandoned) --abandoned_dials;
  }
  dial.done.set();
}

LinkResult<Socket> dial_gateway_tcp(const std::string& address, const LinkDeadline& deadline) {
  // Made before the thread, so that the waiter has something to wait for, and moved into the Dial,
  // which both sides keep alive.
  auto done = Wake::create();
  if (!done || abandoned_dials >= most_abandoned_dials) return std::unexpected(unreachable);
  auto dial = std::make_shared<Dial>(*std::move(done));
  // Captures the shared pointer and a copy of the address: the thread may outlive this call and
  // the caller's strings.
  auto thread = base::Thread::start("ondrel-far-dial", [dial, address, until = deadline.deadline] {
    run_dial(*dial, address, until);
  });
  if (!thread) return std::unexpected(unreachable);
  thread->detach();

  Result<> waited = await(dial->done.descriptor(), platform::Want::Read,
                          {deadline.deadline + grace, deadline.cancel});
  // Looks at the result itself and not at how the wait ended: one that arrives between the timeout
  // and this lock is still used.
  std::lock_guard held(dial->lock);
  if (!dial->result) {
    dial->is_abandoned = true;
    ++abandoned_dials;
  }
  // Being called off comes before a result that is already there; its socket goes with the Dial.
  if (!waited && waited.error().kind == ErrorKind::Interrupted)
    return std::unexpected(deadline.explain(waited.error(), unreachable));
  if (!dial->result || !*dial->result) return std::unexpected(unreachable);
  return **std::move(dial->result);
}

// ---- From the socket on ----

LinkResult<platform::TlsStream> connect_pinned_tls(Socket socket, const std::string& pin,
                                                   const LinkDeadline& deadline) {
  TRY(deadline.check());
  auto stream = platform::TlsStream::connect(std::move(socket), platform::PinnedServer{pin},
                                             deadline.patience());
  if (stream) return *std::move(stream);
  // Three outcomes are told apart: an interruption is explained by the deadline, a certificate
  // other than the pinned one asks for pairing again, and anything else may be retried.
  if (stream.error().kind == ErrorKind::Interrupted)
    return std::unexpected(deadline.explain(stream.error(), {}));
  if (stream.error().kind == ErrorKind::AccessDenied)
    return std::unexpected(GatewayLinkError{"Corvel gateway certificate not trusted; pair again"});
  return std::unexpected(GatewayLinkError{"could not establish TLS with the Corvel gateway", true});
}

LinkResult<platform::OpenedWebSocket> upgrade_gateway_socket(platform::TlsStream stream,
                                                             std::string_view address,
                                                             std::string_view subprotocol,
                                                             const LinkDeadline& deadline) {
  TRY(deadline.check());
  // The address becomes a line of the request.
  if (!std::ranges::all_of(address, [](char c) { return c > ' ' && c < 0x7F; }))
    return std::unexpected(GatewayLinkError{"invalid Corvel gateway address"});
  platform::UpgradeRequest request{
      .host = std::string(address),
      .fields = {{"Sec-WebSocket-Protocol", std::string(subprotocol)}}};
  // Asks for an image grant, which dial_gateway() reads from the field of the same name in the
  // answer. The image channel itself doesn't ask for one. Before `::` the name means the
  // namespace, not the parameter.
  if (subprotocol != subprotocol::image) request.fields.emplace_back("x-ondrel-corvel-image", "1");
  auto opened = open_websocket(std::move(stream), request, deadline.patience());
  if (!opened) {
    bool has_refused = opened.error().kind == ErrorKind::InvalidData;
    return std::unexpected(deadline.explain(
        opened.error(),
        has_refused ? outdated : GatewayLinkError{"lost contact with the Corvel gateway", true}));
  }
  // An upgrade that succeeds isn't enough: the gateway has to name the very protocol that was
  // asked for.
  if (opened->fields.only("Sec-WebSocket-Protocol") != subprotocol)
    return std::unexpected(outdated);
  return *std::move(opened);
}

struct ReachedGateway {
  Socket socket;
  std::string address;
};
LinkResult<ReachedGateway> reach(GatewayRoad road, LinkDeadline& deadline) {
  if (const auto* address = std::get_if<std::string>(&road))
    return ReachedGateway{TRY(dial_gateway_tcp(*address, deadline)), *address};
  auto& connected = std::get<ConnectedRoad>(road);
  // The earlier of the two counts, so a ready socket can shorten the time but never lengthen it.
  // The caller's deadline is changed, so this holds for TLS and the upgrade too.
  deadline.deadline = std::min(deadline.deadline, connected.deadline);
  auto peer = connected.socket.peer_address();
  if (!peer) return std::unexpected(unreachable);
  return ReachedGateway{std::move(connected.socket), peer->text()};
}

}  // namespace

LinkResult<DialedGateway> dial_gateway(GatewayRoad road, const GatewayAccess& access,
                                       std::string_view subprotocol, const Wake* cancel) {
  // Checked before anything is dialed, so bad credentials cost no connection.
  if (!base::is_hex(access.pin, 64) || base::trim(access.token).empty())
    return std::unexpected(GatewayLinkError{"invalid Corvel credentials"});
  LinkDeadline deadline{Instant::clock::now() + dial_time, cancel};
  auto [socket, address] = TRY(reach(std::move(road), deadline));
  auto stream = TRY(connect_pinned_tls(std::move(socket), access.pin, deadline));
  auto [gateway, fields] =
      TRY(upgrade_gateway_socket(std::move(stream), address, subprotocol, deadline));
  gateway.limit_messages(greeting_limit);

  DialedGateway dialed{std::move(gateway), deadline, {}};
  auto grant = fields.only("x-ondrel-corvel-image");
  // A grant of any other form is dropped, and the link goes on without one.
  if (grant && base::is_lower_hex(*grant, 32)) dialed.image_grant = *grant;
  return dialed;
}

}  // namespace headless
