#include "peers/gateway/serve_visitor.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/sha256.h"
#include "headless/attachments/local_image_store.h"
#include "headless/mux/local_mux.h"
#include "peers/gateway/catalog.h"
#include "peers/gateway/relay.h"
#include "platform/os/environment.h"
#include "platform/os/random.h"
#include "platform/web/websocket.h"

namespace gateway {

using base::ErrorKind;
using base::Instant;
using base::Result;
using headless::gateway::ImageOffer;
using platform::Patience;
using platform::WebSocket;

namespace {

constexpr std::chrono::seconds greeting_time{10};
/// Longer than clients wait, which then say so by themselves.
constexpr std::chrono::seconds admission_time{200};
constexpr size_t catalog_piece = 64 << 10;
/// Of a message, until somebody has shown a key. Once it is parsed, JSON takes fifty times as much
/// memory.
constexpr size_t longest_greeting = 16 << 10;
/// And afterwards. Clients send as much as this at once where somebody pastes.
constexpr size_t longest_message = 1 << 20;
/// Of one invitation, which lets one device in. The owner is told of them all at once.
constexpr ptrdiff_t most_waiting = 10;
constexpr size_t longest_name = 256;
/// A large display's, even where it compresses badly.
constexpr size_t largest_image = 64 << 20;

/// Ends the conversation; the client has heard why, or is gone.
std::unexpected<base::Error> hang_up() {
  return base::fail(ErrorKind::Other, "");
}

class Conversation {
 public:
  Conversation(House& house, Visitor& visitor, WebSocket socket)
      : house_(house), visitor_(visitor), socket_(std::move(socket)) {
    socket_.limit_messages(longest_greeting);
  }

  // One for each protocol.
  Result<> serve_link();
  Result<> serve_places();
  Result<> serve_image();

 private:
  Patience patience(std::chrono::seconds time = greeting_time) const {
    return {Instant::clock::now() + time, &visitor_.news};
  }
  Result<json::Value> receive();
  Result<> say(const json::Value& message);
  Result<> refuse();

  /// Is it a device with a key?
  bool recognise(const std::string& key);
  /// It is no stranger any more, and can be cut off. With the house's lock.
  void know_as(const std::string& device_id);
  /// Gives the new device's key.
  Result<std::string> admit(const std::string& token, const AskedDevice& device);
  Result<std::string> await_verdict(Visitor::Request request, json::Object pending);

  Result<> send_catalog();
  Result<headless::LocalMuxSocket> reach_brain(const std::string& instance);
  Result<> join(const std::string& instance, const json::Value& ready, const json::Value& missing);
  Result<std::string> receive_image(const ImageOffer& offer);
  void note_arrival();
  /// What the device may do here, as every greeting tells it.
  json::Object with_access(json::Object greeting);
  /// Others may only look, whatever their client asks for.
  bool may_type();

  House& house_;
  Visitor& visitor_;
  WebSocket socket_;
};

Result<json::Value> Conversation::receive() {
  return json::parse(TRY(socket_.receive(patience())).bytes);
}

Result<> Conversation::say(const json::Value& message) {
  return socket_.send(WebSocket::Text, json::write(message), patience());
}

Result<> Conversation::refuse() {
  TRY(say(json::Object{{"t", "refused"}}));
  return hang_up();
}

// ---- Letting in ----

bool Conversation::recognise(const std::string& key) {
  std::lock_guard held(house_.lock);
  const Guest* guest = house_.guests.find_by_key(key);
  if (guest) know_as(guest->info.device.id);
  return guest;
}

void Conversation::know_as(const std::string& device_id) {
  visitor_.device_id = device_id;
  socket_.limit_messages(longest_message);
}

Result<std::string> Conversation::admit(const std::string& token, const AskedDevice& device) {
  std::unique_lock held(house_.lock);
  const IssuedInvitation* invitation = house_.guests.find_invitation(token);
  bool is_for_device =
      invitation && (invitation->device_id.empty() || invitation->device_id == device.id);
  bool is_owners = is_for_device && invitation->kind == Invitation::Owner;
  const auto waiting = std::ranges::count_if(house_.visitors, [&](const auto& other) {
    return other->asks && other->asks->invitation == token;
  });
  held.unlock();
  const size_t longest = std::max({device.id.size(), device.name.size(), device.platform.size()});
  if (!is_for_device || longest > longest_name || waiting >= most_waiting) TRY(refuse());
  Visitor::Request request{.device = device, .invitation = token};
  json::Object pending{{"t", "pending"}};
  if (is_owners) {
    request.nonce = TRY(platform::random_hex(32));
    pending = {{"t", "owner_pending"}, {"nonce", request.nonce}};
  }
  return await_verdict(std::move(request), std::move(pending));
}

Result<std::string> Conversation::await_verdict(Visitor::Request request, json::Object pending) {
  const AskedDevice device = request.device;
  std::unique_lock held(house_.lock);
  request.number = ++house_.last_request;
  visitor_.asks = std::move(request);
  held.unlock();
  house_.changed.notify_all();
  // Whoever hears of the client may answer at once; the client hears this first all the same.
  TRY(socket_.send(WebSocket::Text, json::write(std::move(pending)),
                   {Instant::clock::now() + greeting_time, nullptr}));
  if (house_.options.on_ask) house_.options.on_ask(device);
  // The client has nothing to say, but it may go.
  (void)socket_.receive(patience(admission_time));
  held.lock();
  visitor_.asks.reset();
  if (!visitor_.verdict || visitor_.must_go) return hang_up();
  visitor_.news.take();
  if (visitor_.verdict->key.empty()) {
    held.unlock();
    TRY(refuse());
  }
  know_as(device.id);
  return visitor_.verdict->key;
}

void Conversation::note_arrival() {
  std::lock_guard held(house_.lock);
  // Where that fails, only this visit is forgotten.
  (void)house_.guests.note_visit(visitor_.device_id, visitor_.address);
}

json::Object Conversation::with_access(json::Object greeting) {
  std::lock_guard held(house_.lock);
  const Guest* guest = house_.guests.find(visitor_.device_id);
  headless::owner::Device device = guest ? guest->info.device : headless::owner::Device();
  greeting.push_back({"rights", device.rights});
  greeting.push_back({"files", house_.options.allows_files ? device.files : "none"});
  return greeting;
}

bool Conversation::may_type() {
  std::lock_guard held(house_.lock);
  const Guest* guest = house_.guests.find(visitor_.device_id);
  return guest && guest->info.device.rights == "full";
}

// ---- The three protocols ----

Result<> Conversation::serve_link() {
  json::Value hello = TRY(receive());
  const std::string* token = hello.find_string("token");
  const json::Value* asked = hello.find("device");
  if (!token || !asked) return refuse();
  auto device = TRY(json::from_value<AskedDevice>(*asked));
  std::optional<std::string> key;
  if (!recognise(*token)) key = TRY(admit(*token, device));
  note_arrival();
  json::Object deck = with_access({{"t", "deck"}});
  if (key) deck.push_back({"token", *std::move(key)});
  TRY(say(deck));
  return join(house_.options.instance, json::Object{{"t", "mux_ready"}},
              json::Object{{"t", "error"}, {"code", "mux_unavailable"}});
}

Result<> Conversation::serve_places() {
  json::Value request = TRY(receive());
  const std::string* key = request.find_string("token");
  if (!key || !recognise(*key)) return refuse();
  const json::Value* route = request.find("route");
  if (!route) return send_catalog();
  auto instance = find_instance(house_.options, TRY(json::from_value<headless::Route>(*route)));
  if (!instance) return say(json::Object{{"t", "stale"}});
  return join(*instance, with_access({{"t", "mux_ready"}, {"route", *route}}),
              json::Object{{"t", "unavailable"}});
}

Result<> Conversation::send_catalog() {
  std::string text = json::to_text(make_catalog(house_.options));
  TRY(say(json::Object{{"t", "catalog"}, {"bytes", text.size()}}));
  for (size_t begin = 0; begin < text.size(); begin += catalog_piece) {
    TRY(socket_.send(WebSocket::Binary, std::string_view(text).substr(begin, catalog_piece),
                     patience()));
  }
  return say(json::Object{{"t", "complete"}});
}

Result<headless::LocalMuxSocket> Conversation::reach_brain(const std::string& instance) {
  const unsigned starts = house_.mux_starts;
  auto brain = headless::connect_local_mux(instance);
  const auto& start = house_.options.start_mux;
  if (brain || !start || instance != house_.options.instance) return brain;
  // It has crashed, or somebody has ended it. All who had terminals there come back at once.
  std::lock_guard held(house_.starting_mux);
  if (house_.mux_starts == starts) {
    start();
    ++house_.mux_starts;
  }
  return headless::connect_local_mux(instance);
}

Result<> Conversation::join(const std::string& instance, const json::Value& ready,
                            const json::Value& missing) {
  if (!may_type()) return refuse();
  auto brain = reach_brain(instance);
  if (!brain) return say(missing);
  TRY(say(ready));
  relay(std::move(socket_), brain->socket, visitor_.news, house_.last_input);
  return {};
}

Result<> Conversation::serve_image() {
  auto offer = TRY(json::from_value<ImageOffer>(TRY(receive())));
  if (!recognise(offer.token) || !may_type()) return refuse();
  std::unique_lock held(house_.lock);
  bool is_granted = std::ranges::any_of(house_.visitors, [&](const auto& other) {
    return other->device_id == visitor_.device_id && other->image_grant == offer.binding;
  });
  held.unlock();
  if (!is_granted || offer.length > largest_image) return refuse();
  if (offer.length == 0) return say(json::Object{{"t", "available"}});

  TRY(say(json::Object{{"t", "allowed"}, {"attempt", offer.attempt}}));
  std::string png = TRY(receive_image(offer));
  auto size = headless::png_size(png);
  if (!size) return refuse();
  auto id = headless::LocalImageStore(platform::home_folder()).store(offer.stream, png, [&] {
    std::lock_guard lock(house_.lock);
    return !visitor_.must_go;
  });
  if (!id) return refuse();
  return say(json::Object{{"t", "ready"},
                          {"attempt", offer.attempt},
                          {"id", *id},
                          {"pixels", json::Array{size->width, size->height}},
                          {"size", png.size()}});
}

Result<std::string> Conversation::receive_image(const ImageOffer& offer) {
  std::string png;
  while (png.size() < offer.length) png += TRY(socket_.receive(patience())).bytes;
  if (png.size() > offer.length || base::sha256_hex(png) != offer.digest) TRY(refuse());
  return png;
}

// ---- From the first byte ----

Result<> talk(House& house, Visitor& visitor, platform::Socket socket) {
  const Patience patience{Instant::clock::now() + greeting_time, &visitor.news};
  std::string address = TRY(socket.peer_address()).text();
  visitor.address = address.substr(0, address.rfind(':'));
  auto stream = TRY(platform::TlsStream::accept(std::move(socket), house.identity, patience));
  platform::UpgradeOffer offer = TRY(receive_upgrade(std::move(stream), patience));

  using Serve = Result<> (Conversation::*)();
  constexpr std::pair<std::string_view, Serve> protocols[] = {
      {"ondrel.corvel.headless.v1", &Conversation::serve_link},
      {"ondrel.corvel.headless.v2", &Conversation::serve_places},
      {"ondrel.corvel.image.v1", &Conversation::serve_image},
  };
  std::string protocol(offer.fields.only("Sec-WebSocket-Protocol").value_or(""));
  const auto* chosen =
      std::ranges::find(protocols, protocol, &std::pair<std::string_view, Serve>::first);
  if (chosen == std::end(protocols)) {
    std::move(offer).refuse("400 Bad Request", patience);
    return hang_up();
  }
  platform::HttpFields answer{{"Sec-WebSocket-Protocol", protocol}};
  if (offer.fields.only("x-ondrel-corvel-image") == "1") {
    std::string grant = TRY(platform::random_hex(16));
    answer.emplace_back("x-ondrel-corvel-image", grant);
    std::lock_guard held(house.lock);
    visitor.image_grant = std::move(grant);
  }
  Conversation conversation(house, visitor, TRY(std::move(offer).accept(answer, patience)));
  return (conversation.*chosen->second)();
}

}  // namespace

void serve_visitor(House& house, Visitor& visitor, platform::Socket socket) {
  (void)talk(house, visitor, std::move(socket));  // the client has heard what it may know
}

}  // namespace gateway
