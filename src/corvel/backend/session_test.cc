// Stories of a window, a worker and a brain. The test speaks for the window and for the brain.
#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "corvel/backend/session_text.h"
#include "corvel/backend/testing/session_story.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using mux_proto::Event;
using mux_proto::Output;
using mux_proto::Request;
using Story = SessionStory;

constexpr char uuid[] = "0123456789abcdef";  // as the scripted brain says

// Fits the scripted brain in uuid and boot, so a story can go back to the pane. A test changes one
// field to get a binding that doesn't fit.
ResumeBinding remembered(std::string pane) {
  return {.source = headless::LocalMux{},
          .pinned = true,
          .instance = "main",
          .uuid = uuid,
          .boot = "boot",
          .pane = std::move(pane)};
}

// ---- Going back to a terminal ----

TEST(Session, TheRememberedTerminalIsShownWithItsFirstScreen) {
  Story story({{"p1"}, {"p2"}}, remembered("p2"));
  uint32_t stream = story.opened("p2");
  story.expect_no_news();  // nobody can type yet
  story.first_screen(stream, "hello");

  auto opened = story.next<SessionEvent::TerminalOpened>();
  EXPECT_FALSE(opened.request);
  EXPECT_EQ(opened.row.pane_id, "p2");
  EXPECT_EQ(opened.key().pane, (PaneKey{"local", uuid, "p2"}));
  EXPECT_TRUE(opened.glass->attached_stream());
  EXPECT_TRUE(matches_live_session(remembered("p2"), *opened.brain));

  story.command(FarCommand::Input{opened.key(), "ls\r"});
  EXPECT_EQ(story.brain.await<mux_proto::Input>().bytes, "ls\r");
  opened.wake->fire(headless::WakeSignal::Side::View);
  story.brain.send(stream, Output{.bytes = "ls"});
  story.next<SessionEvent::TerminalChanged>();
}

TEST(Session, ATerminalThatIsGoneIsNotReplacedByAnother) {
  // Two ways to miss: the pane id is unknown, or it is there but was remembered from another boot
  // of the brain. In the second case p1 does exist, and still it must not be shown.
  for (ResumeBinding binding : {remembered("gone"), [] {
                                  ResumeBinding other_run = remembered("p1");
                                  other_run.boot = "yesterday";
                                  return other_run;
                                }()}) {
    Story story({{"p1"}}, binding);
    EXPECT_TRUE(story.ending());
    EXPECT_EQ(story.binding, binding) << "unused";
    EXPECT_TRUE(story.hears_nothing());
  }
}

// The stream ends before any first screen, so the window never hears of the terminal. The worker
// ends with a reason, and the binding is still there afterwards.
TEST(Session, ARememberedTerminalMayEndBeforeItIsSeen) {
  Story story({{"p1"}}, remembered("p1"));
  story.brain.send(story.opened("p1"), mux_proto::StreamEnd{.text = "exited"});
  EXPECT_TRUE(story.ending());
  EXPECT_TRUE(story.binding);
}

// ---- Panes that come and go ----

TEST(Session, AShellThatEndsBringsTheListAndANewOneCanBeOpened) {
  Story story({{"p1"}});
  EXPECT_EQ(story.next<SessionEvent::SessionsListed>().note, "");
  story.open("p1");
  // The brain may tell of it in either order.
  story.delta(2, R"({"op":"pane_removed","pane_id":"p1"})");
  story.brain.send(story.stream, mux_proto::StreamEnd{.text = "the shell exited"});
  auto list = story.next<SessionEvent::SessionsListed>();
  // With the stream's end told as well, the note carries its text. Where only the removal is told,
  // as in AMissedChangeIsMadeUpFor, the note is session_text::not_running.
  EXPECT_EQ(list.note, "Session detached: the shell exited");
  EXPECT_TRUE(list.panes.empty());

  story.command(FarCommand::Attach{});
  // The answers must come in this order: Attach without a pane makes the worker fetch the whole
  // session first, and again after the creation, to find p2. With no pane left it asks for a
  // space; where p1 still runs, the next test sees it ask for a tab in "w".
  answer(story.brain, "session.subscribe", panes(3, {}));
  Request create = await_request(story.brain, "space.create");
  EXPECT_EQ(*create.params.find_string("label"), "Corvel");
  story.created(create, "p2");
  answer(story.brain, "session.subscribe", panes(4, {{"p2"}}));
  EXPECT_TRUE(story.next<SessionEvent::SessionsListed>().panes.empty());
  story.first_screen(story.opened("p2"));
  // What the list shows changes too, until the pane takes its place.
  while (true) {
    auto event = story.window->events.recv_until(std::chrono::steady_clock::now() + 10s);
    ASSERT_TRUE(event);
    if (const auto* opened = std::get_if<SessionEvent::TerminalOpened>(&event->what)) {
      EXPECT_EQ(opened->row.pane_id, "p2");
      break;
    }
  }
}

TEST(Session, OnlyTheNewTerminalIsAnnouncedToAWindowThatWaitsForIt) {
  Story story({{"p1"}});
  story.next<SessionEvent::SessionsListed>();
  story.open("p1");
  story.command(FarCommand::Attach{});
  // p1 changes its label in both answers. For a shown pane that is otherwise told as another
  // TerminalOpened, as AMissedChangeIsMadeUpFor shows, so the event awaited below would be p1's if
  // the worker didn't hold it back.
  answer(story.brain, "session.subscribe", panes(2, {{"p1", R"({"label":"renamed"})"}}));
  Request create = await_request(story.brain, "tab.create");
  EXPECT_EQ(*create.params.find_string("space"), "w");
  story.created(create, "p2");
  answer(story.brain, "session.subscribe", panes(3, {{"p1", R"({"label":"again"})"}, {"p2"}}));
  story.first_screen(story.opened("p2"));
  EXPECT_EQ(story.next<SessionEvent::TerminalOpened>().row.pane_id, "p2");
}

TEST(Session, KeysReachThePaneThatTheyWereMeantFor) {
  Story story({{"p1"}, {"p2"}});
  story.next<SessionEvent::SessionsListed>();
  auto first = story.open("p1");
  uint32_t first_stream = story.stream;
  story.command(FarCommand::Input{first.key(), "one"});
  story.command(FarCommand::Jump{FarCommand::JumpTo::Next, 7, first.key()});
  // Typed after the jump but before p2 is shown. It is dropped and reaches neither pane: the next
  // input that the brain gets is "two".
  story.command(FarCommand::Input{first.key(), "lost"});

  uint32_t typed_into = 0;
  EXPECT_EQ(story.brain.await<mux_proto::Input>(&typed_into).bytes, "one");
  EXPECT_EQ(typed_into, first_stream);
  uint32_t second_stream = story.opened("p2");
  story.expect_no_news();
  story.first_screen(second_stream);
  auto second = story.next<SessionEvent::TerminalOpened>();
  EXPECT_EQ(second.request, 7u);
  // The epoch grows with each showing, also when the same pane returns, as p1 does below. So a key
  // names one showing and not just a pane.
  EXPECT_GT(second.epoch, first.epoch);
  EXPECT_FALSE(first.glass->end_text()) << "the window may still be looking at it";

  story.command(FarCommand::Input{first.key(), "old"});
  story.command(FarCommand::Input{second.key(), "two"});
  EXPECT_EQ(story.brain.await<mux_proto::Input>(&typed_into).bytes, "two");
  EXPECT_EQ(typed_into, second_stream);

  // Back at once, to the pane that is still open.
  story.command(FarCommand::Jump{FarCommand::JumpTo::Previous, 8, second.key()});
  auto again = story.next<SessionEvent::TerminalOpened>();
  // The same glass comes back without a new first screen, so p1's stream was kept open during the
  // visit to p2.
  EXPECT_EQ(again.glass, first.glass);
  EXPECT_GT(again.epoch, second.epoch);
  story.command(FarCommand::Input{again.key(), "three"});
  EXPECT_EQ(story.brain.await<mux_proto::Input>(&typed_into).bytes, "three");
  EXPECT_EQ(typed_into, first_stream);
}

TEST(Session, AStepLeadsToTheNextPaneOfTheTree) {
  Story story({{"p1"}, {"p2"}});
  story.next<SessionEvent::SessionsListed>();
  auto shown = story.open("p1");
  // After a Refresh the worker also tells changes of the session as snapshots, which is how the
  // window learns of p3 here.
  story.command(FarCommand::Refresh{});
  story.next<SessionEvent::SessionSnapshot>();
  // p3 joins the tab of p1, so the tree reads p1, p3, p2 although p3 came last. The step from p1
  // therefore ends at p3 and not at p2.
  story.delta(
      2, R"({"op":"pane_added","pane":{"pane_id":"p3","workspace_id":"w","tab_id":"tab-p1"}})");
  auto told = story.next<SessionEvent::SessionSnapshot>();
  ASSERT_EQ(told.panes.size(), 3u);
  EXPECT_EQ(told.panes[1].pane_id, "p3") << "over several servers the window steps by itself";
  story.command(FarCommand::Jump{FarCommand::JumpTo::Next, 1, shown.key()});
  story.opened("p3");
}

TEST(Session, AKeyDoesNotWaitForAllThatTheBrainHasReported) {
  Story story({{"p1"}});
  story.next<SessionEvent::SessionsListed>();
  auto shown = story.open("p1");
  // Each of the two makes the worker ask for the whole session, and wait for it.
  story.delta(10, "");
  story.delta(20, "");
  Request asked = await_request(story.brain, "session.subscribe");
  // The client has read the second one too when it shows what came behind.
  story.brain.send(story.stream, Output{.bytes = "\x1b[?2004h"});
  while (!shown.glass->terminal().bracketed_paste_mode()) std::this_thread::yield();
  story.command(FarCommand::Input{shown.key(), "x"});
  // Answered only up to 10, so the delta 20 still needs a second fetch. The key must reach the
  // brain between the two: the test awaits it before it answers the second request, and a worker
  // that fetched twice in a row would leave it waiting.
  send_control(story.brain, mux_proto::Response{.id = asked.id, .result = panes(10, {{"p1"}})});
  EXPECT_EQ(story.brain.await<mux_proto::Input>().bytes, "x");
  answer(story.brain, "session.subscribe", panes(20, {{"p1"}}));
}

TEST(Session, ASwitchThatCannotBeMadeIsAnswered) {
  Story story({{"p1"}, {"p2"}, {"p3"}});
  story.next<SessionEvent::SessionsListed>();
  auto shown = story.open("p1");
  auto fails = [&](uint64_t request, std::string_view why) {
    auto failed = story.next<SessionEvent::PaneFailed>();
    EXPECT_EQ(failed.request, request);
    EXPECT_EQ(failed.text, why);
  };
  story.command(FarCommand::OpenPane{1, shown.key(), "nobody"});
  fails(1, session_text::not_running);
  // The pane is the one that is shown, but the epoch is not, and that alone makes the origin
  // invalid.
  ActivePaneKey old = shown.key();
  --old.epoch;
  story.command(FarCommand::OpenPane{2, old, "p2"});
  fails(2, session_text::origin_gone);

  story.command(FarCommand::OpenPane{3, shown.key(), "p2"});
  story.command(FarCommand::OpenPane{4, shown.key(), "p3"});
  fails(4, "A session switch is already in progress.");
  // One step further, from the pane that is still on its way.
  story.command(FarCommand::SwitchSession{1, 5, shown.key(), 3});
  story.opened("p2");
  uint32_t stream = story.opened("p3");
  story.command(FarCommand::Supersede{});
  fails(5, "Superseded by another server switch.");

  story.command(FarCommand::OpenPane{6, shown.key(), "p3"});
  stream = story.opened("p3");
  story.brain.send(stream, mux_proto::StreamEnd{.text = "no such pane"});
  fails(6, "no such pane");
  story.command(FarCommand::OpenPane{7, shown.key(), "p1"});
  EXPECT_EQ(story.next<SessionEvent::TerminalOpened>().request, 7u) << "it is there already";
}

TEST(Session, AMissedChangeIsMadeUpFor) {
  Story story({{"p1"}});
  story.next<SessionEvent::SessionsListed>();
  story.open("p1");
  story.delta(2, R"({"op":"pane_changed","pane_id":"p1","label":"build"})");
  EXPECT_EQ(story.next<SessionEvent::TerminalOpened>().row.title, "build");
  // 4 comes where 3 is due, so the change isn't applied on its own. The worker fetches the whole
  // session, and the title is "test" from there, not "never seen". The fetch brings it to 4, so 5
  // can follow directly.
  story.delta(4, R"({"op":"pane_changed","pane_id":"p1","label":"never seen"})");
  answer(story.brain, "session.subscribe", panes(4, {{"p1", R"({"label":"test"})"}}));
  EXPECT_EQ(story.next<SessionEvent::TerminalOpened>().row.title, "test");

  story.delta(5, R"({"op":"pane_removed","pane_id":"p1"})");
  EXPECT_EQ(story.next<SessionEvent::SessionsListed>().note, session_text::not_running);

  send_control(story.brain,
               Event{.kind = "session.state", .data = json::Object{{"instance_uuid", "another"}}});
  EXPECT_EQ(story.next<SessionEvent::SessionsListed>().note, session_text::other_instance);
  EXPECT_EQ(story.ending(), "Связь с локальным mux потеряна");
}

// ---- The end ----

TEST(Session, ALostConnectionIsToldOnceAndHandsBackWhatIsTyped) {
  Story story({{"p1"}, {"p2"}});
  story.next<SessionEvent::SessionsListed>();
  auto shown = story.open("p1");
  // A switch is pending when the connection goes. Request 9 must get no PaneFailed, since the end
  // of the connection already answers for it.
  story.command(FarCommand::OpenPane{9, shown.key(), "p2"});
  story.opened("p2");
  story.brain.hang_up();
  for (int i = 0; i < 3; ++i) story.command(FarCommand::Input{shown.key(), "x"});
  EXPECT_EQ(story.ending(), "Связь с локальным mux потеряна");
  EXPECT_TRUE(shown.brain->connection->is_lost());
  EXPECT_TRUE(story.hears_nothing()) << "no message for the pane, nor for each key";

  // What came too late isn't lost: the window may have another connection for it.
  story.command(FarCommand::Input{shown.key(), "late"});
  // Commands that weren't handled stay in the channel that failed now holds. Some of the three "x"
  // may still be in it, so the loop goes on to the last. It expects inputs alone: std::get would
  // throw on another command.
  std::string late;
  while (auto command = story.failed->commands.try_recv())
    late = std::get<FarCommand::Input>(command->what).bytes;
  EXPECT_EQ(late, "late");
  // failed holds the receiving end, and once that is gone the window sees its channel as closed.
  story.failed.reset();
  EXPECT_EQ(story.window->commands.send({FarCommand::Attach{}}), base::ChannelStatus::Closed);
}

// Three ways to end without a reason, so the ending is nullopt and not a text: the window's sender
// is dropped, the guard is revoked, or the window detaches. For the last, a list with a note comes
// first.
TEST(Session, AWindowThatLetsGoEndsItWithoutAWord) {
  {
    Story story({{"p1"}});
    story.window->commands = {};
    EXPECT_EQ(story.ending(), std::nullopt);
  }
  {
    Story story({{"p1"}});
    story.state.guard.revoke();
    EXPECT_EQ(story.ending(), std::nullopt);
  }
  Story story({{"p1"}});
  story.next<SessionEvent::SessionsListed>();
  auto shown = story.open("p1");
  story.command(FarCommand::Detach{});
  EXPECT_EQ(story.next<SessionEvent::SessionsListed>().note,
            "Detached. The session is still running.");
  EXPECT_EQ(story.ending(), std::nullopt);
}

// ---- Pastes ----

struct Paste {
  explicit Paste(std::string content)
      : text(std::make_shared<const std::string>(std::move(content))) {
    auto [sender, receiver] = base::channel<TextPasteReply>(1);
    reply_sender = std::move(sender);
    reply = std::move(receiver);
  }
  // Moves the only reply sender out, so a Paste can be sent once.
  FarCommand::PasteText command(const SessionEvent::TerminalOpened& pane) {
    return {pane.key(), pane.glass, pane.brain->connection, text, live, std::move(reply_sender)};
  }
  /// "confirmed", "refused", "unconfirmed" or "returned".
  std::string outcome() {
    // The names stand in the order of the alternatives of TextPasteReply::what and are picked by
    // index, so a change of that order must be made here too.
    constexpr const char* names[] = {"confirmed", "refused", "unconfirmed", "returned"};
    auto received = reply.recv_until(std::chrono::steady_clock::now() + 10s);
    return received ? names[received->what.index()] : "no answer";
  }

  std::shared_ptr<const std::string> text;
  std::shared_ptr<std::atomic<bool>> live = std::make_shared<std::atomic<bool>>(true);
  base::Sender<TextPasteReply> reply_sender;
  base::Receiver<TextPasteReply> reply;
};

TEST(Session, APasteIsAnsweredByWhatTheBrainSays) {
  Story story({{"p1", R"({"agent":"claude"})"}});
  story.next<SessionEvent::SessionsListed>();
  auto pane = story.open("p1");
  // The worker tells this text from other reasons: for the same fenced paste it leads to
  // "returned", while "full" leads to "refused". A single line is refused with this text too.
  const mux_proto::InputDropped no_paste_mode{
      .text = "the pane's program takes no bracketed paste now"};
  struct Case {
    const char* name;
    std::string text;
    bool bracketed;
    /// None: the brain must get nothing.
    std::optional<mux_proto::Message> verdict;
    std::string outcome;
    // Several lines are expected with 0x81, a single one with 1, even in the last case, where the
    // program does take bracketed pastes.
    int reader = 1;
  };
  // Several lines go out only while the glass shows bracketed paste mode; otherwise the window
  // gets them back and the brain hears nothing. The limit is 1 << 20 bytes, or 1048576: that many
  // pass, and one more is refused unsent.
  const Case cases[] = {
      {"one line, whatever the program takes", "ls", false, mux_proto::InputAck{}, "confirmed"},
      {"one line that is refused", "ls", false, no_paste_mode, "refused"},
      {"several lines into a program that would run them", "a\nb", false, {}, "returned"},
      {"several lines, fenced", "a\nb", true, mux_proto::InputAck{}, "confirmed", 0x81},
      {"the program has just changed its mind", "a\nb", true, no_paste_mode, "returned", 0x81},
      {"refused for another reason", "a\nb", true, mux_proto::InputDropped{.text = "full"},
       "refused", 0x81},
      {"too long", std::string((1 << 20) + 1, 'x'), true, {}, "refused"},
      {"just short enough", std::string(1 << 20, 'x'), true, mux_proto::InputAck{}, "confirmed"},
  };
  // Counts the mode switches sent so far, because each Output says where in the stream it begins.
  // A switch has 8 bytes, so the cases start at 0, 8, 16 and so on.
  uint64_t offset = 0;
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    std::string_view mode = c.bracketed ? "\x1b[?2004h" : "\x1b[?2004l";
    // The worker judges by what the glass has read, so the paste must wait until the mode has
    // arrived there.
    story.brain.send(story.stream, Output{.offset = offset, .bytes = mode});
    offset += mode.size();
    while (pane.glass->terminal().bracketed_paste_mode() != c.bracketed) std::this_thread::yield();

    Paste paste(c.text);
    story.command(paste.command(pane));
    if (c.verdict) {
      auto typed = story.brain.await<mux_proto::Text>();
      EXPECT_EQ(typed.text, c.text);
      EXPECT_EQ(typed.reader, c.reader);
      story.judge(typed, *c.verdict);
    }
    EXPECT_EQ(paste.outcome(), c.outcome);
  }

  Paste given_up("ls");
  *given_up.live = false;
  story.command(given_up.command(pane));
  EXPECT_EQ(given_up.outcome(), "refused");
  Paste elsewhere("ls");
  ++pane.epoch;
  story.command(elsewhere.command(pane));
  EXPECT_EQ(elsewhere.outcome(), "refused");
  --pane.epoch;
  Paste cut_off("ls");
  story.command(cut_off.command(pane));
  // The brain has the text but hangs up before it judges, so the worker can't tell whether it was
  // typed. This comes last because it ends the connection.
  story.brain.await<mux_proto::Text>();
  story.brain.hang_up();
  EXPECT_EQ(cut_off.outcome(), "unconfirmed");
}

TEST(Session, AnImagesPathIsTypedOnlyWhereThePaneCanTellItFromKeys) {
  struct Case {
    const char* name;
    std::string pane;
    bool bracketed;
    std::optional<mux_proto::Message> verdict;
    std::string outcome;
  };
  const Case cases[] = {
      {"typed", "{}", true, mux_proto::InputAck{}, "none"},
      {"refused", "{}", true, mux_proto::InputDropped{.text = "no"},
       "Панель отклонила вставку изображения"},
      {"no bracketed pastes", "{}", false, {}, "В панели недоступна защищённая вставка"},
      {"the program is on another machine",
       R"({"host_remote":true})",
       true,
       {},
       "Подключитесь к mux самой удалённой машины"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    Story story({{"p1", c.pane}});
    story.next<SessionEvent::SessionsListed>();
    auto pane = story.open("p1");
    if (c.bracketed) story.brain.send(story.stream, Output{.bytes = "\x1b[?2004h"});
    while (pane.glass->terminal().bracketed_paste_mode() != c.bracketed) std::this_thread::yield();
    // One target is shared by both insertions and the upload, which is why the second insertion
    // can find it used up.
    auto target = std::make_shared<ImagePasteTarget>();
    target->key = pane.key();
    target->glass = pane.glass;
    target->connection = pane.brain->connection;
    target->pane = pane.brain->panes->find_live("p1").value();

    auto insert = [&] {
      auto [sender, reply] = base::channel<std::optional<std::string>>(1);
      story.command(FarCommand::PasteImage{
          target, FarCommand::PasteImage::Insert{"/tmp/image.png", std::move(sender)}});
      // A structured binding isn't moved on return by itself, so the move has to be written out.
      return std::move(reply);
    };
    // The reply holds an error text or nothing, and nothing means that the path was typed. "no
    // answer" is the test's own word for ten seconds of silence.
    auto outcome = [](const auto& reply) {
      auto received = reply.recv_until(std::chrono::steady_clock::now() + 10s);
      return received ? received->value_or("none") : "no answer";
    };
    auto reply = insert();
    if (c.verdict) {
      auto typed = story.brain.await<mux_proto::Text>();
      EXPECT_EQ(typed.text, "/tmp/image.png");
      EXPECT_EQ(typed.reader, mux_proto::Text::fenced);
      story.judge(typed, *c.verdict);
    }
    EXPECT_EQ(outcome(reply), c.outcome);
    // A refusal uses the target up just as a success does: the second insertion is turned down
    // without another verdict from the brain.
    if (c.verdict)
      EXPECT_EQ(outcome(insert()), "Панель изменилась. Снимок не вставлен") << "typed once";

    auto [sender, stored] = base::channel<FarCommand::PasteImage::Stored>(1);
    story.command(FarCommand::PasteImage{
        target, FarCommand::PasteImage::Upload{[](auto, auto) {}, std::move(sender)}});
    auto received = stored.recv_until(std::chrono::steady_clock::now() + 10s);
    ASSERT_TRUE(received);
    if (c.verdict)
      EXPECT_EQ(received->error(), "Это подключение не поддерживает вставку изображений");
  }
}

// ---- Panes that need the user ----

constexpr char asks[] = R"({"program_status":{"state":"blocked"}})";

TEST(Session, WhatTheUserHasSeenIsStillSeenByTheNextConnection) {
  // Outlives both stories, since the second one learns what was seen from this folder.
  testing::TempFolder config;
  {
    Story story({{"p1", asks}, {"p2", asks}}, {}, config.path());
    story.next<SessionEvent::SessionsListed>();
    auto shown = story.open("p1");
    auto meta = story.next<SessionEvent::PaneMetaChanged>();
    EXPECT_EQ(meta.pane, shown.key());
    ASSERT_TRUE(meta.meta.stamp);
    // Both panes wait and neither has been seen, hence 2 and 2. The receipt for p1 lowers only the
    // last number: p1 still waits but is no longer new, and its stamp is gone.
    EXPECT_EQ(meta.meta, (PaneMeta{meta.meta.stamp, 2, 2}));
    story.command(FarCommand::Receipt{*meta.meta.stamp, shown.key()});
    EXPECT_EQ(story.next<SessionEvent::PaneMetaChanged>().meta, (PaneMeta{{}, 2, 1}));
  }
  Story story({{"p1", asks}, {"p2", asks}}, {}, config.path());
  story.next<SessionEvent::SessionsListed>();
  story.open("p1");
  EXPECT_EQ(story.next<SessionEvent::PaneMetaChanged>().meta, (PaneMeta{{}, 2, 1}));
}

TEST(Session, AJumpToAWaitingPaneEndsWhenItNoLongerWaits) {
  Story story({{"p1"}, {"p2"}});
  story.next<SessionEvent::SessionsListed>();
  auto shown = story.open("p1");
  story.command(FarCommand::Jump{FarCommand::JumpTo::Waiting, 1, shown.key()});
  EXPECT_EQ(story.next<SessionEvent::FocusNextWaiting>().request, 1u);

  story.delta(2, R"({"op":"pane_changed","pane_id":"p2","agent_status":"blocked"})");
  // One pane waits, unseen. There is no stamp because it is p2 that waits and not the shown p1.
  EXPECT_EQ(story.next<SessionEvent::PaneMetaChanged>().meta, (PaneMeta{{}, 1, 1}));
  story.command(FarCommand::Jump{FarCommand::JumpTo::Waiting, 2, shown.key()});
  story.opened("p2");
  // p2 stops waiting while its stream is open but has no first screen yet. The pending jump is
  // then answered by FocusWaitingPane with its own request number, and p1 stays shown.
  story.delta(3, R"({"op":"pane_changed","pane_id":"p2","agent_status":"working"})");
  EXPECT_EQ(story.next<SessionEvent::PaneMetaChanged>().meta, PaneMeta{});
  EXPECT_EQ(story.next<SessionEvent::FocusWaitingPane>().request, 2u);
  story.command(FarCommand::Input{shown.key(), "x"});
  EXPECT_EQ(story.brain.await<mux_proto::Input>().bytes, "x") << "the window stays where it was";
}

// ---- Panes at hand ----

TEST(Session, ANeighbourIsKeptAtHandAndPausedWhenItIsBusy) {
  Story story({{"p1"}, {"p2"}, {"p3"}});
  story.next<SessionEvent::SessionsListed>();
  story.command(FarCommand::Resize{{.cols = 100, .rows = 30}});
  auto shown = story.open("p1");
  story.command(FarCommand::KeepWarm{1, {}});
  uint32_t stream = story.opened("p2");
  story.first_screen(stream);
  // 600 << 10 is 614400 bytes, sent to a pane that isn't shown. That is enough to have the brain
  // asked to pause the stream.
  std::string flood(600 << 10, 'x');
  story.brain.send(stream, Output{.bytes = flood});
  story.brain.await<mux_proto::Pause>();

  story.command(FarCommand::Jump{FarCommand::JumpTo::Next, 1, shown.key()});
  // The brain is asked to go on from byte 614400, just after what has been received, so that
  // nothing is missing or comes twice.
  EXPECT_EQ(story.brain.await<mux_proto::Resume>().have_offset, flood.size());
  EXPECT_EQ(story.brain.await<mux_proto::Resize>().cols, 100);
  EXPECT_EQ(story.next<SessionEvent::TerminalOpened>().row.pane_id, "p2");
  story.opened("p3");
}

TEST(Session, ATabIsPausedAndTheWindowGoesOn) {
  Story story({{"p1"}, {"p2"}});
  story.next<SessionEvent::SessionsListed>();
  auto shown = story.open("p1");
  story.command(FarCommand::ResumeOrigin{1, shown.key()});
  auto paused = story.next<SessionEvent::PauseToggled>();
  EXPECT_EQ(paused.result, SessionEvent::PauseResult::Paused);
  EXPECT_EQ(paused.tab_ids, std::set<std::string>{"tab-p1"});
  story.first_screen(story.opened("p2"));
  shown = story.next<SessionEvent::TerminalOpened>();

  story.command(FarCommand::ResumeOrigin{2, shown.key()});
  EXPECT_EQ(story.next<SessionEvent::PauseToggled>().result,
            SessionEvent::PauseResult::LastActiveTab);
  // p2 is the only pane that isn't paused, so the step ends where it began, and it is answered all
  // the same.
  story.command(FarCommand::Jump{FarCommand::JumpTo::Next, 3, shown.key()});
  shown = story.next<SessionEvent::TerminalOpened>();
  EXPECT_EQ(shown.row.pane_id, "p2") << "p1 is left out";
  story.delta(2, R"({"op":"pane_removed","pane_id":"p1"})");
  EXPECT_EQ(story.next<SessionEvent::PauseToggled>().tab_ids.size(), 0u);

  // The Refresh makes the removal of p2 visible as a snapshot, so the test knows that the worker
  // has handled it before it sends request 4.
  story.command(FarCommand::Refresh{});
  story.next<SessionEvent::SessionSnapshot>();
  story.delta(3, R"({"op":"pane_removed","pane_id":"p2"})");
  story.next<SessionEvent::SessionSnapshot>();
  // The window still shows the pane, until its stream ends too.
  story.command(FarCommand::ResumeOrigin{4, shown.key()});
  auto refused = story.next<SessionEvent::PauseToggled>();
  EXPECT_EQ(refused.request, 4u);
  EXPECT_EQ(refused.result, SessionEvent::PauseResult::None);
}

}  // namespace
}  // namespace corvel
