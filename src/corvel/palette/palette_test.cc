// Stories of a palette, a server and somebody who uses both.
#include "corvel/palette/palette.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "corvel/palette/settings_pages.h"
#include "corvel/palette/testing/sample_session.h"

namespace corvel {
namespace {

constexpr SlotId here{1};
constexpr SlotId there{2};
// The notation of sample_session: a space with its tabs in brackets, tabs parted by a bar, the
// panes of a tab after its colon. Ids follow the position, so Проект is s1, make is p1, vim p2 and
// tail p3. A tilde marks a pane that sleeps.
constexpr char work[] = "Проект[Сборка: make vim | Логи: tail~] Игры[: bash]";

// Plays the user and the server around one palette, and turns each effect that comes out into a
// short string to compare. describe() keeps the last manage request in `asked`, and answer() takes
// its source and stamp from there, so answer() needs such a request first.
struct Story {
  explicit Story(std::string_view session = work,
                 std::optional<PaneKey> active = sample_pane("p1")) {
    palette.set_source({here, active});
    changes_to(session);
  }

  // The revision grows with each list, since the palette doesn't take one that is older than what
  // it shows. The constructor's list has revision 1.
  void changes_to(std::string_view session, std::string_view note = "") {
    show({.session = sample_session(session, ++revision)}, note);
  }
  // Slot, label and target are overwritten here, so a test sets just the session or the panes. The
  // active pane is handed back as the palette has it, which keeps a detach in force.
  void show(ConnectedServer server, std::string_view note = "") {
    server.slot = here;
    server.label = "Локально";
    server.target = "local";
    palette.show_servers({std::move(server)}, palette.sessions().active(), note);
  }
  /// The server's answer to what was asked last.
  void answer(decltype(ManageOutcome::what) what) {
    palette.apply(asked.source, {std::move(what)}, asked.stamp);
  }

  /// What the window is asked for.
  std::string act(std::optional<PaletteAction> action) {
    // Both no action and an action without effect end as an empty string. A test that expects ""
    // thus says that nothing left the palette.
    std::optional<PaletteEffect> effect;
    if (action) effect = palette.act(*std::move(action));
    return effect ? describe(*effect) : "";
  }
  // Asks for the focus directly and, if it isn't there yet, steps forward up to three times.
  // Whatever has the focus after that is activated, even if it is another control.
  std::string press(Control control) {
    palette.act({PaletteAction::Focus{control}});
    for (int i = 0; i < 3 && !palette.has_focus(control); ++i) palette.move_focus(false, {});
    return act(palette.activate_focused());
  }
  /// Selects the row of that name.
  void go_to(std::string_view title) {
    // The walk ends at the first row whose title fits and has no other end. So the title has to be
    // listed, neither folded away nor filtered out, and a row has to be selected.
    palette.move_selection(-1000);
    const SessionList& list = palette.sessions();
    while (list.title(list.rows()[*list.selected()]) != title) palette.move_selection(1);
  }

  // Has a side effect that answer() depends on: a manage request is copied to `asked` before it is
  // put into words. Attach and detach return earlier and leave `asked` as it was. A request for a
  // server other than `here` gets " there" at its end.
  std::string describe(PaletteEffect& effect) {
    if (auto* open = std::get_if<PaletteEffect::OpenPane>(&effect.what))
      return fmt::format("open {} of {}", open->pane_id, static_cast<int>(open->server));
    auto* send = std::get_if<PaletteEffect::Send>(&effect.what);
    if (!send) return fmt::format("effect {}", effect.what.index());
    std::string to = send->server == here ? "" : " there";
    if (std::holds_alternative<FarCommand::Attach>(send->command.what)) return "attach" + to;
    if (std::holds_alternative<FarCommand::Detach>(send->command.what)) return "detach" + to;
    asked = std::get<FarCommand::Manage>(send->command.what).request;
    return std::visit([](const auto& what) { return describe(what); }, asked.what) + to;
  }
  static std::string describe(const ManageRequest::CreateSpace& what) {
    return "create space " + what.label;
  }
  static std::string describe(const ManageRequest::CreateTab& what) {
    return "create tab in " + what.space;
  }
  static std::string describe(const ManageRequest::Rename& what) {
    // Space and tab ids are run together: tab t2 of s1 reads "rename s1t2 to X", and the space
    // itself "rename s1 to X".
    return fmt::format("rename {}{} to {}", what.target.space, what.target.tab.value_or(""),
                       what.label);
  }
  static std::string describe(const ManageRequest::PreviewClose& what) {
    return "preview " + what.target.space;
  }
  static std::string describe(const ManageRequest::ConfirmClose& what) {
    return "close " + what.plan.target.space;
  }
  // std::visit has to find an overload for every alternative, so this one is needed for the code
  // to compile.
  static std::string describe(const ManageRequest::SelectPane&) { return "asked by no palette"; }

  /// "!" before an error.
  std::string message() const {
    std::optional<PaletteMessage> message = palette.message();
    return message ? (message->is_error ? "! " : "") + message->text : "";
  }

  Palette palette;
  uint64_t revision = 0;
  ManageRequest asked;
};

const std::string waits = "Ожидаем ответ сервера…";
// Begins with the mark that message() puts before an error. The reason for a lost connection
// follows after a space, which the tests append themselves.
const std::string unconfirmed =
    "! Результат не подтверждён. Проверьте список сессий перед повтором.";

// ---- Opening terminals ----

TEST(Palette, OpensWhatIsChosenAndWaitsForIt) {
  Story story;
  EXPECT_EQ(story.message(), "");
  story.palette.type("vim");
  // The filter leaves vim, which is p2, and activating the filter field opens the selected row.
  // The slot is printed as its number, here 1.
  EXPECT_EQ(story.press(Button::Filter), "open p2 of 1");
  EXPECT_TRUE(story.palette.awaits(sample_pane("p2")));
  // An error ends the wait and also drops the selection. Otherwise clearing the filter could put
  // another row under Enter.
  story.palette.show_list_error("not running");
  EXPECT_EQ(story.message(), "! not running");
  story.palette.clear_filter();
  EXPECT_FALSE(story.palette.sessions().selected()) << "nothing takes its place";

  Story creates;
  EXPECT_EQ(creates.press(Button::NewTab), "create tab in s1");
  EXPECT_EQ(creates.message(), waits);
  // p2 is in the list already, so the palette goes straight from creating to opening it. The
  // second value is the folder that couldn't be used, and it comes back in folder_notice().
  creates.answer(ManageOutcome::Created{"p2", "/gone"});
  EXPECT_EQ(creates.message(), "Открытие терминала…");
  EXPECT_EQ(creates.palette.folder_notice(), "Папка /gone недоступна. Открыта /home/me");
  EXPECT_FALSE(creates.palette.awaits(sample_pane("p1")));
  EXPECT_TRUE(creates.palette.awaits(sample_pane("p2")));
  // After this failure another pane is opened by hand. The notice about the folder belonged to the
  // created one and must not be carried over.
  creates.palette.show_list_error("no shell");
  creates.palette.type("vim");
  EXPECT_EQ(creates.press(Button::Filter), "open p2 of 1");
  EXPECT_EQ(creates.palette.folder_notice(), "") << "that was another one";

  Story fails;
  EXPECT_EQ(fails.press(Button::NewTab), "create tab in s1");
  // p9 is in no list that was shown, so there is nothing to open. The request ends with an error,
  // and the palette is ready for the next one.
  fails.answer(ManageOutcome::Created{"p9", {}});
  EXPECT_EQ(fails.message(), "! Созданная панель отсутствует в снимке. Обновите список.");
  EXPECT_TRUE(fails.palette.is_ready());
}

TEST(Palette, TellsThatAPaneSleeps) {
  Story story;
  // The match is the pane marked with a tilde. Enter sends nothing and tells why, and nothing is
  // left pending, so the user can go on at once.
  story.palette.type("tail");
  EXPECT_EQ(story.press(Button::Filter), "");
  EXPECT_EQ(story.message(), "Панель спит. Открытие не запустит её заново.");
  EXPECT_TRUE(story.palette.is_ready());
  story.palette.clear_filter();
  story.palette.move_selection(1);
  EXPECT_EQ(story.message(), "") << "that is another one";
}

TEST(Palette, AStarIsForAPaneThatIsListed) {
  Story story("A[: make vim]");
  story.press(Button::ExpandAll);
  // Builds the action anew at each call, so it is judged by the list and the pending request of
  // that moment.
  auto press_star = [&](std::string pane) {
    return story.act(story.palette.favorite_toggle_action(sample_pane(std::move(pane))));
  };
  // Compared with "" alone: what matters is that some effect comes out, not which one.
  EXPECT_NE(press_star("p2"), "");
  story.changes_to("A[: make]");
  EXPECT_EQ(press_star("p2"), "") << "it has ended since it was seen";
  // p1 is still listed here. Its star is refused because the new tab is pending, unlike that of
  // p2, which had left the list.
  EXPECT_EQ(story.press(Button::NewTab), "create tab in s1");
  EXPECT_EQ(press_star("p1"), "") << "one after the other";
}

TEST(Palette, ANewSessionIsOneThatWasNotThere) {
  Story story;
  story.go_to("Новая сессия");
  EXPECT_EQ(story.press(Button::Filter), "attach");
  // Three panes against one request: p1 was known when it was made, the second p9 belongs to
  // another brain, and the last p9 is new on the right one. Only the last is awaited.
  EXPECT_FALSE(story.palette.awaits(sample_pane("p1")));
  EXPECT_FALSE(story.palette.awaits({"local", "another", "p9"}));
  EXPECT_TRUE(story.palette.awaits(sample_pane("p9")));
  story.palette.show_list_error("no shell");
  EXPECT_EQ(story.message(), "! no shell");
  EXPECT_FALSE(story.palette.sessions().selected());

  // The known panes are those from the moment of asking, here none. The list that arrives
  // afterwards doesn't make p1 a known one, so it is still awaited.
  Story first("", {});
  first.go_to("Новая сессия");
  EXPECT_EQ(first.press(Button::Filter), "attach");
  first.changes_to(work);
  EXPECT_TRUE(first.palette.awaits(sample_pane("p1"))) << "it is listed before it opens";
}

TEST(Palette, DetachingEndsWithoutAWordOrWithTheServersOwn) {
  Story story;
  story.go_to("Отсоединиться");
  EXPECT_EQ(story.press(Button::Filter), "detach");
  // The active pane is given up as soon as the detach is asked for, before the server has
  // answered.
  EXPECT_FALSE(story.palette.sessions().active().pane);
  story.changes_to(work, "Detached. The session is still running.");
  EXPECT_EQ(story.message(), "Detached. The session is still running.");

  Story quiet;
  quiet.go_to("Отсоединиться");
  quiet.press(Button::Filter);
  // A connection that goes away during a detach counts as its end. It is told neither as an error
  // nor as something unconfirmed.
  quiet.palette.lose_connection(here, "Связь потеряна");
  EXPECT_TRUE(quiet.palette.is_ready());
  EXPECT_EQ(quiet.message(), "");
}

// ---- Changing the session ----

TEST(Palette, ANameIsAskedForAndChecked) {
  Story story;
  EXPECT_EQ(story.press(Button::NewSpace), "");
  ASSERT_TRUE(story.palette.form());
  // Blanks alone are no name. The form stays open with its error, and nothing is sent.
  story.palette.type("  ");
  EXPECT_EQ(story.press(Button::Filter), "");
  EXPECT_EQ(story.palette.form()->error, "Введите имя без перевода строки и управляющих символов.");
  // A new list must not wipe the error, or it could vanish before it is read. Typing is what
  // clears it.
  story.changes_to("Проект[1: make]");
  EXPECT_FALSE(story.palette.form()->error.empty()) << "others change the session all the time";
  story.palette.type("Новый 👨‍👩‍👧");
  EXPECT_EQ(story.palette.form()->error, "");
  // The family is several emoji held together by joiners, and one delete takes it whole. The blank
  // that stood before it is left at the end of the text and is gone from the name that is sent.
  story.palette.delete_char();
  const uint64_t stamp = story.palette.form()->stamp;
  // Stamps grow, so one less than the current stamp can't belong to this form. Such an action,
  // perhaps from a click on a form since replaced, has no effect.
  EXPECT_EQ(story.act(PaletteAction{PaletteAction::Form{stamp - 1}}), "") << "of an older form";
  EXPECT_EQ(story.press(Button::Filter), "create space Новый");
  EXPECT_FALSE(story.palette.form());
  // What was typed into the form must not have reached the filter behind it.
  EXPECT_EQ(story.palette.sessions().filter(), "");
}

TEST(Palette, RenamesAndTellsSoUntilSomethingElseHappens) {
  Story story;
  story.press(Button::More);
  EXPECT_EQ(story.press(Button::DialogSubmit), "");
  EXPECT_EQ(story.palette.form()->as<PaletteForm::NameEntry>()->text, "Проект");
  // The old name is there to be replaced: the first input gives "Дом" and not "ПроектДом".
  story.palette.type("Дом");
  EXPECT_EQ(story.press(Button::Filter), "rename s1 to Дом");
  ManageRequest asked = story.asked;
  // The kind of answer is right, but its stamp is one too low. Stamps decide which request an
  // answer belongs to, so the palette goes on waiting.
  story.palette.apply(asked.source, {ManageOutcome::Renamed{}}, asked.stamp - 1);
  EXPECT_EQ(story.message(), waits) << "the answer to something else";
  // The list already has the new name, yet the wait ends with the answer and not with the rows.
  // After it, a further list leaves the notice in place.
  story.changes_to("Дом[Сборка: make]");
  EXPECT_EQ(story.message(), waits) << "the new rows come first";
  story.answer(ManageOutcome::Renamed{});
  EXPECT_EQ(story.message(), "Имя изменено");
  story.changes_to("Дом[Сборка: make2]");
  EXPECT_EQ(story.message(), "Имя изменено");

  story.press(Button::More);
  story.press(Button::DialogSubmit);
  // The space goes away while its name is being typed. This is noticed when the name is submitted:
  // nothing is sent, and the form stays open with the reason.
  story.changes_to("");
  EXPECT_EQ(story.press(Button::Filter), "") << "it is gone";
  EXPECT_EQ(story.palette.form()->error, "Цель недоступна.");
}

TEST(Palette, ANameIsNotGivenToWhatAnotherBrainCallsTheSame) {
  Story story;
  story.press(Button::More);
  story.press(Button::DialogSubmit);
  auto session = sample_session(work, 1);
  // The other brain has an s1 too, from the same text. The form remembers the instance it was
  // opened for, so an equal id is not enough to rename something.
  session->source.instance_uuid = "another";
  session->source.epoch += 1;
  story.show({.session = session});
  EXPECT_EQ(story.press(Button::Filter), "");
  EXPECT_EQ(story.palette.form()->error, "Цель недоступна.");
  // A change of the palette's server is refused in the same way, as the form belongs to `here`.
  story.palette.set_source({there});
  story.press(Button::Filter);
  EXPECT_FALSE(story.palette.form()->error.empty());
}

// Takes the label from the list that is shown, so the plan agrees with what the user sees. With no
// tab in the target, it stands for the whole space s1.
ClosePlan plan(const Story& story) {
  return {.target = {"brain", "s1", {}},
          .space_label = story.palette.sessions().session()->spaces[0].label,
          .removes_space = true};
}

TEST(Palette, ClosesOnlyWhatTheUserHasSeen) {
  Story story;
  // Leads to the question whether to close: the first press of More opens the menu, the second
  // asks for a preview, and its answer opens the confirmation. The ASSERT in here leaves just this
  // lambda and not the test.
  auto open_plan = [&] {
    story.go_to("Проект");
    story.press(Button::More);
    EXPECT_EQ(story.press(Button::More), "preview s1");
    story.answer(ManageOutcome::Planned{plan(story)});
    ASSERT_TRUE(story.palette.form()->as<PaletteForm::CloseConfirm>());
    EXPECT_TRUE(story.palette.has_focus(Button::DialogCancel)) << "Enter must not close it";
  };
  open_plan();
  EXPECT_EQ(story.press(Button::DialogSubmit), "close s1");
  // The list without the space comes before the answer, and the answer still gives the final word.
  story.changes_to("Игры[: bash]");
  story.answer(ManageOutcome::Closed{});
  EXPECT_EQ(story.message(), "Группа закрыта");

  story.changes_to(work);
  open_plan();
  // top stands third in the first tab and so gets p3. The list changes while the question is open,
  // so the question gives way to a message, and submitting that one closes the form and sends
  // nothing.
  story.changes_to("Проект[Сборка: make vim top | Логи: tail~] Игры[: bash]");
  const auto* message = story.palette.form()->as<PaletteForm::Message>();
  ASSERT_TRUE(message);
  EXPECT_EQ(message->text, "Во вкладке t1 появилась панель p3.");
  EXPECT_EQ(story.press(Button::DialogSubmit), "");
  EXPECT_FALSE(story.palette.form());
}

TEST(PaletteForm, SaysWhatHasChanged) {
  struct Case {
    const char* now;
    const char* change;
  };
  // Each text is compared with `before`, and ids go by position, so y stays t2 and its pane p3.
  // The first case adds a space C, which is no concern of a plan for s1. An exclamation mark makes
  // a pane wait for an answer.
  const Case cases[] = {
      {"A[x: 1 2 | y: 3] C[: 9]", ""},
      {"B[x: 1 2 | y: 3]", "Space s1 переименован: B."},
      {"", "Space s1 больше недоступен."},
      {"A[x: 1 2 | y: 3 | z: 4]", "В Space s1 добавлена вкладка t3."},
      {"A[x: 1 2 | why: 3]", "Вкладка t2 переименована: why."},
      {"A[x: 1 2! | y: 3]", "Панель p2: Ожидание → Ждёт ответа."},
      {"A[x: 1 two | y: 3]", "У панели p2 изменилось имя."},
      {"A[x: 1 2 | y: ]", "Панели p3 больше нет во вкладке t2."},
      {"A[x: 1 2]", "Вкладки t2 больше нет в Space s1."},
  };
  auto before = sample_session("A[x: 1 2 | y: 3]");
  ClosePlan plan{.target = {"brain", "s1", {}}, .space_label = "A", .removes_space = true};
  for (const Case& c : cases)
    EXPECT_EQ(changed_since(plan, *before, *sample_session(c.now)).value_or(""), c.change);
  // The same new title as in the case "1 two", which is reported there. Here title_sources says
  // that it came from the terminal, and such a change is passed over.
  auto retitled = sample_session("A[x: 1 two | y: 3]");
  retitled->spaces[0].tabs[0].panes[1].row.title_sources =
      std::make_shared<PaneTitles>(PaneTitles{.terminal = "two"});
  EXPECT_EQ(changed_since(plan, *before, *retitled), std::nullopt) << "its program did it";
  // Narrowed to the tab t1, the plan no longer cares for the name of t2. But t2 still matters by
  // being there: without it t1 is the last tab, and closing it would remove the space, which the
  // plan said it wouldn't.
  plan.target.tab = "t1";
  plan.removes_space = false;
  EXPECT_EQ(changed_since(plan, *before, *sample_session("A[x: 1 2 | why: 3]")), std::nullopt);
  EXPECT_EQ(changed_since(plan, *before, *sample_session("A[x: 1 2]")),
            "Осталась последняя вкладка. Её закрытие удалит Space.");
}

// ---- What goes wrong ----

TEST(Palette, WhatWasAskedOfALostConnectionIsNotConfirmed) {
  Story story;
  EXPECT_EQ(story.press(Button::NewTab), "create tab in s1");
  // The loss of a server that wasn't asked leaves the wait as it is.
  story.palette.lose_connection(there, "Связь потеряна");
  EXPECT_EQ(story.message(), waits);
  story.palette.lose_connection(here, "Связь потеряна");
  EXPECT_EQ(story.message(), unconfirmed + " Связь потеряна");
  // A fresh list doesn't settle whether the tab was created, so the line stays. The connection's
  // return takes away just the reason, and the question remains until the user moves on.
  story.changes_to(work);
  EXPECT_EQ(story.message(), unconfirmed + " Связь потеряна");
  story.palette.note_connected(here);
  EXPECT_EQ(story.message(), unconfirmed);
  // The answer comes after the request was given up. It must not start the opening of p1.
  story.answer(ManageOutcome::Created{"p1", {}});
  EXPECT_TRUE(story.palette.is_ready()) << "nobody waits for it any more";
  story.palette.move_selection(1);
  EXPECT_EQ(story.message(), "");

  Story closing;
  closing.press(Button::NewTab);
  // A server without a session or panes ends the wait with no reason given. The loss that is
  // reported next adds its reason to the line.
  closing.show({});
  EXPECT_EQ(closing.message(), unconfirmed);
  closing.palette.lose_connection(here, "Связь потеряна");
  EXPECT_EQ(closing.message(), unconfirmed + " Связь потеряна") << "behind it, and not over it";

  Story opening;  // changes nothing
  // Opening a pane leaves nothing in doubt on the server, so a loss is told as a plain error. Once
  // connected again, the user learns that the selection was dropped.
  opening.palette.type("vim");
  opening.press(Button::Filter);
  opening.palette.lose_connection(here, "Связь потеряна");
  EXPECT_EQ(opening.message(), "! Связь потеряна");
  opening.palette.note_connected(here);
  EXPECT_THAT(opening.message(), ::testing::StartsWith("Выбор сброшен."));

  Story typing;
  // With a form open the loss is told inside it, and the typed text is kept. The error goes when
  // the connection is back, so the name can be sent without typing it again.
  typing.press(Button::NewSpace);
  typing.palette.type("Имя");
  typing.palette.lose_connection(here, "Связь потеряна");
  EXPECT_EQ(typing.palette.form()->error, "Связь потеряна");
  EXPECT_EQ(typing.palette.form()->as<PaletteForm::NameEntry>()->text, "Имя");
  typing.palette.note_connected(here);
  EXPECT_EQ(typing.palette.form()->error, "");
}

TEST(Palette, AListThatIsOlderIsNotTaken) {
  Story story;
  auto shows = [&](std::string_view title) {
    const SessionList& list = story.palette.sessions();
    return list.title(list.rows()[0]) == title;
  };
  // Revision 0 is lower than the 1 of the list on show and comes from the same brain, so it is
  // dropped.
  auto old = sample_session("Старый[: x]", 0);
  story.show({.session = old});
  EXPECT_TRUE(shows("Проект"));
  auto restarted = sample_session("Заново[: x]", 0);
  // Another instance with epoch 2. Revisions are compared within one instance, so its 0 is not too
  // old.
  restarted->source = {"local", "another", 2};
  story.show({.session = restarted});
  EXPECT_TRUE(shows("Заново")) << "its revisions begin anew";

  // Rows of two brains in one list: their ids may be equal and mean different things, so the list
  // is refused with an error.
  std::vector<ProjectedRow> mixed = restarted->rows;
  mixed.push_back(old->rows[0]);
  story.show({.panes = mixed});
  EXPECT_EQ(story.message(), "! Список содержит несовместимые идентификаторы mux. Обновите его.");
}

TEST(Palette, SaysWhyThereIsNothingToSee) {
  Story story("", {});
  EXPECT_EQ(story.message(), "На сервере пока нет сессий. Выберите «Новая сессия» или «Серверы».");
  // The reason follows the cause: no sessions at first, then a filter without a match, then the
  // error that came last.
  story.changes_to(work);
  story.palette.type("никто");
  EXPECT_EQ(story.message(), "Совпадений нет. Измените запрос.");
  story.palette.load_session_settings(base::fail(base::ErrorKind::InvalidData, "broken"));
  EXPECT_EQ(story.message(), "! broken");
  story.palette.show_settings_error("not saved");
  EXPECT_EQ(story.message(), "! not saved");
  story.press(Button::NewSpace);
  // Good settings after a failed load count as news, and the same ones a second time don't.
  EXPECT_TRUE(story.palette.load_session_settings(SessionSettings{}));
  EXPECT_FALSE(story.palette.load_session_settings(SessionSettings{}));
}

// ---- Several servers ----

TEST(Palette, WithSeveralServersItOpensAndCreatesOnAnyOfThem) {
  Story story;
  auto other = sample_session("Дом[: htop ssh~]");
  // Called again after `other` has changed, as it is captured by reference. Both servers have the
  // same target and their ids overlap, so the slot alone tells p1 of one from p1 of the other.
  auto connect = [&] {
    std::vector<ConnectedServer> servers{
        {.slot = here, .label = "Локально", .target = "local", .session = sample_session(work)},
        {.slot = there, .label = "work", .target = "local", .session = other}};
    story.palette.show_servers(std::move(servers), {here, sample_pane("p1")});
  };
  connect();
  story.palette.type("htop");
  EXPECT_EQ(story.press(Button::Filter), "open p1 of 2");
  story.palette.show_list_error("not running");
  EXPECT_EQ(story.message(), "! not running");
  // The filter still finds htop, but the failed opening has dropped the selection. Without one
  // there is also no server for a new space, until the selection moves again.
  EXPECT_EQ(story.press(Button::Filter), "") << "it has to be chosen anew";
  EXPECT_FALSE(story.palette.action_of(Button::NewSpace)) << "on which of them?";
  story.palette.move_selection(1);
  EXPECT_EQ(story.press(Button::NewTab), "create tab in s1 there");
  // The new tab's bash is p3 and is listed before the answer comes, so the answer can lead on to
  // opening it.
  other = sample_session("Дом[: htop ssh~ | 2: bash]");
  connect();
  story.answer(ManageOutcome::Created{"p3", {}});
  EXPECT_TRUE(story.palette.awaits(sample_pane("p3")));
  // The terminal was created and confirmed, and just its opening was under way. So the text is the
  // plain reason and not the one about an unconfirmed result.
  story.palette.lose_connection(there, "gone");
  EXPECT_EQ(story.message(), "! gone") << "it is there, and only wasn't opened";
  story.palette.move_selection(1);
  story.press(Button::NewSpace);
  EXPECT_EQ(story.palette.form()->server_label, "work");
  story.palette.type("X");
  EXPECT_EQ(story.press(Button::Filter), "create space X there");
}

TEST(Palette, WhenWhatWasFoundIsGoneEnterOpensNothingElse) {
  Story story;
  // The pane 12 on the first server also contains a 2. When the pane 2 of the second server goes
  // away, 12 is still a match, and Enter must not open it in its place. Moving the selection makes
  // it a choice of the user, and then it opens as p1 of 1.
  auto show = [&](std::string_view other) {
    story.palette.show_servers(
        {{.slot = here, .label = "A", .target = "local", .session = sample_session("X[1: 12]")},
         {.slot = there, .label = "B", .target = "local", .session = sample_session(other)}},
        {here, sample_pane("p1")});
  };
  show("X[1: 1 | 2: 2]");
  story.palette.type("2");
  show("X[1: 1]");
  EXPECT_EQ(story.press(Button::Filter), "");
  EXPECT_THAT(story.message(), ::testing::StartsWith("Выбор сброшен."));
  story.palette.move_selection(1);
  EXPECT_EQ(story.press(Button::Filter), "open p1 of 1");
}

TEST(Palette, WhereNoServerHasATerminalEnterLeadsToANewOne) {
  Story story;
  // Both servers are empty, and the active slot is `there` with no pane. Enter then opens a form
  // for that server and not for the first in the list.
  story.palette.show_servers({{.slot = here, .label = "Локально", .session = sample_session("")},
                              {.slot = there, .label = "work", .session = sample_session("")}},
                             {there, {}});
  story.press(Button::Filter);
  ASSERT_TRUE(story.palette.form());
  EXPECT_EQ(story.palette.form()->server_label, "work") << "where the last one was";
}

TEST(Palette, UnfoldsAServerThatTheLastOneLeftFolded) {
  // The folding comes from the memory handed to the constructor. Picking a key that holds just the
  // server unfolds it, and the list grows from 3 rows to 10.
  Palette palette({.expansion = {.collapsed_servers = {here}}});
  palette.set_source({here});
  palette.show_servers({{.slot = here, .label = "Локально", .session = sample_session(work)},
                        {.slot = there, .label = "work", .session = sample_session("Дом[: htop]")}},
                       {here});
  EXPECT_EQ(palette.sessions().rows().size(), 3u);
  palette.act({PaletteAction::Pick{{.server = here}}});
  EXPECT_EQ(palette.sessions().rows().size(), 10u);
}

// ---- The focus ----

std::string way(Palette& palette, bool backward, const Palette::Surroundings& around) {
  // Writes down each stop until the focus is back where it began: a button as its number, a
  // settings page by its label, anything else as its index in the variant. The limit of 200 ends a
  // walk that doesn't come back to its start.
  std::string way;
  const Control start = palette.focus();
  do {
    palette.move_focus(backward, around);
    if (auto* button = std::get_if<Button>(&palette.focus())) {
      way += fmt::format("{} ", static_cast<int>(*button));
    } else if (auto* page = std::get_if<Page>(&palette.focus())) {
      way += fmt::format("{} ", settings_page(*page).label.view());
    } else {
      way += fmt::format("({}) ", palette.focus().index());
    }
  } while (!(palette.focus() == start) && way.size() < 200);
  return way;
}
// Has to write buttons just as way() does, with the blank at the end, since the two are compared
// as strings.
std::string buttons(std::initializer_list<Button> list) {
  std::string text;
  for (Button button : list) text += fmt::format("{} ", static_cast<int>(button));
  return text;
}

TEST(Palette, TheFocusGoesOverWhatIsOffered) {
  using enum Button;
  // The walk starts at the filter, which therefore comes last. The selected row belongs to a
  // session, so NewTab and More are among the stops.
  Story story;
  EXPECT_EQ(way(story.palette, false, {}),
            buttons({NewSpace, ExpandAll, CollapseAll, NewTab, More, Servers, Back}) +
                "Сессии Оформление " + buttons({Filter}));
  // A paused tab brings ResumeAll, and the window commands bring Window. The row for a new session
  // has no use for NewTab and More, so they drop out. Backward, the same ring is read from its
  // other end.
  story.palette.paused_tabs = 1;
  story.go_to("Новая сессия");
  EXPECT_EQ(way(story.palette, true, {.has_window_commands = true}),
            "Оформление Сессии " + buttons({Back, Window, Servers, ResumeAll, CollapseAll,
                                            ExpandAll, NewSpace, Filter}));
  // An open form narrows the ring to its two buttons and the filter field, where the name is
  // typed.
  story.press(NewSpace);
  EXPECT_EQ(way(story.palette, false, {}), buttons({DialogSubmit, DialogCancel, Filter}));
  story.press(DialogCancel);
  EXPECT_FALSE(story.palette.form());

  story.palette.act({PaletteAction::ShowPage{Page::Appearance}});
  // Ten choices come before Back, and one more closes the ring, the one on which the page had put
  // the focus: eleven in all.
  EXPECT_EQ(
      way(story.palette, false, {.face = Face::Hack}),
      "(3) (3) (3) (3) (3) (3) (3) (3) (3) (3) " + buttons({Back}) + "Сессии Оформление (3) ");
}

TEST(Palette, TheFocusLeavesWhatIsGone) {
  Story story;
  // Puts the focus on a control even if it isn't offered at the moment, then lets the palette mend
  // it. A control that is offered keeps the focus, as More does.
  auto repaired = [&](Control from, const Palette::Surroundings& around = {}) {
    story.palette.act({PaletteAction::Focus{from}});
    story.palette.repair_focus(around);
    return story.palette.focus();
  };
  EXPECT_EQ(repaired(Button::ResumeAll), Control(Button::Filter));
  EXPECT_EQ(repaired(Button::Window), Control(Button::Filter));
  EXPECT_EQ(repaired(Button::More), Control(Button::More));
  // With this face the choice of ligatures isn't offered. The focus goes to the face in use and
  // not to the filter, which belongs to the list.
  story.palette.act({PaletteAction::ShowPage{Page::Appearance}});
  EXPECT_EQ(repaired(AppearanceChoice(Ligatures{true}), {.face = Face::Hack}),
            Control(AppearanceChoice(Face::Hack)));
}

TEST(Palette, TheFieldForAKeyIsThereForOnesOwn) {
  Story story;
  // One step back from Back reaches the last control of the page. With one's own key that is
  // Forget, otherwise the choice of an own key.
  auto ends_at = [&](KeySource source) {
    const Palette::Surroundings around{.key_source = source};
    story.palette.act({PaletteAction::ShowPage{Page::Dictation}});
    story.palette.act({PaletteAction::Focus{Button::Back}});
    story.palette.move_focus(true, around);
    return story.palette.focus();
  };
  EXPECT_EQ(ends_at(KeySource::Own), Control(Speech::Forget));
  // The focus is still on Forget when the source changes and takes that control away. It moves to
  // the source that is now in use.
  story.palette.repair_focus({.key_source = KeySource::Tessaly});
  EXPECT_EQ(story.palette.focus(), Control(Speech::Tessaly));
  EXPECT_EQ(ends_at(KeySource::Tessaly), Control(Speech::Own));
  EXPECT_FALSE(story.palette.offers(Page::Dictation, {})) << "there is no dictation";
}

TEST(Palette, ChoicesAreSteppedThrough) {
  Story story;
  story.palette.tone = Tone::Black;
  story.palette.act({PaletteAction::ShowPage{Page::Appearance}});
  EXPECT_EQ(story.palette.focus(), Control(AppearanceChoice(Tone::Black))) << "the one in use";
  // Gives the choice that a step to the side would make, without applying it. None means that this
  // control has no steps.
  auto step = [&](AppearanceChoice from, bool right) {
    story.palette.act({PaletteAction::Focus{from}});
    auto action = story.palette.settings_step_action(right);
    return action ? std::optional(std::get<AppearanceChoice>(action->what)) : std::nullopt;
  };
  // The tones form a ring: left of System is Black. Motion doesn't go on from Instant to the
  // right, and the zoom is a command with nothing to step through.
  EXPECT_EQ(step(Tone::System, true), AppearanceChoice(Tone::White));
  EXPECT_EQ(step(Tone::System, false), AppearanceChoice(Tone::Black));
  EXPECT_EQ(step(Face::FiraCode, true), AppearanceChoice(Face::System));
  EXPECT_EQ(step(Motion::Instant, true), AppearanceChoice(Motion::Instant));
  EXPECT_EQ(step(ZoomStep::In, true), std::nullopt);
}

TEST(Palette, AMachineOfTheServerIsChosen) {
  Story story;
  Machines& machines = story.palette.machines;
  machines.are_offered = true;
  EXPECT_FALSE(story.palette.offers_machines()) << "a brain of this machine leads nowhere";
  story.palette.show_servers({{.slot = here, .target = "far:office"}}, {here});
  EXPECT_TRUE(story.palette.offers_machines());
  EXPECT_EQ(machines.selected_caption(), "Headless · локально");
  // Two places share the id "twice" and differ in their number. An id alone can't tell them apart,
  // so neither can be chosen by it.
  machines.set_catalog(
      std::make_shared<Machines::Catalog>(Machines::Catalog{.places = {{{"local", 1}, "Сервер"},
                                                                       {{"web-1", 7}, "Сайт"},
                                                                       {{"twice", 1}, "A"},
                                                                       {{"twice", 2}, "B"}}}));
  EXPECT_EQ(story.press(Button::Fleet), "");
  EXPECT_TRUE(story.palette.chooses_machine());
  EXPECT_EQ(story.press(FleetRow{2}), "") << "which of them?";
  // Hands back the action without carrying it out, so the machine in use stays the same between
  // the checks.
  auto action = [&](size_t row) {
    story.palette.act({PaletteAction::Focus{FleetRow{row}}});
    return story.palette.activate_focused();
  };
  EXPECT_EQ(std::get<PaletteEffect::FleetSelect>(action(1)->what).route,
            (headless::Route{"web-1", 7}));
  EXPECT_TRUE(std::holds_alternative<PaletteAction::Focus>(action(0)->what)) << "it is that one";

  // The focus is on web-1 in row 1. The new catalog puts another place before it, and the focus
  // follows the machine to row 2 and doesn't stay on the number.
  action(1);
  story.palette.show_machines(std::make_shared<Machines::Catalog>(Machines::Catalog{
      .places = {{{"local", 1}, "Сервер"}, {{"new", 1}, "Новая"}, {{"web-1", 7}, "Сайт"}}}));
  EXPECT_TRUE(story.palette.has_focus(FleetRow{2})) << "the same one, in a list that has grown";
  machines.select("web-1");
  EXPECT_EQ(machines.selected_caption(), "Сайт · web-1");
  machines.set_catalog(std::make_shared<Machines::Catalog>());
  EXPECT_EQ(machines.selected_caption(), "Сайт · web-1") << "it has left the catalog";
  // The last part of the target has to be the chosen machine, whether it is reached directly or by
  // way of another. An id with a dot is not accepted there, though the text is the same.
  EXPECT_FALSE(machines.leads_to("far:office"));
  EXPECT_TRUE(machines.leads_to("far:web-1"));
  EXPECT_TRUE(machines.leads_to("far:office/ssh:web-1"));
  machines.select("web.1");
  EXPECT_FALSE(machines.leads_to("far:office/ssh:web.1"));
}

// ---- The next palette ----

TEST(Palette, TheNextOneBeginsWhereTheLastOneEnded) {
  Story story;
  story.palette.expand_selected(true);
  PaletteMemory memory = story.palette.memory();
  // Starts a new palette from the same memory each time, so the two counts differ by the instance
  // alone. What was unfolded is kept for the brain it belonged to: 5 rows there, 3 for another.
  auto rows = [&](std::string instance) {
    Palette next(memory);
    auto session = sample_session(work);
    session->source.instance_uuid = std::move(instance);
    next.show_servers({{.slot = here, .target = "local", .session = session}}, {here});
    return next.sessions().rows().size();
  };
  EXPECT_EQ(rows("brain"), 5u);
  EXPECT_EQ(rows("another"), 3u) << "its groups have the same ids";

  // The last palette ended on a tab, but the next one is shown with p1 as its active pane. That
  // pane is selected, and not the remembered row.
  story.go_to("Сборка");
  story.palette.expand_selected(true);
  Palette next(story.palette.memory());
  next.show_servers({{.slot = here, .target = "local", .session = sample_session(work)}},
                    {here, sample_pane("p1")});
  const std::optional<RowKey>& selected = next.sessions().selected_key();
  ASSERT_TRUE(selected && selected->pane());
  EXPECT_EQ(*selected->pane(), sample_pane("p1")) << "the terminal that is shown";

  // With a filter the remembered top row is the match, p2, and not the row that would be first in
  // the whole list.
  story.palette.type("vim");
  memory = story.palette.memory();
  ASSERT_TRUE(memory.top);
  EXPECT_EQ(memory.top->row.pane()->pane_id, "p2") << "what was found";
}

}  // namespace
}  // namespace corvel
