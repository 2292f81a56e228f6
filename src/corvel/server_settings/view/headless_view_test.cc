// Stories of an owner in front of the settings, with a server that answers by a script.
#include "corvel/server_settings/view/headless_view.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <optional>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/invitation/qr_invitation.h"
#include "corvel/server_settings/testing/sample_server.h"
#include "testing/temp_folder.h"
#include "vantor/elements/fake/shown_view.h"
#include "vantor/paper/paper_view.h"

namespace corvel {
namespace {

using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::Not;

// Serves two tests: as what the server hands out for a new invitation, and as the content of a
// drawn QR code, from which host and port come back as "headless.test:7000".
constexpr const char* invitation =
    R"({"v":2,"host":"headless.test","port":7000,"token":"secret","fp":")"
    "ffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff\"}";

// The jobs read these members when they are called, not when the view is made. So a test changes
// the script between two steps by assigning `failure_`, `result_`, `page_` or `server_`, and the
// next call answers by it.
class HeadlessSettings : public testing::Test {
 protected:
  // Unlike the script, `is_docked_` is copied here, so a test has to set it before `show()`. The
  // jobs hold `this`, so the view must not outlive the fixture; `shown_` is declared last and is
  // destroyed first.
  HeadlessView::Start start() {
    HeadlessJobs jobs;
    jobs.open = [this](const std::string&, const std::stop_token&) -> base::Result<OpenedOwner> {
      ++opened_;
      if (!failure_.empty()) return base::fail(base::ErrorKind::TimedOut, failure_);
      return server_;
    };
    jobs.ask = [this](const OwnerSession& session, const owner::OwnerRequest& request,
                      const std::stop_token&) -> base::Result<owner::ResponseV3> {
      // Noted before the failure is looked at: a request whose answer is lost has still been sent.
      asked_.push_back(request);
      session_ = session;
      if (!failure_.empty()) return base::fail(base::ErrorKind::TimedOut, failure_);
      return owner::ResponseV3{3, server_.reply.snapshot, result_};
    };
    jobs.unpair = [](headless::profile::Entry profile) {
      profile.pair.reset();
      return base::Result<headless::profile::Entry>(std::move(profile));
    };
    jobs.pages = [this](const AdminRequest&, const std::stop_token&) { return page_; };
    jobs.pair = [this](const NewPairing&, const std::stop_token&) {
      ++paired_;
      return base::Result<>();
    };
    return {.config_dir = folder_ / "config",
            .jobs = std::move(jobs),
            .sheet = [](const vantor::Window& window) { return sheet_context(Shelf(), window); },
            .is_docked = is_docked_,
            .connect = [this](const PairedRoute&, vantor::Window&, vantor::App&) { ++connected_; },
            .leave = [this](vantor::Window&, vantor::App&) { has_left_ = true; }};
  }
  // Replaces a view that is shown already, while the counters and the noted requests run on. A
  // test may therefore open several views and compare totals.
  void show() {
    shown_.emplace(start());
    shown_->system->resize({940, 700});
    seen();
  }
  void open() {
    show();
    start_request();
    seen();
  }
  // Leaves the queued work alone, so that the page shown while waiting can be looked at. `open()`
  // runs that work afterwards.
  void start_request() {
    ASSERT_TRUE(shown_->app->update_root<HeadlessView>(
        shown_->window, [](HeadlessView& view, vantor::Window& window, auto& cx) {
          view.open_profile("profile", window, cx);
        }));
  }

  // Runs the background work that is queued, then reads the scene. `shown_->seen()` doesn't run
  // that work, which is how a test looks at a request that is still on its way.
  std::string seen() {
    shown_->platform->fake_dispatcher->run();
    return shown_->seen();
  }
  // Takes keystrokes parted by single blanks and lets the view settle after each. In "tab 9" the
  // first round types "tab" and drops four characters; the last finds no blank, types "9" and
  // drops just one, as no more are left.
  void press(std::string_view keys) {
    for (size_t end; !keys.empty(); keys.remove_prefix(std::min(end + 1, keys.size()))) {
      end = std::min(keys.find(' '), keys.size());
      shown_->type(keys.substr(0, end));
      seen();
    }
  }
  /// Clicks on what says this, or begins so. What stands above it may say the same.
  void choose(const std::string& text) {
    // The scene names a point ahead of a text. The last text that ends with these words wins over
    // one that merely begins with them; from there the search goes back to the "text " that starts
    // the entry and holds its point.
    const std::string scene = seen();
    const size_t exact = scene.rfind(" " + text + "\n");
    const size_t line = scene.rfind("text ", exact == scene.npos ? scene.rfind(" " + text) : exact);
    vantor::Point base;
    ASSERT_EQ(std::sscanf(scene.c_str() + line, "text %f,%f", &base.x, &base.y), 2) << text << "\n"
                                                                                    << scene;
    shown_->click(base + vantor::Point{3, -3});
    seen();
  }

  testing::TempFolder folder_;
  OpenedOwner server_ = sample_server();
  owner::OutcomeV3 result_ = owner::Done();
  AdminOutcome page_ = ManagePage("Служба Headless");
  std::string failure_;
  bool is_docked_ = false;
  int opened_ = 0;
  int paired_ = 0;
  int connected_ = 0;
  std::vector<owner::OwnerRequest> asked_;
  std::optional<OwnerSession> session_;
  bool has_left_ = false;
  std::optional<vantor::ShownView<HeadlessView>> shown_;
};

TEST_F(HeadlessSettings, AServerThatDoesNotAnswerCanBeAskedAgain) {
  failure_ = "нет связи";
  open();
  EXPECT_THAT(seen(), AllOf(HasSubstr("Шлюз не ответил"), HasSubstr("нет связи"),
                            HasSubstr("Открыть службу и обновления")));
  choose("Повторить подключение");
  EXPECT_EQ(opened_, 2);
  failure_.clear();
  choose("Повторить подключение");
  EXPECT_THAT(seen(), HasSubstr("Работает"));

  choose("Служба");
  EXPECT_THAT(seen(), AllOf(HasSubstr("Служба Headless"), HasSubstr("Обзор")));
  choose("Обзор");
  EXPECT_THAT(seen(), HasSubstr("Работает"));
  press("escape");
  EXPECT_THAT(seen(), HasSubstr("Управление сервером"));
  press("escape");
  EXPECT_TRUE(has_left_);
}

TEST_F(HeadlessSettings, WhoeverGoesBackHearsNothingOfTheAnswer) {
  show();
  start_request();
  EXPECT_THAT(shown_->seen(), HasSubstr("Запрос к Headless…"));
  shown_->type("escape");
  // What is left of the request gets to run now, and its answer must not bring up the page of a
  // server that works.
  EXPECT_THAT(seen(), AllOf(HasSubstr("Ожидание отменено."), Not(HasSubstr("Работает"))));
  press("escape");
  EXPECT_THAT(seen(), HasSubstr("Управление сервером"));
}

TEST_F(HeadlessSettings, TheListedServersChangeUnderTheSameFocus) {
  show();
  press("tab");
  ASSERT_TRUE(shown_->app->update_root<HeadlessView>(
      shown_->window, [](HeadlessView& view, vantor::Window& window, auto& cx) {
        view.set_listed({{.label = "Дача", .caption = "● 3 панели"}}, window, cx);
      }));
  EXPECT_THAT(seen(), HasSubstr("Дача — ● 3 панели"));
  press("enter");
  EXPECT_THAT(seen(), HasSubstr("Через SSH"));
}

TEST_F(HeadlessSettings, AFailedChangeEndsTheEditor) {
  open();
  choose("Доступ");
  choose("Запрос #1");
  choose("Отклонить запрос");
  // The first click just asks for confirmation, so the failure meets the second, which sends the
  // request. Whether the server carried it out is unknown then, so the view drops the editor, and
  // Escape leads to the servers.
  failure_ = "Результат не подтверждён.";
  choose("Отклонить запрос");
  EXPECT_EQ(asked_.size(), 1u);
  EXPECT_THAT(seen(), AllOf(HasSubstr("Результат не подтверждён."), Not(HasSubstr("Запрос #1"))));
  press("escape");
  EXPECT_THAT(seen(), HasSubstr("Управление сервером"));
}

TEST_F(HeadlessSettings, WhoOnlyLooksAtThePanesLosesNoDraft) {
  open();
  choose("AI");
  choose("Автоподписи в фоне");
  choose("Исключения");
  choose("Исключить панель");
  failure_ = "Сервер молчит.";
  choose("Этот Headless");
  EXPECT_THAT(seen(), AllOf(HasSubstr("Где находится панель?"), HasSubstr("Сервер молчит.")));

  press("tab");
  // Not `press`, which would run the request to its end before it could be cancelled.
  shown_->type("enter");
  EXPECT_THAT(shown_->seen(), HasSubstr("Запрос к Headless…"));
  shown_->type("escape");
  EXPECT_THAT(seen(), AllOf(HasSubstr("Где находится панель?"), HasSubstr("Ожидание отменено.")));
  press("escape escape");
  EXPECT_THAT(seen(), HasSubstr("Черновик."));
}

TEST_F(HeadlessSettings, AGatewayThatHasStartedAgainIsAskedInANewSession) {
  open();
  // Session and snapshot get the new boot together. The view has to take over both, or the next
  // change would go out under the old one.
  server_.session.boot = server_.reply.snapshot.server.boot = "second";
  server_.session.protocol = OwnerProtocol::V2;
  server_.reply.snapshot.revision = 1;
  choose("Обновить состояние");
  EXPECT_THAT(seen(), AllOf(HasSubstr("Состояние обновлено."), HasSubstr("owner/2")));
  choose("Доступ");
  choose("Запрос #1");
  choose("Отклонить запрос");
  choose("Отклонить запрос");
  ASSERT_EQ(asked_.size(), 1u);
  EXPECT_EQ(asked_[0].boot, "second");
  EXPECT_EQ(session_->boot, "second");
}

TEST_F(HeadlessSettings, AChosenLifetimeTakesThePlaceOfATypedOne) {
  open();
  choose("Настройки сервера и приглашений");
  shown_->system->resize({940, 900});
  // The field holds 600, so a 9 typed at its end makes 6009. The button for 10 minutes, 10 × 60 =
  // 600 seconds, has to replace the text that is shown and not just the value behind it.
  press("tab tab 9");
  EXPECT_THAT(seen(), HasSubstr(" 6009\n"));
  choose("10 мин");
  EXPECT_THAT(seen(), AllOf(HasSubstr(" 600\n"), Not(HasSubstr(" 6009\n"))));
}

TEST_F(HeadlessSettings, WhichButtonHasTheFocusCanBeSeen) {
  failure_ = "нет связи";
  open();
  press("tab");
  const std::string scene = seen();
  shown_->move({300, 244});
  EXPECT_EQ(seen(), scene) << "the line around it has the colour that others get under the pointer";

  shown_->system->glass_status.high_contrast = true;
  press("shift-tab tab");
  EXPECT_THAT(seen(), AllOf(HasSubstr(" 2x18 #000000\n"), HasSubstr(" 1x18 #000000\n")))
      << "the next one has a thinner line";
}

TEST_F(HeadlessSettings, AnInvitationGoesWhenItsTimeIsOver) {
  open();
  choose("Доступ");
  choose("Пригласить устройство");
  choose("Продолжить");
  choose("10 мин");
  // The server's number counts, not the ten minutes chosen above: 3 seconds at first, 3 - 2 = 1
  // after the pass below, and 0 one second later.
  server_.reply.snapshot.pairing.seconds_left = 3;
  result_ = owner::Invitation{invitation};
  choose("Создать приглашение");
  EXPECT_THAT(seen(), HasSubstr("Осталось 3 с."));
  press("tab");
  shown_->pass(std::chrono::seconds(2));
  EXPECT_THAT(seen(), HasSubstr("Осталось 1 с."));
  // Moves the dispatcher's clock without a look at the scene, so Enter comes right at the end,
  // while the focus set by Tab belongs to the invitation. It must not press anything on the page
  // that follows.
  shown_->platform->fake_dispatcher->advance(std::chrono::seconds(1));
  shown_->system->input(vantor::KeyPress{.keystroke = vantor::Keystroke::parse("enter").value()});
  EXPECT_THAT(seen(), AllOf(HasSubstr("Срок QR истёк"), HasSubstr("Доступ и устройства")));
  EXPECT_EQ(asked_.size(), 1u) << "Enter was for the page before";
}

TEST_F(HeadlessSettings, AllThatIsTypedIsFollowed) {
  open();
  choose("Параметры");
  choose("Поиск по параметрам");
  // Seven tabs lead to the search field. "bin" is part of "bind" and not of "captions", so one row
  // stays and the other goes.
  press("tab tab tab tab tab tab tab b i n");
  EXPECT_THAT(seen(), AllOf(HasSubstr("bind"), Not(HasSubstr("captions · off"))));

  choose("AI");
  choose("Ввести новый ключ API");
  press("s e c");
  EXPECT_THAT(seen(), AllOf(HasSubstr("•••"), Not(HasSubstr("sec"))));
}

// The row under the pointer gives way once the list follows the typed text, and the click must not
// land on what takes its place. A count of 1 is `open()` alone, so nothing has asked for the state
// again.
TEST_F(HeadlessSettings, AClickIsForWhatWasSeen) {
  open();
  choose("Параметры");
  press("tab tab tab tab tab tab tab");
  const std::string scene = seen();
  vantor::Point place;
  const size_t line = scene.rfind("text ", scene.find("captions · off"));
  ASSERT_EQ(std::sscanf(scene.c_str() + line, "text %f,%f", &place.x, &place.y), 2) << scene;
  shown_->move(place);
  // Nothing is drawn between the last letter and the click.
  shown_->system->input_handler->insert_text(std::nullopt, "имя");
  shown_->system->input(vantor::ButtonPress{.position = place});
  shown_->system->input(vantor::ButtonRelease{.position = place});
  EXPECT_THAT(seen(), AllOf(HasSubstr("Параметры сервера"), HasSubstr("имя · Мой сервер")));
  EXPECT_EQ(opened_, 1) << "the server's state was asked for";
}

TEST_F(HeadlessSettings, BesideATerminalANewPairingOpensNoOther) {
  const PairedRoute paired{headless::FarSsh{"profile"}};
  PairedRoute unpaired = paired;
  unpaired.pairing = NewPairing();
  auto take = [&](bool is_docked, const PairedRoute& route) {
    is_docked_ = is_docked;
    page_ = route;
    open();
    choose("Служба");
  };
  // The counters run on over the three views. Docked with a pairing: `paired_` is 1 and
  // `connected_` 0, and the list is shown. Not docked with a pairing: 2 and 1. Docked without one:
  // 2 and 2, since nothing is paired and the terminal is still wanted.
  take(true, unpaired);
  EXPECT_THAT(seen(), HasSubstr("Управление сервером"));
  EXPECT_EQ(connected_, 0);
  take(false, unpaired);
  EXPECT_EQ(connected_, 1);
  EXPECT_EQ(paired_, 2);
  take(true, paired);
  EXPECT_EQ(connected_, 2);
  EXPECT_EQ(paired_, 2);
}

TEST_F(HeadlessSettings, WhoRevokesThisClientLosesItsPair) {
  server_.session.profile.pair = headless::profile::Pair{.id = "desk"};
  open();
  choose("Доступ");
  choose("Рабочий стол");
  press("up enter");  // the last action
  EXPECT_THAT(seen(), HasSubstr("Отозвать доступ и забыть устройство?"));
  press("up enter");
  ASSERT_TRUE(session_);
  // The revocation itself still went out with the pair, which is dropped after the answer. The
  // clicks below send a second request, whose session shows that the pair is gone.
  EXPECT_TRUE(session_->profile.pair);
  for (const char* step : {"Запрос #1", "Отклонить запрос", "Отклонить запрос"}) choose(step);
  EXPECT_EQ(asked_.size(), 2u);
  EXPECT_FALSE(session_->profile.pair) << "the saved profile has none either";
}

TEST_F(HeadlessSettings, AnotherDeviceReadsTheCodeFromTheScreen) {
  auto make = [](vantor::Window&, vantor::App& app) -> vantor::AnyView {
    struct Code {
      const QrCode code = encode_qr_code(invitation).value();
      vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Code>&) {
        return vantor::div().size_full().child(*qr_code_image(code, 360, window.scale_factor()));
      }
    };
    return app.create_entity<Code>();
  };
  // Draws, saves and reads back, so that the image, the scale and the reader are tried together.
  // At 1.5 a unit of the layout doesn't cover a whole number of pixels.
  auto paper = vantor::PaperView::create({.size = {500, 400}, .scale = 1.5f}, make);
  ASSERT_TRUE(paper) << paper.error().text;
  const std::string file = folder_ / "code.png";
  ASSERT_TRUE((*paper)->save(file));
  auto read = read_qr_invitation(file);
  ASSERT_TRUE(read) << read.error();
  EXPECT_EQ(read->dial, "headless.test:7000");
}

}  // namespace
}  // namespace corvel
