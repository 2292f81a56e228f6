// Questions of an owner: to a server that answers what the test wants, and to a real one.
#include "corvel/owner/owner_session.h"

#include <gtest/gtest.h>

#include <thread>

#include "corvel/owner/fetch_owner_state.h"
#include "corvel/provision/provision_target.h"
#include "corvel/provision/testing/owned_server.h"
#include "corvel/servers/profile_changes.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

namespace owner = headless::owner;
using base::Result;
using headless::profile::Entry;

// A session that no longer fits its profile gives `stale` as long as nothing was sent. Once a
// change is on its way, the same cause gives `unknown`.
constexpr char stale[] = "Профиль SSH изменён или недоступен. Откройте список заново.";
constexpr char unknown[] = "Результат не подтверждён. Обновите состояние сервера перед повтором.";

// Success becomes a word, so that one EXPECT_EQ covers both outcomes and prints the error text
// when it fails.
std::string text_of(const auto& result) {
  return result ? "fine" : result.error().text;
}
// Has to match the text that Caller::ask formats. When a whole search fails, the version in it is
// 1, the last one tried.
std::string not_confirmed(int version) {
  return "Не удалось подтвердить owner/" + std::to_string(version) +
         ". Проверьте службу или обновите шлюз через «Служба и обновления».";
}

/// A server that speaks versions up to `newest`.
struct OwnerSessions : testing::Test {
  // Profile and server agree on instance and port, and the fingerprint has the 64 hex digits that
  // confirm_server demands. Tests then break one of these at a time. The login and uid aren't
  // root's, or no request would be encoded.
  OwnerSessions() {
    entry = add_management_profile(config.path(),
                                   {.uid = 1000,
                                    .target = {.host = "far", .port = 22, .login = "deck"},
                                    .key = nobodys_host_key(),
                                    .instance = "main",
                                    .port = 7000},
                                   {})
                .value();
    server.instance = "main";
    server.boot = "boot";
    server.port = 7000;
    server.address = "127.0.0.1";
    server.fingerprint = std::string(64, 'a');
  }

  // The order matters: a call is recorded first, then during_call may change the server, and only
  // then is the answer chosen. So failed calls count in `asked`, and during_call already sees the
  // current one there.
  Result<std::string> answer(const RemoteCall& call) {
    // Skips the first line, which holds the login and uid.
    std::string_view request = call.request.substr(call.request.find('\n') + 1);
    asked.emplace_back(request);
    if (during_call) during_call();
    if (broken) return std::unexpected(*broken);
    if (garbage) return *garbage;
    uint64_t version = json::parse(request)->find("version")->u64().value();
    // The error number 1 stands for a relay that ran without getting an answer. For a look, ask()
    // turns such an error into an unconfirmed one, which starts the fallback to older versions.
    if (version > newest) return base::fail(base::ErrorKind::Other, "Ошибка команды SSH (1)", 1);
    if (version == 1) return json::to_text(owner::ResponseV1{1, server, {}});
    if (version == 2)
      return json::to_text(
          owner::Response{2, {.server = server, .revision = 4}, owner::Message{"hello"}});
    return json::to_text(owner::ResponseV3{3, {.server = server, .revision = 4}, owner::Done()});
  }
  Result<OpenedOwner> open() {
    return open_owner_session(run, config.path(), entry.route.id, stop.get_token());
  }
  // Runs an action in the given session, which may be older than the server's present state. The
  // boot comes from the session, so ask() accepts the request and the test reaches the server's
  // answer.
  std::string ask(const OwnerSession& session, owner::OwnerAction action) {
    owner::OwnerRequest request{
        .instance = "main", .boot = session.boot, .revision = 4, .action = std::move(action)};
    auto reply = run_owner_request(run, session, config.path(), request, stop.get_token());
    // Whatever version was spoken, the caller must get the form of version 3.
    if (reply) EXPECT_EQ(reply->version, 3);
    return text_of(reply);
  }

  // Reads the fixture on each call, so a test can change the server between two calls or during
  // one.
  RunOnServer run = [this](const RemoteCall& call) { return answer(call); };
  testing::TempFolder config;
  Entry entry;
  owner::AdminSnapshot server;
  // With 0 the server understands no version at all.
  uint64_t newest = 3;
  // While this is set, every call fails with it. The tests give it no error number, so a look
  // passes its text on unchanged.
  std::optional<base::Error> broken;
  std::optional<std::string> garbage;
  std::function<void()> during_call;
  std::stop_source stop;
  // The requests without their identity line, one for each call, so the size is also the number of
  // calls.
  std::vector<std::string> asked;
};

TEST_F(OwnerSessions, SpeakTheNewestVersionThatTheServerKnows) {
  const char* names[] = {"owner/1 (базовый режим)", "owner/2 (режим совместимости)", "owner/3"};
  server.devices = {{.id = "laptop", .corvel = true}};
  // The member itself is the loop variable, so each round turns the fake into a server of that
  // version.
  for (newest = 1; newest <= 3; ++newest) {
    asked.clear();
    auto opened = open();
    ASSERT_TRUE(opened) << opened.error().text;
    EXPECT_EQ(owner_session_lines(opened->session)[3],
              std::string("Протокол управления: ") + names[newest - 1]);
    // A server of version 2 is asked 3, 2 and 3 again, which makes 5 - 2 = 3 calls. One of version
    // 1 is asked 3, 2, 1 and 3, which makes 4.
    EXPECT_EQ(asked.size(), newest == 3 ? 1 : 5 - newest);
    EXPECT_EQ(opened->reply.version, 3);
    // Version 1 has no revision, and the upgraded reply has 1 in its place.
    EXPECT_EQ(opened->reply.snapshot.revision, newest == 1 ? 1 : 4);
    EXPECT_EQ(opened->session.boot, "boot");
    if (newest == 1) EXPECT_EQ(opened->reply.snapshot.devices.at(0).device.id, "laptop");
    if (newest == 2) EXPECT_EQ(std::get<owner::Message>(opened->reply.result).message, "hello");
  }
  newest = 0;
  EXPECT_EQ(text_of(open()), not_confirmed(1));
}

TEST_F(OwnerSessions, HearTheWholeStateOfAGatewayThatIsStillStarting) {
  for (size_t missed : {1, 2}) {
    asked.clear();
    // With missed = 1 the question in version 3 fails, version 2 is answered, and the repeated
    // version 3 succeeds. With missed = 2 the first two fail, version 1 is answered, and version 3
    // follows.
    during_call = [&] { newest = asked.size() > missed ? 3 : 0; };
    auto opened = open();
    ASSERT_TRUE(opened) << opened.error().text;
    EXPECT_EQ(opened->session.protocol, OwnerProtocol::V3);
    EXPECT_EQ(opened->reply.snapshot.revision, 4);
  }
}

TEST_F(OwnerSessions, TellWhyTheServerCouldNotBeReached) {
  broken = base::Error{.text = "SSH: истекло время ожидания"};
  EXPECT_EQ(text_of(open()), broken->text);
  // An unreachable server is no sign of an older version, so it is asked once and not three times.
  EXPECT_EQ(asked.size(), 1);
}

TEST_F(OwnerSessions, OldServersAreAskedOnlyWhatTheyKnow) {
  // Two sessions are opened with older servers, and then the server learns version 3. The refusals
  // below therefore come from the session's protocol and not from the server.
  newest = 2;
  OwnerSession second = open()->session;
  newest = 1;
  OwnerSession first = open()->session;
  newest = 3;
  asked.clear();
  const owner::Device other{.id = "phone"};
  EXPECT_EQ(ask(second, owner::UpdateDevice()),
            "Эта функция требует обновления Headless (owner/3).");
  EXPECT_EQ(ask(first, owner::TestModel()),
            "Эта функция требует обновления Headless во вкладке «Служба» (owner/3).");
  // `full` is set, so what version 1 refuses here is the device, which isn't marked as corvel.
  EXPECT_EQ(ask(first, owner::Access{owner::access::Decide{.allow = true, .full = true}}),
            "Одобрение этого устройства требует обновления Headless (owner/2+).");
  EXPECT_EQ(ask(first, owner::Access{owner::access::Files{other, true}}),
            "Файловый доступ для не-Corvel устройств требует обновления Headless (owner/2+).");
  // All four were refused on the client's side, without a call.
  EXPECT_TRUE(asked.empty());

  EXPECT_EQ(ask(second, owner::TestModel()), "fine");
  // Revoking works for a device of another kind even in version 1, unlike approving it or giving
  // it files.
  EXPECT_EQ(ask(first, owner::Access{owner::access::Revoke{other}}), "fine");
  // The request was made for version 3 and goes out with version 2 and its revision. The one in
  // version 1 below has no revision.
  EXPECT_EQ(
      asked[0],
      R"({"version":2,"instance":"main","boot":"boot","revision":4,"action":{"action":"test_model"}})");
  EXPECT_EQ(asked[1],
            R"({"version":1,"instance":"main","boot":"boot","action":{"action":"revoke","device":)"
            R"({"id":"phone","name":"","corvel":false,"rights":"","files":"","guard":""}}})");
}

TEST_F(OwnerSessions, BelieveOnlyTheServerThatTheyWereOpenedWith) {
  const OwnerSession session = open()->session;
  const owner::AdminSnapshot good = server;
  // Each entry breaks a different part of confirm_server: the run, an empty boot, the instance,
  // the port, another certificate, and a fingerprint of 63 digits.
  const std::function<void()> changes[] = {
      [&] { server.boot = "another"; },
      [&] { server.boot = ""; },
      [&] { server.instance = "second"; },
      [&] { server.port = 7001; },
      [&] { server.fingerprint = std::string(64, 'b'); },
      [&] { server.fingerprint.pop_back(); },
  };
  for (size_t i = 0; i < std::size(changes); ++i) {
    // Without this reset the changes would add up, and a later one could pass because of an
    // earlier one.
    server = good;
    changes[i]();
    EXPECT_EQ(ask(session, owner::TestModel()), unknown) << i;
  }
  server = good;
  for (const char* text : {"", "{}", "null", "<html>"}) {
    garbage = text;
    EXPECT_EQ(ask(session, owner::TestModel()), unknown) << text;
    // For each text, all versions are tried in vain, so the error names version 1.
    EXPECT_EQ(text_of(open()), not_confirmed(1)) << text;
  }
  garbage.reset();
  broken = base::Error{.text = "SSH: истекло время ожидания"};
  // The same error that a look shows as it is must become `unknown` for a change, as the change
  // may have arrived.
  EXPECT_EQ(ask(session, owner::TestModel()), unknown);
}

TEST_F(OwnerSessions, EndWhenTheProfileChanges) {
  OwnerSession session = open()->session;
  asked.clear();
  // Saves another alias while the request is under way: the check before sending passes, and the
  // one after the answer fails.
  during_call = [&] {
    Entry renamed = session.profile;
    renamed.alias = "far";
    ASSERT_TRUE(save_management_profile_locked(config.path(), session.profile, renamed));
  };
  EXPECT_EQ(ask(session, owner::TestModel()), unknown) << "changed while the server was asked";
  during_call = {};
  // Now the first check fails already, so nothing is sent and the count below stays at 1.
  EXPECT_EQ(ask(session, owner::TestModel()), stale);
  EXPECT_EQ(asked.size(), 1);
  // open() reads the renamed profile afresh, so `stale` comes from the stop request here. As this
  // is a look, the check's own error is shown.
  during_call = [&] { stop.request_stop(); };
  EXPECT_EQ(text_of(open()), stale);
}

TEST_F(OwnerSessions, OnePlainQuestionNeedsNoSession) {
  // Uses the same fake server, but without an OwnerSession, so the boot is whatever the test
  // passes.
  auto fetch = [&](std::string boot, owner::Action action) {
    return text_of(
        fetch_owner_state(run, entry.route, std::move(boot), std::move(action), stop.get_token()));
  };
  const std::string invalid = "Недопустимый ответ службы Headless";
  EXPECT_EQ(fetch("", owner::ReadSnapshot()), "fine");
  EXPECT_EQ(asked.at(0),
            R"({"version":1,"instance":"main","boot":"","action":{"action":"snapshot"}})");
  // This and the next two are refused before a call: a look with a boot, a change without one, and
  // files for a device that isn't marked as corvel.
  EXPECT_EQ(fetch("boot", owner::ReadSnapshot()), invalid);
  EXPECT_EQ(fetch("", owner::Revoke()), invalid);
  EXPECT_EQ(fetch("boot", owner::SetFiles()), invalid) << "not for a client of another kind";
  EXPECT_EQ(fetch("boot", owner::Invite()), unknown) << "the answer has no invitation";
  // The request names another run than the one that answers, and a change can't be believed then.
  EXPECT_EQ(fetch("older", owner::Revoke()), unknown);
  EXPECT_EQ(fetch("boot", owner::Revoke()), "fine");
  server.instance = "second";
  // The wrong instance gives a look its own error text, where a change would give `unknown`.
  EXPECT_EQ(fetch("", owner::ReadSnapshot()), invalid);
  // The stop arrives after the change was sent, so its result is unknown. It stays requested, and
  // the look after it is refused before it is sent.
  during_call = [&] { stop.request_stop(); };
  EXPECT_EQ(fetch("boot", owner::Revoke()), unknown);
  EXPECT_EQ(fetch("", owner::ReadSnapshot()), "Операция отменена");
}

// ---- A real server ----

struct RealOwner : testing::Test {
  // Where no server can be started the test is skipped, and its body doesn't run without a server.
  void SetUp() override {
    auto started = OwnedServer::start();
    if (!started) GTEST_SKIP() << started.error().text;
    server.emplace(*std::move(started));
    entry = add_management_profile(config.path(), server->route(), {}).value();
  }
  // Goes through the overload that sets up SSH itself. A default stop token can never be stopped.
  Result<OpenedOwner> open() { return open_owner_session(config.path(), entry.route.id, {}); }
  /// Waits until the server runs the program that passes the request on to its gateway.
  void await_relay() {
    while (server->run("pgrep -fx '.*ondrel-gateway owner' || true").empty()) continue;
  }
  // Sends the revision that `opened` has seen, so a second call with the same `opened` is based on
  // an outdated state.
  std::string rename_server(const OpenedOwner& opened) {
    auto reply = run_owner_request(opened.session, config.path(),
                                   {.instance = "main",
                                    .boot = opened.session.boot,
                                    .revision = opened.reply.snapshot.revision,
                                    .action = owner::SetServerPrefs{{.display_name = "Build"}}},
                                   {});
    return text_of(reply);
  }

  testing::TempFolder config;
  std::optional<OwnedServer> server;
  Entry entry;
};

TEST_F(RealOwner, IsAnsweredByTheGatewayThatRuns) {
  RunOnServer run = run_over_ssh().value();
  ProvisionTarget target = provision_target(entry.route);
  // The probe gets no uid and has to find out the 1000 that is expected below.
  target.uid.reset();
  auto probe = run_probe_op(run, target, {});
  ASSERT_TRUE(probe) << probe.error().text;
  EXPECT_EQ(probe->uid, 1000);
  EXPECT_TRUE(probe->running && probe->linger);
  EXPECT_EQ(probe->summary, "Existing unmanaged installation, not on PATH; gateway 0.6.0");

  auto opened = open();
  ASSERT_TRUE(opened) << opened.error().text;
  EXPECT_EQ(opened->session.protocol, OwnerProtocol::V3);
  EXPECT_EQ(rename_server(*opened), "fine");
  // `opened` still holds the revision from before the first rename.
  EXPECT_EQ(rename_server(*opened), unknown) << "the state has moved on";
  auto again = open();
  EXPECT_EQ(again->reply.snapshot.prefs.display_name, "Build");

  server->signal_gateway("KILL");
  // SSH and the relay still work without the gateway, so each version is tried, and the text is
  // that of version 1 and not a connection error.
  EXPECT_EQ(text_of(open()), not_confirmed(1));
  EXPECT_EQ(run_probe_op(run, target, {})->running, false);
  server->start_gateway("--owner 2");
  // `again` has the boot of the run that was killed, which the new run doesn't share.
  EXPECT_EQ(rename_server(*again), unknown) << "another run of the gateway";
  EXPECT_EQ(open()->session.protocol, OwnerProtocol::V2);
}

TEST_F(RealOwner, LearnsNothingOfAChangeWhenTheGatewayDies) {
  OpenedOwner opened = open().value();
  // A suspended gateway can't answer, so the request is surely pending when the other thread sees
  // the relay and kills the gateway.
  server->signal_gateway("STOP");
  std::jthread killer([&] {
    await_relay();
    server->signal_gateway("KILL");
  });
  EXPECT_EQ(rename_server(opened), unknown);
  // The thread must be done before the next start, or its signal could hit the new gateway.
  killer.join();
  server->start_gateway();
  // The name is still empty after the restart, so the lost change was neither kept nor repeated.
  EXPECT_EQ(open()->reply.snapshot.prefs.display_name, "") << "it was sent again";
}

TEST_F(RealOwner, IsCalledOffAtOnce) {
  OpenedOwner opened = open().value();
  server->signal_gateway("STOP");
  std::stop_source stop;
  // Declared after `stop`, so this thread is joined before the stop source that it uses is
  // destroyed.
  std::jthread back([&] {
    await_relay();
    stop.request_stop();
  });
  // The gateway stays suspended, so only the stop request can end this wait early.
  auto reply = open_owner_session(config.path(), entry.route.id, stop.get_token());
  // The text comes from the SSH call itself, and a requested stop also keeps older versions from
  // being tried.
  EXPECT_EQ(text_of(reply), "SSH: операция отменена");
  server->signal_gateway("CONT");
}

}  // namespace
}  // namespace corvel
