#include "peers/gateway/gateway.h"

#include <algorithm>
#include <chrono>

#include "base/thread.h"
#include "headless/records/invitation.h"
#include "peers/gateway/house.h"
#include "peers/gateway/serve_visitor.h"
#include "platform/os/atomic_write.h"
#include "platform/os/disk.h"
#include "platform/os/network.h"

namespace gateway {

using base::Result;
using platform::Wake;

namespace {

/// The certificate that clients have pinned, or a first one.
Result<platform::TlsIdentity> open_identity(const std::string& path) {
  auto pem = platform::read_file(path);
  if (pem) return platform::TlsIdentity{*std::move(pem)};
  if (pem.error().kind != base::ErrorKind::NotFound) return std::unexpected(std::move(pem).error());
  auto identity = TRY(platform::create_tls_identity());
  TRY(platform::write_atomic(path, identity.pem));
  return identity;
}

}  // namespace

struct Gateway::State {
  State(Options options, platform::TlsIdentity identity, GuestBook guests,
        platform::Listener listener, Wake stop)
      : house(std::move(options), std::move(identity), std::move(guests)),
        listener(std::move(listener)),
        stop(std::move(stop)) {}
  ~State();

  void run();
  void receive(platform::Socket socket);
  /// Under the house's lock.
  static void send_away(Visitor& visitor) {
    visitor.must_go = true;
    visitor.news.set();
  }

  House house;
  std::string fingerprint;
  platform::Listener listener;
  Wake stop;
  base::Thread thread;
};

Gateway::State::~State() {
  stop.set();
  thread.join();
  std::unique_lock held(house.lock);
  for (const auto& visitor : house.visitors) send_away(*visitor);
  house.changed.wait(held, [&] { return house.visitors.empty(); });
}

void Gateway::State::run() {
  while (wait_for(listener.descriptor(), platform::Want::Read, {}, &stop) ==
         platform::Waited::Ready) {
    if (auto socket = listener.accept()) receive(*std::move(socket));
  }
}

void Gateway::State::receive(platform::Socket socket) {
  auto news = Wake::create();
  if (!news) return;
  auto visitor = std::make_shared<Visitor>(*std::move(news));
  std::unique_lock held(house.lock);
  house.visitors.push_back(visitor);
  held.unlock();
  auto serve = [this, visitor, socket = std::move(socket)]() mutable {
    serve_visitor(house, *visitor, std::move(socket));
    std::lock_guard held(house.lock);
    house.visitors.remove(visitor);
    house.changed.notify_all();  // under the lock: afterwards the house may be gone
  };
  auto served = base::Thread::start("gateway-client", std::move(serve));
  if (served) return served->detach();
  held.lock();
  house.visitors.remove(visitor);
}

Gateway::Gateway(std::unique_ptr<State> state) : state_(std::move(state)) {}
Gateway::~Gateway() = default;

Result<std::unique_ptr<Gateway>> Gateway::start(Options options) {
  TRY(platform::create_folders(options.folder));
  auto identity = TRY(open_identity(options.folder + "/identity.pem"));
  std::string fingerprint = TRY(platform::certificate_fingerprint(identity.pem));
  GuestBook guests = TRY(GuestBook::open(options.folder + "/devices.json"));
  auto listener = TRY(platform::network().listen({.ip = {127, 0, 0, 1}, .port = options.port}));
  auto state = std::make_unique<State>(std::move(options), std::move(identity), std::move(guests),
                                       std::move(listener), TRY(Wake::create()));
  state->fingerprint = std::move(fingerprint);
  state->thread = TRY(base::Thread::start("gateway", [&state = *state] { state.run(); }));
  return std::unique_ptr<Gateway>(new Gateway(std::move(state)));
}

platform::SocketAddress Gateway::address() const {
  return state_->listener.address().value();
}

const std::string& Gateway::fingerprint() const {
  return state_->fingerprint;
}

Result<std::string> Gateway::invite(Invitation kind) {
  std::unique_lock held(state_->house.lock);
  std::string token = TRY(state_->house.guests.invite(kind, base::Instant::clock::now()));
  held.unlock();
  headless::PairPayload payload{
      .host = "127.0.0.1", .port = address().port, .token = token, .fp = state_->fingerprint};
  auto end = std::chrono::system_clock::now() + GuestBook::invitation_time;
  auto until = std::chrono::duration_cast<std::chrono::seconds>(end.time_since_epoch()).count();
  return json::to_text(
      headless::PairResponse{.payload = json::to_text(payload),
                             .code = std::move(token),
                             .until = static_cast<uint64_t>(until),
                             .life_s = static_cast<uint64_t>(GuestBook::invitation_time.count())});
}

std::optional<AskedDevice> Gateway::answer(Answer answer, std::chrono::milliseconds patience) {
  House& house = state_->house;
  auto find = [&] {
    return std::ranges::find_if(house.visitors, [](const auto& visitor) {
      return visitor->asks.has_value() && !visitor->answer;
    });
  };
  std::unique_lock held(house.lock);
  house.changed.wait_for(held, patience, [&] { return find() != house.visitors.end(); });
  auto found = find();
  if (found == house.visitors.end()) return std::nullopt;
  (*found)->answer = answer;
  (*found)->news.set();
  return (*found)->asks;
}

bool Gateway::revoke(std::string_view device_id) {
  std::lock_guard held(state_->house.lock);
  auto removed = state_->house.guests.remove(device_id);
  if (!removed || !*removed) return false;
  for (const auto& visitor : state_->house.visitors) {
    if (visitor->device_id == device_id) State::send_away(*visitor);
  }
  return true;
}

}  // namespace gateway
