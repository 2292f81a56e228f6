/*
 * Serves all clients and panes from one loop. A turn collects descriptors and deadlines, sleeps in
 * poll(), reads from clients, serves the panes, hands out file replies, publishes what changed in
 * the session and writes to the clients; new callers come last. Requests about files go to the
 * file desk, whose replies come in a later turn and find their client by number, while the session
 * answers the others at once. The entrance and the file desk end the sleep through wake_.
 */
#include "peers/brain/brain.h"

#include <poll.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <thread>

#include "peers/brain/drops.h"
#include "peers/brain/files.h"
#include "peers/brain/requests.h"
#include "peers/server/version.h"
#include "platform/os/random.h"

namespace brain {

using base::Instant;
using base::Result;

namespace {

constexpr int uuid_bytes = 16;

Result<mux_proto::ServerHello> make_hello(const std::string& instance) {
  utsname machine{};
  uname(&machine);
  return mux_proto::ServerHello{
      .proto = mux_proto::our_version,
      .features = {std::string(mux_proto::features::paste_fence),
                   std::string(mux_proto::features::close_checked),
                   std::string(mux_proto::features::space_drop)},
      .instance = instance,
      .instance_uuid = TRY(platform::random_hex(uuid_bytes)),
      .boot_id = TRY(platform::random_hex(uuid_bytes)),
      .mux_version = server::version(),
      .machine = {"linux", machine.machine, machine.nodename},
  };
}

/// What one turn waits for.
class Waiting {
 public:
  // next() gives results back in this order, so whoever adds must ask in the same sequence. poll()
  // skips a negative descriptor and reports 0 for it, so its place stays filled.
  void add(int descriptor, short events) { entries_.push_back({descriptor, events, 0}); }
  void until(std::optional<Instant> time) {
    // Keeps the earliest of all times; none leaves it as it was.
    if (time) time_ = std::min(*time, time_.value_or(*time));
  }
  /// Something may come so soon that falling asleep and waking up would take longer.
  void stay_awake_until(Instant time) { awake_until_ = std::max(awake_until_, time); }
  void wait() {
    // Asks without sleeping until that time has passed, which costs processor time but answers an
    // echo at once.
    while (Instant::clock::now() < awake_until_) {
      if (poll(entries_.data(), entries_.size(), 0) > 0) return;
      std::this_thread::yield();
    }
    poll(entries_.data(), entries_.size(), platform::poll_timeout(time_));
  }
  /// What happened at the next descriptor, in the order in which they were added.
  short next() { return entries_[next_++].revents; }

 private:
  std::vector<pollfd> entries_;
  std::optional<Instant> time_;
  Instant awake_until_;
  size_t next_ = 0;
};

}  // namespace

Result<std::unique_ptr<Brain>> Brain::start(const std::string& instance,
                                            StartProgram start_program) {
  auto brain = std::unique_ptr<Brain>(new Brain(
      TRY(platform::Wake::create()), TRY(make_hello(instance)), std::move(start_program)));
  // Refers to wake_ inside the brain on the heap. Returning the unique_ptr moves only the pointer,
  // so the reference stays good.
  auto wake = [&wake = brain->wake_] { wake.set(); };
  brain->entrance_.emplace(TRY(Entrance::open(TRY(MeetingPlace::take(instance)), wake)));
  brain->files_ = TRY(FileDesk::open(wake));
  return brain;
}

// session_ reads hello_, so hello_ must be declared before it.
Brain::Brain(platform::Wake wake, mux_proto::ServerHello hello, StartProgram start_program)
    : wake_(std::move(wake)),
      hello_(std::move(hello)),
      session_(hello_.instance_uuid, std::move(start_program)) {}

void Brain::run() {
  while (order_ != Order::Stop) {
    // Set anew for each turn, because a failed exchange writes the present order into it.
    Order upgrade = Order::Upgrade;
    // Clears the order only if it is still Upgrade. A plain store could wipe out a Stop that came
    // in between.
    if (order_.compare_exchange_strong(upgrade, Order::None)) {
      for (const auto& client : clients_) client->dismiss_for_upgrade();
    }
    take_turn();
  }
  say_goodbye();
}

void Brain::take_turn() {
  Instant now = Instant::clock::now();
  Waiting waiting;
  waiting.until(session_.reap(now));
  waiting.add(wake_.descriptor().number(), POLLIN);
  for (const auto& client : clients_) {
    waiting.add(client->descriptor().number(), client->wanted_events());
  }
  // Requests change the session's own list.
  const std::vector<std::shared_ptr<Pane>> panes = session_.panes();
  for (const auto& pane : panes) {
    Pane::Wanted wanted = pane->wanted(now);
    // Three entries for each pane, wanted or not, because the loop below takes three.
    waiting.add(wanted.output, POLLIN);
    waiting.add(wanted.terminal, POLLOUT);
    waiting.add(wanted.end, POLLIN);
    waiting.until(wanted.time);
    waiting.stay_awake_until(wanted.echo_until);
  }
  waiting.wait();
  now = Instant::clock::now();

  if (waiting.next()) wake_.take();
  for (const auto& client : clients_) {
    // Errors and hang-ups count as well as input: read() has to find out about them. Room for
    // writing alone needs nothing here, since write() runs in each turn.
    if (waiting.next() & ~POLLOUT) client->read(now);
  }
  for (const auto& pane : panes) {
    // Taken one by one into variables, because the order in which arguments are evaluated isn't
    // fixed.
    short output = waiting.next();
    short terminal = waiting.next();
    pane->serve(static_cast<short>(output | terminal), waiting.next(), now);
  }
  while (auto reply = files_->take_reply()) {
    // The client may have left while the file desk was at work; its reply is then dropped.
    auto asker = std::ranges::find(clients_, reply->client, &Client::number);
    if (asker != clients_.end()) (*asker)->send_frames(reply->frame);
  }
  session_.remove_ended();
  publish();
  // After publish(), so the events of this turn leave without another poll().
  for (const auto& client : clients_) client->write(now);
  std::erase_if(clients_, [&](const auto& client) {
    const bool is_gone = client->is_gone(now);
    if (is_gone) files_->client_left(client->number());
    return is_gone;
  });
  // Only now may clients_ grow: until here it has to match the order in which descriptors were
  // added.
  greet_callers();
}

void Brain::greet_callers() {
  Host& host = *this;
  while (auto socket = entrance_->take_caller()) {
    if (!socket->set_blocking(false)) continue;
    // Numbers only go up, so a late file reply can't reach a newer client.
    clients_.push_back(std::make_unique<Client>(*std::move(socket), ++last_client_, host));
  }
}

void Brain::answer(Client& client, mux_proto::Request request) {
  if (is_file_request(request.method)) return files_->ask(client.number(), std::move(request));
  // Who asks for a terminal through a gateway gets it where somebody sat last.
  if (!client.login.empty()) session_.login = client.login;
  Answer answer;
  if (request.method == "space.drop") {
    const std::string* action = request.params.find_string("action");
    // Only "prepare" is checked against the session. If that fails, the client hears so at once;
    // otherwise the file desk does the work.
    answer = action && *action == "prepare" ? check_drop(session_, hello_.boot_id, request.params)
                                            : true;
    if (answer) return files_->ask(client.number(), std::move(request));
  } else if (request.method == "session.subscribe") {
    // Sends what is pending to the earlier followers first. The state below contains it already,
    // so the new one must not get it again as a delta.
    publish();
    client.follows_session = true;
    answer = session_.state();
  } else {
    answer = answer_request(session_, request.method, request.params);
  }
  client.send_frames(reply_frame(request.id, std::move(answer)));
}

/// Tells everybody who follows the session what changed in it.
void Brain::publish() {
  std::optional<json::Value> delta = session_.take_delta();
  if (!delta) return;
  // Encoded once for all followers. The number goes up only when something has changed.
  std::string event = mux_proto::encode_control(
      mux_proto::Event{++last_event_, "session.delta", *std::move(delta)});
  for (const auto& client : clients_) {
    if (client->follows_session) {
      client->send(mux_proto::control_stream, mux_proto::Control{event});
    }
  }
}

void Brain::say_goodbye() {
  constexpr std::string_view reason = "the brain was stopped";
  entrance_->close();
  session_.end_all(std::string(reason));
  Instant now = Instant::clock::now();
  for (const auto& client : clients_) {
    client->write(now);
    client->dismiss(reason);
  }
  // Shells save their history, and clients hear the reason.
  while (true) {
    now = Instant::clock::now();
    for (const auto& client : clients_) client->write(now);
    std::erase_if(clients_, [&](const auto& client) { return client->is_gone(now); });
    std::optional<Instant> next = session_.reap(now);
    // Done only when the session has nothing left to wait for and the last client is gone.
    if (!next && clients_.empty()) return;
    // Without descriptors poll() just sleeps: until the session's next deadline or, if there is
    // none, for 10 ms before the clients are tried again.
    poll(nullptr, 0, platform::poll_timeout(next.value_or(now + std::chrono::milliseconds(10))));
  }
}

}  // namespace brain
