// What the pages of a real server do there, from the first look at its key on.
#include "corvel/provision/testing/owned_server.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <iterator>
#include <thread>

#include "corvel/connect/pair_as_owner.h"
#include "corvel/server_jobs/run_admin_request.h"
#include "corvel/servers/profile_changes.h"
#include "corvel/servers/ssh_route.h"
#include "platform/os/environment.h"
#include "platform/os/testing/stand_in.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::Not;
using Request = AdminRequest;

constexpr char unknown[] = "Результат не подтверждён. Обновите состояние сервера перед повтором.";

// Runs admin requests against a real server, with a config folder for each test. run() keeps the
// outcome, and action() looks for the next request in it, so a test walks from page to page as a
// user would.
struct OwnedServerPages : testing::Test {
  void SetUp() override {
    auto started = OwnedServer::start();
    if (!started) GTEST_SKIP() << started.error().text;
    server.emplace(*std::move(started));
  }

  /// What is to be read then.
  std::string run(Request request, std::stop_token stop = {}) {
    // Replaces the outcome, so actions of an earlier page must be taken out before the next run.
    // An outcome that is neither a failure nor a page, such as PairedRoute, reads as an empty
    // text.
    outcome = run_admin_request(config.path(), ServerWork(), request, stop);
    if (auto* failed = std::get_if<Failed>(&outcome)) return failed->text;
    auto* page = std::get_if<ManagePage>(&outcome);
    if (!page) return "";
    std::string text = page->title;
    for (const PageLine& line : page->lines) text += "\n" + line.text;
    for (const PageAction& action : page->actions) text += "\n[" + action.label + "]";
    return text;
  }
  /// Of the page that was shown last.
  Request action(std::string_view label) {
    // std::get throws if the last outcome wasn't a page. The beginning of a label is enough, and
    // the first action that matches is taken.
    for (const PageAction& action : std::get<ManagePage>(outcome).actions)
      if (action.label.starts_with(label)) return action.request;
    ADD_FAILURE() << "there is no action " << label;
    return {};
  }
  void save() { saved = add_management_profile(config.path(), server->route(), {}).value(); }
  /// As the user agrees to it.
  base::Result<> pair() {
    // OpenSessions answers an unpaired profile with a page; its action then yields a PairedRoute
    // that carries pairing. For a profile that is paired already the first request gives no page
    // to act on.
    run({Request::OpenSessions{saved.route.id}});
    run(action("Подключить"));
    auto* route = std::get_if<PairedRoute>(&outcome);
    if (!route || !route->pairing) return base::fail(base::ErrorKind::Other, "no way to pair");
    return pair_as_owner(config.path(), *route->pairing, {});
  }

  testing::TempFolder config;
  std::optional<OwnedServer> server;
  profile::Entry saved;
  AdminOutcome outcome;
};

TEST_F(OwnedServerPages, LeadFromTheServersKeyToATerminalAndBackToNone) {
  const profile::Address route = server->route();
  EXPECT_THAT(
      run({Request::CheckKey{.instance = "main", .target = route.target, .port = route.port}}),
      AllOf(HasSubstr(route.key.fingerprint), HasSubstr("[Доверять и проверить]")));
  EXPECT_THAT(run(action("Доверять")), HasSubstr("Профиль SSH сохранён"));
  saved = read_management_profiles(config.path())->entries.at(0);
  // The UID isn't part of the request above; it is known once the server was looked at with the
  // agreed key.
  EXPECT_EQ(saved.route.uid, 1000u);

  const Request sessions{Request::OpenSessions{saved.route.id}};
  EXPECT_THAT(run(sessions), HasSubstr("Подключить эту Corvel"));
  auto paired = pair();
  ASSERT_TRUE(paired) << paired.error().text;
  run(sessions);
  ASSERT_TRUE(std::holds_alternative<PairedRoute>(outcome));
  EXPECT_FALSE(std::get<PairedRoute>(outcome).pairing);

  EXPECT_THAT(run({Request::Refresh{saved.route.id}}),
              AllOf(HasSubstr("Управление Headless"), HasSubstr("[Открыть сессии]")));
  const Request revoke = action("Отозвать");
  EXPECT_THAT(run(revoke), AllOf(HasSubstr("Отозвать доступ"), HasSubstr("Это ваша Corvel.")));
  EXPECT_THAT(run(action("Подтвердить")),
              AllOf(HasSubstr("Доступ этой Corvel отозван."), HasSubstr("устройства: 0")));
  EXPECT_TRUE(check_saved_profile(config.path(), saved)) << "as it was before it was paired";
}

TEST_F(OwnedServerPages, AnotherLoginMustLeadToTheSameGateway) {
  server->start_brain();
  save();
  ASSERT_TRUE(pair());
  // Pairing has changed the stored profile, so the copy from save() is out of date and must be
  // read again before it serves as replace.
  saved = find_management_profile(config.path(), saved.route.id).value();
  Request::CheckKey change{.alias = "build",
                           .instance = "main",
                           .target = saved.route.target,
                           .replace = saved,
                           .port = saved.route.port};
  run({change});
  // Kept to be run three times: with the gateway dead, with it back, and once more after it has
  // succeeded.
  const Request save = action("Проверить и сохранить");

  server->signal_gateway("KILL");
  EXPECT_THAT(run(save), Not(HasSubstr("сохранён")));
  EXPECT_TRUE(check_saved_profile(config.path(), saved));
  server->start_gateway();
  EXPECT_THAT(run(save), AllOf(HasSubstr("Профиль SSH сохранён"), HasSubstr("Профиль SSH: build")));
  EXPECT_TRUE(find_ssh_route(config.path(), saved.route.id)) << "it stays paired";

  // The request still names the old profile in replace. The run before has stored another one, so
  // the same request can't be used twice.
  EXPECT_EQ(run(save), "Профиль SSH изменён или недоступен. Откройте список заново.");
}

/// Has room for everything but the key that a gateway issues.
struct NoRoomForKeys : platform::Disk {
  base::Result<size_t> write(const platform::File& file, std::string_view bytes) override {
    // The token field gives away the write that holds the issued key. Other writes reach the disk,
    // so pairing gets as far as keeping the key.
    if (bytes.contains("\"token\":"))
      return base::fail(base::ErrorKind::DiskFull, "No space left on device");
    return Disk::write(file, bytes);
  }
};

TEST_F(OwnedServerPages, AKeyThatCannotBeKeptLeavesTheServerUnpaired) {
  save();
  {
    NoRoomForKeys disk;
    platform::StandIn<platform::Disk> in_force(disk);
    auto paired = pair();
    ASSERT_FALSE(paired);
    EXPECT_EQ(paired.error().text, "Не удалось сохранить профиль управления");
  }
  EXPECT_TRUE(check_saved_profile(config.path(), saved));
  auto paired = pair();
  EXPECT_TRUE(paired) << paired.error().text;
}

/// Nobody else's folders lie there, for as long as the object lives.
struct OwnScratch {
  // The members are initialized before this body runs, so before holds the value that the process
  // came with.
  OwnScratch() { setenv("TMPDIR", folder.path().c_str(), 1); }
  ~OwnScratch() { before ? setenv("TMPDIR", before->c_str(), 1) : unsetenv("TMPDIR"); }

  const std::optional<std::string> before = platform::environment_variable("TMPDIR");
  testing::TempFolder folder;
};

/// What this process has beside itself: programs, threads and the folders that programs run in.
struct Surroundings {
  static size_t count(const std::filesystem::path& folder) {
    return static_cast<size_t>(std::distance(std::filesystem::directory_iterator(folder), {}));
  }
  // Linux lists child processes per thread, so the PIDs in every thread's children file are added
  // up.
  static size_t count_programs() {
    size_t programs = 0;
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
      std::ifstream children(thread.path() / "children");
      programs += static_cast<size_t>(
          std::distance(std::istream_iterator<int>(children), std::istream_iterator<int>()));
    }
    return programs;
  }

  size_t programs = count_programs();
  size_t threads = count("/proc/self/task");
  // TMPDIR must be set, which an OwnScratch made earlier sees to.
  size_t folders = count(getenv("TMPDIR"));
};

TEST_F(OwnedServerPages, AfterAFailureNobodyClaimsToKnow) {
  const OwnScratch scratch;
  save();
  ASSERT_TRUE(pair());
  saved = find_management_profile(config.path(), saved.route.id).value();
  run({Request::Refresh{saved.route.id}});
  run(action("Разрешить чтение"));
  const Request confirm = action("Подтвердить");

  struct Case {
    const char* what;
    std::function<void(std::stop_source&)> strike;
  };
  // The killed gateway stands last, as nothing starts it again within the loop.
  const Case cases[] = {
      {"the user leaves the page", [](std::stop_source& page) { page.request_stop(); }},
      {"the connection is cut",
       [&](auto&) { server->run("kill -KILL $(ps -o ppid= -C python3)"); }},
      {"the gateway is killed", [&](auto&) { server->signal_gateway("KILL"); }},
  };
  const Surroundings before;
  for (const Case& c : cases) {
    // A stopped gateway doesn't answer, so the request hangs on the server until the strike.
    server->signal_gateway("STOP");
    std::stop_source page;
    // Needs a thread of its own: a deferred call would first run in get(), and the wait below for
    // python3 on the server wouldn't end.
    auto told = std::async(std::launch::async, [&] { return run(confirm, page.get_token()); });
    while (server->run("pgrep -c python3 || true").starts_with('0')) continue;
    c.strike(page);
    // get() also waits for the run to end, and only then is outcome free to be used by the next
    // one.
    EXPECT_EQ(told.get(), unknown) << c.what;
    // It would wait there for a while.
    server->run("pkill python3; while pgrep python3 >/dev/null; do :; done");
  }
  // A thread may take a moment to end. The gateway's own connection is gone with it.
  while (Surroundings().threads > before.threads) std::this_thread::yield();
  const Surroundings after;
  EXPECT_LE(after.programs, before.programs);
  EXPECT_LE(after.folders, before.folders);

  server->start_gateway();
  // A new gateway process doesn't make the old request valid again. The user needs a fresh page,
  // which still offers the permission.
  EXPECT_EQ(run(confirm), unknown) << "it was another run that the user looked at";
  EXPECT_THAT(run({Request::Refresh{saved.route.id}}), HasSubstr("[Разрешить чтение"));
}

}  // namespace
}  // namespace corvel
