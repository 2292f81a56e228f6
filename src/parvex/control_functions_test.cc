/*
 * Checks the meaning of control functions by feeding raw bytes to a Processor and comparing the
 * Handler calls that come out. The recorders are Handlers that append the calls they override to a
 * list, so a case is an input and the list it must leave, in order. Input that must have no effect
 * leaves an empty list. Colour texts are also given to parse_color directly, without a stream.
 */
#include "parvex/control_functions.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "parvex/processor.h"

namespace parvex {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The Processor is a temporary, so no parser or control state carries over from one call to the
// next.
template <class Recorder>
Recorder record(std::string_view input) {
  Recorder recorder;
  Processor().feed(recorder, input);
  return recorder;
}

// Keeps attributes as values, because a colour compares more exactly that way than as text. Other
// calls leave no trace.
struct Attributes : Handler {
  void terminal_attribute(Attribute attribute) override { list.push_back(attribute); }
  std::vector<Attribute> list;
};

TEST(ControlFunctions, SelectsGraphicRendition) {
  constexpr Color rgb = Rgb{10, 20, 30};
  struct Case {
    std::string input;
    std::vector<Attribute> attributes;
  };
  // A bad colour costs only its own numbers: 38;5;256 gives nothing, yet the 1 behind it still
  // means bold. An unknown underline style such as 4:9 falls back to the plain underline.
  const Case cases[] = {
      {"\x1b[m", {{Attribute::Reset}}},
      {"\x1b[1;31;107m",
       {{Attribute::Bold},
        {Attribute::Foreground, NamedColor::Red},
        {Attribute::Background, NamedColor::BrightWhite}}},
      {"\x1b[4;4:0;4:3;4:9m",
       {{Attribute::Underline},
        {Attribute::CancelUnderline},
        {Attribute::Undercurl},
        {Attribute::Underline}}},
      {"\x1b[38;5;9;48;2;10;20;30;3m",
       {{Attribute::Foreground, Color::indexed(9)},
        {Attribute::Background, rgb},
        {Attribute::Italic}}},
      // The standard's form has a colour space before the red; most programs leave it out.
      {"\x1b[38:2::10:20:30m", {{Attribute::Foreground, rgb}}},
      {"\x1b[58:2:10:20:30;59m", {{Attribute::UnderlineColor, rgb}, {Attribute::UnderlineColor}}},
      {"\x1b[38;5;256;1m", {{Attribute::Bold}}},
      {"\x1b[38;2;1;2m", {}},
      {"\x1b[38:5m\x1b[50m", {}},
  };
  for (const Case& c : cases)
    EXPECT_EQ(record<Attributes>(c.input).list, c.attributes) << testing::PrintToString(c.input);
}

// Turns each call into a line of text, with enums as their numbers, so that calls of different
// kinds fit in one list and keep their order.
struct Calls : Handler {
  template <class... Args>
  void add(fmt::format_string<Args...> format, Args&&... args) {
    list.push_back(fmt::format(format, std::forward<Args>(args)...));
  }
  void go_to(int line, int column) override { add("go_to {} {}", line, column); }
  void move_up(int lines) override { add("move_up {}", lines); }
  // A missing bottom is written as -1, which no real line can be confused with.
  void set_scrolling_region(int top, std::optional<int> bottom) override {
    add("region {} {}", top, bottom.value_or(-1));
  }
  void set_cursor_style(std::optional<CursorStyle> style) override {
    style ? add("style {} {}", static_cast<int>(style->shape), style->blinking) : add("style none");
  }
  void set_keyboard_mode(KeyboardModes modes, KeyboardModeChange change) override {
    add("keyboard {} {}", modes, static_cast<int>(change));
  }
  void clear_screen(ClearScreen what) override { add("clear_screen {}", static_cast<int>(what)); }
  void repeat(char32_t c, int count) override { add("repeat {} {}", static_cast<int>(c), count); }
  void set_title(std::optional<std::string_view> title) override {
    add("title {}", title.value_or("-"));
  }
  void set_hyperlink(std::string_view id, std::string_view uri) override {
    add("link {} {}", id, uri);
  }
  void set_color(int index, Rgb c) override {
    add("color {} {} {} {}", index, c.red, c.green, c.blue);
  }
  void reset_color(int index) override { add("reset_color {}", index); }
  // Only the size of the terminator is kept: 1 for BEL, 2 for ESC and a backslash. An answer
  // should end as the question did.
  void dynamic_color_sequence(std::string_view prefix, int index, std::string_view end) override {
    add("ask_color {} {} {}", prefix, index, end.size());
  }
  void clipboard_store(char clipboard, std::string_view text) override {
    add("store {} {}", clipboard, text);
  }
  void clipboard_load(char clipboard, std::string_view) override { add("load {}", clipboard); }
  std::vector<std::string> list;
};

TEST(ControlFunctions, ReadsNumbersAndFields) {
  struct Case {
    std::string input;
    std::vector<std::string> calls;
  };
  // In the repeat case the newline between "ab" and the sequence doesn't count as a character, so
  // 98, the b, is repeated; 31471 is 端. In the colour question for 11, each further field moves on
  // by one index, so "?" asks for 257 and #fff sets 258.
  const Case cases[] = {
      {"\x1b[0H\x1b[H\x1b[3;0f", {"go_to 0 0", "go_to 0 0", "go_to 2 0"}},
      {"\x1b[A\x1b[0A\x1b[7:9A", {"move_up 1", "move_up 1", "move_up 7"}},
      {"\x1b[5;0r\x1b[2;3r", {"region 5 -1", "region 2 3"}},
      {"\x1b[ q\x1b[3 q\x1b[6 q\x1b[7 q", {"style none", "style 1 true", "style 2 false"}},
      {"\x1b[=33;3u\x1b[=5u", {"keyboard 1 2", "keyboard 5 0"}},
      {"\x1b[7J\x1b[2J\x1b[?2J", {"clear_screen 2"}},
      {"\x1b[b", {}},
      {"ab\n\x1b[3b端\x1b[b", {"repeat 98 3", "repeat 31471 1"}},
      {"\x1b]0;a;b\x07\x1b]2;\x07\x1b]0\x07", {"title a;b", "title "}},
      {"\x1b]8;x=1:id=7;http://h/?a;b\x07\x1b]8;;\x07", {"link 7 http://h/?a;b", "link  "}},
      {"\x1b]4;1;#102030;268;rgb:f/80/0000\x07", {"color 1 16 32 48", "color 268 255 128 0"}},
      {"\x1b]4;269;#000\x07\x1b]4;1;red\x07", {}},
      {"\x1b]4;7;?\x07\x1b]11;?;#fff\x1b\\",
       {"ask_color 4;7 7 1", "ask_color 11 257 2", "color 258 240 240 240"}},
      {"\x1b]104;3;259\x07\x1b]111\x07", {"reset_color 3", "reset_color 259", "reset_color 257"}},
      {"\x1b]52;c;YQ==\x07\x1b]52;p;?\x07", {"store c YQ==", "load p"}},
  };
  for (const Case& c : cases)
    EXPECT_EQ(record<Calls>(c.input).list, c.calls) << testing::PrintToString(c.input);
  // Without an index the whole palette is reset, one call for each of its 256 colours.
  EXPECT_EQ(record<Calls>("\x1b]104\x07").list.size(), 256u);
}

TEST(ControlFunctions, ReadsColors) {
  // The two notations widen digits differently. After "#" they are the high bits, so f becomes F0,
  // and of four digits the first two count. After "rgb:" they are a fraction of the largest value:
  // f is 15/15, or 255, and 8000 is 127.5, cut to 127.
  EXPECT_EQ(parse_color("#fff"), (Rgb{0xF0, 0xF0, 0xF0}));
  EXPECT_EQ(parse_color("#123456789abc"), (Rgb{0x12, 0x56, 0x9A}));
  EXPECT_EQ(parse_color("rgb:f/ff/8000"), (Rgb{255, 255, 127}));
  for (std::string_view text : {"", "#", "#12", "#1234", "#ggg", "rgb:1/2", "rgb:1/2/3/4",
                                "rgb:1/2/", "rgb:12345/1/1", "rgb:+1/1/1", "red"})
    EXPECT_EQ(parse_color(text), std::nullopt) << text;
}

}  // namespace
}  // namespace parvex
