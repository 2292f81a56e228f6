/*
 * Plays the part of a speech service for clients that connect over TLS and WebSocket. One thread
 * accepts connections, and each client then has a detached thread that goes through `serve` and
 * `talk`. The owner's calls change the shared state under its lock or add to a list of orders, and
 * the client threads look there between messages. `Talk` decides what to answer. The destructor
 * waits for all these threads, since they use the state through a bare pointer.
 */
#include "peers/speech/service.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <utility>
#include <variant>
#include <vector>

#include "base/thread.h"
#include "peers/speech/talk.h"
#include "platform/os/atomic_write.h"
#include "platform/os/network.h"
#include "platform/web/websocket.h"

namespace speech {

using namespace std::chrono_literals;
using base::Result;
using platform::Patience;
using platform::Wake;
using platform::WebSocket;

namespace {

constexpr std::string_view service_path =
    "/ws/google.ai.generativelanguage.v1beta.GenerativeService.BidiGenerateContent";
/// How long an order may wait for a client that says nothing.
constexpr auto order_pause = 5ms;

/// Why a client isn't let in; empty where it is.
std::string_view refusal(const platform::UpgradeOffer& offer) {
  // The path is looked at before the key, so a wrong path is a 404 even with the key "refused".
  if (offer.path != service_path) return "404 Not Found";
  auto key = offer.fields.only("x-goog-api-key");
  if (!key || *key == "refused") return "401 Unauthorized";
  return *key == "spent" ? "429 Too Many Requests" : "";
}

}  // namespace

struct Service::State {
  State(Options options, platform::TlsIdentity identity, platform::Listener listener, Wake stop)
      : options(std::move(options)),
        identity(std::move(identity)),
        listener(std::move(listener)),
        stop(std::move(stop)) {}
  ~State();

  void run();
  void receive(platform::Socket socket);
  Result<> serve(platform::Socket socket);
  Result<> talk(WebSocket& client);
  /// What was ordered since a client has looked last.
  struct Order {
    std::string message;
    bool hangs_up = false;
  };
  std::vector<Order> new_orders(size_t& seen);
  void keep_sound(const std::string& heard);

  Options options;  // the text under the lock
  const platform::TlsIdentity identity;
  std::string root;
  uint16_t port = 0;
  const platform::Listener listener;
  const Wake stop;

  std::mutex lock;  // for the members below
  std::condition_variable client_gone;
  size_t clients = 0;
  // Only ever grows, so each client can remember by a plain index how far it has read.
  std::vector<Order> orders;
  bool is_silent = false;
  std::string sound;

  base::Thread thread;
};

// The order matters. `stop` wakes the accepting thread and the clients, the join makes sure that
// no client is added any more, and only then can a count of 0 be final.
Service::State::~State() {
  stop.set();
  thread.join();
  std::unique_lock held(lock);
  client_gone.wait(held, [&] { return clients == 0; });
}

void Service::State::run() {
  while (wait_for(listener.descriptor(), platform::Want::Read, {}, &stop) ==
         platform::Waited::Ready) {
    // A connection that can't be accepted is passed over, and the loop goes on.
    if (auto socket = listener.accept_if_there_is_room(stop)) receive(*std::move(socket));
  }
}

void Service::State::receive(platform::Socket socket) {
  std::unique_lock held(lock);
  // Counted before the thread starts, or the destructor could find 0 while a client is about to
  // run.
  ++clients;
  held.unlock();
  auto thread = base::Thread::start("speech-client", [this, socket = std::move(socket)]() mutable {
    (void)serve(std::move(socket));  // clients come and go
    // Held while notifying too: else the destructor could see 0 and destroy `client_gone` before
    // it is used here.
    std::lock_guard held(lock);
    --clients;
    client_gone.notify_all();
  });
  if (thread) return thread->detach();
  // Needs no notify: the destructor waits for the count only after it has joined the thread that
  // runs this.
  held.lock();
  --clients;
}

// TLS comes first, then the HTTP upgrade, then the WebSocket. Each step can be cancelled by
// `stop`, so a client that hangs can't hold up the destructor. Turning a client away is no error.
Result<> Service::State::serve(platform::Socket socket) {
  const Patience patience{.cancel = &stop};
  auto stream = TRY(platform::TlsStream::accept(std::move(socket), identity, patience));
  auto offer = TRY(platform::receive_upgrade(std::move(stream), patience));
  if (std::string_view status = refusal(offer); !status.empty()) {
    std::move(offer).refuse(status, patience);
    return {};
  }
  WebSocket client = TRY(std::move(offer).accept({}, patience));
  return talk(client);
}

Result<> Service::State::talk(WebSocket& client) {
  std::unique_lock held(lock);
  Talk talk(options.text);
  // Orders from before this client are not for it: with 3 in the list, it begins at index 3.
  size_t seen_orders = orders.size();
  held.unlock();
  while (true) {
    for (Order& order : new_orders(seen_orders)) {
      // Orders are carried out in turn, so a message ordered before the hang-up is still sent.
      if (order.hangs_up) return {};
      TRY(client.send(WebSocket::Binary, order.message, {.cancel = &stop}));
    }
    // The short deadline makes this a poll. Running out of time is the normal case with a quiet
    // client, and leads back to the orders.
    auto message =
        client.receive({.deadline = base::Instant::clock::now() + order_pause, .cancel = &stop});
    if (!message && message.error().kind == base::ErrorKind::TimedOut) continue;
    if (!message) {
      // The client is gone, or `stop` is set. What it said so far is kept even without an end of
      // the phrase.
      keep_sound(talk.sound());
      return std::unexpected(std::move(message).error());
    }
    Talk::Answer answer = talk.hear(message->bytes);
    if (answer.is_refused) {
      client.close(WebSocket::WrongContent);
      return {};
    }
    // It is known before the client has the phrase.
    if (message->bytes.contains("activityEnd")) keep_sound(talk.sound());
    // By now the message is heard and its sound kept; silence drops only the replies. The lock is
    // let go before sending, so a slow client doesn't block the others.
    held.lock();
    const bool keeps_silent = is_silent;
    held.unlock();
    if (keeps_silent) continue;
    for (const std::string& reply : answer.replies)
      TRY(client.send(WebSocket::Binary, reply, {.cancel = &stop}));
  }
}

// Hands out copies, so that they can be sent without the lock. With 5 orders and `seen` at 3, it
// returns those at 3 and 4 and sets `seen` to 5.
std::vector<Service::State::Order> Service::State::new_orders(size_t& seen) {
  std::lock_guard held(lock);
  std::vector<Order> found(orders.begin() + static_cast<ptrdiff_t>(seen), orders.end());
  seen = orders.size();
  return found;
}

// The file is written under the lock as well, so two clients can't mix up which sound is the last.
// A failed write is ignored.
void Service::State::keep_sound(const std::string& heard) {
  std::lock_guard held(lock);
  sound = heard;
  if (!options.sound_file.empty()) (void)platform::write_atomic(options.sound_file, heard);
}

// ---- For its owner ----

Service::Service(std::unique_ptr<State> state) : state_(std::move(state)) {}
// Stands here because `State` is an incomplete type in the header.
Service::~Service() = default;

Result<std::unique_ptr<Service>> Service::start(Options options) {
  auto identity = TRY(platform::create_tls_identity("localhost"));
  auto listener = TRY(platform::network().listen(
      platform::SocketAddress{.ip = {127, 0, 0, 1}, .port = options.port}));
  // Asked from the listener, since with port 0 the system picks one.
  auto address = TRY(listener.address());
  auto state = std::make_unique<State>(std::move(options), std::move(identity), std::move(listener),
                                       TRY(Wake::create()));
  const std::string& pem = state->identity.pem;
  // Leaves out whatever the PEM text has before its first certificate.
  state->root = pem.substr(pem.find("-----BEGIN CERTIFICATE"));
  state->port = address.port;
  // Root and port are set before the thread starts and don't change later, so their getters take
  // no lock. The reference stays good when the pointer moves into the `Service`.
  state->thread = TRY(base::Thread::start("speech-service", [&run = *state] { run.run(); }));
  return std::unique_ptr<Service>(new Service(std::move(state)));
}

uint16_t Service::port() const {
  return state_->port;
}

const std::string& Service::root() const {
  return state_->root;
}

std::string Service::sound() const {
  std::lock_guard held(state_->lock);
  return state_->sound;
}

void Service::understand(std::string text) {
  std::lock_guard held(state_->lock);
  state_->options.text = std::move(text);
}

// Returns at once; each client's thread sends it when it next looks at the orders.
void Service::say(std::string message) {
  std::lock_guard held(state_->lock);
  state_->orders.push_back({.message = std::move(message)});
}

void Service::keep_silent(bool silent) {
  std::lock_guard held(state_->lock);
  state_->is_silent = silent;
}

void Service::hang_up() {
  std::lock_guard held(state_->lock);
  state_->orders.push_back({.message = {}, .hangs_up = true});
}

}  // namespace speech
