// Formulas in the output of programs as Debian has them, and of the agent in peers/agent.
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdlib>

#include "corvel/formulas/testing/formula_desk.h"
#include "headless/terminal/terminal_text.h"
#include "platform/os/pseudo_terminal.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

class RealProgramsTest : public testing::Test {
 protected:
  /// In the folder of the samples.
  void run(std::string command) {
    // What ended in the middle of a frame would hold it back.
    desk.print(
        "\x1b[?2026l\x1b"
        "c");
    program = platform::PseudoTerminal::start(
                  {.program = "/bin/sh",
                   .arguments = {"-c", "cd \"$SAMPLES\" && exec " + std::move(command)},
                   .environment = {"SAMPLES=" FORMULA_SAMPLES, "AGENT=" AGENT, "SHELL=/bin/sh",
                                   "PATH=/usr/bin:/bin", "TERM=xterm-256color", "LANG=C.UTF-8",
                                   "HOME=" + home.path(), "TMUX_TMPDIR=" + home.path(),
                                   "LESSHISTFILE=-"}},
                  {.columns = 110, .lines = 27})
                  .value();
  }
  /// Shows what it prints until `is_there` says that this was it.
  template <class F>
  void show_until(F is_there) {
    std::array<char, 4096> buffer;
    while (!is_there()) {
      const size_t count = program->read(buffer).value();
      ASSERT_GT(count, 0u) << "it ended with\n" << text();
      desk.terminal->lock()->feed_bytes({buffer.data(), count}, {});
      desk.show();
    }
  }
  /// What it still has to say keeps it from ending.
  void end_with(std::string_view keys) {
    ASSERT_TRUE(program->write_all(keys));
    std::array<char, 4096> buffer;
    while (program->read(buffer).value_or(0) > 0) {
    }
  }
  std::string text() {
    const headless::Terminal::Lock state = desk.terminal->lock();
    std::string rows;
    for (int row = 0; row < 27; ++row) rows += headless::row_text(state->term(), row) + "\n";
    return rows;
  }

  /// A formula may stand in blank rows below its source.
  bool shows_all_text() const {
    return std::ranges::all_of(desk.blocks(),
                               [](auto& placed) { return placed.block->rows_below > 0; });
  }

  testing::TempFolder home;
  FormulaDesk desk{110, 27};
  std::optional<platform::PseudoTerminal> program;
};

constexpr size_t formulas_in_notes = 11;
constexpr size_t of_their_own = 2;  // which are typeset in two sizes

TEST_F(RealProgramsTest, ReadersAndEditorsShowTheFileAsItIs) {
  run("less notes.md");
  show_until([&] { return text().contains("(END)"); });
  EXPECT_TRUE(shows_all_text()) << desk.seen();
  run("vim -n -u NONE notes.md");
  show_until([&] { return text().contains("607") && text().contains("terms are enough"); });
  EXPECT_TRUE(shows_all_text()) << desk.seen();
  ASSERT_TRUE(program->write_all("12Giq"));  // into the middle of the formulas
  show_until([&] { return text().contains("q$$"); });
  EXPECT_TRUE(shows_all_text()) << desk.seen();
}

TEST_F(RealProgramsTest, TmuxShowsFormulasLikeItsShell) {
  run("tmux -f /dev/null new 'cat notes.md; PS1=\"me@host:~$ \" exec sh'");
  show_until([&] { return desk.formulas() == formulas_in_notes; });
  end_with("exit\n");
}

TEST_F(RealProgramsTest, AnAgentHasEachFormulaTypesetOnceAndForGood) {
  for (const char* option : {"", " --full-screen"}) {
    run("python3 \"$AGENT\" notes.md" + std::string(option));
    const int typeset_before = desk.typeset;
    size_t most = 0;
    show_until([&] {
      const size_t count = desk.formulas();
      EXPECT_GE(count, most) << "one has turned back into text" << desk.seen();
      most = std::max(most, count);
      return count == formulas_in_notes;
    });
    EXPECT_LE(desk.typeset - typeset_before, static_cast<int>(formulas_in_notes + of_their_own));
    end_with("q");
  }
}

TEST_F(RealProgramsTest, ALoneFormulaStandsBelowItsSource) {
  run("python3 \"$AGENT\" --bare notes.md");
  show_until([&] { return desk.formulas() == 1; });
  EXPECT_EQ(desk.frame.panel->top, 40);
  end_with("q");
}

}  // namespace
}  // namespace corvel
