// The client's workers, a gateway and brains with real shells: pairing, machines, and somebody who
// types while things go wrong.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <deque>
#include <filesystem>
#include <fstream>
#include <future>
#include <sstream>
#include <thread>

#include "corvel/backend/open_session.h"
#include "corvel/backend/session_text.h"
#include "corvel/connect/fleet_worker.h"
#include "corvel/connect/headless_worker.h"
#include "corvel/connect/open_worker.h"
#include "corvel/connect/restore_worker.h"
#include "corvel/connect/ssh_pairing.h"
#include "corvel/servers/pairing.h"
#include "corvel/servers/pool_file.h"
#include "corvel/ssh/testing/ssh_server.h"
#include "headless/attachments/attachment_store.h"
#include "peers/gateway/gateway.h"
#include "peers/gateway/testing/running_brain.h"
#include "testing/home.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using gateway::Gateway;
using gateway::RunningBrain;
using headless::FarWss;
using headless::FleetPlace;

/// A window with one terminal, and somebody who types into it whatever the connection does.
class Person {
 public:
  explicit Person(WorkerHandle worker) : worker_(std::move(worker)) {}

  /// Takes the next event. False when there is none in time.
  bool look(std::chrono::milliseconds patience = 10s);
  /// Waits until the terminal takes input. False when the worker has given up.
  bool await_terminal() {
    // Each turn takes one event. The loop also stops when look() finds nothing for ten seconds, so
    // false may mean a standstill, with `ended` still empty.
    while (!can_type() && ended.empty() && look()) {
    }
    return can_type();
  }
  std::string await_end() {
    while (ended.empty() && look()) {
    }
    return ended;
  }

  /// Kept while the terminal is away.
  void type(std::string text) {
    // Queued before the events are read, because reading them may bring back older input, which
    // take_back() puts in front, or a new terminal, which sends the queue. Sent straight to the
    // session, this text could overtake what was typed earlier.
    typed_.push_back(std::move(text));
    while (look(0ms)) {
    }
    send_typed();
  }

  WorkerHandle& worker() { return worker_; }
  const SessionEvent::TerminalOpened& terminal() const { return *terminal_; }

  /// What was read besides the terminal.
  std::vector<std::string> statuses;
  std::string note;
  std::string ended;

 private:
  // `terminal_` stays set when its connection breaks, so the connection itself is asked.
  bool can_type() const { return terminal_ && !terminal_->brain->connection->is_lost(); }
  void send_typed();
  /// What came too late for a connection was typed before all that waits.
  void take_back(const base::Receiver<FarCommand>& commands);
  void take(WorkerEvent event);
  void take(SessionEvent event);

  WorkerHandle worker_;
  std::optional<WorkerEvent::Attached> session_;
  std::optional<SessionEvent::TerminalOpened> terminal_;
  std::deque<std::string> typed_;
};

bool Person::look(std::chrono::milliseconds patience) {
  base::Instant deadline = std::chrono::steady_clock::now() + patience;
  do {
    // The worker goes first, so a loss and the commands it returns are known before more session
    // events are taken. The body runs once even for a patience of 0ms, which is how type() drains
    // what is waiting.
    if (auto event = worker_.events.try_recv()) return take(*std::move(event)), true;
    if (session_) {
      if (auto event = session_->events.recv_until(std::chrono::steady_clock::now() + 1ms))
        return take(*std::move(event)), true;
    } else {
      std::this_thread::sleep_for(1ms);
    }
  } while (std::chrono::steady_clock::now() < deadline);
  return false;
}

void Person::take(WorkerEvent event) {
  if (auto* status = std::get_if<WorkerEvent::Status>(&event.what)) {
    statuses.push_back(status->text);
    take_back(status->commands);
  } else if (auto* failed = std::get_if<WorkerEvent::Failed>(&event.what)) {
    ended = failed->text;
    take_back(failed->commands);
  } else {
    // After a loss `terminal_` still belongs to the old connection, so can_type() stays false
    // until the new session opens its terminal.
    session_ = std::get<WorkerEvent::Attached>(std::move(event.what));
  }
}

void Person::take(SessionEvent event) {
  // The queue may still hold events from before the loss. A terminal taken from them could not be
  // typed into, and an Attach would go to a dead session.
  if (session_->brain->connection->is_lost()) return;
  if (auto* opened = std::get_if<SessionEvent::TerminalOpened>(&event.what)) {
    terminal_ = std::move(*opened);
    send_typed();
  } else if (auto* listed = std::get_if<SessionEvent::SessionsListed>(&event.what)) {
    note = listed->note;
    // A note, such as the one about another brain in place of the old one, holds back the
    // attaching, and the test can read it.
    if (note.empty()) session_->commands.send({FarCommand::Attach{}});
  }
}

void Person::send_typed() {
  // Input goes out with the key of the terminal that is open now, whichever was open when it was
  // typed. can_type() is asked again for each piece, so a loss halfway leaves the rest in the
  // queue.
  for (; can_type() && !typed_.empty(); typed_.pop_front())
    session_->commands.send({FarCommand::Input{terminal_->key(), typed_.front()}});
}

void Person::take_back(const base::Receiver<FarCommand>& commands) {
  size_t count = 0;
  while (commands) {
    auto command = commands.try_recv();
    if (!command) break;
    // The index counts up so that returned input keeps its order: 3 and 4 put before a waiting 5
    // give 3, 4, 5, where inserting each at the front would give 4, 3, 5. Commands other than
    // input are dropped.
    if (auto* input = std::get_if<FarCommand::Input>(&command->what))
      typed_.insert(typed_.begin() + count++, std::move(input->bytes));
  }
}

struct FarServers : testing::Test {
  FarServers() { start_gateway(); }
  void start_gateway(std::string folder = "gateway") {
    // The old gateway must let go of the port before the new one binds it. The first start asks
    // for port 0, any free one; later starts reuse the port it got, so clients find the same
    // address again.
    gateway.reset();
    gateway = Gateway::start({.folder = home / folder,
                              .port = port,
                              .instance = "one",
                              .machines = {{"Second", "two", 3}}})
                  .value();
    port = gateway->address().port;
    address = gateway->address().text();
  }

  /// Comes with an invitation, and waits to be let in.
  Person knock() {
    auto invitation =
        headless::parse_pairing_text(gateway->invite(gateway::Invitation::Shared).value()).value();
    Person person(spawn_pairing_worker(invitation, config));
    // The second status says that the client is waiting to be let in, which is the state that the
    // callers want to answer or disturb.
    while (person.statuses.size() < 2 && person.look()) {
    }
    return person;
  }
  /// Somebody at the gateway lets the client in, and the brain beside it is reached.
  Person pair() {
    Person person = knock();
    gateway->answer(gateway::Answer::Allow, 10s);
    person.await_terminal();
    // Read back from the list that the client wrote, so `server` has the id under which tests open
    // or forget it. If pairing failed the list may be empty, and `server` stays blank.
    std::vector<Server> servers = read_server_list(config).value();
    if (!servers.empty()) server = servers.front();
    return person;
  }
  Person open(const headless::SourceKind& source) {
    return Person(open_worker(source, config).value());
  }

  /// What `cat` has got, a line each, once the last one is there.
  std::vector<std::string> typed(const std::string& last) {
    std::vector<std::string> lines;
    for (int i = 0; i < 10'000; ++i) {
      // Read anew each turn, as `cat` is still writing. 10,000 turns of at least 1 ms give it ten
      // seconds or more.
      std::istringstream text(testing::read_file(home / "typed"));
      lines.clear();
      for (std::string line; std::getline(text, line);) lines.push_back(line);
      if (!lines.empty() && lines.back() == last) return lines;
      std::this_thread::sleep_for(1ms);
    }
    ADD_FAILURE() << last << " has not arrived";
    return lines;
  }

  /// Pastes a picture there, and looks for it where the terminal's programs would.
  void expect_picture_arrives(const Person& person) {
    // The length 8 is given because the literal begins with a zero byte, where a plain conversion
    // to a string would stop.
    const std::string png =
        std::string(headless::png_start) + "----IHDR" + std::string("\0\0\0\3\0\0\0\2", 8);
    const auto& terminal = person.terminal();
    auto receipt = terminal.brain->connection->side_handle()->store(
        terminal.glass->attached_stream().value(), png, [] { return true; });
    ASSERT_TRUE(receipt) << receipt.error().text;
    EXPECT_EQ(testing::read_file(home / ".ondrel-paste-v1/" + *receipt + ".png"), png);
  }

  testing::Home home;
  std::string config = home / "config";
  uint16_t port = 0;
  std::string address;
  std::unique_ptr<Gateway> gateway;
  Server server;
};

constexpr char cancelled[] = "Подключение отменено или сервер забыт";

TEST_F(FarServers, AfterPairingTheServerIsInTheListAndOpensWithItsKey) {
  RunningBrain brain("one");
  Person person = pair();
  ASSERT_TRUE(person.ended.empty()) << person.ended;
  EXPECT_EQ(person.statuses,
            (std::vector<std::string>{"Подключение к " + address + "…",
                                      address + " · Ожидание допуска на сервере…"}));
  EXPECT_EQ(std::get<Server>(person.worker().target()->server), server);
  EXPECT_TRUE(connection_has_access(*person.terminal().brain->connection));
  expect_picture_arrives(person);

  Person again = open(FarWss{server.id});
  ASSERT_TRUE(again.await_terminal()) << again.ended;
  EXPECT_EQ(again.terminal().key().pane.target, "far:" + server.id);
  expect_picture_arrives(again);
  auto more = again.terminal().brain->connection->side_handle()->as_tunnel();
  ASSERT_TRUE(more) << more.error().text;
  EXPECT_TRUE(greet_brain(*more, "main"));

  // Another window forgets the server.
  ASSERT_TRUE(forget_server_record(config, server.id));
  // Nobody tells these two workers directly; both have to learn from the changed list that their
  // server is gone.
  EXPECT_EQ(again.await_end(), cancelled);
  EXPECT_EQ(person.await_end(), cancelled);
}

TEST_F(FarServers, WhatIsTypedArrivesOnceOrNotAtAll) {
  RunningBrain brain("one");
  Person person = pair();
  ASSERT_TRUE(person.ended.empty()) << person.ended;
  person.type("stty -echo; cat > typed\n");
  int next = 0;
  auto type_up_to = [&](int end) {
    // The end is left out: type_up_to(50) types 0 to 49. A millisecond between lines lets the
    // typing run on while connections break and return.
    for (; next < end; std::this_thread::sleep_for(1ms)) person.type(fmt::format("{}\n", next++));
  };
  type_up_to(50);
  brain->upgrade();
  type_up_to(100);
  // The old connection may look alive for a moment after the upgrade, and await_terminal() would
  // be content with it, so the loss is awaited first.
  while (person.statuses.back() != address + " · Связь потеряна. Повтор №1" && person.look()) {
  }
  ASSERT_TRUE(person.await_terminal()) << person.ended;
  type_up_to(150);
  // Once 149 has arrived, all earlier lines are through, so the next break can only lose numbers
  // from 150 on.
  typed("149");

  {
    // Somebody else writes the list of servers, which keeps nobody from coming back.
    auto lock = lock_server_list(config).value();
    gateway.reset();
    type_up_to(200);
    start_gateway();
    ASSERT_TRUE(person.await_terminal()) << person.ended;
  }
  EXPECT_EQ(person.statuses.back(), address + " · Связь потеряна. Повтор №2");
  type_up_to(250);

  std::vector<std::string> lines = typed("249");
  EXPECT_EQ(lines.at(149), "149") << "a brain that makes way for a newer one loses nothing";
  EXPECT_GT(lines.size(), 200) << "only what was on its way to the gateway may be lost";
  int before = -1;
  for (const std::string& line : lines) {
    // atoi() stops at the first character that is no digit, so a mangled line such as "12x" comes
    // back as "12" and differs. The next check allows gaps, but no number that is equal to or
    // smaller than the one before.
    EXPECT_EQ(line, std::to_string(std::atoi(line.c_str()))) << "typed in part";
    EXPECT_GT(std::atoi(line.c_str()), before) << "typed twice, or out of order";
    before = std::atoi(line.c_str());
  }
}

TEST_F(FarServers, NothingIsTypedForAnotherServerAtTheSameAddress) {
  RunningBrain brain("one");
  Person person = pair();
  ASSERT_TRUE(person.ended.empty()) << person.ended;
  // The port is the same, but another folder brings another certificate. The client ends instead
  // of trying again.
  start_gateway("stranger");
  EXPECT_EQ(person.await_end(), "Corvel gateway certificate not trusted; pair again");
}

TEST_F(FarServers, ABrainThatWasReplacedIsNotMistakenForTheOldOne) {
  auto brain = std::make_unique<RunningBrain>("one");
  Person person = pair();
  ASSERT_TRUE(person.ended.empty()) << person.ended;
  brain.reset();
  brain = std::make_unique<RunningBrain>("one");
  while (person.note.empty() && person.look()) {
  }
  EXPECT_EQ(person.note, session_text::other_instance);
}

TEST_F(FarServers, AKeyIsKeptEvenIfSomebodyElseIsWriting) {
  RunningBrain brain("one");
  Person person = knock();
  {
    auto lock = lock_server_list(config).value();
    gateway->answer(gateway::Answer::Allow, 10s);
    // Twice the usual patience, so a client that waited only that long for the lock would lose the
    // key it has just been given. The lock is released at the end of the block, before the
    // terminal is awaited.
    std::this_thread::sleep_for(2 * usual_patience);  // somebody with a slow disk
  }
  EXPECT_TRUE(person.await_terminal()) << person.ended;
}

TEST_F(FarServers, AKeyThatCannotBeKeptIsTold) {
  Person person = knock();
  // A directory where the list file belongs makes writing it fail, whatever rights the test runs
  // with.
  std::filesystem::create_directory(config + "/servers.json");
  gateway->answer(gateway::Answer::Allow, 10s);
  EXPECT_EQ(person.await_end(), "could not save the personal Corvel key");
}

TEST_F(FarServers, TheMachinesBehindAServerAreOpenedByTheirPlaceInItsList) {
  RunningBrain brain("one"), second("two");
  Person person = pair();
  ASSERT_TRUE(person.ended.empty()) << person.ended;
  auto parent = person.worker().target();
  auto catalog = list_fleet_machines(parent, {});
  ASSERT_TRUE(catalog) << catalog.error().text;
  ASSERT_EQ(catalog->places.size(), 2);

  auto worker = spawn_fleet_place_worker(parent, catalog->places[1], {});
  ASSERT_TRUE(worker) << worker.error().text;
  EXPECT_EQ(*worker->place(), (headless::Route{"two", 3}));
  Person guest(*std::move(worker));
  ASSERT_TRUE(guest.await_terminal()) << guest.ended;
  EXPECT_EQ(guest.terminal().brain->connection->server_hello().instance, "two");
  EXPECT_EQ(guest.statuses.front(), "Подключение к Second…");
  expect_picture_arrives(guest);

  auto source = std::make_shared<const headless::SourceKind>(FarWss{server.id});
  Person pooled = open(FleetPlace{source, "two"});
  ASSERT_TRUE(pooled.await_terminal()) << pooled.ended;
  EXPECT_EQ(open(FleetPlace{source, "three"}).await_end(), "Машина Fleet не найдена на сервере.");

  auto refusal = [&](headless::Route route) {
    // The revision has to match as well as the name: 2 for a machine that is at 3 means an
    // outdated catalog. The place "local" is refused with a different text.
    return spawn_fleet_place_worker(parent, {std::move(route), ""}, {}).error().text;
  };
  EXPECT_EQ(refusal({"two", 2}), "Corvel place changed; refresh the catalog");
  EXPECT_EQ(refusal({"local", 1}), "Машина изменилась. Обновите список.");
  std::stop_source stopped;
  stopped.request_stop();
  EXPECT_EQ(list_fleet_machines(parent, stopped.get_token()).error().text, cancelled);
}

TEST_F(FarServers, ATerminalIsRestoredOnlyBehindTheServerThatItWasOn) {
  RunningBrain brain("one"), second("two");
  Person person = pair();
  ASSERT_TRUE(person.ended.empty()) << person.ended;
  auto source = std::make_shared<const headless::SourceKind>(FarWss{server.id});
  Person machine = open(FleetPlace{source, "two"});
  ASSERT_TRUE(machine.await_terminal()) << machine.ended;

  auto remember = [](Person& person, const headless::SourceKind& source) {
    const auto& terminal = person.terminal();
    return resolve_resume_binding(person.worker(), source, false, *terminal.brain,
                                  terminal.row.pane_id);
  };
  auto on_server = remember(person, *source);
  auto on_machine = remember(machine, FleetPlace{source, "two"});
  ASSERT_TRUE(on_server && on_machine);
  EXPECT_EQ(on_machine->revision, 3);
  for (const ResumeBinding& binding : {*on_server, *on_machine}) {
    Person back(spawn_restore_worker(config, binding));
    ASSERT_TRUE(back.await_terminal()) << back.ended;
    EXPECT_TRUE(back.statuses.empty());
    EXPECT_EQ(back.terminal().row.pane_id, binding.pane);
    // The binding made from the restored window equals the one it came from, so a terminal can be
    // restored again and again.
    EXPECT_EQ(remember(back, binding.source), binding);
  }
  ResumeBinding changed = *on_server;
  // One changed bit in the digest is enough for a refusal, though server and pane are the same.
  changed.binding->front() ^= 1;
  EXPECT_EQ(Person(spawn_restore_worker(config, changed)).await_end(),
            "Не удалось восстановить прежний терминал. Выберите сервер.");
}

// ---- Over SSH ----

/// Every `ssh` that this process has started.
void kill_ssh() {
  // Linux lists children under the thread that started them, so all threads of the process have to
  // be asked.
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    std::ifstream children(thread.path() / "children");
    for (int id = 0; children >> id;) {
      std::string name;
      std::ifstream(fmt::format("/proc/{}/comm", id)) >> name;
      // `comm` holds the program's name, so other children are spared. SIGKILL leaves `ssh` no
      // chance to close its connection in an orderly way.
      if (name == "ssh") ::kill(id, SIGKILL);
    }
  }
}

struct SshServers : FarServers {
  void SetUp() override {
    auto started = SshServer::start();
    if (!started) GTEST_SKIP() << started.error().text;
    ssh.emplace(*std::move(started));
    ::setenv("TMPDIR", temporary.path().c_str(), 1);
    route.entry.route = {.id = std::string(32, 'a'),
                         .uid = 1000,
                         .target = ssh->target,
                         .key = ssh->key,
                         .instance = "one",
                         .port = port};
    // The entry itself has no pair yet, so the profile that is saved next still counts as
    // unpaired.
    route.gateway = {std::string(32, 'b'), gateway->address(), gateway->fingerprint()};
    save_profile();
  }
  void TearDown() override { ::unsetenv("TMPDIR"); }
  void save_profile() {
    auto lock = lock_server_list(config).value();
    ASSERT_TRUE(write_ssh_profiles_file(lock, {.entries = {route.entry}}));
  }
  base::Result<> pair_as_owner() {
    auto invitation =
        headless::parse_pairing_text(gateway->invite(gateway::Invitation::Owner).value()).value();
    // Called in the middle of pairing, when the client wants its request confirmed. Answering from
    // here plays the person at the gateway without a second thread.
    auto confirm = [this](const std::string&) -> base::Result<> {
      gateway->answer(gateway::Answer::Allow, 10s);
      return {};
    };
    return open_headless_ssh_session({{route, config}, invitation.token, confirm}, {});
  }

  testing::TempFolder temporary;
  std::optional<SshServer> ssh;
  SshRoute route;
};

TEST_F(SshServers, AreOpenedLikeAnyOtherOnceTheOwnerHasPairedThem) {
  RunningBrain brain("one");
  EXPECT_EQ(open(headless::FarSsh{route.entry.route.id}).await_end(),
            "Профиль SSH ещё не сопряжён для терминала.");
  auto paired = pair_as_owner();
  ASSERT_TRUE(paired) << paired.error().text;

  headless::FarSsh source{route.entry.route.id};
  Person person = open(source);
  ASSERT_TRUE(person.await_terminal()) << person.ended;
  std::string label = fmt::format("deck@127.0.0.1:{} · one:{}", ssh->target.port, port);
  EXPECT_EQ(person.statuses.front(), "Подключение к " + label + "…");
  // TMPDIR points to this folder, so anything the live connection had left lying there would show
  // up.
  EXPECT_TRUE(std::filesystem::is_empty(temporary.path())) << "the client may end at any time";
  expect_picture_arrives(person);
  kill_ssh();
  // The second status is the loss. Waiting for it keeps await_terminal() from taking the old
  // connection for the new one.
  while (person.statuses.size() < 2 && person.look()) {
  }
  EXPECT_EQ(person.statuses.back(), label + " · Связь потеряна. Повтор №1");
  ASSERT_TRUE(person.await_terminal()) << person.ended;

  auto binding = resolve_resume_binding(person.worker(), source, false, *person.terminal().brain,
                                        person.terminal().row.pane_id);
  ASSERT_TRUE(binding);
  Person back(spawn_restore_worker(config, *binding));
  ASSERT_TRUE(back.await_terminal()) << back.ended;

  // Another window changes the profile.
  route.entry.route.target.login = "stranger";
  save_profile();
  // Both are connected when the login changes, and both end instead of going on with the old
  // profile. The restored one reports it in the words of a failed restore.
  EXPECT_EQ(person.await_end(), cancelled);
  EXPECT_EQ(back.await_end(), "Не удалось восстановить прежний терминал. Выберите сервер.");
}

TEST_F(SshServers, ALoginThatIsRefusedIsNotTriedAgain) {
  // Saved before pairing, so the very first login is refused. The call has to come back with the
  // error rather than stay in a loop of retries.
  route.entry.route.target.login = "stranger";
  save_profile();
  auto paired = pair_as_owner();
  ASSERT_FALSE(paired);
  EXPECT_TRUE(paired.error().text.starts_with("Вход по ключу отклонён.")) << paired.error().text;
}

}  // namespace
}  // namespace corvel
