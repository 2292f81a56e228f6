// Stories of an owner who edits the settings of a server, without a window.
#include "corvel/server_settings/editor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "corvel/server_settings/testing/sample_server.h"

namespace corvel {
namespace {

namespace op = owner::access;
using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

// Drives an editor as its window would: reads the current page, finds a tab or action by its label
// and runs it with what stands in the fields. What the editor then asks of the server lands in
// `request_`, where a test inspects it before it plays the server with answer().
class Settings : public testing::Test {
 protected:
  // May be called again in one test to start over with a new editor; `typed_` and `request_` stay
  // as they are. The clock reads `time_` at each call, so a test moves time by changing that
  // member.
  void open(OwnerProtocol protocol = OwnerProtocol::V3) {
    server_.session.protocol = protocol;
    editor_ = make_editor("profile", server_, [this] { return time_; });
  }

  ManagePage page() const { return current_page(editor_); }
  std::vector<std::string> lines() const {
    std::vector<std::string> lines;
    for (const PageLine& line : page().lines) lines.push_back(line.text);
    return lines;
  }
  std::vector<std::string> labels() const {
    std::vector<std::string> labels;
    for (const PageAction& action : page().actions) labels.push_back(action.label);
    return labels;
  }
  // A page without a status gives "", so comparing with "" checks that there is no notice.
  std::string notice() const { return page().extras.status.value_or(PageBadge()).text; }

  /// What stands in the fields, but for those that `type` has changed.
  std::vector<std::string> fields() const {
    std::vector<std::string> texts;
    const ManagePage shown = page();
    for (const PageField& field : shown.extras.fields) texts.push_back(field.value);
    // Entries are applied in the order they were typed, so the last one for a field wins. A field
    // that the page doesn't have makes at() throw, which fails the test.
    for (const auto& [field, text] : typed_) texts.at(field) = text;
    return texts;
  }
  // Nothing reaches the editor yet: the text goes along with the next run().
  void type(size_t field, std::string text) { typed_.emplace_back(field, std::move(text)); }

  /// Presses what begins so, a tab or an action. Gives the text of a refusal.
  std::string press(std::string_view label) {
    // `found` points into this copy of the page, so the copy has to live until the end of the
    // function.
    const ManagePage shown = page();
    const AdminRequest* found = nullptr;
    // A tab must match in full and goes before the actions, where a beginning is enough and the
    // first match wins. So "Машины" is the tab, while "Машины · выбрано: 0" can only be an action.
    for (const RowAction& tab : shown.extras.row_actions)
      if (tab.label == label) found = &tab.request;
    for (const PageAction& action : shown.actions)
      if (!found && action.label.starts_with(label)) found = &action.request;
    // The comma operator records the failure and still returns "", so the caller sees no refusal
    // but the test has failed already.
    if (!found) return ADD_FAILURE() << label << " isn't on " << shown.title, "";
    return run(std::get<AdminRequest::EditorSubmit>(found->what).action);
  }
  std::string run(uint64_t number) {
    auto result = run_action(editor_, number, fields());
    // A refusal keeps `typed_` and the last request, as the user's text would stay in the window.
    // A test then types over it, or replaces `typed_` as a whole.
    if (!result) return result.error().text;
    typed_.clear();
    // Also overwritten with nothing when the action merely turned a page, so a request found here
    // comes from the latest successful run or answer.
    request_ = *std::move(result);
    return "";
  }
  void press_all(std::initializer_list<std::string_view> labels) {
    for (std::string_view label : labels) EXPECT_EQ(press(label), "") << label;
  }

  // Replies in version 3 with the state as the test has left it, so changes to `state_` must come
  // before the call. A request that the editor wants to send next replaces the answered one.
  void answer(owner::OutcomeV3 outcome = owner::Done()) {
    request_ = apply_reply(editor_, {3, server_.reply.snapshot, std::move(outcome)});
  }
  template <class Action>
  Action asked() {
    // Looks without taking, so one request can be asked about several times. On a mismatch the
    // test fails but goes on with a default action.
    auto* action = request_ ? std::get_if<Action>(&request_->action) : nullptr;
    if (!action) return ADD_FAILURE() << "something else is asked", Action();
    return *action;
  }
  template <class Op>
  Op asked_access() {
    // Operations on access are wrapped in one kind of action, hence the two steps: first the
    // action, then the operation in it.
    owner::Access access = asked<owner::Access>();
    auto* op = std::get_if<Op>(&access.op);
    if (!op) return ADD_FAILURE() << "something else is asked", Op();
    return *op;
  }

  OpenedOwner server_ = sample_server();
  // An alias into `server_`, which must be declared before it. Changes made before open() are what
  // the editor starts with; later ones reach it with a reply.
  owner::SnapshotV3& state_ = server_.reply.snapshot;
  EditorTime time_{base::Instant(), 1'800'000'000};
  ManagementEditor editor_;
  std::optional<owner::OwnerRequest> request_;
  std::vector<std::pair<size_t, std::string>> typed_;
};

// ---- Pages and numbers ----

TEST_F(Settings, NumbersOfAnEarlierPageDoNothing) {
  open();
  EXPECT_EQ(page().title, "Headless");
  const uint64_t machines =
      std::get<AdminRequest::EditorSubmit>(page().extras.row_actions.at(1).request.what).action;
  // The number was taken from the first page. It works once; when the page has turned, the same
  // number is refused instead of hitting whatever stands there now.
  EXPECT_EQ(run(machines), "");
  EXPECT_EQ(page().title, "SSH-машины");
  EXPECT_EQ(run(machines), "Выбор устарел. Повторите на текущей странице.");
  EXPECT_TRUE(go_back(editor_));
  // The first page can't be left, and coming back to it doesn't make the old number valid again,
  // as the last check shows.
  EXPECT_FALSE(go_back(editor_));
  EXPECT_EQ(run(machines), "Выбор устарел. Повторите на текущей странице.");
}

TEST_F(Settings, WhatTheServerCallsThingsTurnsNoPageAround) {
  // A line break and a character that reverses the direction of text. Each is shown as one blank,
  // which is why the expected label has two blanks before the dot: one for U+202E and one of the
  // separator.
  state_.machines[0].target.name = "a\nb\u202E";
  const std::string long_name(1'000'000, 'x');
  state_.server.asks[0].name = state_.devices[1].device.name = long_name;
  state_.devices[1].platform = "linux" + long_name;
  open();
  press("Машины");
  EXPECT_THAT(labels(), Contains(HasSubstr("a b  · ci@10.0.0.5:22 · mux main · вкл.")));
  press("Доступ");
  // Counted in bytes. Two names of a million bytes are on this page, so they must have been cut.
  EXPECT_LT(std::ranges::max(labels(), {}, &std::string::size).size(), 200u);
  press("Запрос #1");
  // The ID stands at the end of the line, so this also proves that cutting the name didn't cut off
  // what follows it.
  EXPECT_THAT(lines(), Contains(EndsWith("· Corvel · ID ask-1")));
  go_back(editor_);
  press_all({"xxx", "Отозвать доступ"});
  EXPECT_THAT(lines(), Contains(EndsWith("· ID desk"))) << "who it is can still be read";
}

TEST_F(Settings, AnOldServerTellsWhatNeedsAnUpdate) {
  open(OwnerProtocol::V1);
  // With owner/1 these tabs open, but hold one line of explanation and one action that leads to
  // the update.
  for (const char* tab : {"Машины", "AI", "Параметры"}) {
    press(tab);
    EXPECT_THAT(lines(), ElementsAre(HasSubstr("Сервер работает по owner/1"))) << tab;
    EXPECT_THAT(labels(), ElementsAre("Открыть службу и обновления")) << tab;
  }
  press_all({"Доступ", "Запрос #2"});
  EXPECT_THAT(labels(), ElementsAre("Отклонить запрос")) << "it can only admit a Corvel";
}

// ---- Replies ----

TEST_F(Settings, AReplyThatFitsNothingLeavesOnlyAQuestion) {
  struct Case {
    const char* what;
    std::function<void(owner::ResponseV3&)> spoil;
  };
  // Each case spoils one thing in a reply that would otherwise fit. The editor starts at revision
  // 5, so 4 is older than what it already knows.
  const Case cases[] = {
      {"another gateway run", [](auto& reply) { reply.snapshot.server.boot = "other"; }},
      {"another server", [](auto& reply) { reply.snapshot.server.instance = "other"; }},
      {"an older state", [](auto& reply) { reply.snapshot.revision = 4; }},
      {"another version", [](auto& reply) { reply.version = 2; }},
      {"another result", [](auto& reply) { reply.result = owner::Message{"?"}; }},
  };
  for (const Case& c : cases) {
    open();
    // The action is pressed twice: the first press opens a page that asks for confirmation, the
    // second one sends the request.
    press_all({"Доступ", "Запрос #1", "Отклонить запрос", "Отклонить запрос"});
    EXPECT_FALSE(asked_access<op::Decide>().allow);
    EXPECT_EQ(request_->boot, "boot");
    EXPECT_EQ(request_->revision, 5u);
    // A copy is spoiled, so that `server_` can still give the good answer to the refresh below.
    owner::ResponseV3 reply = server_.reply;
    c.spoil(reply);
    apply_reply(editor_, reply);
    EXPECT_EQ(notice(), "Результат не подтверждён. Обновите состояние сервера перед повтором.")
        << c.what;
    EXPECT_THAT(labels(), ElementsAre("Обновить состояние")) << c.what;
    press_all({"Обновить состояние"});
    // A refresh names no gateway run, unlike the decision above. That lets it accept a state from
    // a gateway that has started anew.
    EXPECT_TRUE(request_->boot.empty());
    answer();
    EXPECT_EQ(notice(), "Состояние обновлено.") << c.what;
  }
  state_.server.boot = "late";
  // Lower than the 5 seen before, as after a restart. Revisions are compared within one gateway
  // run, so the refresh below must take this state although the number went down.
  state_.revision = 1;
  apply_reply(editor_, server_.reply);
  EXPECT_EQ(editor_.snapshot.server.boot, "boot") << "nobody waits for it";
  press("Обновить состояние");
  answer();
  EXPECT_EQ(notice(), "Состояние обновлено.") << "the gateway has started again";
  press_all({"Доступ", "Запрос #1", "Отклонить запрос", "Отклонить запрос"});
  EXPECT_EQ(request_->boot, "late");
}

// ---- Invitations ----

TEST_F(Settings, AnInvitationLivesAsLongAsTheServerSays) {
  open();
  press_all({"Доступ", "Пригласить устройство"});
  type(0, "127.0.0.1");
  EXPECT_THAT(press("Продолжить"), HasSubstr("Укажите доступное устройству имя"));
  // The refused address is still in `typed_`; this later entry for the same field overrides it.
  type(0, "headless.test");
  // A ready lifetime leads straight to the confirmation, past the field for seconds.
  press_all({"Продолжить", "10 мин"});
  EXPECT_THAT(lines(), Contains("Срок действия: 10 мин (600 с). Не передавайте QR или текст "
                                "посторонним."));
  press("Создать приглашение");
  const auto invite = asked_access<op::Public>();
  EXPECT_EQ(invite.host, "headless.test");
  EXPECT_EQ(invite.seconds, 600u);

  state_.pairing.seconds_left = 600;
  ++state_.revision;
  answer(owner::Invitation{"{invitation}"});
  ASSERT_TRUE(live_invitation(editor_));
  EXPECT_EQ(*live_invitation(editor_), "{invitation}");
  // 600 s less 90 s leaves 510 s, which is 8 min 30 s. The line changes without any action,
  // because the page is built anew when it is read.
  time_.now += std::chrono::seconds(90);
  EXPECT_THAT(lines(), Contains(HasSubstr("Осталось 8 мин 30 с.")));
  // Now 599.999 s have passed. Whole seconds count, so 599 are gone and one is left; the next
  // millisecond makes it 600 and ends the invitation.
  time_.now += std::chrono::milliseconds(509'999);
  EXPECT_TRUE(live_invitation(editor_));
  time_.now += std::chrono::milliseconds(1);
  EXPECT_FALSE(live_invitation(editor_));
  go_back(editor_);
  EXPECT_THAT(notice(), HasSubstr("Срок QR истёк"));
  EXPECT_THAT(lines(), Contains("Активного общего приглашения нет."));
}

// ---- Devices ----

TEST_F(Settings, ADeviceGetsAllItsChangesAtOnce) {
  open();
  press_all({"Доступ", "Рабочий стол"});
  EXPECT_THAT(labels(), Not(Contains("Применить изменения устройства")));
  // Choosing the same lifetime twice takes the choice back, so the draft is empty and there is
  // nothing to apply.
  press_all({"Срок: 24 ч", "Срок: 24 ч"});
  EXPECT_THAT(labels(), Not(Contains("Применить изменения устройства")));
  press_all({"Чтение файлов", "Срок: 24 ч", "Применить изменения устройства"});
  EXPECT_THAT(lines(), ElementsAre("Чтение файлов: вкл. Туннели Corvel потребуют переподключения.",
                                   "Новый срок ключа: 1 дн."));
  // Both changes go out in one request. 24 h is 86'400 s, shown as one day, and the parts of the
  // patch nobody touched stay unset.
  press("Применить изменения устройства");
  const owner::DevicePatch patch = asked<owner::UpdateDevice>().patch;
  EXPECT_EQ(patch.files, true);
  EXPECT_EQ(patch.expiry, 86'400u);
  EXPECT_FALSE(patch.rights || patch.letters || patch.own);
  ++state_.revision;
  answer();
  EXPECT_EQ(notice(), "Изменения применены.");
  EXPECT_EQ(page().title, "Доступ и устройства");
  EXPECT_FALSE(request_);
}

TEST_F(Settings, ALifetimeOfOnesOwnLosesNoOtherChange) {
  open();
  // The lifetime has a page of its own. The change to file access is made before it and must still
  // be in the draft afterwards.
  press_all({"Доступ", "Рабочий стол", "Чтение файлов", "Другой срок ключа…"});
  type(0, "7200");
  press("Продолжить");
  EXPECT_EQ(page().title, "Рабочий стол");
  EXPECT_THAT(notice(), HasSubstr("Новый срок ключа (2 ч)"));
  press_all({"Применить изменения устройства", "Применить изменения устройства"});
  EXPECT_EQ(asked<owner::UpdateDevice>().patch.files, true);
  EXPECT_EQ(asked<owner::UpdateDevice>().patch.expiry, 7200u);
  // The revision wasn't raised: a reply with the same revision is accepted, unlike an older one.
  answer();

  press_all({"Рабочий стол", "Другой срок ключа…", "30 дней", "Изменить срок ключа"});
  EXPECT_EQ(asked_access<op::Expiry>().seconds, 2'592'000u) << "alone, it's sent at once";
}

TEST_F(Settings, NoLimitIsARequestOfItsOwnWithTheDeviceAsItIsByThen) {
  open();
  // With no other change in the draft, the removal of the limit is sent at once as its own
  // operation.
  press_all({"Доступ", "Рабочий стол", "Бессрочно", "Применить изменения устройства",
             "Применить изменения устройства"});
  EXPECT_EQ(asked_access<op::Expiry>().device.guard, "guard");
  answer();

  press_all({"Рабочий стол", "Чтение файлов", "Бессрочно", "Применить изменения устройства",
             "Применить изменения устройства"});
  // An unset expiry in a patch leaves the lifetime alone, so it can't express "no limit". The file
  // change goes first and the limit follows as a second request.
  EXPECT_EQ(asked<owner::UpdateDevice>().patch.expiry, std::nullopt);
  ++state_.revision;
  // The first request has changed the device on the server. The second must carry the guard and
  // revision from this reply, not those known when the user confirmed.
  state_.devices[1].device.guard = "new guard";
  answer();
  EXPECT_EQ(asked_access<op::Expiry>().device.guard, "new guard");
  EXPECT_FALSE(asked_access<op::Expiry>().seconds);
  EXPECT_EQ(request_->revision, state_.revision);
  answer();
  EXPECT_FALSE(request_);
  EXPECT_EQ(notice(), "Изменения применены.");
}

TEST_F(Settings, WhoGetsFullAccessIsToldWhatThatMeans) {
  open();
  press_all({"Доступ", "Запрос #1"});
  EXPECT_THAT(labels(), ElementsAre("Отклонить запрос", "Полный доступ без файлов",
                                    "Полный доступ и чтение файлов"));
  press("Полный доступ без файлов");
  // ElementsAre allows no further lines, so this also checks that no other machine is named as
  // reachable.
  EXPECT_THAT(lines(), ElementsAre("#1 · Ноутбук · Corvel · ID ask-1",
                                   HasSubstr("на Headless и всех включённых SSH-машинах"),
                                   "Сборка · ci@10.0.0.5:22 · mux main"));
  press("Полный доступ без файлов");
  const auto decision = asked_access<op::Decide>();
  EXPECT_TRUE(decision.allow && decision.full && !decision.read);
}

// ---- Machines ----

TEST_F(Settings, AMachineIsTrustedOnceItsKeyWasCompared) {
  open();
  press_all({"Машины", "Добавить машину"});
  EXPECT_EQ(press("Получить отпечаток SSH"), "Заполните имя, адрес SSH и пользователя.");
  type(0, "Новая");
  type(1, "10.0.0.9");
  type(2, "ci");
  type(3, "0");
  EXPECT_EQ(press("Получить отпечаток SSH"), "Порт SSH: от 1 до 65535.");
  // Leaving for another page is possible even with the refused port "0" in its field; what was
  // typed comes back unchanged with the form.
  press("Путь к ключу на Headless");
  type(0, "/home/deck/.ssh/id");
  press("Продолжить");
  EXPECT_THAT(fields(), ElementsAre("Новая", "10.0.0.9", "ci", "0", "main", "/home/deck/.ssh/id"))
      << "what was typed is still there";
  // The port's own page is confirmed without typing. The draft held 22 all along, but the text "0"
  // in the form has to give way to it.
  press_all({"Порт SSH", "Продолжить"});
  EXPECT_EQ(fields().at(3), "22") << "chosen anew, though it was the draft's already";
  press("Получить отпечаток SSH");
  const owner::Target target = asked<owner::Discover>().target;

  owner::Target other = target;
  other.port = 23;
  // A copy of the editor while it waits for the key, so that three different replies can be tried
  // on the same request.
  ManagementEditor waiting = editor_;
  answer(owner::Message{"no way"});
  EXPECT_EQ(notice(), "no way");
  editor_ = waiting;
  // The key is for port 23 while 22 was asked about. A key for any other target must not be
  // offered for trust.
  answer(owner::MachineKey{other, {"line", "SHA256:x"}});
  EXPECT_THAT(notice(), HasSubstr("Результат не подтверждён"));
  editor_ = waiting;
  answer(owner::MachineKey{target, {"line", "SHA256:x"}});
  EXPECT_THAT(lines(), Contains("Отпечаток SSH: SHA256:x"));
  press("Доверять ключу SSH");
  EXPECT_EQ(asked<owner::Trust>().target, target);
}

TEST_F(Settings, OnlyASoundPlanCanBeInstalled) {
  owner::InstallPlan good{
      {"spare", 1}, {"1000", "x86_64", "/home/ci", {}}, "0.6.0", std::string(64, 'a')};
  struct Case {
    const char* what;
    std::function<void(owner::InstallPlan&)> spoil;
    bool is_good = false;
  };
  // Each bad case differs from the good plan in one field, so a failure points to the check
  // concerned. The good one proves that the others aren't refused for some common reason.
  const Case cases[] = {
      {"good", [](auto&) {}, true},
      {"another machine", [](auto& plan) { plan.route.id = "build"; }},
      {"changed since", [](auto& plan) { plan.route.revision = 2; }},
      {"has a brain", [](auto& plan) { plan.inspection.version = "0.5"; }},
      {"no path", [](auto& plan) { plan.inspection.path = "~"; }},
      {"no digest", [](auto& plan) { plan.sha256 = "abc"; }},
  };
  for (const Case& c : cases) {
    open();
    press_all({"Машины", "Запас", "Проверить mux по SSH"});
    answer(owner::Inspected{good.inspection});
    EXPECT_EQ(notice(), "") << "nothing was changed";
    press("Получить план установки");
    owner::InstallPlan plan = good;
    c.spoil(plan);
    answer(owner::Planned{plan});
    // The confirmation page opens exactly when the plan is good; for the others the title must be
    // something else.
    EXPECT_EQ(page().title == "Установить mux?", c.is_good) << c.what;
  }
}

// ---- Captions ----

TEST_F(Settings, AKeyIsNowhereUntilItIsSent) {
  open();
  press_all({"AI", "Автоподписи в фоне"});
  EXPECT_EQ(press("Проверить изменения и сохранить"),
            "Выберите хотя бы одну машину для AI-подписей.");
  press_all({"Машины · выбрано: 0", "Этот Headless"});
  // The machines are chosen on a page of their own, so one step back returns to the caption
  // settings.
  go_back(editor_);
  press("Ввести новый ключ API");
  type(0, "with blank");
  EXPECT_EQ(press("Продолжить"), "Недопустимый формат ключа API.");
  // Replaces the refused text. The key can't contain a blank.
  typed_ = {{0, "secret-key"}};
  press("Продолжить");
  EXPECT_THAT(lines(), Contains("Ключ API: будет записан новый ключ"));
  press("Проверить изменения и сохранить");
  EXPECT_THAT(lines(), Not(Contains(HasSubstr("secret"))));
  press("Сохранить AI-подписи");
  EXPECT_EQ(asked<owner::SetCaptions>().key, "secret-key");
  EXPECT_THAT(asked<owner::SetCaptions>().policy.places, ElementsAre("local"));
  // Once the request is made, the key is in neither the draft nor the pending action; the request
  // is its one remaining place among those checked here.
  EXPECT_FALSE(editor_.captions.key);
  EXPECT_FALSE(std::get<owner::SetCaptions>(editor_.pending->action).key);
}

TEST_F(Settings, AKeyBelongsToOneAddress) {
  open();
  press_all({"AI", "Адрес API, модель и ключ"});
  // A user name in the address is refused, and the draft keeps its old address.
  type(0, "https://me@models.example/v1");
  EXPECT_THAT(press("Применить к черновику"), HasSubstr("Нужен адрес http://"));
  // The brackets around the IPv6 address are kept, and fe80::1 counts as the local network. The
  // new address is another recipient, so the stored key is to be deleted and not sent there.
  typed_ = {{0, "http://[fe80::1]:9000/v1"}, {1, ""}};
  press("Применить к черновику");
  EXPECT_THAT(lines(), AllOf(Contains("Сервер модели (API): http://[fe80::1]:9000/v1 · локальная "
                                      "сеть Headless · без шифрования"),
                             Contains("Ключ API: будет удалён при смене получателя")));
  EXPECT_EQ(editor_.captions.policy.model, "local-model");
  press("OpenAI-совместимый API");
  EXPECT_THAT(lines(), Contains(HasSubstr("возможна передача во внешнюю сеть")));
}

TEST_F(Settings, APaneIsExcludedFromTheListOrByHand) {
  open();
  press_all({"AI", "Автоподписи в фоне", "Исключения", "Исключить панель", "Этот Headless"});
  EXPECT_EQ(asked<owner::ListPanes>().place, "local");
  // Panes of "build" came where "local" was asked about, so the list isn't used.
  answer(owner::Panes{"build", {}});
  EXPECT_THAT(notice(), HasSubstr("Результат не подтверждён"));
  EXPECT_TRUE(editor_.captions.policy.enabled) << "nothing was to change, so nothing is lost";
  press("Этот Headless");
  answer(owner::Panes{"local", {{"local", "mux", "%1", "vim", "work", "", "agent", false}}});
  EXPECT_THAT(labels(), ElementsAre("work / vim [agent] · %1", "Ввести UUID и ID вручную"));
  // Excludes the listed pane, then starts to enter the same one by hand. Mux and pane are asked on
  // two pages, and the repetition is noticed at the second.
  press_all({"work", "Ввести UUID"});
  type(0, "mux");
  press("Продолжить");
  type(0, "%1");
  EXPECT_EQ(press("Продолжить"), "Эта панель уже исключена.");
  typed_ = {{0, "%2"}};
  press("Продолжить");
  EXPECT_EQ(page().title, "Исключения AI-подписей");
  EXPECT_EQ(editor_.captions.policy.muted.size(), 2u);
  // Removes the first of the two exclusions, so %2 moves up to index 0.
  press("Вернуть · Этот Headless · mux · %1");
  EXPECT_EQ(editor_.captions.policy.muted.at(0).pane, "%2");
}

// ---- The server itself ----

TEST_F(Settings, PreferencesAreCheckedAndWhatWasTypedStays) {
  open();
  press("Настройки сервера");
  // One byte over the limit of 64.
  type(0, std::string(65, 'x'));
  EXPECT_THAT(press("Проверить и сохранить"), HasSubstr("до 64 байт"));
  typed_ = {{0, " Дом "}, {2, "59"}};
  EXPECT_EQ(press("Проверить и сохранить"), "Срок приглашения: от 60 до 86400 секунд.");
  // A ready lifetime changes the draft and so replaces the refused "59", while the name keeps even
  // its blanks. They are trimmed in the request at the end, not in the field.
  press("1 час");
  EXPECT_THAT(fields(), ElementsAre(" Дом ", "headless.test", "3600"))
      << "the draft has changed under the third alone";
  press("Проверить и сохранить");
  go_back(editor_);
  EXPECT_THAT(fields(), ElementsAre(" Дом ", "headless.test", "3600"));
  press_all({"Проверить и сохранить", "Сохранить настройки сервера"});
  EXPECT_EQ(asked<owner::SetServerPrefs>().prefs,
            (owner::ServerPrefs{"Дом", "headless.test", 3600}));
}

TEST_F(Settings, ParametersAreFoundByEachLetterInAnyCase) {
  open();
  EXPECT_FALSE(set_filter(editor_, "x")) << "only where they are listed";
  press("Параметры");
  EXPECT_TRUE(page().extras.searchable);
  // Blanks around the filter and the case of Cyrillic letters don't matter. Setting the same
  // filter again returns false, since nothing changes.
  EXPECT_TRUE(set_filter(editor_, " ПОДПИСИ "));
  EXPECT_FALSE(set_filter(editor_, " ПОДПИСИ "));
  // The label doesn't contain the word sought, so the search covers more than what the label
  // shows.
  EXPECT_THAT(labels(), Contains("captions · off [В Corvel]"));
  EXPECT_THAT(labels(), Not(Contains(HasSubstr("bind"))));
  // The filter stays in force when the tab changes, which leaves this one empty until the filter
  // is cleared.
  press("Запуск");
  EXPECT_THAT(lines(), ElementsAre("По этому фильтру параметров не найдено."));
  set_filter(editor_, "");
  press("bind");
  EXPECT_THAT(labels(), IsEmpty()) << "it is changed nowhere here";
}

}  // namespace
}  // namespace corvel
