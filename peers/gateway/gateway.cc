/*
 * Runs the gateway: one thread accepts connections, each visitor is served on a detached thread,
 * and the House holds what they share. Gateway::start() takes the port, then opens the
 * certificate, the guest book and the owner's desk, and only then starts the accepting thread and
 * the control socket. The house's lock is held here around its visitors and guests, and `changed`
 * wakes those who wait for a visitor to ask or to leave. As the visitors' threads use the house,
 * the State can't go before the last of them has left the list.
 */
#include "peers/gateway/gateway.h"

#include <algorithm>
#include <chrono>

#include "base/thread.h"
#include "headless/records/invitation.h"
#include "peers/gateway/control_socket.h"
#include "peers/gateway/house.h"
#include "peers/gateway/owner_desk.h"
#include "peers/gateway/serve_visitor.h"
#include "platform/os/atomic_write.h"
#include "platform/os/disk.h"
#include "platform/os/network.h"

namespace gateway {

using base::Result;
using platform::Wake;

namespace {

constexpr uint64_t invitation_seconds = 600;

/// The certificate that clients have pinned, or a first one.
Result<platform::TlsIdentity> open_identity(const std::string& path) {
  auto pem = platform::read_file(path);
  if (pem) return platform::TlsIdentity{*std::move(pem)};
  // Only a missing file leads to a new certificate. After any other error, such as a file that
  // can't be read, a new one would take the place of the one that clients have pinned.
  if (pem.error().kind != base::ErrorKind::NotFound) return base::explain(path, pem.error());
  auto identity = TRY(platform::create_tls_identity());
  TRY(platform::write_atomic(path, identity.pem));
  return identity;
}

}  // namespace

// Lives on the heap behind the Gateway and stays in one place, since the threads and the control
// socket's callback refer to it.
struct Gateway::State {
  State(Options options, platform::TlsIdentity identity, GuestBook guests,
        headless::owner::ServerPrefs prefs, platform::Listener listener, Wake stop)
      : house(std::move(options), std::move(identity), std::move(guests), std::move(prefs)),
        listener(std::move(listener)),
        stop(std::move(stop)) {}
  ~State();

  void run();
  void receive(platform::Socket socket);
  void end_expired();
  std::optional<std::string> answer_owner(std::string_view request) const;

  House house;
  std::string fingerprint;
  platform::Listener listener;
  Wake stop;
  base::Thread thread;
  std::optional<OwnerDesk> desk;
  /// Goes first: it asks the desk.
  std::optional<ControlSocket> control;
};

// The order matters. First the owner's requests end, then the accepting thread, so that no visitor
// can join any more. Those still there are sent away, and the wait gives up the lock so that their
// threads can take themselves off the list. They are detached, so the list is the one sign that
// they have finished with the house.
Gateway::State::~State() {
  control.reset();
  stop.set();
  thread.join();
  std::unique_lock held(house.lock);
  for (const auto& visitor : house.visitors) House::send_away(*visitor);
  house.changed.wait(held, [&] { return house.visitors.empty(); });
}

void Gateway::State::run() {
  constexpr std::chrono::seconds between_looks{1};  // for devices whose time is over
  base::Instant next_look;
  while (true) {
    auto waited = wait_for(listener.descriptor(), platform::Want::Read, next_look, &stop);
    // Goes by the clock and not by TimedOut: while connections keep coming the wait might not time
    // out, and devices whose time is over would stay.
    if (const auto now = base::Instant::clock::now(); now >= next_look) {
      end_expired();
      next_look = now + between_looks;
    }
    if (waited == platform::Waited::TimedOut) continue;
    if (waited != platform::Waited::Ready) return;
    if (auto socket = listener.accept_if_there_is_room(stop)) receive(*std::move(socket));
  }
}

void Gateway::State::end_expired() {
  std::lock_guard held(house.lock);
  for (const Guest& guest : house.guests.guests()) {
    if (guest.has_expired()) house.cut_off(guest.info.device.id);
  }
}

void Gateway::State::receive(platform::Socket socket) {
  auto news = Wake::create();
  if (!news) return;
  auto visitor = std::make_shared<Visitor>(*std::move(news));
  std::unique_lock held(house.lock);
  // On the list before its thread starts, because the destructor waits for the list to empty: a
  // visitor missing from it could outlive the house.
  house.add_visitor(visitor);
  held.unlock();
  auto serve = [this, visitor, socket = std::move(socket)]() mutable {
    serve_visitor(house, *visitor, std::move(socket));
    std::lock_guard held(house.lock);
    house.visitors.remove(visitor);
    house.changed.notify_all();  // under the lock: afterwards the house may be gone
  };
  auto served = base::Thread::start("gateway-client", std::move(serve));
  if (served) return served->detach();
  // No thread will take this visitor off the list now, and the destructor would wait for it
  // without end.
  held.lock();
  house.visitors.remove(visitor);
}

std::optional<std::string> Gateway::State::answer_owner(std::string_view request) const {
  if (request != "quiet") return desk->answer(request);
  // For the program that installs releases: for how many seconds nobody has typed.
  const auto quiet = base::Instant::clock::now() - house.last_input.load();
  // Whole seconds, cut off and not rounded: 1.9 seconds of quiet give "1".
  return std::to_string(std::chrono::duration_cast<std::chrono::seconds>(quiet).count());
}

Gateway::Gateway(std::unique_ptr<State> state) : state_(std::move(state)) {}
Gateway::~Gateway() = default;

Result<std::unique_ptr<Gateway>> Gateway::start(Options options) {
  // First: whoever waits for the port tries again and again.
  auto listener = TRY(platform::network().listen({.ip = {127, 0, 0, 1}, .port = options.port}));
  TRY(platform::create_folders(options.folder));
  const std::string identity_path = options.folder + "/identity.pem";
  auto identity = TRY(open_identity(identity_path));
  auto fingerprint = platform::certificate_fingerprint(identity.pem);
  if (!fingerprint) return base::explain(identity_path, fingerprint.error());
  GuestBook guests = TRY(GuestBook::open(options.folder));
  // Has to come before the options are moved into the State below.
  headless::owner::ServerPrefs prefs = read_server_prefs(options);
  auto state = std::make_unique<State>(std::move(options), std::move(identity), std::move(guests),
                                       std::move(prefs), std::move(listener), TRY(Wake::create()));
  state->fingerprint = *std::move(fingerprint);
  // Asks the listener for the port, as the options may say 0 and leave the choice to the system.
  state->desk.emplace(
      TRY(OwnerDesk::open(state->house, TRY(state->listener.address()).port, state->fingerprint)));
  // Binds the State itself and not the local pointer, which is moved into the Gateway at the end.
  state->thread = TRY(base::Thread::start("gateway", [&state = *state] { state.run(); }));
  // Comes last because its thread may call answer_owner() at once, and that needs the desk.
  if (!state->house.options.control_socket.empty()) {
    state->control.emplace(TRY(ControlSocket::open(
        state->house.options.control_socket,
        [&state = *state](std::string_view request) { return state.answer_owner(request); })));
  }
  return std::unique_ptr<Gateway>(new Gateway(std::move(state)));
}

platform::SocketAddress Gateway::address() const {
  return state_->listener.address().value();
}

base::Instant Gateway::last_input() const {
  return state_->house.last_input;
}

const std::string& Gateway::fingerprint() const {
  return state_->fingerprint;
}

Result<std::string> Gateway::invite(Invitation kind) {
  const uint64_t end = unix_seconds() + invitation_seconds;
  std::unique_lock held(state_->house.lock);
  std::string token = TRY(state_->house.guests.invite({.kind = kind, .end = end}));
  held.unlock();
  headless::PairPayload payload{
      .host = "127.0.0.1", .port = address().port, .token = token, .fp = state_->fingerprint};
  // The payload is JSON text inside the JSON reply, so a reader has to parse twice. `until` is the
  // moment when the invitation ends, `life_s` the 600 seconds that lead up to it.
  return json::to_text(headless::PairResponse{.payload = json::to_text(payload),
                                              .code = std::move(token),
                                              .until = end,
                                              .life_s = invitation_seconds});
}

// Takes the first visitor in the list that asks and has no verdict yet. The lock is given up while
// it waits, so find() searches anew at each wake-up: visitors may have come, left or been decided
// on in between.
std::optional<AskedDevice> Gateway::answer(Answer answer, std::chrono::milliseconds patience) {
  House& house = state_->house;
  auto find = [&] {
    return std::ranges::find_if(house.visitors, [](const auto& visitor) {
      return visitor->asks.has_value() && !visitor->verdict;
    });
  };
  std::unique_lock held(house.lock);
  house.changed.wait_for(held, patience, [&] { return find() != house.visitors.end(); });
  // wait_for() tells only whether somebody was found, not who. The lock is held again by now, so
  // this search sees the same list.
  auto found = find();
  if (found == house.visitors.end()) return std::nullopt;
  auto decided = house.decide(**found, answer == Answer::Allow, true, true);
  // A decision that doesn't succeed looks to the caller the same as nobody asking in time.
  return decided ? std::optional((*found)->asks->device) : std::nullopt;
}

Result<bool> Gateway::revoke(std::string_view device_id) {
  House& house = state_->house;
  std::lock_guard held(house.lock);
  // For an unknown id the revision and the connections stay as they are, and an error from the
  // guest book also returns before anyone is cut off.
  if (!TRY(house.guests.remove(device_id))) return false;
  ++house.revision;
  house.cut_off(device_id);
  return true;
}

}  // namespace gateway
