/*
 * Feeds output to real terminals and checks what export_screen() and read_lines() make of it. A
 * View keeps its content from call to call, so each string it returns is the difference to the
 * export before, and the order of the steps in a test matters. The last test runs random output
 * through two terminals, one exported step by step and one copied anew each time, along with a
 * painter that redraws just the rows it is told about; all of them must agree.
 */
#include "headless/terminal/export_screen.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>

#include "base/utf8.h"
#include "brindle_terminal/testing/random_output.h"
#include "testing/moment.h"

namespace headless {
namespace {

using brindle_terminal::Flags;
using brindle_terminal::Selection;
using brindle_terminal::SelectionType;
using parvex::CursorShape;
using ::testing::start;

// Spacers are left out, combining marks follow their character, and a backslash at the end stands
// for a row that wraps.
std::string text_of(const ScreenRow& row) {
  std::string text;
  for (const ScreenCell& cell : row.cells) {
    if (cell.is_spacer()) continue;
    base::append_char(text, cell.character);
    if (cell.extra == 0) continue;
    for (char32_t mark : row.extras[cell.extra - 1].zero_width) base::append_char(text, mark);
  }
  // For a row of blanks find_last_not_of() returns npos, and npos + 1 is 0, which leaves an empty
  // text.
  return text.substr(0, text.find_last_not_of(' ') + 1) + (row.wraps ? "\\" : "");
}

std::string text_of(const ScreenContent& content) {
  std::string text;
  for (const ScreenRow& row : content.rows) text += text_of(row) + "\n";
  return text;
}

/// A terminal and the view that paints it.
struct View {
  explicit View(int columns = 10, int rows = 3) : terminal(*Terminal::create(columns, rows)) {}

  /// What a painter is told: "all", "-" for nothing, or how far the rows moved and which
  /// of them changed: "1: 0 2".
  std::string feed(std::string_view bytes) {
    Terminal::Lock state = terminal->lock();
    state->feed_bytes(bytes, start);
    return changes(export_screen(*state, content));
  }
  std::string update() { return changes(export_screen(*terminal->lock(), content)); }

  static std::string changes(const std::optional<ExportResult>& result) {
    if (!result) return "-";
    // No list at all means that everything is new. A list of zeros is another case and gives "0:",
    // where something other than the rows has changed.
    if (result->changed_rows.empty()) return "all";
    std::string text = fmt::format("{}:", result->scrolled);
    for (size_t row = 0; row < result->changed_rows.size(); ++row) {
      if (result->changed_rows[row]) text += fmt::format(" {}", row);
    }
    return text;
  }

  std::unique_ptr<Terminal> terminal;
  ScreenContent content;
};

TEST(ExportScreen, TellsWhatChanged) {
  View view;
  EXPECT_TRUE(view.content.is_blank());
  EXPECT_EQ(view.feed("one\r\ntwo"), "all");
  EXPECT_EQ(text_of(view.content), "one\ntwo\n\n");
  EXPECT_EQ(view.update(), "-");
  EXPECT_EQ(view.feed("!"), "0: 1");
  // The row is written again with the same text and the cursor ends where it was, so neither the
  // rows nor the look differ.
  EXPECT_EQ(view.feed("\x1b[2;1Htwo!"), "-") << "the same text once more";
  EXPECT_EQ(view.feed("\x1b[1;1H"), "0:") << "only the cursor moved";
  // "three" is written to row 2, and the line feed after it moves the screen up by one. So it ends
  // up in row 1 with "four" below it, while "two!" has merely moved and is not listed.
  EXPECT_EQ(view.feed("\x1b[3;1Hthree\r\nfour"), "1: 1 2");
  EXPECT_EQ(text_of(view.content), "two!\nthree\nfour\n");
  // Four lines run through a screen of three, so no old row is left to move: the distance is 0 and
  // each row is listed.
  EXPECT_EQ(view.feed("\r\n5\r\n6\r\n7\r\n8"), "0: 0 1 2");
  EXPECT_EQ(text_of(view.content), "6\n7\n8\n");

  EXPECT_EQ(view.feed("\x1b[?1049h\x1b[Hfull"), "0: 0 1 2");
  EXPECT_EQ(text_of(view.content), "full\n\n\n");
  view.feed("\x1b[?1049l");
  EXPECT_EQ(text_of(view.content), "6\n7\n8\n");

  // The size no longer fits the content, which therefore cannot be updated.
  view.terminal->lock()->resize(12, 2);
  EXPECT_EQ(view.update(), "all");
  EXPECT_EQ(text_of(view.content), "7\n8\n");
}

TEST(ExportScreen, AViewOfTheHistoryStaysWhereItIs) {
  View view;
  view.feed("1\r\n2\r\n3\r\n4\r\n5");
  // Five lines on three rows leave two in the history, so this shows the very top.
  view.terminal->lock()->term().scroll_display(2);
  EXPECT_EQ(view.update(), "0: 0 1 2");
  EXPECT_EQ(text_of(view.content), "1\n2\n3\n");
  EXPECT_FALSE(view.content.look.cursor.row);
  // New lines arrive below the view while it keeps showing the same text, so there is nothing to
  // draw.
  EXPECT_EQ(view.feed("\r\n6\r\n7"), "-");
  view.terminal->scroll_to_bottom();
  view.update();
  EXPECT_EQ(text_of(view.content), "5\n6\n7\n");
}

TEST(ExportScreen, ContentsThatTakeTurnsAreWrittenAnew) {
  View view;
  view.feed("text");
  ScreenContent other;
  EXPECT_EQ(View::changes(export_screen(*view.terminal->lock(), other)), "all");
  // The text is the same as before, but the other content was exported in between, and the changes
  // it took are lost to this one.
  EXPECT_EQ(view.update(), "all");
  auto core = view.terminal->replay(10, 3, "new", start);
  // The new core is also 10 by 3, so the size cannot give the change away. The export has to
  // notice it all the same.
  view.terminal->lock()->swap_core(core);
  EXPECT_EQ(view.update(), "all");
  EXPECT_EQ(text_of(view.content), "new\n\n\n");
}

TEST(ExportScreen, RowsThatNoLongerWrapAreSeparateLines) {
  View view(4, 2);
  view.feed("abcdef");
  EXPECT_EQ(text_of(view.content), "abcd\\\nef\n");
  // Erasing the first row ends its wrap, and "ef" becomes a line of its own.
  view.feed("\x1b[1;1H\x1b[Kab");
  EXPECT_EQ(text_of(view.content), "ab\nef\n");

  // There was no room for the wide character, and now it is gone.
  view.feed("\x1b[2J\x1b[1;1Habc端");
  // The character needs two columns and just column 3 is free, so it goes to the next row and a
  // spacer fills the gap.
  EXPECT_TRUE(view.content.rows[0].cells[3].is_spacer());
  // Overwriting the wide character also clears the spacer in the row above. The program did not
  // write to that row, yet it must be exported again.
  view.feed("\x1b[2;1HXY");
  EXPECT_FALSE(view.content.rows[0].cells[3].is_spacer());
}

TEST(ExportScreen, CellsHaveTheLookThatAPainterNeeds) {
  View view(20, 2);
  const Theme& theme = Theme::active();
  // By column: 0 is plain, 1 has a bold look with three colours, 2 is reversed, 3 has a direct
  // colour and is struck out, 4 and 5 are the wide character and its spacer, 6 and 7 are linked
  // letters, the first with an accent.
  view.feed(
      "a\x1b[1;4:3;58;5;9;31;44mb\x1b[0;38;5;200;7mc\x1b[0;38;2;1;2;3;9md\x1b[m\u7aef"
      "\x1b]8;;http://a\x07"
      "e\u0301"
      "e\x1b]8;;\x07");
  const ScreenRow& row = view.content.rows[0];
  EXPECT_FALSE(row.cells[0].foreground.is_set() || row.cells[0].background.is_set());

  const ScreenCell& b = row.cells[1];
  EXPECT_EQ(b.foreground, (CellColor{theme.colors[1], ColorSource::Theme, 1}));
  EXPECT_EQ(b.background, (CellColor{theme.colors[4], ColorSource::Theme, 4}));
  EXPECT_EQ(b.underline_color, (CellColor{theme.colors[9], ColorSource::Theme, 9}));
  EXPECT_EQ(b.underline, UnderlineStyle::Curly);
  EXPECT_EQ(b.flags, Flags::Bold);

  // Colour 200 lies in the 6 by 6 by 6 cube that starts at 16: 184 is 5 * 36 + 0 * 6 + 4, and the
  // levels 5, 0 and 4 are 255, 0 and 215.
  EXPECT_EQ(row.cells[2].foreground, (CellColor{{255, 0, 215}, ColorSource::Theme, 200}));
  // Reversing stays a flag for the painter; the export does not swap the two colours.
  EXPECT_EQ(row.cells[2].flags, Flags::Reverse);
  EXPECT_EQ(row.cells[3].foreground, (CellColor{{1, 2, 3}, ColorSource::Direct}));
  EXPECT_EQ(row.cells[3].flags, Flags::Strike);
  EXPECT_EQ(row.cells[4].flags, Flags::Wide);
  EXPECT_TRUE(row.cells[5].is_spacer());

  const ScreenExtra& link = row.extras.at(row.cells[6].extra - 1);
  EXPECT_EQ(link.zero_width, U"\u0301");
  EXPECT_EQ(link.hyperlink->uri, "http://a");
  // The accent gives the two letters different extras, but both point to the same link.
  EXPECT_EQ(row.extras.at(row.cells[7].extra - 1).hyperlink, link.hyperlink);

  // Colours that the program redefines.
  view.feed("\x1b]4;1;#010203\x07\x1b]10;#040506\x07\x1b]12;#070809\x07");
  // No text was written to this row. The new meaning of colour 1 alone must bring it up to date,
  // and the index stays 1.
  EXPECT_EQ(view.content.rows[0].cells[1].foreground,
            (CellColor{{1, 2, 3}, ColorSource::Changed, 1}));
  EXPECT_EQ(view.content.foreground(), (Rgb{4, 5, 6}));
  // The program set no background, so the theme's still holds.
  EXPECT_EQ(view.content.background(), theme.background);
  EXPECT_EQ(view.content.look.cursor.color, (Rgb{7, 8, 9}));
}

TEST(ReadLines, CountsFromTheTopOfTheScreen) {
  View view(10, 1);
  auto lines = [&](int first, int end) {
    // Starts with five rows, so that any which read_lines() failed to remove would show up in the
    // text.
    std::vector<ScreenRow> lines(5);
    read_lines(*view.terminal->lock(), first, end, lines);
    std::string text;
    for (const ScreenRow& line : lines) text += text_of(line) + "\n";
    return text;
  };
  view.feed("123456789 next\r\n$ ls\r\n\x1b[31mred\x1b[m\r\n3");
  // At ten columns the first line takes two rows, which makes five in all: four in the history and
  // one on the screen. The start is cut from -9 to -4.
  EXPECT_EQ(lines(-9, 0), "123456789\\\nnext\n$ ls\nred\n");
  // The end is cut to 1, the height of the screen.
  EXPECT_EQ(lines(-1, 9), "red\n3\n");
  EXPECT_EQ(lines(1, 9), "");
  view.terminal->lock()->term().scroll_display(1);
  EXPECT_EQ(lines(-2, -1), "$ ls\n") << "wherever the view is";
  view.feed("\x1b[?1049h");
  EXPECT_EQ(lines(-9, 0), "") << "the other screen has no history";
}

TEST(ExportScreen, TheCursorIsShownAsTheProgramWants) {
  View view;
  view.feed("ab\x1b[5 q");
  ScreenCursor cursor = view.content.look.cursor;
  EXPECT_TRUE(cursor.is_visible() && cursor.row == 0 && cursor.column == 2 && cursor.blinking);
  // Style 5 is the blinking bar.
  EXPECT_EQ(cursor.shape, CursorShape::Beam);
  // No row is listed, but there is a result, because the cursor is part of the look.
  EXPECT_EQ(view.feed("\x1b[?25l"), "0:");
  EXPECT_FALSE(view.content.look.cursor.is_visible());
  // The mouse pointer belongs to the look too, and a change of it is reported in the same way.
  EXPECT_EQ(view.feed("\x1b]22;wait\x07"), "0:");
  EXPECT_EQ(view.content.look.pointer, ondrel_vt::PointerShape::Wait);
}

TEST(ExportScreen, PromptsKnowWhatTheirCommandCameTo) {
  View view(10, 8);
  // One command as a shell marks it: A before the prompt, C before the output and D with the exit
  // status at the end.
  auto prompt = [](int status) {
    return fmt::format("\x1b]133;A\x07$ \x1b]133;C\x07\r\nout\r\n\x1b]133;D;{}\x07", status);
  };
  using enum RowMark;
  // The first command's D falls on row 2, where the second prompt starts. Going up from the second
  // D on row 4, row 2 becomes Failed, then its own D sets Succeeded for row 0.
  view.feed(prompt(0) + prompt(1));
  EXPECT_EQ(view.content.marks,
            (std::vector{Succeeded, None, Failed, None, None, None, None, None}));
  // This prompt shares row 4 with the failed command's end. That end counts for the prompt above,
  // so the new one has no outcome yet.
  view.feed("\x1b]133;A\x07$ ls");
  EXPECT_EQ(view.content.marks[4], Prompt);
  EXPECT_EQ(view.feed("\x1b]1337;SetMark\x07"), "-") << "a prompt's row stays a prompt's";
  EXPECT_EQ(view.feed("\r\n\x1b]1337;SetMark\x07"), "0:");
  EXPECT_EQ(view.content.marks[5], Bookmark);
}

// ---- The selection ----

TEST(ExportScreen, ASelectionCoversWordsBracketsAndLines) {
  // Points are row and column, and both ends belong to the selection.
  struct Case {
    const char* name;
    SelectionType type;
    brindle_terminal::Point from;
    brindle_terminal::Point to;
    const char* selected;
  };
  // The screen, of which the second row goes on in the third:
  //   f(a[1], b)
  //   one two th
  //   ree four
  const Case cases[] = {
      {"cells", SelectionType::Simple, {0, 2}, {1, 3}, "0,2 to 1,3"},
      {"cells, backwards", SelectionType::Simple, {1, 3}, {0, 2}, "0,2 to 1,3"},
      {"a block", SelectionType::Block, {0, 5}, {2, 1}, "0,1 to 2,5 block"},
      {"a word", SelectionType::Semantic, {1, 5}, {1, 5}, "1,4 to 1,6"},
      {"a word over two rows", SelectionType::Semantic, {2, 1}, {2, 1}, "1,8 to 2,2"},
      {"several words", SelectionType::Semantic, {2, 6}, {1, 1}, "1,0 to 2,7"},
      {"a space", SelectionType::Semantic, {1, 3}, {1, 3}, "1,3 to 1,3"},
      {"brackets from the left", SelectionType::Semantic, {0, 1}, {0, 1}, "0,1 to 0,9"},
      {"brackets from the right", SelectionType::Semantic, {0, 5}, {0, 5}, "0,3 to 0,5"},
      {"a line", SelectionType::Lines, {0, 4}, {0, 4}, "0,0 to 0,9"},
      {"a line over two rows", SelectionType::Lines, {2, 4}, {2, 4}, "1,0 to 2,9"},
  };
  for (const Case& c : cases) {
    View view;
    view.feed("f(a[1], b)\r\none two three four");
    Selection selection{c.type, {c.from}, {c.to}};
    // Some cases start behind their end, as when the mouse is dragged backwards, so the points are
    // put in order first.
    selection.order_points();
    view.terminal->lock()->term().set_selection(selection);
    // A selection changes the look and no row.
    EXPECT_EQ(view.update(), "0:") << c.name;
    auto [from, to, is_block] = view.content.look.selection.value();
    EXPECT_EQ(fmt::format("{},{} to {},{}{}", from.line, from.column, to.line, to.column,
                          is_block ? " block" : ""),
              c.selected)
        << c.name;
  }
}

TEST(ExportScreen, ASelectionMovesWithItsTextWhileOutputRuns) {
  View view;
  view.feed("1\r\n2\r\n3");
  Selection selection{.start = {{1, 0}}, .end = {{2, 0}}};
  selection.order_points();
  view.terminal->lock()->term().set_selection(selection);
  // Two more lines push "2" into the history and "3" up to row 0. Of the selection only that last
  // part is still in view.
  view.feed("\r\n4\r\n5");
  EXPECT_EQ(view.content.look.selection->start, (brindle_terminal::Point{0, 0}))
      << "cut at the top";
  EXPECT_EQ(view.content.look.selection->end, (brindle_terminal::Point{0, 0}));
  // Now "3" has left the screen as well, and nothing selected is visible.
  view.feed("\r\n6");
  EXPECT_FALSE(view.content.look.selection);
  // The selection itself was kept: three lines back the view shows 1, 2 and 3 again, with the
  // selection on rows 1 and 2.
  view.terminal->lock()->term().scroll_display(3);
  view.update();
  EXPECT_EQ(view.content.look.selection->start, (brindle_terminal::Point{1, 0}));
  EXPECT_EQ(view.content.look.selection->end, (brindle_terminal::Point{2, 0}));
}

// ---- Any output ----

/// What a painter has that draws only what it is told has changed.
struct Painter {
  void paint(const std::optional<ExportResult>& result, const ScreenContent& content) {
    // Without a result the painter keeps its old look as well, so a change of look that was not
    // reported shows up in the comparison.
    if (!result) return;
    if (result->changed_rows.empty()) rows.assign(content.rows.size(), {});
    // Moves before it copies, as changed_rows counts rows after the move. Where all is new the
    // distance is 0 and nothing moves.
    std::ranges::rotate(rows, rows.begin() + static_cast<long>(result->scrolled));
    for (size_t row = 0; row < rows.size(); ++row) {
      if (result->changed_rows.empty() || result->changed_rows[row]) rows[row] = content.rows[row];
    }
    look = content.look;
  }

  std::vector<ScreenRow> rows;
  ScreenLook look;
};

bool is_same(const ScreenRow& a, const ScreenRow& b) {
  auto same_cell = [](const ScreenCell& a, const ScreenCell& b) {
    return std::memcmp(&a, &b, sizeof a) == 0;
  };
  // Each hyperlink of a terminal is an object of its own.
  auto same_extra = [](const ScreenExtra& a, const ScreenExtra& b) {
    return a.zero_width == b.zero_width && !a.hyperlink == !b.hyperlink;
  };
  return a.wraps == b.wraps && std::ranges::equal(a.cells, b.cells, same_cell) &&
         std::ranges::equal(a.extras, b.extras, same_extra);
}

TEST(ExportScreen, WhatIsPaintedIsTheScreenWhateverAProgramWrites) {
  for (unsigned seed = 1; seed <= 100; ++seed) {
    View view(20, 6);
    View twin(20, 6);
    Painter painter;
    // The engine's sequence is fixed by the C++ standard, so a seed and step from a failure
    // message lead to the same case again.
    std::minstd_rand random(seed);
    for (int step = 0; step < 50; ++step) {
      // Steps stay below 1000, so no two share a seed: seed 2 at step 7 uses 2007.
      std::string output = brindle_terminal::random_output(seed * 1000 + step, 1 + random() % 20);
      // In about one step of eight the view moves by -3 to 3 lines.
      int scroll = random() % 8 == 0 ? static_cast<int>(random() % 7) - 3 : 0;
      // In about one step of sixteen the width becomes 10 to 29 columns; 0 stands for no resize.
      int columns = random() % 16 == 0 ? 10 + static_cast<int>(random() % 20) : 0;
      for (View* each : {&view, &twin}) {
        Terminal::Lock state = each->terminal->lock();
        state->feed_bytes(output, start);
        state->term().scroll_display(scroll);
        if (columns > 0) state->resize(columns, 6);
      }
      painter.paint(export_screen(*view.terminal->lock(), view.content), view.content);
      // A blank content forces a full copy, which serves as the truth for the other two.
      twin.content = {};
      export_screen(*twin.terminal->lock(), twin.content);
      ASSERT_EQ(text_of(view.content), text_of(twin.content))
          << "seed " << seed << " step " << step;
      // Finds rows that the step-by-step export should have rewritten but did not.
      ASSERT_TRUE(std::ranges::equal(view.content.rows, twin.content.rows, is_same));
      // Finds rows that were rewritten without being reported, and wrong scroll distances.
      ASSERT_TRUE(std::ranges::equal(painter.rows, twin.content.rows, is_same))
          << "seed " << seed << " step " << step;
      ASSERT_EQ(painter.look, twin.content.look);
      ASSERT_EQ(view.content.marks, twin.content.marks);
    }
  }
}

}  // namespace
}  // namespace headless
