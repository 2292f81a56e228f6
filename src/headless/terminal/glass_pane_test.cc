// Panes that a scripted brain feeds, on a clock that the test moves.
#include "headless/terminal/glass_pane.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

#include "headless/mux/open_pane.h"
#include "headless/mux/pane_listeners.h"
#include "headless/mux/testing/scripted_brain.h"

namespace headless {
namespace {

using namespace mux_proto;
using std::chrono::microseconds;
using std::chrono::milliseconds;

/// A pane whose messages come straight from the test.
struct Pane {
  explicit Pane(int columns = 20, int rows = 3, std::string id = "p1")
      : glass(std::make_shared<GlassPane>(
            PaneIdentity{TerminalBackend{TerminalTarget{}}, std::move(id), 7}, columns, rows, wake,
            glass_clock)) {}

  void output(uint64_t offset, std::string_view bytes, uint8_t flags = 0) {
    glass->apply_output(Output{.offset = offset, .flags = flags, .bytes = bytes});
  }
  /// The rows that changed: "0 text, 3 more".
  std::string rows() {
    std::string text;
    for (const ChangedRow& row : glass->take_changes()->rows) {
      text += fmt::format("{}{} {}", text.empty() ? "" : ", ", row.row, row.text);
    }
    return text;
  }
  std::string text(int row = 0) { return row_text(glass->terminal().lock()->term(), row); }
  /// Moves the clock, and lets it do what is due by then.
  void pass(microseconds time) {
    // Tests that want output to arrive before the clock's own call advance the clock directly and
    // leave out run_due().
    clock.advance(time);
    glass_clock.run_due();
  }

  /// How often the view was woken since the last call. It looks each time.
  int wakes() {
    // The view's side fires before the count is read, so a wake that was only waiting for the view
    // is counted in this call.
    wake->fire(WakeSignal::Side::View);
    return std::exchange(woken, 0);
  }

  // The order of these members matters: the clock refers to the manual one, and the pane is made
  // from wake and glass_clock, so both must be built before it.
  platform::ManualClock clock;
  GlassClock glass_clock{clock};
  int woken = 0;
  std::shared_ptr<WakeSignal> wake = std::make_shared<WakeSignal>([this] { return ++woken > 0; });
  std::shared_ptr<GlassPane> glass;
};

// ---- The stream ----

TEST(GlassPane, FollowsItsStreamFromTheSnapshotToTheEnd) {
  Pane pane;
  pane.glass->set_stream({}, 5);
  EXPECT_FALSE(pane.glass->attached_stream());
  EXPECT_FALSE(pane.glass->take_changes());

  pane.glass->apply_output(Snapshot{.offset = 1000, .cols = 30, .rows = 4, .bytes = "$ "});
  EXPECT_EQ(pane.glass->attached_stream(), 5);
  EXPECT_EQ(pane.glass->terminal().size(), (Terminal::Size{30, 4}));
  EXPECT_TRUE(pane.glass->take_changes()->replayed);
  EXPECT_FALSE(pane.glass->take_changes());

  pane.output(1000, "ls");
  pane.output(1002, "\r\nfile");
  EXPECT_EQ(pane.text(0) + "|" + pane.text(1), "$ ls|file");
  // "ls" is 2 bytes and the line break with "file" is 6. Text from a snapshot isn't counted as
  // output, which the total of 9 below confirms once "!" has come.
  EXPECT_EQ(pane.glass->take_changes()->bytes, 8);
  pane.output(2000, "!");  // whatever is missing stays missing
  EXPECT_EQ(pane.text(1), "file!");
  // The offset in the message decides, not the sum of what came: 2000 and one byte make 2001,
  // although the output before it ended at 1008.
  EXPECT_EQ(pane.glass->progress().applied, 2001);
  EXPECT_EQ(pane.glass->bytes_received(), 9);

  pane.glass->apply_output(Resized{.gen = 3, .cols = 10, .rows = 2});
  EXPECT_EQ(pane.glass->terminal().size(), (Terminal::Size{10, 2}));
  pane.glass->apply_output(InputAck{.input_seq = 9, .in_offset_after = 40});
  EXPECT_EQ(pane.glass->progress().resize_gen, 3);
  EXPECT_EQ(pane.glass->progress().input_typed, 9);

  EXPECT_FALSE(pane.glass->end_text());
  pane.glass->apply_output(StreamEnd{0, "the program ended"});
  pane.glass->set_end("the connection is gone");
  EXPECT_EQ(pane.glass->end_text(), "the program ended");
  EXPECT_FALSE(pane.glass->attached_stream());
  // No resume was begun here. It is false because a pane that has ended never counts as caught up.
  EXPECT_FALSE(pane.glass->resume_reached());
}

TEST(GlassPane, SizesThatNoTerminalHasChangeNothing) {
  Pane pane(0, 0);
  EXPECT_EQ(pane.glass->terminal().size(), (Terminal::Size{80, 24}));
  pane.output(0, "text");
  pane.glass->apply_output(Resized{.cols = 65'535, .rows = 65'535});
  pane.glass->apply_output(Snapshot{.offset = 9, .cols = 65'535, .rows = 65'535, .bytes = "x"});
  EXPECT_EQ(pane.glass->terminal().size(), (Terminal::Size{80, 24}));
  EXPECT_EQ(pane.text(), "text");
  // Only the four bytes of "text" count. A snapshot whose size is refused is left out as a whole:
  // its text, its offset of 9 and its replayed mark.
  EXPECT_EQ(pane.glass->progress().applied, 4);
  EXPECT_FALSE(pane.glass->take_changes()->replayed);
}

TEST(GlassPane, LongOutputIsFedInChunks) {
  Pane pane;
  pane.output(0, std::string(40'000, 'x'));
  // The terminal counts a change for each piece it is fed, so 40'000 bytes in one message show up
  // as three.
  EXPECT_EQ(pane.glass->terminal().lock()->changes(), 3);
}

TEST(GlassPane, WhatComesTwiceAfterAPauseIsLeftOut) {
  Pane pane;
  pane.output(0, "0123456789");
  EXPECT_EQ(pane.glass->begin_resume(), 10);
  // Covers 5 to 8, all of it before the 10 that is known, so nothing is fed and the pane still
  // waits.
  pane.output(5, "567");
  EXPECT_FALSE(pane.glass->resume_reached());
  // Covers 8 to 12. The first two bytes are known and are cut off, "ab" is new, and having passed
  // 10 the pane has caught up.
  pane.output(8, "89ab");
  EXPECT_TRUE(pane.glass->resume_reached());
  EXPECT_EQ(pane.text(), "0123456789ab");

  // This was on its way when the pane was paused, and the brain doesn't know that it arrived.
  EXPECT_EQ(pane.glass->begin_resume(), 12);
  pane.output(12, "cd");
  // The message before moved the known offset from 12 to 14, so of these four bytes only "ef" is
  // fed.
  pane.output(12, "cdef");
  EXPECT_EQ(pane.text(), "0123456789abcdef");

  pane.glass->begin_resume();
  // A snapshot ends the wait whatever its offset is, since it replaces the screen and needs
  // nothing from before. Output then goes on from 90.
  pane.glass->apply_output(Snapshot{.offset = 90, .cols = 20, .rows = 3, .bytes = "new"});
  EXPECT_TRUE(pane.glass->resume_reached());
  pane.output(90, "er");
  EXPECT_EQ(pane.text(), "newer");
}

TEST(GlassPane, InputThatWasNotTypedIsReported) {
  Pane pane;
  for (int i = 0; i < 100; ++i) pane.glass->apply_output(InputDropped{.limit = 512});
  // The list is bounded, so that a view which doesn't look can't make it grow with each refused
  // input. The test leaves the exact bound open.
  EXPECT_LT(pane.glass->take_changes()->errors.size(), 100);
  pane.glass->apply_output(InputDropped{.text = "no"});
  // With both given, the limit wins: text() only uses the reason when the limit is 0.
  pane.glass->apply_output(InputDropped{.limit = 512, .text = "no"});
  std::vector<PaneInputError> errors = pane.glass->take_changes()->errors;
  EXPECT_EQ(errors.at(0).text(), "no");
  EXPECT_EQ(errors.at(1).text(), "the mux refused an input over its limit of 512 bytes");
}

TEST(GlassPane, GathersTheTextOfChangedRows) {
  Pane pane(20, 5);
  pane.output(0, "a");
  EXPECT_EQ(pane.rows(), "");
  pane.glass->want_rows(true);
  pane.output(1, "b");
  // The first gathering brings every row, the empty ones too, since none has been gathered before.
  EXPECT_EQ(pane.rows(), "0 ab, 1 , 2 , 3 , 4 ");

  // Five milliseconds are more than the rest time of 4.2, so the next output is gathered at once.
  // The escapes below count rows from 1, the expected text counts them from 0.
  pane.pass(milliseconds(5));
  pane.output(2, "\x1b[3;1H3\x1b[4;1H4");
  pane.output(20, "!");  // too soon to look again
  EXPECT_EQ(pane.rows(), "0 ab, 2 3, 3 4");
  pane.pass(milliseconds(5));
  EXPECT_EQ(pane.rows(), "3 4!");

  // The flag makes output urgent: its rows are gathered without waiting for the rest time, so the
  // clock needn't move here.
  pane.output(21, "?", 1);
  pane.output(22, "\x1b[3;1H33", 1);
  pane.output(40, "\x1b[4;1H44", 1);
  // Row 3 changed first, to "4!?", and again last, when "44" was written over its start. It is
  // listed once, with its newest text, and has moved behind row 2.
  EXPECT_EQ(pane.rows(), "2 33, 3 44?");
}

// ---- Waking the view ----

TEST(WakeSignal, WakesWhenBothSidesHaveFired) {
  int woken = 0;
  bool accepts = true;
  WakeSignal wake([&] { return ++woken, accepts; });
  using enum WakeSignal::Side;
  wake.fire(Pane);
  wake.fire(Pane);
  EXPECT_EQ(woken, 0);
  wake.fire(View);
  EXPECT_EQ(woken, 1);
  // A wake uses up both sides, so the view alone wakes nobody until the pane fires again.
  wake.fire(View);
  EXPECT_EQ(woken, 1);
  accepts = false;
  wake.fire(Pane);
  EXPECT_EQ(woken, 2);
  // The callback returned false, so that wake wasn't used up: the pane's side is enough to try
  // again, without the view firing in between.
  wake.fire(Pane);  // nobody heard the last one
  EXPECT_EQ(woken, 3);
}

TEST(GlassPane, WakesAViewThatLooksAtOnceAndAnyOtherNowAndThen) {
  Pane pane;
  pane.output(0, "a");
  EXPECT_EQ(pane.wakes(), 0);
  pane.glass->start_publishing();
  EXPECT_EQ(pane.wakes(), 1);

  pane.glass->note_seen();
  for (int i = 0; i < 5; ++i) {
    pane.output(1, "b", 1);
    EXPECT_EQ(pane.wakes(), 1);
  }
  pane.glass->clear_last_seen();
  // The wakes so far came from start_publishing() and from a view that was looking, and neither
  // sets the time of the last wake. The first change for a view that no longer looks therefore
  // still wakes it at once, and starts the 250 milliseconds.
  pane.output(1, "b", 1);
  EXPECT_EQ(pane.wakes(), 1);
  pane.output(1, "b", 1);
  pane.pass(milliseconds(249));
  EXPECT_EQ(pane.wakes(), 0);
  // Now exactly 250 milliseconds have passed. wake_up() finds the deferred wake, and note_change()
  // lets it through because the pause has to be strictly unfinished to hold it back.
  pane.pass(milliseconds(1));
  EXPECT_EQ(pane.wakes(), 1);
  pane.glass->set_end("over");
  EXPECT_EQ(pane.wakes(), 1) << "the end can't wait";
}

TEST(GlassPane, TheViewSeesWhereTheCursorComesToRest) {
  Pane pane;
  pane.glass->start_publishing();
  pane.glass->note_seen();
  pane.wakes();
  pane.output(0, "ab");
  EXPECT_EQ(pane.wakes(), 1);
  // One microsecond short of the rest time. The wake for the output itself has been counted
  // already, so the one that follows can only be for the cursor.
  pane.pass(microseconds(4199));
  EXPECT_EQ(pane.wakes(), 0);
  pane.pass(microseconds(1));
  EXPECT_EQ(pane.wakes(), 1);
  pane.output(2, "c", 1);  // urgent output leaves nothing for later
  EXPECT_EQ(pane.wakes(), 1);
  pane.pass(milliseconds(5));
  EXPECT_EQ(pane.wakes(), 0);
}

TEST(GlassPane, AnUpdateThatNeverEndsIsShownAfterAWhile) {
  Pane pane;
  pane.glass->start_publishing();
  pane.glass->note_seen();
  pane.wakes();
  pane.output(0, "\x1b[?2026hhalf", 1);
  pane.pass(milliseconds(149));
  EXPECT_EQ(pane.text(), "");
  // Even urgent output wakes nobody while it is withheld, as there is nothing new to see on the
  // screen.
  EXPECT_EQ(pane.wakes(), 0);
  pane.pass(milliseconds(1));
  EXPECT_EQ(pane.text(), "half");
  EXPECT_EQ(pane.wakes(), 1);

  pane.output(20, "\x1b[?2026h of", 1);
  // Only the time moves, and wake_up() isn't called. The next output has to notice by itself that
  // the deadline has passed and show what was withheld.
  pane.clock.advance(milliseconds(151));
  pane.output(40, " it", 1);  // comes before the clock gets to it
  EXPECT_EQ(pane.text(), "half of it");
  EXPECT_EQ(pane.wakes(), 1);
}

TEST(GlassPane, AnUpdateIsShownAlthoughTheNextOneHasBegun) {
  Pane pane;
  pane.glass->start_publishing();
  pane.glass->note_seen();
  pane.wakes();
  pane.output(0, "\x1b[?2026h");
  // The sequence that begins an update is 8 bytes long. Each message below is one letter and two
  // such sequences, 17 bytes, which keeps the offsets without gaps.
  uint64_t offset = 8;
  for (const char* text : {"a", "aa", "aaa"}) {
    pane.clock.advance(milliseconds(1));
    // The message ends one update and begins the next, so the terminal is withholding again when
    // it has been fed. The view must still be woken for the letter that was let out.
    pane.output(offset, "a\x1b[?2026l\x1b[?2026h");
    offset += 17;
    EXPECT_EQ(pane.text(), text);
    EXPECT_EQ(pane.wakes(), 1);
  }
}

TEST(GlassClock, CallsNobodyWhoIsGone) {
  Pane pane;
  pane.output(0, "a");
  // The output has left a time for the cursor's rest with the clock. The clock holds the pane
  // weakly, so this destroys it, and the time that comes due must find nobody.
  pane.glass.reset();
  pane.pass(milliseconds(5));
}

TEST(GlassClock, TheProcessHasOneThatRunsByItself) {
  struct Sleeper : GlassClock::Sleeper {
    void wake_up() override { woken.send(true); }
    base::Sender<bool> woken;
  };
  auto sleeper = std::make_shared<Sleeper>();
  auto [sender, receiver] = base::channel<bool>(base::unbounded);
  sleeper->woken = std::move(sender);
  glass_clock().schedule(sleeper, glass_clock().now() + std::chrono::hours(1));
  // The later time is asked for first, so this one must be able to bring the call forward. The ten
  // seconds below are only a limit for a slow machine.
  glass_clock().schedule(sleeper, glass_clock().now() + milliseconds(2));
  EXPECT_TRUE(receiver.recv_until(glass_clock().now() + std::chrono::seconds(10)));

  // Others come while it waits, and what it waits for moves in memory.
  std::vector<std::shared_ptr<Sleeper>> others;
  for (int i = 0; i < 100; ++i) {
    others.push_back(std::make_shared<Sleeper>());
    glass_clock().schedule(others.back(), glass_clock().now() + std::chrono::hours(1));
    std::this_thread::sleep_for(std::chrono::microseconds(100));
  }
}

// ---- Listeners ----

/// What somebody hears who follows a pane.
struct Listener {
  explicit Listener(const std::string& pane) {
    auto [sender, receiver] = base::channel<PaneEvent>(base::unbounded);
    events = std::move(receiver);
    // Events are matched by backend and pane id, so both have to be the same as in the Pane that
    // is followed.
    pane_listeners().add(TerminalBackend{TerminalTarget{}}, pane, std::move(sender));
  }

  std::string next() {
    // Doesn't wait: an empty string means that nothing has been sent so far. That is enough here,
    // as the pane publishes on the test's own thread.
    auto event = events.try_recv();
    if (!event) return "";
    if (const auto* output = std::get_if<PaneEvent::Output>(&event->what))
      return fmt::format("output {}{}", *output->bytes, output->flushed ? " flushed" : "");
    if (const auto* screen = std::get_if<PaneEvent::Screen>(&event->what))
      return fmt::format("screen {} by {}, {}", screen->cols, screen->rows,
                         screen->bytes->find("text") != std::string::npos ? "text" : "nothing");
    if (const auto* size = std::get_if<PaneEvent::Size>(&event->what))
      return fmt::format("size {} by {}", size->cols, size->rows);
    return fmt::format("ended {}", std::get<PaneEvent::Ended>(event->what).epoch);
  }

  base::Receiver<PaneEvent> events;
};

TEST(GlassPane, TellsThoseWhoFollowIt) {
  Pane pane(20, 3, "followed");
  Listener listener("followed");
  pane.output(0, "text");
  EXPECT_EQ(listener.next(), "");
  // Output from before isn't sent afterwards. The listener gets the whole screen instead, and
  // pieces of output from then on.
  pane.glass->start_publishing();
  EXPECT_EQ(listener.next(), "screen 20 by 3, text");
  pane.output(4, "more");
  EXPECT_EQ(listener.next(), "output more");
  pane.glass->apply_output(Resized{.cols = 30, .rows = 4});
  EXPECT_EQ(listener.next(), "size 30 by 4");
  pane.glass->apply_output(Snapshot{.cols = 9, .rows = 5, .bytes = "text"});
  EXPECT_EQ(listener.next(), "screen 9 by 5, text");
  pane.glass->set_end("over");
  pane.glass->set_end("over");
  // The 7 is the epoch that Pane gives its identity. The second set_end() returns early, so the
  // end is told once.
  EXPECT_EQ(listener.next(), "ended 7");
  EXPECT_EQ(listener.next(), "");
}

TEST(GlassPane, AScreenThatCannotBeWrittenYetFollowsLater) {
  Pane pane(20, 3, "withheld");
  Listener listener("withheld");
  pane.output(0, "text\x1b[?2026h");
  pane.glass->start_publishing();
  EXPECT_EQ(listener.next(), "");
  pane.pass(milliseconds(150));
  // The update's deadline has passed and wake_up() publishes the flush with no bytes of its own,
  // hence the two spaces. The screen that was still pending follows in the same call.
  EXPECT_EQ(listener.next(), "output  flushed");
  EXPECT_EQ(listener.next(), "screen 20 by 3, text");
}

// ---- A whole connection ----

struct Session {
  Session() {
    brain.say_hello();
    host = {brain.connect({.clock = clock}), std::make_shared<PaneRegistry>(),
            std::make_shared<ResendStore>()};
  }
  /// Waits until no thread of the connection uses a pane, and with it the clocks.
  ~Session() {
    // The panes refer to the session's clock, and threads of the connection may still hold them,
    // so the members can't go before the last pane has. A test must declare its own pane pointers
    // after the session: one that outlives it would keep this loop waiting forever.
    std::vector<std::weak_ptr<PaneMirror>> mirrors;
    for (const OpenedPane& pane : panes) mirrors.push_back(pane.mirror);
    panes.clear();
    host = {};
    brain.hang_up();
    while (!std::ranges::all_of(mirrors, [](const auto& mirror) { return mirror.expired(); })) {
      std::this_thread::sleep_for(milliseconds(1));
    }
  }

  // The tests rely on the first pane that is opened getting stream 2.
  std::shared_ptr<GlassPane> open(const std::string& id) {
    auto pane = std::make_shared<GlassPane>(PaneIdentity{.pane_id = id}, 20, 3, wake, glass_clock);
    panes.push_back(open_pane(host, pane, id, {}, 1, OpenSize::Remember).value());
    return pane;
  }
  /// Lets the connection's threads deliver what the brain sent to a stream.
  void deliver(GlassPane& pane, uint32_t stream) {
    // The confirmation serves as a marker. It is sent last on the same stream, so once its number
    // shows up in the progress, what was sent before it has been applied.
    uint64_t seq = pane.progress().input_typed + 1;
    brain.send(stream, InputAck{.input_seq = seq});
    while (pane.progress().input_typed < seq) std::this_thread::sleep_for(milliseconds(1));
  }

  platform::ManualClock clock;
  GlassClock glass_clock{clock};
  ScriptedBrain brain;
  std::shared_ptr<WakeSignal> wake = std::make_shared<WakeSignal>([] { return true; });
  PaneHost host;
  std::vector<OpenedPane> panes;
};

TEST(Credit, ReturnsInSumsForOutputAlone) {
  Session session;
  auto pane = session.open("p1");
  session.brain.send(2, Snapshot{.cols = 20, .rows = 3, .bytes = std::string(100'000, 'x')});
  session.brain.send(2, Output{.bytes = std::string(30'000, 'x')});
  session.brain.send(2, Output{.offset = 30'000, .bytes = std::string(40'000, 'x')});
  uint32_t stream = 0;
  // The 30'000 alone are too little to be returned and wait for the next 40'000. The snapshot's
  // 100'000 bytes aren't part of the sum.
  EXPECT_EQ(session.brain.await<Credit>(&stream).bytes, 70'000);
  EXPECT_EQ(stream, 2);

  // What is skipped after a pause has used up credit too.
  pane->begin_resume();
  // Ends at 65'536, before the 70'000 that are known, so all of it is skipped. The bytes received
  // stay the same, yet the credit comes back in full.
  session.brain.send(2, Output{.offset = 0, .bytes = std::string(65'536, 'x')});
  EXPECT_EQ(session.brain.await<Credit>().bytes, 65'536);
  EXPECT_EQ(pane->bytes_received(), 70'000);
}

TEST(Credit, WaitsWhileSomebodyTypesIntoAnotherPane) {
  Session session;
  auto flooding = session.open("p1");
  session.open("p2");
  const std::string much(65'536, 'x');
  ASSERT_TRUE(session.panes[1].link->send_input("a"));
  session.brain.send(2, Output{.bytes = much});
  session.brain.send(2, Output{.offset = much.size(), .bytes = much});
  session.deliver(*flooding, 2);
  session.clock.advance(milliseconds(200));
  ASSERT_TRUE(session.panes[1].link->send_input("b"));
  session.clock.advance(milliseconds(100));
  // It is 300 ms now. The first key would have held the credit until 250, but the second, typed at
  // 200, holds it until 450, so wake_up() takes the credit out and grant_credit() defers it again.
  session.glass_clock.run_due();
  // It comes after this key, which is typed into the pane itself.
  ASSERT_TRUE(session.panes[0].link->send_input("c"));
  while (auto received = session.brain.next()) {
    ASSERT_FALSE(std::holds_alternative<Credit>(received->message));
    const auto* input = std::get_if<Input>(&received->message);
    if (input && input->bytes == "c") break;
  }
  session.clock.advance(milliseconds(150));
  session.glass_clock.run_due();
  // Both messages come back as one credit of 131'072 bytes, since what is deferred is added up.
  EXPECT_EQ(session.brain.await<Credit>().bytes, 2 * much.size());
  // The last key went into this very pane, so its output is no longer held back and the credit
  // returns without the clock moving.
  session.brain.send(2, Output{.offset = 2 * much.size(), .bytes = much});
  EXPECT_EQ(session.brain.await<Credit>().bytes, much.size());
}

TEST(Upgrade, ThePaneWaitsForTheNewBrain) {
  Session session;
  auto pane = session.open("p1");
  session.brain.send(2, Snapshot{.cols = 20, .rows = 3, .bytes = "$ "});
  // The snapshot has to be applied before the end is sent, so that the pane is attached and the
  // test can see that it stays so.
  session.deliver(*pane, 2);
  session.brain.send(connection_stream, StreamEnd{2, "upgrade"});
  // An ordinary end would set end_text() and take the stream away. This one only pauses the input,
  // and the pane lives on.
  session.brain.send(2, StreamEnd{2, "upgrade"});
  session.brain.hang_up();
  ASSERT_TRUE(session.host.connection->wait_lost(std::chrono::seconds(10)));
  EXPECT_TRUE(pane->is_input_paused());
  EXPECT_TRUE(pane->take_changes()->input_pause_changed);
  EXPECT_EQ(pane->attached_stream(), 2) << "what is typed now is typed later";
  EXPECT_FALSE(pane->end_text());
  // The link goes on accepting input although the connection is lost.
  EXPECT_TRUE(session.panes[0].link->send_input("ls"));
}

}  // namespace
}  // namespace headless
