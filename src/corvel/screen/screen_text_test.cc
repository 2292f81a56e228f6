// What a screen says, in text and in colours.
#include <gtest/gtest.h>

#include "corvel/screen/bench_recorder.h"
#include "corvel/screen/screen_view_state.h"

namespace corvel {
namespace {

using vantor::WindowAppearance;

// One terminal and one view serve a whole test, so output adds to what earlier calls left there
// unless it clears the screen itself.
class ScreenTextTest : public testing::Test {
 protected:
  // The result refers to view.content, which the next call rewrites: be done with one result
  // before asking for another.
  const headless::ScreenContent& show(std::string_view output) {
    terminal->lock()->feed_bytes(output, {});
    view.sync(*terminal->lock());
    return view.content;
  }
  std::unique_ptr<headless::Terminal> terminal = headless::Terminal::create(20, 4).value();
  ScreenViewState view;
};

TEST_F(ScreenTextTest, HasEachCharacterOnce) {
  // The twenty columns are two for each wide character, a blank, e with its accent, the tab in
  // column 6, the blank in column 7 that it moved over, x in column 8 and eleven blanks.
  EXPECT_EQ(row_text(show("漢字 e\u0301\tx").rows[0]), "漢字 e\u0301\t x           ");
}

TEST_F(ScreenTextTest, StaysReadableOnTheColoursOfBothPalettes) {
  struct Case {
    const char* name;
    const char* output;
    /// 0xRRGGBB in a light window, and in a dark one.
    uint32_t light, dark;
  };
  const Case cases[] = {
      {"text", "x", 0x1C2024, 0xF2F5F6},
      {"red text", "\x1b[31mx", 0xA82C32, 0xE06C75},
      {"black on green, as status lines have it", "\x1b[30;42mx", 0xFAFAF8, 0x2B333C},
      {"white on the screen's own ground", "\x1b[97mx", 0x1C2024, 0xF2F5F6},
      {"text on white", "\x1b[107mx", 0x1C2024, 0x111315},
      {"faded text", "\x1b[90mx", 0x59626D, 0x7D8792},
      {"a folder that everybody may write to", "\x1b[34;42mx", 0x6CA8E8, 0x245999},
      {"a script in a blue panel", "\x1b[92;44mx", 0x8AD9A8, 0x226B3A},
      {"a marked file beside it", "\x1b[93;44mx", 0xEDCF8A, 0x7C5808},
      {"a colour that no palette shows there", "\x1b[33;41mx", 0xDCB96E, 0x111315},
      {"inverse colours", "\x1b[7;42;34mx", 0x6BC490, 0x226B3A},
      {"text that nobody should see", "\x1b[30;40mx", 0x2D333B, 0x2B333C},
      {"bold text counts on being brighter", "\x1b[1;30;40mx", 0xFAFAF8, 0xF2F5F6},
      {"the program's own choice", "\x1b[30;48;2;0;0;0mx", 0x2D333B, 0x2B333C},
      {"inverse", "\x1b[7mx", 0xFAFAF8, 0x111315},
  };
  for (const Case& c : cases) {
    // ESC c resets the terminal, so no case inherits the colours of the one before. The literal is
    // in two pieces because c is a hex digit and would otherwise be read as part of the escape.
    const headless::ScreenCell& cell = show(std::string("\x1b"
                                                        "c") +
                                            c.output)
                                           .rows[0]
                                           .cells[0];
    auto hex = [&](WindowAppearance appearance) {
      Rgb rgb = screen_colors(appearance).text_of(cell);
      return fmt::format("{:02X}{:02X}{:02X}", rgb.red, rgb.green, rgb.blue);
    };
    EXPECT_EQ(hex(WindowAppearance::Light), fmt::format("{:06X}", c.light)) << c.name;
    EXPECT_EQ(hex(WindowAppearance::Dark), fmt::format("{:06X}", c.dark)) << c.name;
  }
}

TEST_F(ScreenTextTest, TellsTheTestStandWhichKeysWereSeen) {
  const auto& rows = show("QX:1:a\r\n  QX:7:b \r\nQX:8:cd\r\nQX:x:e").rows;
  // The number decides, not the order of the rows: 7 is found although 1 stands above it. The
  // third row has the higher 8, but two characters behind it, and isn't taken.
  EXPECT_EQ(scan_text_rows(rows, "QX:", 0), (Marker{7, "QX:7:b"}));
  EXPECT_EQ(scan_text_rows(rows, "QX:", 0, 'a'), (Marker{1, "QX:1:a"}));
  EXPECT_EQ(scan_text_rows(rows, "QX:", 7), std::nullopt);

  std::string log;
  BenchRecorder recorder("QX:", [&](std::string_view line) { log += line; });
  recorder.note_typed("b");
  recorder.note_typed("Enter");
  recorder.scan(rows);
  // The same rows are painted twice, and the log must still hold a single line.
  recorder.note_painted(rows, "%3");
  recorder.note_painted(rows, "%3");
  EXPECT_EQ(log, "{\"pane\":\"%3\",\"marker\":\"QX:7:b\"}\n");
}

}  // namespace
}  // namespace corvel
