// The pages of a server that answers what the test wants.
#include "corvel/server_jobs/management_pages.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/json/record.h"
#include "base/sha256.h"
#include "corvel/server_jobs/pairing_page.h"
#include "corvel/servers/ssh_profiles.h"
#include "corvel/ssh/testing/ssh_server.h"

namespace corvel {
namespace {

namespace admin = headless::admin;
namespace owner = headless::owner;
namespace service = headless::service;
using base::Result;
using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

// Answers for the server from one State: run gives its probe, inspect_service the whole of it. A
// test changes state, newest or broken and asks for a page again. At first a managed Official
// service runs 0.6.0, and 0.7.0 is the newest release.
struct ServicePages : testing::Test {
  ServicePages() {
    entry.route = {.id = std::string(32, 'a'),
                   .uid = 1000,
                   .target = {.host = "far", .port = 22, .login = "deck"},
                   .key = nobodys_host_key(),
                   .instance = "main",
                   .port = 7000};
    state.probe = {.uid = 1000,
                   .arch = "x86_64",
                   .installed = true,
                   .managed = true,
                   .running = true,
                   .linger = true,
                   .summary = "fine",
                   .gateway = "/g"};
    // Must be filled before state.details below, which takes a copy as live. A later change to
    // gateway reaches the snapshot that run sends, but not live.
    gateway = {.boot = "boot",
               .instance = "main",
               .version = "0.6.0",
               .address = "127.0.0.1",
               .port = 7000,
               .fingerprint = std::string(64, 'f')};
    state.details = {.version = "0.6.0",
                     .live = gateway,
                     .managed = service::Managed{.autostart = "enabled",
                                                 .generation = "g",
                                                 .channel = "Official",
                                                 .verified = true,
                                                 .recovery = true,
                                                 .phase = "idle"}};
    work.inspect_service = [this](const JobContext&, const profile::Entry&) {
      return Result<service::State>(state);
    };
    work.prepare_release = [this](std::string_view arch, const profile::Source&,
                                  const std::stop_token&) {
      return Result<headless::ManagedRelease>({.version = newest, .arch = std::string(arch)});
    };
    // Only remembers the version. The queue in state stays as it is, so a test that wants the
    // release to wait there sets queued itself.
    work.stage_release = [this](const JobContext&, const profile::Entry&,
                                const headless::ManagedRelease& release) {
      staged.push_back(release.version);
      return Result<>();
    };
  }

  /// The title, the status, the lines and the actions.
  std::vector<std::string> show(admin::AdminPage which) {
    // An error has no page around it, so its bare text is all that comes back. Otherwise "! "
    // marks the status and brackets mark an action, which actions() filters by.
    auto page = service_page({"", run, stop}, work, entry, which);
    if (!page) return {page.error().text};
    std::vector<std::string> seen{page->title};
    if (page->extras.status) seen.push_back("! " + page->extras.status->text);
    for (const PageLine& line : page->lines) seen.push_back(line.text);
    for (const PageAction& action : page->actions) seen.push_back("[" + action.label + "]");
    return seen;
  }
  std::vector<std::string> actions(admin::AdminPage which) {
    std::vector<std::string> seen = show(which);
    std::erase_if(seen, [](const std::string& text) { return !text.starts_with('['); });
    return seen;
  }

  RunOnServer run = [this](const RemoteCall& call) -> Result<std::string> {
    // Fails both the probe and the snapshot, but not the inspect_service above, which never comes
    // here.
    if (broken) return base::fail(base::ErrorKind::Other, *broken);
    // Told apart by the text of the request: what isn't a probe gets the gateway's snapshot.
    if (call.request.contains("\"op\":\"probe\"")) {
      return R"({"version":1,"op":"probe","result":)" + json::to_text(state.probe) + "}";
    }
    return json::to_text(owner::ResponseV1{1, gateway, {}});
  };
  profile::Entry entry;
  service::State state;
  owner::AdminSnapshot gateway;
  std::string newest = "0.7.0";
  std::vector<std::string> staged;
  ServerWork work;
  std::optional<std::string> broken;
  std::stop_source caller;
  // Declared after caller, from which it takes its token.
  const std::stop_token stop = caller.get_token();
};

constexpr admin::AdminPage management = admin::AdminPage::Management;
constexpr admin::AdminPage operations = admin::AdminPage::Operations;

TEST_F(ServicePages, OfferWhatTheServiceCanDoNow) {
  struct Case {
    const char* what;
    std::function<void(service::State&)> change;
    std::vector<std::string> actions;
  };
  const std::string refresh = "[Обновить состояние]";
  const std::string plan = "[Проверить официальный выпуск]";
  // The actions are compared in the order of the buttons. Operations is asked, since Management
  // has no details and so no autostart buttons.
  const Case cases[] = {
      {"runs",
       [](auto&) {},
       {"[Перезапустить службу]", "[Остановить службу]", "[Отключить автозапуск]", plan, refresh}},
      {"stopped",
       [](service::State& state) {
         state.probe.running = false;
         state.details->managed->autostart = "disabled";
       },
       {"[Запустить службу]", "[Включить автозапуск]", plan, refresh}},
      {"somebody else's unit",
       [](service::State& state) { state.details->managed->autostart = "static"; },
       {"[Перезапустить службу]", "[Остановить службу]", plan, refresh}},
      {"no linger",
       [](service::State& state) { state.probe.linger = false; },
       {"[Перезапустить службу]", "[Остановить службу]", "[Отключить автозапуск]",
        "[Настроить работу после выхода]", refresh}},
      {"halted",
       [](service::State& state) { state.details->managed->phase = "halted"; },
       {"[Перезапустить службу]", "[Остановить службу]", "[Отключить автозапуск]", refresh}},
      {"a Preview",
       [](service::State& state) { state.details->managed->channel = "key"; },
       {"[Перезапустить службу]", "[Остановить службу]", "[Отключить автозапуск]",
        "[Выбрать Preview]", refresh}},
      {"installed by others",
       [](service::State& state) {
         // The probe and the details both say who manages the service, and the page consults both.
         // installed stays true, so it counts as an outside installation, which gets no verbs and
         // no releases.
         state.probe.managed = false;
         state.details->managed.reset();
       },
       {refresh}},
      {"nothing installed",
       [](service::State& state) {
         state.probe.installed = state.probe.managed = state.probe.running = false;
         state.details->managed.reset();
       },
       {"[Установить выпуск]", "[Выбрать Preview]", refresh}},
  };
  // Each case starts from this copy, so that one change doesn't carry over into the next.
  const service::State running = state;
  for (const Case& c : cases) {
    state = running;
    c.change(state);
    EXPECT_EQ(actions(operations), c.actions) << c.what;
  }
}

TEST_F(ServicePages, TellWhereTheServerIsAnotherOneThanSaved) {
  const auto other = HasSubstr("Адрес, порт или TLS не совпадает с профилем.");
  EXPECT_THAT(show(operations), Not(Contains(other)));
  // Same address and port as the gateway, but a fingerprint of 64 times 'e' where it has 'f'. The
  // certificate alone makes the mismatch.
  entry.pair = {std::string(32, 'b'), *platform::SocketAddress::parse("127.0.0.1:7000"),
                std::string(64, 'e')};
  EXPECT_THAT(show(operations), Contains(other));
  EXPECT_THAT(show(management), Contains(HasSubstr("Сменились адрес или сертификат.")));
  // UID 0 is refused before any line is added, hence no title either.
  state.probe.uid = 0;
  EXPECT_THAT(show(operations), ElementsAre("Нужна отдельная учётная запись владельца службы"));
}

TEST_F(ServicePages, AServerThatCannotBeReadHasAWayOn) {
  broken = "Нет ответа SSH";
  EXPECT_THAT(show(management), ElementsAre("Управление Headless", "deck@far:22 · main:7000",
                                            "Нет ответа SSH", "Профиль SSH: Без имени Host",
                                            "Файл ключа: не задан", "SSH-агент: не используется",
                                            "[Выбрать профиль SSH]", "[Обновить состояние]"));
  // The fixture's own function would succeed in spite of broken. The one from a fresh ServerWork
  // fails here, and Operations has no SSH profile to choose, so only the refresh is left.
  work.inspect_service = ServerWork().inspect_service;
  EXPECT_THAT(actions(operations), ElementsAre("[Обновить состояние]"));
  // After a stop even a page with a way on isn't made: the error itself comes back, and it isn't
  // the text of broken.
  caller.request_stop();
  EXPECT_THAT(show(management), ElementsAre("Cancelled before contacting the server"));
}

TEST_F(ServicePages, WhoeverWantsSessionsHearsWhyThereAreNone) {
  // The probe is answered as usual and anything else fails, so pairing_page can learn the state of
  // the service but gets no snapshot.
  const RunOnServer without_gateway = [&](const RemoteCall& call) -> Result<std::string> {
    if (call.request.contains("\"op\":\"probe\"")) return run(call);
    return base::fail(base::ErrorKind::Other, "Ошибка команды SSH (1)", 1);
  };
  auto answer = [&] { return pairing_page({"", without_gateway, stop}, entry).error().text; };
  EXPECT_EQ(answer(), "Ошибка команды SSH (1)") << "it runs, so the cause is another one";
  state.probe.running = false;
  EXPECT_THAT(answer(), HasSubstr("нажмите «Запустить службу»"));
  state.probe.installed = state.probe.managed = false;
  state.probe.gateway.clear();
  EXPECT_THAT(answer(), HasSubstr("нажмите «Выбрать Preview»"));
}

TEST_F(ServicePages, APreviewIsDeliveredOnce) {
  entry.source = {profile::Preview{"key"}, "/releases"};
  service::Managed& managed = *state.details->managed;
  // The name that channel_name makes of this key. Another one would make Operations stop at the
  // notice that delivery isn't available.
  managed.channel = base::sha256_hex("key");
  EXPECT_THAT(show(management), Contains("! Preview 0.7.0 доставлена. Установка в простое."));
  EXPECT_THAT(staged, ElementsAre("0.7.0"));

  managed.queued = "0.7.0";
  EXPECT_THAT(show(management), AllOf(Contains("! Preview 0.7.0 доставлена. Установка в простое."),
                                      Contains("Новой Preview нет")));
  // 0.7.0 isn't above the blocked 0.7.1, but it is newer than the installed 0.6.0 and nothing is
  // queued, so the refusal is the status.
  managed.queued.clear();
  managed.blocked = "0.7.1";
  EXPECT_THAT(show(management), AllOf(Contains("! Сервер отклонил 0.7.1 и более ранние версии."),
                                      Contains("Новой Preview нет")));
  // Now 0.7.0 is installed, and the block no longer matters. deliver_preview sets no status, so
  // add_preview takes its last line for it.
  state.details->version = "0.7.0";
  EXPECT_THAT(show(management), Contains("! Новой Preview нет"));
  state.details->version = "0.6.0";
  // 0.7.2 is above both the installed 0.6.0 and the blocked 0.7.1, so it is due. Operations leaves
  // it alone and staged stays at one; opening Management sends it.
  newest = "0.7.2";
  EXPECT_THAT(show(operations), Not(Contains(HasSubstr("доставлена"))));
  EXPECT_EQ(staged.size(), 1u);
  show(management);
  EXPECT_EQ(staged.size(), 2u);
}

}  // namespace
}  // namespace corvel
