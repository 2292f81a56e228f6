/*
 * Feeds escape sequences to terminals and checks the modes, rows, events and positions that
 * result. Time is passed in as a fixed moment and never read from a clock, so that deadlines can
 * be checked to the millisecond. Some tests hold one lock while they feed and look; others lock
 * anew in each statement, partly through a small helper.
 */
#include "headless/terminal/terminal.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "headless/terminal/terminal_text.h"
#include "testing/moment.h"

namespace headless {
namespace {

using brindle_terminal::TermMode;
using ondrel_vt::PointerShape;
using std::chrono::milliseconds;
using ::testing::start;

// The lock lasts for this one statement. Tests that hold a lock of their own call feed_bytes
// directly instead.
void feed(Terminal& terminal, std::string_view bytes) {
  terminal.lock()->feed_bytes(bytes, start);
}

TEST(Terminal, HasASizeThatTheGridAccepts) {
  EXPECT_EQ(Terminal::create(1, 24).error().text, "no terminal has 1 columns and 24 rows");
  EXPECT_FALSE(Terminal::create(80, 0));
  EXPECT_FALSE(Terminal::create(65'535, 65'535));
  auto terminal = Terminal::create(2, 1).value();
  EXPECT_EQ(terminal->size(), (Terminal::Size{2, 1}));
  // A refused size is reported by the result; the terminal can still be resized afterwards.
  EXPECT_FALSE(terminal->lock()->resize(65'535, 65'535));
  EXPECT_TRUE(terminal->lock()->resize(80, 24));
  EXPECT_EQ(terminal->size(), (Terminal::Size{80, 24}));

  auto next = Terminal::create(80, 24).value();
  // Ids count up by one with each terminal, so no other may be created between these two.
  EXPECT_EQ(next->lock()->id(), terminal->lock()->id() + 1);
}

TEST(Terminal, AnswersWhatTypingDependsOn) {
  auto terminal = Terminal::create(80, 24).value();
  EXPECT_FALSE(terminal->bracketed_paste_mode() || terminal->app_cursor_mode());
  feed(*terminal, "\x1b[?2004h\x1b[?1h");
  EXPECT_TRUE(terminal->bracketed_paste_mode() && terminal->app_cursor_mode());
}

TEST(Terminal, ScrollsBackAsFarAsThereIsHistory) {
  auto terminal = Terminal::create(80, 2).value();
  // Six lines on a screen of two leave four in the history. Scrolling by 10 moves the view by 4
  // and returns the 6 that were left over. At the bottom, scrolling by -3 moves nothing and
  // returns all of -3.
  feed(*terminal, "1\r\n2\r\n3\r\n4\r\n5\r\n6");
  EXPECT_EQ(terminal->lock()->term().scroll_display(10), 6);
  EXPECT_EQ(terminal->display_offset(), 4);
  terminal->scroll_to_bottom();
  EXPECT_EQ(terminal->display_offset(), 0);
  EXPECT_EQ(terminal->lock()->term().scroll_display(-3), -3);
}

TEST(Terminal, OutputIsWithheldUntilTheUpdateEndsOrTakesTooLong) {
  auto terminal = Terminal::create(80, 24).value();
  Terminal::Lock state = terminal->lock();
  // The sequence opens a synchronized update after the "a", so the "b" is held back. It appears at
  // 150 milliseconds, not at 149, and until then the terminal can't be serialized either.
  state->feed_bytes("a\x1b[?2026hb", start);
  EXPECT_EQ(state->sync_deadline(), start + milliseconds(150));
  EXPECT_FALSE(state->serialize());
  EXPECT_FALSE(state->flush_synchronized_update(start + milliseconds(149)));
  EXPECT_EQ(row_text(state->term(), 0), "a");
  EXPECT_TRUE(state->flush_synchronized_update(start + milliseconds(150)));
  EXPECT_EQ(row_text(state->term(), 0), "ab");
  // Nothing is waiting any more, so a later flush has nothing to do.
  EXPECT_FALSE(state->flush_synchronized_update(start + milliseconds(300)));

  // Here the program ends the update itself: the "c" shows at once and no deadline remains.
  state->feed_bytes("\x1b[?2026hc\x1b[?2026l", start);
  EXPECT_FALSE(state->sync_deadline());
  EXPECT_EQ(row_text(state->term(), 0), "abc");
}

TEST(Terminal, ASnapshotReplacesEverythingButTheTerminal) {
  auto terminal = Terminal::create(80, 2).value();
  feed(*terminal, "1\r\n2\r\n3\x1b[?1h\x1b]22;wait\x07");
  uint64_t id = terminal->lock()->id();
  uint64_t origin = terminal->lock()->line_origin();

  EXPECT_FALSE(terminal->replay(1, 5, "x", start));
  // The core is built while no lock is held here, and is only put in place by swap_core. The
  // notification among the replayed bytes must not be reported again, which the last line checks.
  auto core = terminal->replay(40, 5,
                               "\x1b]9;news\x07"
                               "new",
                               start);
  Terminal::Lock state = terminal->lock();
  state->swap_core(core);
  EXPECT_EQ(row_text(state->term(), 0), "new");
  EXPECT_EQ(state->term().columns(), 40);
  EXPECT_EQ(state->term().grid().history_size(), 0);
  EXPECT_EQ(state->term().grid().history_limit(), Terminal::glass_history);
  EXPECT_EQ(state->pointer(), PointerShape::None);
  EXPECT_EQ(state->id(), id);
  // The id stays, but the line origin must grow, so that lines from before the snapshot aren't
  // taken for new ones.
  EXPECT_GT(state->line_origin(), origin);
  EXPECT_TRUE(terminal->events().take().empty());
}

TEST(Terminal, KeepsThePointerThatTheProgramWants) {
  auto terminal = Terminal::create(80, 24).value();
  // Pushes two pointers, of which the last is on top. Popping one uncovers "wait", and a full
  // reset clears the rest.
  feed(*terminal, "\x1b]22;>wait,text\x07");
  EXPECT_EQ(terminal->lock()->pointer(), PointerShape::Text);
  feed(*terminal, "\x1b]22;<\x07");
  EXPECT_EQ(terminal->lock()->pointer(), PointerShape::Wait);
  // The literal is split because "c" is a hexadecimal digit and would otherwise become part of the
  // escape before it.
  feed(*terminal,
       "\x1b"
       "c");
  EXPECT_EQ(terminal->lock()->pointer(), PointerShape::None);
}

TEST(Terminal, AMutedMouseIsHeardAgainWhenAProgramAsksForIt) {
  auto terminal = Terminal::create(80, 24).value();
  Terminal::Lock state = terminal->lock();
  state->feed_bytes("\x1b[?1000h", start);
  // The first request asks for a mode that is already on: the asking unmutes, not a change of the
  // mode. Plain text leaves the mouse muted.
  for (const char* request : {"\x1b[?1000h", "\x1b[?1006h"}) {
    state->mute_mouse();
    state->feed_bytes("text", start);
    EXPECT_TRUE(state->is_mouse_muted());
    state->feed_bytes(request, start);
    EXPECT_FALSE(state->is_mouse_muted());
  }
}

TEST(TerminalEvents, AreKeptUntilSomebodyTakesThem) {
  auto terminal = Terminal::create(80, 24).value();
  feed(*terminal, "\a");
  feed(*terminal, "\x1b]1337;RequestAttention=yes\x07\x1b]777;notify;T;B\x1b\\ ");
  EXPECT_EQ(terminal->events().take(),
            (std::deque<TerminalEvent>{Bell{}, ondrel_vt::Attention{},
                                       ondrel_vt::Notification{"T", "B"}}));
  EXPECT_TRUE(terminal->events().take().empty());

  // The clipboard is kept apart from the queue, so 300 bells can't push its text out. The second
  // text replaces the first and is handed out once.
  feed(*terminal, "\x1b]52;c;b25l\x07\x1b]52;c;dHdv\x07" + std::string(300, '\a'));
  EXPECT_EQ(terminal->events().take().size(), TerminalEvents::most_events);
  EXPECT_EQ(terminal->events().take_clipboard(), "two");
  EXPECT_EQ(terminal->events().take_clipboard(), std::nullopt);
}

}  // namespace
}  // namespace headless
