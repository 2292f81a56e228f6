// A whole brain with real shells, and clients that reach it as Corvel does.
#include "peers/brain/brain.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <thread>

#include "base/base64.h"
#include "headless/mux/local_mux.h"
#include "headless/mux/open_pane.h"
#include "headless/session/session_state.h"
#include "headless/terminal/glass_pane.h"
#include "headless/terminal/terminal_text.h"
#include "peers/brain/shell.h"
#include "platform/os/child.h"
#include "platform/os/local_brain.h"
#include "platform/os/network.h"
#include "platform/os/testing/stand_in.h"
#include "testing/home.h"

namespace brain {
namespace {

using base::Instant;
using headless::GlassPane;
using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr const char* instance = "test";

// Tries the condition about every 2 ms for up to 20 seconds. The brain runs on its own thread and
// the shells are processes, so what a test waits for comes at no fixed time. The condition runs on
// the test's thread, often many times, so whatever it does besides looking must bear repeating.
bool await(const std::function<bool()>& condition) {
  for (Instant end = Instant::clock::now() + seconds(20); Instant::clock::now() < end;) {
    if (condition()) return true;
    std::this_thread::sleep_for(milliseconds(2));
  }
  return false;
}

// Holds the terminal's lock for the whole loop, so the rows belong to one moment. Blank rows at
// the end are cut: "a\n\n\n" has its last other character at 0 and becomes "a". If there is
// nothing but newlines, npos + 1 wraps to 0 and the text is empty. A text that is expected to end
// in a newline therefore needs something on a later row.
std::string text_of(GlassPane& pane) {
  std::string text;
  auto terminal = pane.terminal().lock();
  for (int row = 0; row < terminal->term().lines(); ++row) {
    text += headless::row_text(terminal->term(), row) + "\n";
  }
  return text.substr(0, text.find_last_not_of('\n') + 1);
}

// Reports the failure itself, with the whole screen, so callers may ignore the result. The failure
// isn't fatal and the test goes on.
bool shows(GlassPane& pane, std::string_view text) {
  bool shown = await([&] { return text_of(pane).contains(text); });
  if (!shown) ADD_FAILURE() << "\"" << text << "\" is missing in:\n" << text_of(pane);
  return shown;
}

/// One program that is connected, as Corvel is.
struct Deck {
  // Works as soon as Brain::start() has returned, even if run() hasn't begun. The channel has no
  // bound because only ItsDeltasLeadToItsState reads `notices`; elsewhere they just pile up.
  Deck() {
    auto socket = headless::connect_local_mux(instance).value().socket;
    auto [sender, receiver] = base::channel<headless::ConnectionNotice>(base::unbounded);
    notices = std::move(receiver);
    host.connection = headless::MuxConnection::connect(
                          headless::socket_transport(std::move(socket)),
                          mux_proto::ClientHello::create(instance), std::move(sender))
                          .value();
  }

  // A failed request comes back as a JSON string with the error's text, while the replies that the
  // tests look into are objects. So object() tells whether a request worked, and string() gives
  // the text to compare, such as "not_found: ".
  json::Value ask(std::string_view method, json::Value params) {
    auto reply = host.connection->request(method, std::move(params), seconds(20));
    return reply ? *reply : json::Value(reply.error().text());
  }
  /// The pane of a new space.
  std::string create_space() {
    return *ask("space.create", json::Object{{"label", "Work"}})
                .find("root_pane")
                ->find_string("pane_id");
  }
  // Claims the size for this client, so the shell's terminal takes it over from whoever had it
  // before. Waits for the attached stream before it returns, and replaces `opened`, so that type()
  // reaches the pane that was opened last.
  std::shared_ptr<GlassPane> open(const std::string& pane, headless::PaneSize size = {}) {
    auto wake = std::make_shared<headless::WakeSignal>([] { return true; });
    auto mirror = std::make_shared<GlassPane>(headless::PaneIdentity{.pane_id = pane}, size.cols,
                                              size.rows, wake);
    opened = open_pane(host, mirror, pane, size, 1, headless::OpenSize::Claim).value();
    EXPECT_TRUE(await([&] { return mirror->attached_stream().has_value(); }));
    return mirror;
  }
  void type(std::string_view keys) { EXPECT_TRUE(opened.link->send_input(keys)); }

  base::Receiver<headless::ConnectionNotice> notices;
  // The connection is null until the constructor's body sets it. The resend store is shared, so
  // that a later Deck can take over the one of a Deck that lost its connection.
  headless::PaneHost host{nullptr, std::make_shared<headless::PaneRegistry>(),
                          std::make_shared<headless::ResendStore>()};
  headless::OpenedPane opened;  // the last one
};

struct BrainTest : testing::Test {
  // The two added variables are bait. STY tells of a terminal around the brain, and SSH_AGENT_PID
  // is what ATerminalOpensWhereItsUserSits expects to see until a login replaces it. Clients can
  // connect once start() is done, so nothing has to wait for the thread.
  BrainTest() {
    std::vector<std::string> environment = testing::shell_environment();
    environment.insert(environment.end(), {"STY=1.screen", "SSH_AGENT_PID=1"});
    brain = Brain::start(instance, start_shells(std::move(environment))).value();
    thread = std::thread([this] { brain->run(); });
  }
  // The thread uses `brain`, so it has to be joined before the members go, and run() returns only
  // when it is told to stop. Destroying a thread that is still joinable would end the whole
  // process.
  ~BrainTest() {
    brain->stop();
    thread.join();
  }

  // Declared first, so it is there before the brain starts and goes after the brain is gone.
  testing::Home home;
  std::unique_ptr<Brain> brain;
  std::thread thread;
};

TEST_F(BrainTest, ClientsShareAShellThatOutlivesThem) {
  auto first = std::make_unique<Deck>();
  std::string pane = first->create_space();
  auto shown = first->open(pane, {.cols = 60, .rows = 20});
  // The typed line is echoed on the screen too. The sum makes sure that a match is the shell's
  // answer: "42" isn't in what was typed. `stty size` names the rows first, so 60 columns and 20
  // rows give "20 60".
  first->type("echo $STY$TERM $((6 * 7)); stty size; pwd\n");
  shows(*shown, "xterm-256color 42\n20 60\n" + home.path() + "\n>");

  Deck second;
  // The second client gets to see what was printed before it came. Its claim of 50 by 10 changes
  // the one shell that both share, so the first client's mirror must shrink as well.
  auto shown_too = second.open(pane, {.cols = 50, .rows = 10});
  shows(*shown_too, "xterm-256color 42\n20 60");
  EXPECT_TRUE(await([&] { return shown->terminal().size().columns == 50; }));
  // From here on the first client is gone, and the shell must still answer the second at the size
  // that this one claimed.
  first->host.connection->shut_down();
  first.reset();
  second.type("clear; stty size\n");
  shows(*shown_too, "10 50\n>");
}

TEST_F(BrainTest, ATerminalOpensWhereItsUserSits) {
  // A program of its own, with its own environment, that asks for a terminal and tells its pane.
  constexpr const char* asker = R"py(
import re, socket, sys
brain = socket.socket(socket.AF_UNIX)
brain.connect(sys.argv[1])
brain.sendall(sys.stdin.buffer.read())
answer = b''
while not (pane := re.search(rb'"root_pane":{"pane_id":"(\w+)"', answer)):
    answer += brain.recv(4096) or sys.exit('no terminal')
print(pane[1].decode(), end='')
)py";
  // These bytes are made once, in the test's own process, and are the same in each case. Whatever
  // differs between the new shells must therefore come from the environment of the process that
  // connects, not from the hello.
  const std::string question =
      encode_frame(mux_proto::Hello{mux_proto::ClientHello::create(instance).to_json()}, 0) +
      encode_frame(mux_proto::Control{mux_proto::encode_control(mux_proto::Request{
                       .id = 1, .method = "space.create", .params = json::Object{}})},
                   mux_proto::control_stream);
  struct Case {
    const char* name;
    // The whole environment of the asking program, as it inherits nothing from the test.
    std::map<std::string, std::string> login;
    std::string found;
  };
  // The order matters, as a case can see what an earlier one left. The first gets the brain's own
  // agent, "1". The login with ":1" replaces the display and agent variables as a group, so the
  // "1" goes although it names no agent, and EDITOR isn't taken. LC_TIME holds for its own
  // terminal: "de" is gone in the fourth case. The last has neither display nor agent, so it finds
  // those of the fourth, "[:2  /agent ]", and its LC_TIME is ignored.
  const Case cases[] = {
      {"a gateway, before anybody came", {}, "[   1]"},
      {"a login", {{"DISPLAY", ":1"}, {"WAYLAND_DISPLAY", "w"}, {"EDITOR", "ed"}}, "[:1 w  ]"},
      {"the next one, in German", {{"DISPLAY", ":2"}, {"LC_TIME", "de"}}, "[:2   ]de"},
      {"one with an agent", {{"DISPLAY", ":2"}, {"SSH_AUTH_SOCK", "/agent"}}, "[:2  /agent ]"},
      {"a gateway", {{"EDITOR", "ed"}, {"LC_TIME", "de"}}, "[:2  /agent ]"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    auto program = platform::start_child({.program = "/usr/bin/python3",
                                          .arguments = {"-c", asker, brain->socket()},
                                          .environment = c.login,
                                          .inherits_environment = false,
                                          .input = platform::Stream::Pipe,
                                          .output = platform::Stream::Pipe,
                                          .error = platform::Stream::Inherited})
                       .value();
    ASSERT_TRUE(program.input->write_all(question));
    // Closes the pipe. The script reads its input to the end before it sends anything, so it would
    // wait forever if this stayed open.
    program.input.reset();
    std::string pane(100, '\0');
    pane.resize(program.output->read(pane).value());
    // The program that asked has printed the id as its last act. Its terminal must outlive it, so
    // that this client can open it.
    Deck client;
    auto shown = client.open(pane);
    client.type(
        "echo \"[$DISPLAY $WAYLAND_DISPLAY $SSH_AUTH_SOCK $SSH_AGENT_PID]$LC_TIME$EDITOR\"\n");
    // The newline proves that nothing follows the expected text, such as an EDITOR that shouldn't
    // have come along. It is found once the next prompt stands below.
    shows(*shown, c.found + "\n");
  }
}

TEST_F(BrainTest, ItsDeltasLeadToItsState) {
  Deck client;
  Instant now = Instant::clock::now();
  auto subscribe = [&] {
    return headless::SessionState::from_value(client.ask("session.subscribe", json::Object{}), "",
                                              now)
        .value();
  };
  // Flattens a state into one text, spaces first, then tabs, then panes. Comparing two of them
  // checks the order of the entries as well as their contents.
  auto picture = [](const headless::SessionState& state) {
    std::string text;
    auto snapshot = decode_session_states(state);
    for (const auto& space : snapshot->spaces) text += json::to_text(*space) + "\n";
    for (const auto& tab : snapshot->tabs) text += json::to_text(*tab) + "\n";
    for (const auto& pane : snapshot->panes) text += json::to_text(*pane) + "\n";
    return text;
  };
  // Taken before anything exists. From here on this copy changes through deltas alone, while
  // `fresh` is asked for anew each time.
  headless::SessionState followed = subscribe();
  EXPECT_EQ(followed.instance(), client.host.connection->server_hello().instance_uuid);

  json::Value created =
      client.ask("space.create", json::Object{{"cwd", home.path()}, {"label", "Work"}});
  EXPECT_TRUE(created.find("instead_of")->is_null());
  std::string space = *created.find("workspace")->find_string("workspace_id");
  std::string tab =
      *client.ask("tab.create", json::Object{{"space", space}}).find("tab")->find_string("tab_id");
  EXPECT_TRUE(client.ask("tab.rename", json::Object{{"tab", tab}, {"label", "Logs"}}).object());
  EXPECT_TRUE(
      client.ask("space.rename", json::Object{{"space", space}, {"label", "Play"}}).object());
  auto pane = client.open(*created.find("root_pane")->find_string("pane_id"));
  // Sets the title and reports a question. `exec` puts sleep in the shell's place, so no new
  // prompt follows and the session comes to rest before the two states are compared.
  client.type(
      "printf '\\033]0;A title\\a\\033]7501;state=blocked:kind=question\\a'; exec sleep 100\n");
  headless::SessionState fresh = subscribe();
  // The condition assigns `fresh`, so after the wait it is the very state that had the question in
  // it.
  EXPECT_TRUE(await([&] { return picture(fresh = subscribe()).contains(R"("kind":"question")"); }));

  // Goes by the revision rather than by a number of events, as one change may arrive in several
  // deltas. A delta that can't be applied fails the test, and so does a gap of 10 seconds.
  while (followed.revision() < fresh.revision()) {
    auto notice = client.notices.recv_until(Instant::clock::now() + seconds(10));
    ASSERT_TRUE(notice);
    auto& event = std::get<mux_proto::Event>(*notice);
    EXPECT_EQ(event.kind, "session.delta");
    EXPECT_TRUE(followed.apply_delta(event.data, now));
  }
  EXPECT_EQ(picture(followed), picture(fresh));
  for (const char* expected : {"Play", "Logs", "A title"}) {
    EXPECT_TRUE(picture(fresh).contains(expected)) << picture(fresh);
  }
}

TEST_F(BrainTest, WhatAProgramReportsEndsWithIt) {
  Deck client;
  auto shown = client.open(client.create_space());
  // Subscribes again for each look, so the answer is the brain's present state and not one put
  // together from deltas. There is one pane, so the first is the right one.
  auto told = [&] {
    json::Value session = client.ask("session.subscribe", json::Object{});
    return session.find("snapshot")->find("panes")->array()->front();
  };
  // Gives "none" if the pane has no program status. The local `pane` must stay until the return,
  // because the string belongs to it.
  auto state = [&] {
    json::Value pane = told();
    const std::string* state = pane.find("program_status")->find_string("state");
    return state ? *state : "none";
  };
  // Sends the keys and waits for the state. If the state is the expected one already, this returns
  // at the first look; where the keys must have taken effect, the tests wait for `at_prompt` or
  // `attention_rev` instead.
  auto type = [&](std::string_view keys, std::string_view expected) {
    client.type(keys);
    EXPECT_TRUE(await([&] { return state() == expected; })) << keys << " leads to " << state();
  };
  // It waits for a file with the name of its state.
  testing::write_file(home / "tell", R"(printf "\033]7501;state=$1\033\\"
until [ -e "$1" ]; do sleep 0.05 & wait; done)");
  // What Ctrl+C and Ctrl+Z send. The terminal turns them into signals for the program in front.
  constexpr const char *interrupt = "\x03", *suspend = "\x1a";

  // A report counts while its program is in front: suspending hides it and `fg` brings it back. A
  // typed line is the answer to it and ends it for good.
  type("sh tell blocked\n", "blocked");
  type(suspend, "none");
  type("fg\n", "blocked");
  type("yes\n", "none");
  // The state is "none" before and after both steps, so it can't show that they happened. Waiting
  // for the prompt to come and go does, and then the answered question must not have returned.
  client.type(suspend);
  EXPECT_TRUE(await([&] { return *told().find("at_prompt") == json::Value(true); }));
  client.type("fg\n");
  EXPECT_TRUE(await([&] { return *told().find("at_prompt") == json::Value(false); }));
  EXPECT_EQ(state(), "none") << "it has its answer";
  type(interrupt, "none");
  // The inner shell prints the report itself and lives on. `:` does nothing, so it is the typed
  // line that ends the report, not the end of a program.
  type("sh -i\n", "none");
  type("printf '\\033]7501;state=blocked\\a'\n", "blocked");
  type(":\n", "none");
  // Here the report reaches the terminal by way of `cat`, and must still count for the job in
  // front.
  type("sh tell working | cat\n", "working");
  type(interrupt, "none");
  type("exit\n", "none");

  // At the prompt, too, and each of its calls can be told from the one before.
  type("printf '\\033]7501;state=blocked\\a'\n", "blocked");
  const auto first_call = told().find("attention_rev")->u64();
  type(":\n", "none");
  type("printf '\\033]7501;state=blocked\\a'\n", "blocked");
  EXPECT_GT(told().find("attention_rev")->u64(), first_call);
  type("sleep 100\n", "none");
  type(interrupt, "none");

  testing::write_file(home / "ask",
                      R"(while printf "\033]7501;state=done\033\\"; do read answer; done)");
  type("sh ask\n", "done");
  // The script reports "done" again after each line it reads, so the state looks the same before
  // and after the answer. The growing `attention_rev` is what tells the second report from the
  // first.
  const auto first_question = told().find("attention_rev")->u64();
  client.type("yes\n");
  EXPECT_TRUE(await([&] { return told().find("attention_rev")->u64() > first_question; }));
  EXPECT_EQ(state(), "done");
  type(interrupt, "none");

  type("sh tell error\n", "error");
  // Lets the script end without a key being typed. Its error must then stand, even at the prompt,
  // until the person presses a key there; the empty line below does that.
  testing::write_file(home / "error", "");
  EXPECT_TRUE(await([&] { return *told().find("at_prompt") == json::Value(true); }));
  EXPECT_EQ(state(), "error") << "nobody knows yet";
  type("\n", "none");
}

TEST_F(BrainTest, AShellOnAnotherMachineIsToldApart) {
  // Files that are named there aren't here.
  testing::write_file(home / "ssh", R"(#!/bin/sh
printf "\033]7501;state=blocked\a"
read answer
read end)");
  // The shell can start the script by its path only if it may be executed.
  chmod((home / "ssh").c_str(), 0700);
  Deck client;
  auto shown = client.open(client.create_space());
  auto is_told = [&](std::string_view member) {
    return await([&] {
      return json::write(client.ask("session.subscribe", json::Object{})).contains(member);
    });
  };
  // The script connects to nothing, so it passes for a remote shell merely by how it is run. Its
  // second `read` keeps it in front after "yes": the status is then gone while `host_remote` still
  // holds. The empty line ends it, and the pane is local again.
  client.type("./ssh\n");
  EXPECT_TRUE(is_told(R"("host_remote":true)"));
  EXPECT_TRUE(is_told(R"("state":"blocked")"));
  client.type("yes\n");
  EXPECT_TRUE(is_told(R"("program_status":null)")) << "it may have ended long ago";
  EXPECT_TRUE(is_told(R"("host_remote":true)"));
  client.type("\n");
  EXPECT_TRUE(is_told(R"("host_remote":false)"));
}

TEST_F(BrainTest, OnlyWhatAPersonSawIsClosed) {
  Deck client;
  json::Value created = client.ask("space.create", json::Object{});
  std::string space = *created.find("workspace")->find_string("workspace_id");
  auto pane = client.open(*created.find("root_pane")->find_string("pane_id"));
  shows(*pane, ">");
  // With no tab named, the target is the whole space.
  json::Value target =
      json::Object{{"instance_uuid", client.host.connection->server_hello().instance_uuid},
                   {"space", space},
                   {"tab", nullptr}};
  auto preview = [&] { return client.ask("session.close_preview", target); };
  // Closes by the digest of a plan that was previewed before. The brain compares it with the
  // present state, so a plan that no longer fits closes nothing.
  auto close = [&](const json::Value& plan) {
    return client.ask("session.close_checked",
                      json::Object{{"target", target}, {"digest", *plan.find("digest")}});
  };
  // A plan taken while the shell was still starting would be outdated by the time it reached its
  // prompt.
  EXPECT_TRUE(await([&] { return json::write(preview()).contains(R"("status":"idle")"); }));
  json::Value plan = preview();
  EXPECT_EQ(plan.find("removes_space")->boolean(), true);

  client.type("printf '\\033]0;anna@laptop: ~/work\\007'; sleep 100\n");
  EXPECT_TRUE(await([&] { return json::write(preview()).contains(R"("status":"working")"); }));
  EXPECT_TRUE(await([&] { return json::write(preview()).contains(R"("anna@laptop: ~/work")"); }));
  // The second tab alone would make the old plan stale, as it never showed that pane. The refusal
  // must leave both panes in place, which the count of 2 below confirms.
  client.ask("tab.create", json::Object{{"space", space}});
  EXPECT_TRUE(close(plan).string()->starts_with("stale_plan: ")) << json::write(close(plan));
  // Until the second shell is at its prompt the plan changes.
  EXPECT_TRUE(await([&] { return json::write(preview()).contains(R"("status":"idle")"); }));
  // Previewed right before it is closed, so that the digest fits. The first shell is still busy
  // with `sleep`, which doesn't prevent the closing once the plan has shown it.
  EXPECT_EQ(close(preview()).find("panes")->array()->size(), 2);
  EXPECT_TRUE(await([&] { return pane->end_text() == "the session was closed"; }));
  EXPECT_TRUE(client.ask("session.close_preview", target).string()->starts_with("not_found: "));
  EXPECT_EQ(client.ask("session.open", {}),
            json::Value("unknown_verb: there is no request `session.open`"));
}

TEST_F(BrainTest, AShellThatEndsTakesItsTabAndSpaceAlong) {
  Deck client;
  auto pane = client.open(client.create_space());
  // The background `sleep` keeps the terminal open after the shell has gone, so the end of its
  // output can't be what tells that the shell ended. The last line must still arrive, although it
  // is looked for after the end.
  client.type("sleep 5 & echo last $((6 * 7)); exit 3\n");
  EXPECT_TRUE(await([&] { return pane->end_text().has_value(); }));
  EXPECT_EQ(pane->end_text(), "the shell has ended with code 3");
  shows(*pane, "last 42");
  json::Value state = client.ask("session.subscribe", json::Object{});
  for (const char* list : {"workspaces", "tabs", "panes"}) {
    EXPECT_TRUE(state.find("snapshot")->find(list)->array()->empty()) << json::write(state);
  }
  // The brain must go on when its last space is gone.
  client.open(client.create_space());
}

TEST_F(BrainTest, AShellThatWasKilledLeavesItsPaneAsleepUntilThatIsClosed) {
  Deck client;
  std::string pane_id = client.create_space();
  auto pane = client.open(pane_id);
  // A signal, unlike `exit`, isn't the person's wish to be done with the pane. So it stays in the
  // snapshot as dormant, and goes when it is closed by a plan like any other.
  client.type("kill -9 $$\n");
  EXPECT_TRUE(await([&] { return pane->end_text() == "the shell was killed"; }));
  auto snapshot = [&] { return *client.ask("session.subscribe", json::Object{}).find("snapshot"); };
  EXPECT_TRUE(json::write(snapshot()).contains(R"("dormant":true)"));

  json::Value target =
      json::Object{{"instance_uuid", client.host.connection->server_hello().instance_uuid},
                   {"space", *snapshot().find("workspaces")->array()->at(0).find("workspace_id")},
                   {"tab", nullptr}};
  json::Value plan = client.ask("session.close_preview", target);
  EXPECT_TRUE(json::write(plan).contains(R"("status":"dormant","dormant":true)"));
  client.ask("session.close_checked",
             json::Object{{"target", target}, {"digest", *plan.find("digest")}});
  EXPECT_TRUE(snapshot().find("panes")->array()->empty());
}

TEST_F(BrainTest, AFolderThatIsGoneIsNamed) {
  Deck client;
  std::string folder = home / "project";
  ASSERT_EQ(mkdir(folder.c_str(), 0700), 0);
  json::Value space = client.ask("space.create", json::Object{{"cwd", folder}});
  EXPECT_TRUE(space.find("instead_of")->is_null());
  // The first shell still sits in the folder, which now has another name. The space knows it by
  // its path, and that leads nowhere, so the new tab begins elsewhere and its reply names the
  // folder that was wanted.
  ASSERT_EQ(rename(folder.c_str(), (home / "moved").c_str()), 0);
  json::Value tab = client.ask(
      "tab.create", json::Object{{"space", *space.find("workspace")->find_string("workspace_id")}});
  EXPECT_EQ(*tab.find_string("instead_of"), folder);
}

TEST_F(BrainTest, WhoeverDeletesItsFolderFindsTheTerminalsAgain) {
  // This Deck is gone at the end of the line; the pane isn't.
  const std::string pane = Deck().create_space();
  std::filesystem::remove_all(home / ".local");
  // Removing the folder took the socket's path away. The brain has to notice by itself and put it
  // back, as nothing here tells it to, and the old pane must then be found there.
  EXPECT_TRUE(await([] { return headless::connect_local_mux(instance).has_value(); }));
  Deck().open(pane);
}

TEST_F(BrainTest, ADiskThatDoesNotAnswerHoldsUpNobodyWhoIsThere) {
  // Static, so that it outlives the test's body: a thread of the brain may still be in info()
  // then. Lookups of the socket's path hang until `answers` is true, and others go through as
  // usual. `is_asked` is set before the wait, so the test can tell that a thread is held up.
  static struct : platform::Disk {
    base::Result<platform::FileInfo> info(const platform::Place& place,
                                          platform::Links links) override {
      if (place.path.ends_with("brain.sock")) {
        is_asked = true;
        answers.wait(false);
      }
      return Disk::info(place, links);
    }
    std::atomic<bool> is_asked = false;
    std::atomic<bool> answers = false;
  } disk;
  Deck client;
  auto pane = client.open(client.create_space());
  // Set before the disk is in force. As it is static, a repeated run would otherwise begin with
  // the flags of the last one.
  disk.is_asked = disk.answers = false;
  platform::StandIn<platform::Disk> in_force(disk);
  // The test doesn't look the socket up after this point; the brain does so on its own. From then
  // on that lookup hangs, while keys and output must still get through.
  EXPECT_TRUE(await([] { return disk.is_asked.load(); }));
  client.type("echo still $((6 * 7))\n");
  shows(*pane, "still 42");
  // The value has to change before the notification, since a woken waiter looks at it again and
  // would go back to sleep. Without this the held thread would never end.
  disk.answers = true;
  disk.answers.notify_all();
}

TEST_F(BrainTest, AnUpgradeLosesAndRepeatsNoKey) {
  Deck before;
  std::string pane_id = before.create_space();
  auto pane = before.open(pane_id);
  // `cat` writes down exactly the lines that reach the terminal, and with the echo off they don't
  // fill the screen. `exit` waits on the same line, so the shell ends as soon as `cat` does.
  before.type("stty -echo; cat > typed; exit\n");
  shows(*pane, "cat > typed");
  std::string expected;
  // Adds each line to `expected` in the order of sending, whichever link it goes to. Sending must
  // succeed even when the connection is lost, as the keys are then kept for later.
  auto type = [&](headless::PaneLink& link, int from, int to) {
    for (int i = from; i < to; ++i) {
      std::string line = fmt::format("{}\n", i);
      expected += line;
      EXPECT_TRUE(link.send_input(line));
    }
  };
  type(*before.opened.link, 0, 500);
  brain->upgrade();
  // These lines race with the upgrade: some may arrive before it and others not. The next ten are
  // sent when the connection is surely lost.
  type(*before.opened.link, 500, 1000);
  EXPECT_TRUE(await([&] { return before.host.connection->is_lost(); }));
  EXPECT_TRUE(pane->is_input_paused());
  type(*before.opened.link, 1000, 1010);

  Deck after;
  // Has to come before open(), which is where the new link takes over the keys that the old one
  // couldn't deliver. They must go ahead of the lines from 1010 on.
  after.host.resend = before.host.resend;
  auto again = after.open(pane_id);
  type(*after.opened.link, 1010, 1500);
  // Ctrl+D at the start of a line ends the input of `cat`. The shell exits after it, so once the
  // end is seen the file is complete.
  after.type("\x04");
  EXPECT_TRUE(await([&] { return again->end_text().has_value(); }));
  std::string typed = testing::read_file(home / "typed");
  // The first place where the texts differ. If `typed` merely stops too early this is its size,
  // for which substr() still gives an empty text.
  auto place = std::ranges::mismatch(typed, expected).in1 - typed.begin();
  EXPECT_TRUE(typed == expected) << "wrong from here on: " << typed.substr(place, 40);
}

TEST_F(BrainTest, NothingThatAClientSendsHarmsTheOthers) {
  Deck good;
  auto pane = good.open(good.create_space());
  const std::string hello =
      encode_frame(mux_proto::Hello{mux_proto::ClientHello::create(instance).to_json()}, 0);
  // Opens stream 2, on which the later cases send their broken frames.
  const std::string open = encode_frame(mux_proto::Open{R"({"pane":"p3"})"}, 2);
  struct Case {
    const char* name;
    std::string bytes;
    std::string answer;
  };
  // The length over the limit is in the last four of its nine bytes, lowest first: 1, 0, 0, 2 is 1
  // + 2 * 16777216 = 33554433. The string is given its size because it has zeros in it. The byte
  // 0xff can't occur in UTF-8. Two credits of ~0U add up to more than 32 bits hold, so a plain sum
  // would wrap around.
  const Case cases[] = {
      {"garbage", "GET / HTTP/1.1\r\n\r\n", "over the limit"},
      {"no hello first", open, "a frame came before the hello"},
      {"a hello in no JSON", encode_frame(mux_proto::Hello{"{"}, 0), "unreadable hello"},
      {"a version from the future", encode_frame(mux_proto::Hello{R"({"proto":[3,0]})"}, 0),
       "the other side speaks 3.0"},
      {"a length over the limit", hello + std::string("\2\0\0\0\x21\1\0\0\2", 9),
       "a frame of 33554433 bytes is over the limit"},
      {"a kind that nobody knows", hello + mux_proto::encode_raw_frame(2, 7, ""), "0x07"},
      {"a record that ends early", hello + open + mux_proto::encode_raw_frame(2, 35, "abc"),
       "ended before its gen"},
      {"text in no UTF-8", hello + open + mux_proto::encode_raw_frame(2, 34, "12345678\1\xff"),
       "is not UTF-8"},
      {"half a frame",
       hello + open + encode_frame(mux_proto::Input{9, "echo never\n"}, 2).substr(0, 25), ""},
      {"a request in no JSON", hello + encode_frame(mux_proto::Control{"{"}, 1), ""},
      {"a pane that isn't there", hello + encode_frame(mux_proto::Open{R"({"pane":"x"})"}, 9),
       "there is no pane `x`"},
      {"all credit there is",
       hello + open + encode_frame(mux_proto::Credit{~0U}, 2) +
           encode_frame(mux_proto::Credit{~0U}, 2),
       ""},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    auto socket =
        platform::network().connect(brain->socket(), Instant::clock::now() + seconds(5)).value();
    (void)socket.write_all(c.bytes);
    // Tells the brain that nothing more will come, while its answer can still be read. Without
    // this a case that breaks no rule could keep the connection open, and the loop below would
    // wait forever.
    socket.shut_down(platform::Socket::Ways::Sending);
    std::string answer;
    std::array<char, 4096> buffer;
    // A failed read counts as the end, since the brain may drop a connection abruptly. What came
    // before is still checked.
    for (size_t count; (count = socket.read(buffer).value_or(0)) > 0;)
      answer.append(buffer.data(), count);
    // The brain's first line must come whatever the client sent, garbage included.
    EXPECT_TRUE(answer.starts_with(mux_proto::first_line));
    EXPECT_TRUE(answer.contains(c.answer)) << answer;
  }
  // One brain has been through all the cases by now. The good client's shell must still work, and
  // the half frame must not have typed its part of a command.
  good.type("echo still $((6 * 7))\n");
  shows(*pane, "still 42");
  EXPECT_FALSE(text_of(*pane).contains("never"));
}

TEST_F(BrainTest, FilesAreShownButLinksAreNot) {
  Deck client;
  testing::write_file(home / "notes.txt", "hello");
  ASSERT_EQ(symlink("notes.txt", (home / "link").c_str()), 0);
  // A path that leads nowhere is a proper reply without a kind, not an error. Errors come back as
  // JSON text, with their quotes.
  auto stat = [&](const std::string& path) {
    json::Value reply = client.ask("fs.stat", json::Object{{"path", path}});
    if (!reply.object()) return json::write(reply);
    EXPECT_EQ(reply.find("safe_preview")->boolean(), true);
    const std::string* kind = reply.find_string("kind");
    return *reply.find_string("path") + " " + (kind ? *kind : "missing");
  };
  EXPECT_EQ(stat("~"), home.path() + " dir");
  EXPECT_EQ(stat(home / "notes.txt"), home / "notes.txt file");
  EXPECT_EQ(stat(home / "link"), home / "link link");
  EXPECT_EQ(stat(home / "nothing/here"), home / "nothing/here missing");
  EXPECT_EQ(stat("notes.txt"), R"("failed: the path is not absolute")");

  auto read = [&](const std::string& name, int limit) {
    return json::write(
        client.ask("fs.preview", json::Object{{"path", home / name}, {"limit", limit}}));
  };
  // The data is in Base64: "aGVsbG8=" is "hello", and with a limit of 1 "aA==" is "h". The size
  // stays that of the whole file, 5, so a client can tell how much is left out.
  EXPECT_EQ(read("notes.txt", 100),
            R"({"safe_preview":true,"size":5,"truncated":false,"data":"aGVsbG8="})");
  EXPECT_EQ(read("notes.txt", 1),
            R"({"safe_preview":true,"size":5,"truncated":true,"data":"aA=="})");
  // The target can be read under its own name, but a link to it is refused rather than followed.
  EXPECT_TRUE(read("link", 100).starts_with(R"("failed: )")) << read("link", 100);
  EXPECT_TRUE(read("", 100).starts_with(R"("failed: )")) << read("", 100);
}

TEST(Shells, BeginInAServiceAsAfterALogin) {
  const testing::Home home;
  // Different login shells read different files, so the test doesn't depend on which one the user
  // has.
  for (const char* profile : {".bash_profile", ".profile", ".zprofile"})
    std::ofstream(home / profile) << "greeting=hello\n";
  std::vector<std::string> environment = testing::shell_environment();
  // What a service manager would leave in the environment, and a SHELL that isn't the one to be
  // started.
  environment.insert(environment.end(), {"ONDREL_MANAGED=1", "INVOCATION_ID=7", "SHELL=/bin/old"});
  // Child processes inherit it, so the shell would have 0077 if nothing set it anew.
  umask(077);  // its unit's
  auto shell = start_shells(std::move(environment))("", {}, {}).value();
  // Prints nothing if SHELL is still the old one. `${INVOCATION_ID-no}` gives "no" only if the
  // variable is unset. The greeting proves that a profile was read, and the "\r" expected below is
  // what the terminal puts before a newline.
  ASSERT_TRUE(
      shell->write("[ $SHELL = /bin/old ] || echo $greeting $(umask) ${INVOCATION_ID-no}\n"));
  std::string text;
  // Each try adds what it reads to `text`, so an answer that arrives in pieces is found too. A
  // read that fails adds nothing.
  EXPECT_TRUE(await([&] {
    std::array<char, 4096> buffer{};
    text.append(buffer.data(), shell->read(buffer).value_or(0));
    return text.contains("hello 0022 no\r");
  })) << text;
}

TEST(MeetingPlace, BelongsToOneBrainAndIsPrivate) {
  testing::TempFolder home;
  // The place is derived from the home folder, so this has to come before brain_place().
  setenv("HOME", home.path().c_str(), 1);
  platform::BrainPlace where = platform::brain_place(instance);
  ASSERT_TRUE(platform::create_folders(where.private_folders.back()));
  // Leftovers that take() must cope with: a folder that others can look into, and a plain file
  // where the socket belongs. Both must be private afterwards.
  chmod(where.private_folders.back().c_str(), 0755);
  testing::write_file(where.socket, "left by a brain that was killed");
  {
    auto place = MeetingPlace::take(instance);
    ASSERT_TRUE(place) << place.error().text;
    EXPECT_EQ(platform::disk().info(where.private_folders.back())->mode, 0700);
    EXPECT_EQ(platform::disk().info(where.socket)->mode, 0600);
    EXPECT_EQ(MeetingPlace::take(instance).error().text, "a brain 'test' is running already");
    // Other instances are independent. This place is given up again at the end of the line.
    EXPECT_TRUE(MeetingPlace::take("other"));
  }
  // The first place went with its block, so the instance is free again.
  EXPECT_TRUE(MeetingPlace::take(instance));

  {
    auto place = MeetingPlace::take(instance);
    std::filesystem::remove(where.socket);
    const platform::ManualClock clock;
    base::Error error = MeetingPlace::take(instance, clock).error();
    // The kind matters to `brain --background`, which takes Exists for success because a brain is
    // there to be used. This one holds the instance but can't be reached, so the error names its
    // process instead, which here is the test itself.
    EXPECT_NE(error.kind, base::ErrorKind::Exists) << "nobody can use it";
    EXPECT_TRUE(error.text.ends_with(fmt::format(": kill {}", getpid()))) << error.text;
    // renew() must restore the socket alone as well as the whole folder. Afterwards others are
    // again told that a brain is running.
    for (const std::string& gone : {where.socket, where.private_folders.back()}) {
      std::filesystem::remove_all(gone);
      EXPECT_TRUE(place->renew());
      EXPECT_EQ(MeetingPlace::take(instance).error().text, "a brain 'test' is running already");
    }

    // With the folder gone, another brain can take the instance first. The older one must then
    // fail to renew rather than push it out, but may try again, and succeeds once the faster one
    // is gone.
    std::filesystem::remove_all(where.private_folders.back());
    {
      auto faster = MeetingPlace::take(instance);
      EXPECT_EQ(place->renew().error().text, "a brain 'test' is running already");
    }
    EXPECT_TRUE(place->renew());
  }

  // The system's text says "File exists", yet the kind must not be Exists, or `brain --background`
  // would report a running brain where there is none.
  std::string taken = platform::brain_place("taken").private_folders.back();
  testing::write_file(taken, "a file");
  base::Error error = MeetingPlace::take("taken").error();
  EXPECT_EQ(error.text, taken + ": File exists");
  EXPECT_NE(error.kind, base::ErrorKind::Exists) << "no brain runs there";
}

}  // namespace
}  // namespace brain
