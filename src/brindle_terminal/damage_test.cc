/*
 * Feeds escape sequences to a terminal of 10 columns and 4 lines and compares the damage with what
 * must be drawn again. The ranges include the cell that the cursor left and the one it went to, so
 * even input that changes no text has some. Sequences count lines and columns from 1, LineDamage
 * from 0.
 */
#include "brindle_terminal/damage.h"

#include <gmock/gmock.h>

#include "brindle_terminal/testing/test_terminal.h"

namespace brindle_terminal {

// Stands outside the unnamed namespace because GoogleTest finds it through the namespace of
// LineDamage.
void PrintTo(const LineDamage& damage, std::ostream* out) {
  *out << "line " << damage.line << ": " << damage.left << " to " << damage.right;
}

namespace {

using testing::ElementsAre;

class DamageTest : public testing::Test {
 protected:
  DamageTest() { terminal.term.reset_damage(); }

  /// What `input` damages.
  std::vector<LineDamage> after(std::string_view input) {
    // Called for its effect: the cursor's present place becomes the old one, so that earlier moves
    // don't show up in the answer below.
    terminal.term.damage();
    terminal.term.reset_damage();
    terminal.feed(input);
    Damage damage = terminal.term.damage();
    EXPECT_FALSE(damage.full);
    return {damage.lines.begin(), damage.lines.end()};
  }

  TestTerminal terminal{10, 4};
};

TEST_F(DamageTest, HasTheChangedCellsAndTheCursor) {
  EXPECT_THAT(after("ab"), ElementsAre(LineDamage{0, 0, 2}));
  EXPECT_THAT(after("\x1b[3;5H"), ElementsAre(LineDamage{0, 2, 2}, LineDamage{2, 4, 4}));
  // The accent joins the "e" in column 4 and takes no cell, so the cursor stops at 5.
  EXPECT_THAT(after("e\u0301"), ElementsAre(LineDamage{2, 4, 5}));
  EXPECT_THAT(after("\x1b[2K"), ElementsAre(LineDamage{2, 0, 9}));
  EXPECT_THAT(after(""), ElementsAre(LineDamage{2, 5, 5}));
}

TEST_F(DamageTest, MovesWithTheScreen) {
  after("\x1b[4;1H");
  EXPECT_THAT(after("\x1b[2;3Hx\x1b[4;1H\n"),
              ElementsAre(LineDamage{0, 2, 3}, LineDamage{2, 0, 0}, LineDamage{3, 0, 9}));
  EXPECT_EQ(terminal.term.scrolled_lines(), 1u);
  terminal.feed("\n\n\n\n");
  EXPECT_TRUE(after("\x1b[2S").size() >= 2);
  terminal.feed("\x1b[9S");
  EXPECT_TRUE(terminal.term.damage().full) << "nothing of the old picture is left";
}

TEST_F(DamageTest, IsGivenInLinesOfTheView) {
  terminal.feed("\n\n\n\n\n\n\n");
  terminal.term.scroll_display(3);
  EXPECT_THAT(after("\x1b[Hab\x1b[2H"), ElementsAre(LineDamage{3, 0, 2}));
}

TEST_F(DamageTest, IsFullAfterWhatMovesMoreThanLines) {
  for (std::string_view input : {"\x1b[2J", "\x1b[4l", "\x1b[4h", "\x1b[4l\x1b[L", "\x1b[?1049h",
                                 "\x1b#8", "\x1b]4;1;#fff\x07"}) {
    // Each input must damage everything by itself, so what the one before it left is cleared.
    terminal.term.reset_damage();
    terminal.feed(input);
    EXPECT_TRUE(terminal.term.damage().full) << testing::PrintToString(input);
  }
  terminal.term.reset_damage();
  terminal.term.resize(10, 4);
  EXPECT_FALSE(terminal.term.damage().full) << "that is its size already";
}

}  // namespace
}  // namespace brindle_terminal
