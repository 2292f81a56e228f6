// The pages of a managed service, against a server that keeps its state and does as it is asked.
#include <gtest/gtest.h>

#include <functional>

#include "base/json/record.h"
#include "base/sha256.h"
#include "corvel/provision/server_programs.h"
#include "corvel/server_jobs/server_work.h"
#include "corvel/server_jobs/trust_server.h"
#include "corvel/servers/ssh_profiles.h"
#include "corvel/ssh/testing/ssh_server.h"
#include "headless/release/testing/release_folder.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using base::Result;
using headless::ReleaseFolder;
using headless::service::Managed;
using headless::service::State;
using namespace headless::admin;

// Plays both ends: `server` answers remote calls from `state`, while open() and go_on() walk the
// pages as a user would. Tests change `state` directly to make the server differ from what a page
// has shown. Every op but "inspect" moves the guard, so a plan made before another change no
// longer fits.
class ManagedServer : public testing::Test {
 protected:
  ManagedServer() {
    entry.route = {.id = std::string(32, 'a'),
                   .uid = 1000,
                   .target = {.host = "far", .port = 22, .login = "deck"},
                   .key = nobodys_host_key(),
                   .instance = "main",
                   .port = 27027};
    EXPECT_TRUE(
        write_ssh_profiles_file(lock_server_list(config.path()).value(), {.entries = {entry}}));
    // The uid has to be that of the route: with 1001 the answer would be refused. There is no
    // managed service until install() is called.
    state.probe = {.uid = 1000, .arch = ReleaseFolder::arch(), .linger = true, .summary = "idle"};
    state.details.emplace().guard = std::string(64, '0');
  }

  // ---- The server ----

  void install(const std::string& version, const std::string& generation) {
    state.probe.installed = state.probe.managed = true;
    state.probe.gateway = "/home/deck/gateway";
    state.details->version = version;
    state.details->managed = Managed{.autostart = "enabled",
                                     .generation = generation,
                                     .channel = "Official",
                                     .verified = true,
                                     .phase = "idle"};
    // Comes last, as the live snapshot copies the version set above.
    set_running(true);
  }
  void set_running(bool is_running) {
    state.probe.running = is_running;
    // A stopped service has no live snapshot: `running` turned off with the snapshot left in place
    // counts as no answer.
    state.details->live.reset();
    if (!is_running) return;
    state.details->live = headless::owner::AdminSnapshot{.boot = "b",
                                                         .instance = "main",
                                                         .version = state.details->version,
                                                         .address = "127.0.0.1",
                                                         .port = 27027,
                                                         .fingerprint = std::string(64, 'f'),
                                                         .mux_ready = true,
                                                         .mux_version = state.details->version};
  }
  // Changes only the last character, "0" to "1" at first; that is enough for a guard seen earlier
  // to differ.
  void move_guard() { ++state.details->guard.back(); }

  void receive(const json::Value& request) {
    const json::Value& bundle = *request.find("bundle");
    const std::string version = *bundle.find("meta")->find_string("version");
    const std::string digest = *bundle.find_string("digest");
    // An install replaces the running version; the other op, "stage", only queues the new one and
    // leaves the running one alone.
    if (*request.find_string("op") == "install") {
      EXPECT_EQ(*request.find_string("recovery"), recovery_program());
      install(version, digest);
      // Overrides the "Official" that install() writes, for a release that comes under another
      // key.
      state.details->managed->channel = base_channel;
    } else {
      state.details->managed->queued = version;
      state.details->managed->queued_digest = digest;
    }
  }
  json::Value act(const std::string& op, const json::Value& request) {
    if (op == "inspect") return json::to_value(state);
    move_guard();
    if (op == "install" || op == "stage") return receive(request), true;
    if (op == "persistence") return state.probe.linger = true;
    // Only a request with uid 0 is confirmed, so the bootstrap has to be asked for as root.
    if (op == "bootstrap") return *request.find("uid") == json::Value(0);
    if (op == "probe") return json::to_value(state.probe);
    if (op == "start" || op == "stop" || op == "restart") set_running(op != "stop");
    if (op == "enable" || op == "disable") state.details->managed->autostart = op + "d";
    return json::to_value(state);
  }
  RunOnServer server = [this](const RemoteCall& call) -> Result<std::string> {
    const json::Value request = json::parse(call.request).value();
    const std::string op = *request.find_string("op");
    json::Object receipt{{"version", 1}, {"op", op}};
    const std::string* guard = request.find_string("guard");
    // Compared before act() moves the guard, or each change would fail against its own plan. A
    // request without a guard is let through.
    if (guard && op != "inspect" && *guard != state.details->guard) {
      receipt.push_back({"error", "Service plan changed"});
    } else {
      receipt.push_back({"result", act(op, request)});
    }
    // Stands after act(): the change is made and only the answer is lost, so the pages can't tell
    // whether it happened. "inspect" still answers.
    if (is_cut_off && op != "inspect") return base::fail(base::ErrorKind::Other, "cut off");
    return json::write(receipt);
  };

  // ---- The pages ----

  /// The title, or the error.
  std::string open(const Task& task, std::string_view input = "") {
    const std::stop_token never;
    auto opened = managed_server_work().run_operations_task({config.path(), server, never}, entry,
                                                            {AdminPage::Operations, task}, input);
    // An error empties the page, so a go_on() after it throws at `at(0)` and can't choose from an
    // older page.
    page = opened ? *std::move(opened) : ManagePage("");
    return opened ? page.title : opened.error().text;
  }
  /// Chooses the page's first action.
  std::string go_on(std::string_view input = "") {
    const auto* step = std::get_if<AdminRequest::RunTask>(&page.actions.at(0).request.what);
    if (!step) return "no more tasks";
    // The task is read back from the form in which the page's action holds it, so that reading is
    // tested too.
    const Step read = read_admin_task(step->task).value();
    return open(std::get<Operation>(std::get<Act>(read).job).task, input);
  }

  testing::TempFolder config;
  headless::profile::Entry entry;
  State state;
  std::string base_channel = "Official";
  bool is_cut_off = false;
  ManagePage page{""};
};

constexpr char state_changed[] =
    "Состояние Headless изменилось. Получите новое состояние и проверьте план.";
constexpr char unconfirmed[] =
    "Результат не подтверждён. Обновите состояние сервера перед повтором.";

TEST_F(ManagedServer, AServiceIsChangedOnlyAsItWasSeen) {
  install("0.6.0", std::string(64, 'a'));
  const ServiceVerb in_turn[] = {ServiceVerb::Stop, ServiceVerb::Start, ServiceVerb::Restart,
                                 ServiceVerb::Disable, ServiceVerb::Enable};
  // The order matters: the service begins running and enabled, so the stop makes room for the
  // start, and `Disable` for `Enable`.
  for (ServiceVerb verb : in_turn) {
    EXPECT_TRUE(open(ReviewVerb{verb}).ends_with("?")) << page.title;
    EXPECT_EQ(go_on(), "Состояние службы проверено");
  }
  // The service runs again by now, and linger is on from the constructor, so neither verb has
  // anything left to change.
  EXPECT_EQ(open(ReviewVerb{ServiceVerb::Start}), state_changed);
  EXPECT_EQ(open(ReviewVerb{ServiceVerb::Linger}), state_changed);

  open(ReviewVerb{ServiceVerb::Stop});
  move_guard();
  EXPECT_EQ(go_on(), state_changed);
  open(ReviewVerb{ServiceVerb::Stop});
  is_cut_off = true;
  EXPECT_EQ(go_on(), unconfirmed);
  is_cut_off = false;

  state.details->managed->verified = false;
  EXPECT_EQ(open(ReviewVerb{ServiceVerb::Start}),
            "Не подтверждён source.sha256. Сверьте источник и ключ на сервере до запуска.");
}

TEST_F(ManagedServer, RootMakesItsOwner) {
  const HostKey key = nobodys_host_key();
  // The public half lies beside the path given as identity, and the same line is the `pubkey` of
  // the request.
  testing::write_file(config / "id.pub", key.line + "\n");
  const Bootstrap bootstrap{
      .target = {.host = "bare", .port = 22, .login = "root", .identity = config / "id"},
      .key = key,
      .instance = "main",
      .port = 27027,
      .login = "owner",
      .pubkey = key.line};
  const std::stop_token never;
  auto saved = run_bootstrap_step({config.path(), server, never}, managed_server_work(), bootstrap);
  ASSERT_TRUE(saved) << saved.error().text;
  EXPECT_EQ(saved->title, "Профиль SSH сохранён");
}

TEST_F(ManagedServer, LingerIsSwitchedOnForAnEmptyAccountToo) {
  // install() is left out, so the account has no service. Linger is on by default here and must be
  // off for the verb to have an effect.
  state.probe.linger = false;
  EXPECT_EQ(open(ReviewVerb{ServiceVerb::Linger}), "Включить linger?");
  EXPECT_EQ(go_on(), "Работа после выхода разрешена");
}

TEST_F(ManagedServer, ReleasesOfATrustedKeyAreInstalledAndThenQueued) {
  ReleaseFolder releases;
  releases.make({.version = "0.6.0"});
  const std::string key = testing::read_file(releases / "local-key.pub");
  // For a release that isn't official, the channel is the SHA-256 of its key file in hex.
  base_channel = base::sha256_hex(key);

  EXPECT_TRUE(open(PlanRelease{{headless::profile::Official(), {}}}).contains("«Выбрать Preview»"));
  EXPECT_EQ(open(ChoosePreview()), "Локальная Preview");
  EXPECT_EQ(go_on("releases"), "Укажите абсолютный путь к Preview");
  // The refused relative path has emptied the page, so the choice starts again.
  open(ChoosePreview());
  EXPECT_EQ(go_on(releases.path()), "Сверьте ключ Preview");
  EXPECT_EQ(go_on(), "Установить Headless?");
  EXPECT_EQ(go_on(), "Headless запущен");

  // The steps above saved the source in the profile list; `entry` is still the copy from before.
  entry = find_management_profile(config.path(), entry.route.id).value();
  ASSERT_TRUE(entry.source);  // it was remembered
  EXPECT_EQ(open(PlanRelease{*entry.source}), "Нет нового подходящего выпуска");
  releases.make({.version = "0.6.1"});
  EXPECT_EQ(open(PlanRelease{*entry.source}), "Доставить обновление?");
  // Kept so that the same plan can be confirmed a second time below.
  const ManagePage plan = page;
  EXPECT_EQ(go_on(), "Обновление доставлено в очередь");
  EXPECT_EQ(open(PlanRelease{*entry.source}), "Нет нового подходящего выпуска");

  // The first confirmation moved the guard, so this plan is out of date.
  page = plan;
  EXPECT_EQ(go_on(), state_changed);
  // Both go together: a queued digest without a version is refused as no answer. With them gone,
  // 0.6.1 can be planned again.
  state.details->managed->queued.clear();
  state.details->managed->queued_digest.clear();
  open(PlanRelease{*entry.source});
  // The folder changes between plan and confirmation, so the bundle is no longer the planned one.
  releases.make({.version = "0.6.2"});
  EXPECT_EQ(go_on(), "Комплект изменился. Подтвердите новый план.");
  open(PlanRelease{*entry.source});
  is_cut_off = true;
  EXPECT_EQ(go_on(),
            "cut off\nРезультат не подтверждён. Проверьте состояние сервера перед повтором.");

  // The server now names a channel other than the one that the remembered source's key gives.
  state.details->managed->channel = "Official";
  EXPECT_EQ(open(PlanRelease{*entry.source}),
            "Не подтверждены канал, ключ или состояние обновлений. Повторно проверьте источник "
            "сервера.");
}

TEST_F(ManagedServer, StatesThatDoNotFitTogetherAreNoAnswer) {
  // Each breaks the state in one place, such as a snapshot port of 1 where the route has 27027, or
  // a queued digest with no queued version.
  const std::function<void()> damages[] = {
      [&] { state.probe.uid = 1001; },
      [&] { state.details->live->port = 1; },
      [&] { state.details->live->address = "0.0.0.0"; },
      [&] { state.details->live->version = "0.5.9"; },
      [&] { state.probe.running = false; },
      [&] { state.details->managed->queued_digest = std::string(64, 'a'); },
      [&] { state.details->managed->channel = "official"; },
      [&] { state.details->managed.reset(); },
      [&] { state.details.reset(); },
  };
  install("0.6.0", std::string(64, 'a'));
  const State good = state;
  for (const auto& damage : damages) {
    // Starting over from `good`, and passing once before the damage, shows that this damage alone
    // causes the refusal.
    state = good;
    EXPECT_EQ(open(ReviewVerb{ServiceVerb::Stop}), "Остановить службу?");
    damage();
    EXPECT_EQ(open(ReviewVerb{ServiceVerb::Stop}), "Недопустимый ответ службы Headless");
  }
}

}  // namespace
}  // namespace corvel
