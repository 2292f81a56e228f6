/*
 * Feeds output to one terminal, serializes it, replays the bytes into a second terminal and
 * compares the two as text. The comparison goes through state_of, which spells out rows, cursors,
 * modes, titles and colors, so that a failure shows as a readable difference. What that text can't
 * show, such as the last character, a half-read sequence or the hidden screen, is tested by
 * feeding the same further output to both and comparing again.
 */
#include "ondrel_vt/serialize_screen.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "bench/terminal_streams.h"
#include "brindle_terminal/testing/random_output.h"
#include "brindle_terminal/testing/test_terminal.h"
#include "ondrel_vt/pen_writer.h"

namespace ondrel_vt {
namespace {

using namespace brindle_terminal;

/// A terminal with both readers, as the client feeds them.
struct Pane : TestTerminal {
  using TestTerminal::TestTerminal;
  Shadow shadow{OscInterest::All};

  // The serializer is given both the terminal and the shadow, so the two must have read the same
  // bytes. Returning the pane lets a temporary one be fed and read in one expression.
  Pane& feed(std::string_view bytes) {
    feed_shadow_bytes(shadow, bytes);
    TestTerminal::feed(bytes);
    return *this;
  }
  // Throws during a synchronized update, when there is no result: a test that may be in one has to
  // end it first or call serialize_screen itself.
  SerializedScreen serialize(int history = 1000) const {
    return serialize_screen(term, processor, shadow, history).value();
  }
};

// The kind comes first, so that an index and an RGB value with the same number stay apart. Red 16,
// green 32 and blue 48 are packed into 102030 in hex.
std::string text_of(Color color) {
  return fmt::format("{}:{:x}", static_cast<int>(color.kind()),
                     color.kind() == Color::Kind::Spec
                         ? color.rgb().red << 16 | color.rgb().green << 8 | color.rgb().blue
                         : color.index());
}

std::string text_of(const Pen& pen) {
  std::string text = fmt::format("<{} {} {:x}", text_of(pen.cell.foreground),
                                 text_of(pen.cell.background), std::to_underlying(pen.cell.flags));
  if (!pen.underline_color.is_none()) text += " _" + text_of(pen.underline_color);
  if (pen.hyperlink) {
    // The copy's counter need not stand where the original's does, so a made-up id is compared
    // only as being one.
    bool is_made_up = pen.hyperlink->id.ends_with("_brindle");  // from a counter
    text += fmt::format(" {} {}", is_made_up ? "*" : pen.hyperlink->id, pen.hyperlink->uri);
  }
  return text + ">";
}

/// Every cell, with its look where it changes.
std::string cells_of(const Row& row, bool is_bottom) {
  std::string text;
  std::string look = text_of(Pen{});
  for (const Cell& cell : row.cells()) {
    std::string next = text_of(pen_of(row, cell));
    if (next != look) text += look = next;
    // The wide character before it already stands for both columns. The look was compared first,
    // so a spacer with another pen still shows.
    if (any(cell.flags & Flags::WideSpacer)) continue;
    if (cell.character == U'\t') {
      text += &cell == &row.cells().back() ? " " : "\\t";
    } else {
      base::append_char(text, cell.character);
    }
    for (char32_t mark : row.extra(cell).zero_width) text += fmt::format("+{:x}", unsigned(mark));
    // Without a next row it means nothing that the text goes on there.
    if (is_bottom) continue;
    if (any(cell.flags & Flags::LeadingWideSpacer)) text += "\\_";
    if (any(cell.flags & Flags::WrappedLine)) text += "\\w";
  }
  // Blanks at the end don't count, but colored ones still show by the look written before them. In
  // a blank row find_last_not_of gives npos, and adding 1 wraps to 0, which leaves an empty
  // string.
  return text.substr(0, text.find_last_not_of(' ') + 1);
}

std::string text_of(const Cursor& cursor) {
  std::string text = fmt::format("{},{}{} {}", cursor.point.line, cursor.point.column,
                                 cursor.wrap_pending ? " wrap" : "", text_of(cursor.pen));
  for (Charset charset : cursor.charsets) text += fmt::format(" {}", static_cast<int>(charset));
  return text;
}

/// Everything that a program or its user could notice, one thing a line.
std::string state_of(const Term& term) {
  std::string text;
  auto add = [&](std::string_view name, const auto& value) {
    fmt::format_to(std::back_inserter(text), "{}: {}\n", name, value);
  };
  const Grid& grid = term.grid();
  for (int line = -grid.history_size(); line < grid.lines(); ++line) {
    add(fmt::format("{:3}", line), cells_of(grid.row(line), line == grid.lines() - 1));
  }
  add("cursor", text_of(grid.cursor));
  add("saved", text_of(grid.saved_cursor));
  add("mode", fmt::format("{:x} {}", std::to_underlying(term.mode()), term.win32_input()));
  add("region", fmt::format("{}-{}", term.region_top(), term.region_bottom()));
  add("charset", term.active_charset());
  std::string stops;
  for (int column = 0; column < term.columns(); ++column)
    stops += term.is_tab_stop(column) ? 'T' : '.';
  add("tabs", stops);
  add("title", term.title() ? *term.title() : "-");
  for (const auto& title : term.title_stack()) add("title below", title ? *title : "-");
  for (auto modes : term.keyboard_mode_stack()) add("keyboard", modes);
  for (size_t i = 0; i < term.colors().size(); ++i) {
    if (term.colors()[i]) add(fmt::format("color {}", i), text_of(*term.colors()[i]));
  }
  auto style = term.cursor_style();
  // Shape and blinking share one number: shape 2 gives 4 when steady and 5 when blinking, and -1
  // is left for no style at all.
  add("style", style ? static_cast<int>(style->shape) * 2 + style->blinking : -1);
  return text;
}

/// A last line that went on in one that is gone doesn't do so in the copy, and may have moved.
std::string without_wraps(std::string state) {
  // Must run before the loop below: "a \w" has to become "a", since without the flag cells_of
  // would have trimmed that blank.
  for (size_t at; (at = state.find(" \\w")) != state.npos;) state.erase(at, 3);
  for (size_t at; (at = state.find("\\w")) != state.npos;) state.erase(at, 2);
  return state;
}

}  // namespace

TEST(SerializeScreen, ReplayGivesTheSameScreenAndGoesOnTheSame) {
  for (size_t kind = 0; kind < bench::terminal_stream_names.size(); ++kind) {
    for (unsigned seed = 0; seed < 60; ++seed) {
      auto make = [&](size_t size, unsigned seed) {
        return bench::make_terminal_stream(static_cast<bench::TerminalStream>(kind), size, seed);
      };
      std::string output = make(seed * 50, seed);
      // Cuts off up to six bytes, so that a stream can end inside a sequence or a character; seed
      // 13 loses six. The minimum keeps the size from wrapping below zero when the stream is
      // shorter than the cut.
      output.resize(output.size() - std::min<size_t>(seed % 7, output.size()));
      Pane pane(seed % 3 == 0 ? 80 : 21, 24, 30);
      Pane copy(pane.term.columns(), 24, 30);
      pane.feed(output);
      copy.feed(pane.serialize().bytes);
      std::string_view name = bench::terminal_stream_names[kind];
      ASSERT_EQ(state_of(copy.term), state_of(pane.term)) << name << " " << seed;
      // Starts by asking for the last character three more times, which goes wrong if its cell was
      // carried over but not the character to repeat.
      std::string more = "\x1b[3b" + make(500, seed + 1);
      pane.feed(more);
      copy.feed(more);
      ASSERT_EQ(without_wraps(state_of(copy.term)), without_wraps(state_of(pane.term)))
          << name << " " << seed << " continued";
    }
  }
}

TEST(SerializeScreen, ReplayOfWildOutputIsTheSame) {
  for (unsigned seed = 0; seed < 1500; ++seed) {
    std::string output = random_output(seed, seed % 100);
    Pane pane(20, 6, 10);
    Pane copy(20, 6, 10);
    pane.feed(output);
    // Random output may have begun a synchronized update, in which serialize would throw.
    pane.processor.stop_sync(pane.term);
    SerializedScreen screen = pane.serialize();
    if (std::ranges::count(screen.notes, ScreenNote::CursorLine)) continue;
    copy.feed(screen.bytes);
    ASSERT_EQ(state_of(copy.term), state_of(pane.term)) << fmt::format("{} {:?}", seed, output);

    // A note stands for a loss that may show only later, such as a last character that can't be
    // repeated, so only a screen without notes has to go on the same.
    if (!screen.notes.empty()) continue;
    std::string more = random_output(seed + 1000000, 10);
    pane.feed(more);
    copy.feed(more);
    ASSERT_EQ(without_wraps(state_of(copy.term)), without_wraps(state_of(pane.term)))
        << fmt::format("{} {:?} continued by {:?}", seed, output, more);
  }
}

TEST(SerializeScreen, TakesRowsWholeThatWereWrappedDifferentlyBefore) {
  Pane pane(10, 4);
  // Nine digits leave one of ten columns, too few for a character of two, so the row ends in a
  // filler cell that the same text written at 30 columns would not get.
  pane.feed("123456789端末\x1b[1;1H");  // the wide characters go on the next line
  ASSERT_TRUE(pane.term.resize(30, 1));
  pane.feed("\x1b[1;20Hright part");
  Pane copy(30, 1);
  copy.feed(pane.serialize().bytes);
  EXPECT_EQ(state_of(copy.term), state_of(pane.term));
}

TEST(SerializeScreen, CarriesEveryKindOfState) {
  const char* const outputs[] = {
      "\x1b]2;a\x07\x1b[22t\x1b]2;b\x07\x1b[22t\x1b]2;c;d\x07",
      "\x1b[22t\x1b]2;a\x07",
      "\x1b]4;1;#102030;268;#fff\x07\x1b]10;#010203\x07\x1b]12;rgb:ff/00/7f\x07",
      "\x1b[3g\x1b[5G\x1bH\x1b[11G\x1bH",
      "\x1b)0\x0e\x1b*0\x1b+0qqq",
      "\x1b[?1h\x1b=\x1b[?7l\x1b[?25l\x1b[?1002h\x1b[?1004h\x1b[?1006h\x1b[?1007l\x1b[?1042l"
      "\x1b[?2004h\x1b[4h\x1b[20h\x1b[?9001h",
      "\x1b[?1000h\x1b[?1005h",
      "\x1b[>1u\x1b[>5u\x1b[=8;2u",
      "\x1b[>1u\x1b[?1049h\x1b[>5u",
      "\x1b[3 q",
      "\x1b[2 q",
      "\x1b[6 q\x1b[?12h",
      "\x1b[3;5r\x1b[?6h\x1b[2;4H",
      "\x1b[1;2;3;4:3;7;8;9;38;5;200;48;2;1;2;3;58;2;4;5;6mx\x1b[21;22;23;27;28;29m",
      "\x1b[93;104mx\x1b[4:2my\x1b[4:4mz\x1b[4:5mw",
      "\x1b]8;id=1;http://a/;b\x07link\x1b]8;;\x07 none \x1b]8;;http://c\x07other",
      "a\tb\t\x1b[31m\tc\r\n\t\t",
      "primary\x1b[31m\x1b[?1049h\x1b[2;2Halternate\x1b"
      "7\x1b[H",
      "half a sequence \x1b[3",
      "half a character \xE7\xAB",
  };
  for (const char* output : outputs) {
    Pane pane(20, 6);
    Pane copy(20, 6);
    // The copy starts with other colors, a title, text, the alternate screen and a mode switched
    // on, so the serialized bytes have to clear these leftovers themselves.
    copy.feed("\x1b]4;7;#123\x07\x1b]11;#123\x07\x1b]2;old\x07old text\x1b[?1049h\x1b[?9001h");
    pane.feed(output);
    SerializedScreen screen = pane.serialize();
    EXPECT_THAT(screen.notes, testing::IsEmpty()) << fmt::format("{:?}", output);
    copy.feed(screen.bytes);
    EXPECT_EQ(state_of(copy.term), state_of(pane.term)) << fmt::format("{:?}", output);
    // The other screen comes back with its own cursor and keyboard.
    for (const char* more : {"\xAF"
                             "5Cq\x1b[2b",
                             "\x1b[?1049l", "x", "\x1b[23t", "\x1b[23t"}) {
      pane.feed(more);
      copy.feed(more);
      EXPECT_EQ(state_of(copy.term), state_of(pane.term))
          << fmt::format("{:?} and then {:?}", output, more);
    }
  }
}

/// The numbers are those that the terminal knows: a new mode is tried as soon as it has a switch.
TEST(SerializeScreen, CarriesEveryMode) {
  auto check = [](std::string_view mode) {
    // Both ends are tried, since a mode that is on from the start differs from a fresh terminal
    // only after 'l'.
    for (char end : {'h', 'l'}) {
      Pane pane(20, 6);
      Pane copy(20, 6);
      pane.feed(fmt::format("\x1b[{}{}", mode, end));
      copy.feed(pane.serialize().bytes);
      EXPECT_EQ(state_of(copy.term), state_of(pane.term)) << mode << end;
    }
  };
  int count = 0;
  // An int, because a 16-bit counter would wrap to 0 after UINT16_MAX and never end the loop.
  for (int number = 0; number <= UINT16_MAX; ++number) {
    const bool is_private = switch_of(static_cast<parvex::PrivateMode>(number)).has_value();
    const bool is_ansi = switch_of(static_cast<parvex::Mode>(number)).has_value();
    if (is_private) check(fmt::format("?{}", number));
    if (is_ansi) check(fmt::format("{}", number));
    count += is_private + is_ansi;
  }
  // Without this the test would pass with nothing checked if switch_of knew no numbers.
  EXPECT_GE(count, 16);
}

TEST(SerializeScreen, TellsWhatItTookAndWhatItCouldNot) {
  Pane pane(10, 4);
  for (int line = 0; line < 20; ++line) pane.feed(fmt::format("{}\r\n", line));
  pane.feed("abc");
  // Twenty line feeds put "abc" in row 21 of a terminal with 4 rows, so 17 rows are history. A
  // limit of 5 then gives 5 + 4 = 9 rows.
  EXPECT_EQ(pane.serialize(5).history_rows, 5);
  EXPECT_EQ(pane.serialize(5).rows, 9);
  EXPECT_EQ(pane.serialize(5).cursor_column, 3);
  EXPECT_EQ(pane.serialize(100).history_rows, 17);
  EXPECT_EQ(Pane(10, 4).feed(pane.serialize(2).bytes).all_text(), "15\n16\n17\n18\n19\nabc");
  pane.feed("\x1b[?1049h\x1b[Hvim");
  std::string in_vim = pane.serialize(2).bytes;
  EXPECT_EQ(Pane(10, 4).feed(in_vim).all_text(), "vim");
  EXPECT_EQ(Pane(10, 4).feed(in_vim + "\x1b[?1049l").all_text(), "15\n16\n17\n18\n19\nabc");
  pane.feed("\x1b[?2026h");
  EXPECT_EQ(serialize_screen(pane.term, pane.processor, pane.shadow, 5), std::nullopt);

  using testing::ElementsAre;
  EXPECT_THAT(Pane().feed("\x9b").serialize().notes, ElementsAre(ScreenNote::UnfinishedControl));
  // The title of a time without one comes back after another.
  pane.feed("\x1b[?2026l\x1b[22t\x1b]2;a\x07\x1b[22t\x1b[23t\x1b[23t");
  EXPECT_THAT(pane.serialize().notes, ElementsAre());
  pane.feed("\x1b]2;a\x07\x1b[22t");
  pane.term.set_title({});
  EXPECT_THAT(pane.serialize().notes, ElementsAre(ScreenNote::NoTitle));
}

TEST(SerializeScreen, SendsTheLastReportsAgain) {
  const std::pair<const char*, const char*> cases[] = {
      {"7;file://h/x", "file://h/x"},
      {"9;9;C:\\x", "9;C:\\x"},
      {"1337;CurrentDir=/x", "1337;CurrentDir=/x"},
  };
  for (auto [osc, report] : cases) {
    Pane pane, copy;
    // The old directory must give way to the one from the case, while the host has to survive even
    // a later report with the same number, 1337.
    pane.feed("\x1b]7;file://old\x07\x1b]1337;RemoteHost=me@h\x07");
    pane.feed(fmt::format("\x1b]{}\x07", osc));
    copy.feed(pane.serialize().bytes);
    EXPECT_EQ(copy.shadow.output.directory_report, report);
    EXPECT_EQ(copy.shadow.output.host_report, "1337;RemoteHost=me@h");
  }
}

}  // namespace ondrel_vt
