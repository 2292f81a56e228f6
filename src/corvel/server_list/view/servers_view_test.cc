// Stories of somebody who uses the servers window.
#include "corvel/server_list/view/servers_view.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <optional>
#include <thread>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/servers/pairing.h"
#include "testing/temp_folder.h"
#include "vantor/elements/fake/shown_view.h"

namespace corvel {
namespace {

using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::Not;

// Runs the window on a fake platform, with the test in the place of the background jobs and of
// whoever opens a connection. The callbacks read `answer_` and `pairing_` only when a job runs, so
// a test sets them before the keys that start it. Files that the window should find at its start
// go into `config_` before open().
class ServersWindow : public testing::Test {
 protected:
  void open() {
    AdminJobs jobs = [this](const AdminRequest& request, const std::stop_token&) {
      asked_ = request;
      return answer_;
    };
    auto connect = [this](ServerChoice choice, vantor::Window&, vantor::App&) {
      connected_ = std::move(choice);
    };
    HeadlessJobs headless;
    headless.pair = [this](const NewPairing&, const std::stop_token&) { return pairing_; };
    shown_.emplace(ServersView::Start{
        .config_dir = config_, .jobs = jobs, .headless = headless, .connect = connect});
    shown_->app->update([&](vantor::App& app) { install_appearance_and_keys(app, config_); });
    shown_->system->resize({940, 600});
    seen();
  }
  // Leaves a server in `config_` as if it had been paired: the record comes first, and then its
  // key is confirmed. The port is 7000 for each one, so tests look for "first.example:7000".
  Server pair(std::string host) {
    Server server =
        begin_pairing(config_, {host + ":7000", std::string(64, 'f'), "token"}).value().server;
    EXPECT_TRUE(confirm_issued_key(config_, server, "key"));
    return server;
  }

  // Queued work runs first, so the scene holds its results. Calling seen() of `shown_` directly
  // gives the scene while that work still waits.
  std::string seen() {
    shown_->platform->fake_dispatcher->run();
    return shown_->seen();
  }
  // Settles the window after each key, so that the next one acts on what the one before led to. A
  // test about keys that come too early sends them through `shown_` instead.
  void press(std::initializer_list<std::string_view> keys) {
    for (std::string_view key : keys) {
      shown_->type(key);
      seen();
    }
  }
  void copy(std::string text) {
    shown_->platform->clipboard = vantor::ClipboardItem::from_text(std::move(text));
  }
  /// A point inside the text.
  vantor::Point place_of(std::string_view text) {
    // The last "text x,y" before the wanted words gives their position: "text 20,48" leads to the
    // point 23,45. The words have to be on the screen, because without a match the search runs
    // back from the end and finds the last record.
    const std::string scene = seen();
    const size_t line = scene.rfind("text ", scene.find(text));
    vantor::Point base;
    EXPECT_EQ(std::sscanf(scene.c_str() + line, "text %f,%f", &base.x, &base.y), 2) << scene;
    return base + vantor::Point{3, -3};
  }
  void click(std::string_view text) { shown_->click(place_of(text)); }

  testing::TempFolder folder_;
  const std::string config_ = folder_ / "config";
  std::optional<vantor::ShownView<ServersView>> shown_;

  std::optional<AdminRequest> asked_;
  AdminOutcome answer_ = Failed{"нет"};
  base::Result<> pairing_;
  std::optional<ServerChoice> connected_;
};

// Doubled braces come out as single ones, so this is a JSON object. Only the host varies, and "-"
// makes an invitation that is well formed but has a useless address.
std::string invitation(std::string_view host = "example.org") {
  return fmt::format(R"({{"v":2,"host":"{}","port":7001,"token":"secret","fp":"{}"}})", host,
                     std::string(64, 'a'));
}

TEST_F(ServersWindow, AnInvitationIsLookedAtAndThenAccepted) {
  open();
  EXPECT_THAT(seen(), AllOf(HasSubstr("Сохранённых серверов пока нет"), HasSubstr("Локально")));
  copy(invitation());
  press({"ctrl-v"});
  EXPECT_THAT(seen(), AllOf(HasSubstr("Проверьте сервер"), HasSubstr("example.org:7001"),
                            HasSubstr("aaaaaaaa aaaaaaaa aaaaaaaa aaaaaaaa")));
  // The token is part of what was pasted, but it mustn't be drawn. It only goes along with the
  // invitation after Enter.
  EXPECT_THAT(seen(), Not(HasSubstr("secret")));
  EXPECT_FALSE(connected_);
  press({"enter"});
  ASSERT_TRUE(connected_);
  EXPECT_EQ(std::get<headless::PairingInvitation>(*connected_).token, "secret");
}

TEST_F(ServersWindow, NothingCoversTheButtonWhereThereIsANoticeToo) {
  std::filesystem::create_directory(config_);
  testing::write_file(config_ + "/connection-names-v1.json", "{");
  open();
  EXPECT_THAT(seen(), HasSubstr("Названия недоступны."));
  for (float height : {390, 410, 510, 530, 550}) {
    shown_->system->resize({940, height});
    // place_of() draws the window at its new height before it looks, so the point is right in each
    // round. Something laid over the button would take the click, and the ways to add a server
    // wouldn't open.
    shown_->click(place_of("Добавить сервер") + vantor::Point{0, 12});  // its lower edge
    EXPECT_THAT(seen(), HasSubstr("Вставить приглашение")) << height;
    press({"escape"});
  }
}

TEST_F(ServersWindow, TheSettingsThatAFileViewerAsksForOpenInFrontOfTheList) {
  open();
  auto ask = [](vantor::Window& window, vantor::App& app) {
    window.dispatch_action(corvel_appearance::OpenSettings(), app);
  };
  shown_->with_window(ask);
  EXPECT_THAT(seen(), HasSubstr("Тема окон Corvel"));
  press({"escape"});
  copy(invitation());
  press({"ctrl-v"});
  shown_->with_window(ask);
  EXPECT_THAT(seen(), HasSubstr("Проверьте сервер")) << "somebody does something else there";
}

TEST_F(ServersWindow, WhatIsNoInvitationIsToldApart) {
  open();
  press({"ctrl-v"});
  EXPECT_THAT(seen(), HasSubstr("В буфере обмена нет текста."));
  const std::pair<std::string, const char*> cases[] = {
      {"https://example.org", "Вставьте приглашение целиком, не код или ссылку."},
      {invitation("-"), "Проверьте адрес и порт в приглашении."},
  };
  for (const auto& [text, notice] : cases) {
    copy(text);
    shown_->system->input(vantor::KeyRelease{.keystroke = {.key = "v"}});
    press({"ctrl-v"});
    EXPECT_THAT(seen(), AllOf(HasSubstr("Добавить сервер"), HasSubstr(notice)));
  }
}

TEST_F(ServersWindow, APictureIsReadUnlessSomebodyGoesBack) {
  open();
  testing::write_file(folder_ / "notes.png", "no picture");
  // Sets what the file dialog will answer, then goes to the page with the button. No value stands
  // for a cancelled dialog. Nothing calls seen() after the click, so that escape further down can
  // come before the result is shown.
  auto choose = [&](std::optional<std::vector<std::string>> paths) {
    shown_->platform->chosen_paths = std::move(paths);
    press({"tab"});  // from the way before
    while (seen().find("Открыть QR-код") == std::string::npos) press({"enter"});
    click("Открыть QR-код");
  };
  choose(std::nullopt);
  // Both notices below begin with "Не ", so its absence means that neither is shown.
  EXPECT_THAT(seen(), AllOf(HasSubstr("Открыть QR-код"), Not(HasSubstr("Не "))))
      << "the dialog was cancelled";
  choose({{folder_ / "notes.png"}});
  EXPECT_THAT(seen(), HasSubstr("Не найдено приглашение. Нужен QR в PNG или JPEG."));
  choose({{"a", "b"}});
  EXPECT_THAT(seen(), HasSubstr("Не удалось открыть выбор файла."));

  choose({{folder_ / "notes.png"}});
  shown_->type("escape");
  EXPECT_THAT(seen(), AllOf(HasSubstr("Открыть QR-код"), Not(HasSubstr("Не "))))
      << "nobody waits for it any more";
}

TEST_F(ServersWindow, AServerGetsANameUnlessSomebodyElseGaveItOne) {
  const Server server = pair("host.example");
  const std::string key = wss_name_key(server.id);
  open();
  press({"f2", "a", "b", "enter"});
  EXPECT_THAT(seen(), AllOf(HasSubstr(" ab\n"), HasSubstr("host.example:7000")));
  EXPECT_EQ(read_connection_names(config_)->at(key), "ab");

  press({"f2", "c"});
  // Somebody else renames it while the field is open. The window began with "ab" and finds
  // "theirs" when it saves, so it has to refuse rather than write over it.
  ASSERT_TRUE(rename_connection(config_, key, "ab", "theirs"));
  press({"enter"});
  EXPECT_THAT(seen(), HasSubstr("Запись изменилась. Откройте список заново."));
  EXPECT_EQ(read_connection_names(config_)->at(key), "theirs");
  press({"escape"});
  EXPECT_THAT(seen(), HasSubstr("theirs"));

  press({"f2"});
  copy("two\nlines");
  press({"ctrl-v"});
  EXPECT_THAT(seen(), HasSubstr("Введите одну строку без управляющих символов."));
  click("Очистить");
  // An emptied field takes the name out of the file instead of storing an empty one, so the key is
  // counted and not looked up.
  press({"enter"});
  EXPECT_EQ(read_connection_names(config_)->count(key), 0u);
}

TEST_F(ServersWindow, WhatIsTypedForATerminalThatIsGoneOpensNoServer) {
  std::filesystem::create_directories(config_);
  testing::write_file(config_ + "/headless-ssh-v1.json", "");
  open();
  auto lose_terminal = [](ServersView& list, vantor::Window& window, auto& cx) {
    list.return_to_list("Сервер недоступен.", window, cx);
  };
  ASSERT_TRUE(shown_->app->update_root<ServersView>(shown_->window, lose_terminal));
  EXPECT_THAT(seen(), HasSubstr("Сервер недоступен. Список SSH недоступен."));
  press({"l", "s", "enter"});
  EXPECT_FALSE(connected_);
  // A pause alone isn't enough: the Enter below ends another run of typed keys, and still opens
  // nothing. It works further down, as the first key after a pause.
  shown_->pass(std::chrono::seconds(1));
  press({"c", "d", "space", "w", "enter"});
  EXPECT_FALSE(connected_) << "a pause in which they didn't look";
  shown_->pass(std::chrono::seconds(1));
  press({"enter"});
  EXPECT_TRUE(connected_);
}

TEST_F(ServersWindow, WhatSomebodyElseForgotIsNotForgottenTwice) {
  const Server first = pair("first.example"), second = pair("second.example");
  open();
  press({"delete"});
  EXPECT_THAT(seen(), AllOf(HasSubstr("Забыть сервер?"), HasSubstr("first.example:7000")));
  // The record goes while the question is open. Saying yes then has to leave the second server
  // alone, even though that has moved up into the first one's place.
  ASSERT_TRUE(forget_server_record(config_, first.id));
  press({"tab", "enter"});
  EXPECT_THAT(seen(), AllOf(HasSubstr("second.example:7000"), Not(HasSubstr("first.example"))));
  EXPECT_TRUE(is_listed(config_, second));

  press({"delete", "tab", "enter"});
  EXPECT_FALSE(is_listed(config_, second));
  EXPECT_THAT(seen(), HasSubstr("Сохранённых серверов пока нет"));
}

TEST_F(ServersWindow, WhatHasTheFocusIsSeenInASmallWindow) {
  pair("host.example");
  open();
  shown_->system->resize({420, 170});
  EXPECT_THAT(seen(), AllOf(HasSubstr("host.example"), Not(HasSubstr("Забыть"))));
  press({"tab", "tab"});
  EXPECT_THAT(seen(), HasSubstr("Забыть"));
  press({"shift-tab", "shift-tab"});
  EXPECT_THAT(seen(), HasSubstr("host.example"));
}

TEST_F(ServersWindow, AnotherClientsPoolIsSeenAndNotUndone) {
  const PoolEntry server{headless::FarWss{pair("host.example").id}, ""};
  open();
  // Found before the other client's change and clicked without another look, because place_of()
  // would run queued work and might already find the button switched. The click means "put it in",
  // so it mustn't take out what has just been added.
  const vantor::Point button = place_of("В пуле");
  ASSERT_TRUE(keep_in_pool(config_, server, true));
  shown_->click(button);  // by somebody who hasn't seen that yet
  EXPECT_EQ(read_pool_file(config_)->entries.size(), 1u);
  EXPECT_THAT(seen(), HasSubstr("✓ В пуле"));

  ASSERT_TRUE(keep_in_pool(config_, server, false));
  // The other client's change shows up in its own time, so this waits in real time. It ends as
  // soon as the mark is gone; after 10'000 sleeps of 2 ms, some 20 seconds, the check below fails
  // instead of hanging.
  for (int tries = 0; tries < 10'000 && seen().contains("✓ В пуле"); ++tries)
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
  EXPECT_THAT(seen(), Not(HasSubstr("✓ В пуле")));
}

TEST_F(ServersWindow, EnterIsForTheRowThatWasPutIntoThePool) {
  pair("host.example");
  open();
  // The button ends its row, as "Забыть" does above.
  shown_->click({place_of("Забыть").x, place_of("Локально").y});
  EXPECT_THAT(seen(), HasSubstr("✓ В пуле"));
  press({"enter"});
  ASSERT_TRUE(connected_);
  EXPECT_EQ(std::get<PoolEntry>(*connected_).source, SourceKind(headless::LocalMux()));
}

TEST_F(ServersWindow, ABrokenPoolFileIsToldAndKept) {
  pair("host.example");
  open();
  click("В пуле");
  EXPECT_THAT(seen(), HasSubstr("✓ В пуле"));
  EXPECT_EQ(read_pool_file(config_)->entries.size(), 1u);
  // The click before made this file. Now that it can't be parsed, another click has to report that
  // and keep the content, since writing a new pool would lose whatever stood there.
  testing::write_file(config_ + "/far-v1/pool-v1.json", "{");
  click("В пуле");
  EXPECT_THAT(seen(), HasSubstr("Invalid Corvel server pool record."));
  EXPECT_EQ(testing::read_file(config_ + "/far-v1/pool-v1.json"), "{");
  press({"down", "enter"});
  ASSERT_TRUE(connected_);
  // The extra parentheses keep the macro from splitting its argument at the comma within the
  // braces.
  EXPECT_EQ(std::get<PoolEntry>(*connected_), (PoolEntry{headless::LocalMux(), ""}));
}

TEST_F(ServersWindow, AServerOverSshIsSearchedForAndLeftAgain) {
  open();
  // Tab reaches the button for adding a server, Enter opens the ways to do so, and two steps up
  // lead to the one over SSH. Later tests take the same way and type "x" as the address.
  press({"tab", "enter", "up", "up", "enter"});
  EXPECT_THAT(seen(), HasSubstr("Через SSH · ключ или агент"));
  press({"m", "e"});
  ManagePage found("Профили SSH · 1");
  found.prompt = "Имя, логин или адрес";
  found.actions = {
      {"Найти", {AdminRequest::FindProfiles{"me"}}},
      {"build", {AdminRequest::CheckKey{.alias = "build", .target = {.host = "build.example"}}}}};
  answer_ = found;
  press({"tab", "tab", "enter"});
  ASSERT_TRUE(asked_);
  EXPECT_EQ(std::get<AdminRequest::FindProfiles>(asked_->what).entry, "me");
  EXPECT_THAT(seen(), AllOf(HasSubstr("Профили SSH · 1"), Not(HasSubstr("Адрес: "))));

  answer_ = Failed{"сервер не отвечает"};
  press({"down"});
  // press() would draw between the two keys. Without that, Enter comes when the row is selected
  // but its address hasn't been shown, and it must not start the request.
  for (std::string_view key : {"down", "enter"})  // both before the next frame
    shown_->system->input(vantor::KeyPress{.keystroke = vantor::Keystroke::parse(key).value()});
  EXPECT_TRUE(std::holds_alternative<AdminRequest::FindProfiles>(asked_->what))
      << "nobody can have seen yet where it leads";
  EXPECT_THAT(seen(), HasSubstr("Адрес: build.example"));
  press({"enter"});
  EXPECT_EQ(std::get<AdminRequest::CheckKey>(asked_->what).alias, "build");
  EXPECT_THAT(seen(), AllOf(HasSubstr("Ошибка запроса"), HasSubstr("сервер не отвечает")));
  press({"escape"});
  EXPECT_THAT(seen(), HasSubstr("Серверы"));
}

TEST_F(ServersWindow, OnlyASearchGivesItsTitleAwayForRoom) {
  open();
  ManagePage page("Параметры подключения");
  page.actions = {{"Сменить профиль SSH", {AdminRequest::ChangeProfile()}}};
  answer_ = page;
  press({"tab", "enter", "up", "up", "enter", "x", "enter"});
  EXPECT_THAT(seen(), AllOf(HasSubstr("Сервер SSH"), HasSubstr("Сменить профиль SSH")));
}

TEST_F(ServersWindow, ALongPageLeadsToWhatCanBeChosen) {
  open();
  ManagePage page("Установить Headless?");
  page.actions = {{"Установить и запустить", {AdminRequest::FindProfiles()}}};
  answer_ = page;
  press({"tab", "enter", "up", "up", "enter", "x", "enter"});
  EXPECT_THAT(seen(), AllOf(HasSubstr("Установить и запустить"), Not(HasSubstr("Ниже есть ещё"))));

  press({"escape", "tab", "enter", "up", "up", "enter", "x"});
  // `answer_` holds a copy, so the longer page has to be assigned again. Twenty lines push the
  // action out of sight, and a click on the hint brings it back.
  page.lines.assign(20, "строка");
  answer_ = page;
  press({"enter"});
  EXPECT_THAT(seen(), Not(HasSubstr("Установить и запустить")));
  click("Ниже есть ещё");
  EXPECT_THAT(seen(), AllOf(HasSubstr("Установить и запустить"), Not(HasSubstr("Ниже есть ещё"))));
}

TEST_F(ServersWindow, ANewServerOpensOnceItIsPaired) {
  open();
  const headless::SourceKind server = headless::FarSsh{"route"};
  answer_ = PairedRoute{server, NewPairing()};
  pairing_ = base::fail(base::ErrorKind::Other, "владелец не ответил");
  press({"tab", "enter", "up", "up", "enter", "x", "enter"});
  EXPECT_THAT(seen(), HasSubstr("владелец не ответил"));
  EXPECT_FALSE(connected_);

  pairing_ = {};
  press({"escape", "tab", "enter", "up", "up", "enter", "x", "enter"});
  ASSERT_TRUE(connected_);
  EXPECT_EQ(std::get<PoolEntry>(*connected_).source, server);
}

TEST_F(ServersWindow, TheSettingsOfOwnServersLeadBackToTheList) {
  open();
  click("Headless");
  EXPECT_THAT(seen(), AllOf(HasSubstr("Управление сервером"), Not(HasSubstr("Оформление"))));
  press({"up", "enter"});
  EXPECT_THAT(seen(), HasSubstr("Через SSH · ключ или агент"));
  copy("me@host");
  press({"ctrl-v"});
  EXPECT_THAT(seen(), HasSubstr("me@host"));
  // The first escape leaves the SSH form and the second the page of own servers. "Оформление"
  // isn't on that page, so it tells that the list is back.
  press({"escape", "escape"});
  EXPECT_THAT(seen(), HasSubstr("Оформление"));
  press({"enter"});
  EXPECT_TRUE(connected_) << "the list has the keys again";
}

TEST_F(ServersWindow, WhoeverLeavesDoesNotHearTheAnswer) {
  open();
  press({"tab", "enter", "up", "up", "enter", "x"});
  // Typed without press(), so the job's answer stays queued and the progress text can be read. The
  // default answer is a failure, so "Ошибка" would appear at the end if the window still listened.
  shown_->type("enter");
  EXPECT_THAT(shown_->seen(), HasSubstr("Проверяем ключ сервера…"));
  shown_->type("escape");
  EXPECT_THAT(seen(), AllOf(HasSubstr("Серверы"), Not(HasSubstr("Ошибка"))));
}

}  // namespace
}  // namespace corvel
