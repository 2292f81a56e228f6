/*
 * Runs shell scripts on real terminals and checks size, typing, signals and the end of the
 * program. start_shell() gives a terminal of 91 columns and 17 lines, and read_until() collects
 * its output. Scripts print "ready" where a test must not act before they have set themselves up.
 */
#include "platform/os/pseudo_terminal.h"

#include <gtest/gtest.h>

#include <csignal>

#include "testing/temp_folder.h"

namespace platform {
namespace {

PseudoTerminal start_shell(std::string script, std::string folder = "") {
  return PseudoTerminal::start({.program = "/bin/sh",
                                .arguments = {"-c", std::move(script)},
                                .environment = {"PATH=/usr/bin:/bin", "GREETING=hi"},
                                .folder = std::move(folder)},
                               {.columns = 91, .lines = 17})
      .value();
}

/// Reads up to and with `end`, or everything without it.
std::string read_until(const PseudoTerminal& terminal, std::string_view end) {
  std::string all;
  std::array<char, 100> buffer;
  // An empty `end` reads on until no program has the terminal any more.
  while (end.empty() || !all.contains(end)) {
    size_t count = terminal.read(buffer).value();
    if (count == 0) break;
    all.append(buffer.data(), count);
  }
  return all;
}

TEST(PseudoTerminal, IsTheTerminalOfItsProgram) {
  testing::TempFolder folder;
  auto terminal = start_shell("pwd; stty size; echo $GREETING >/dev/tty; exit 3", folder.path());
  // The terminal turns each "\n" into "\r\n", and stty tells the lines before the columns.
  EXPECT_EQ(read_until(terminal, ""), folder.path() + "\r\n17 91\r\nhi\r\n");
  EXPECT_EQ(terminal.wait().value(), 3);
  // The child is reaped by now, so this is the stored code.
  EXPECT_EQ(terminal.exit_code().value(), 3);
}

TEST(PseudoTerminal, TakesWhatIsTypedAndTellsNewSizes) {
  auto terminal =
      start_shell("trap 'stty size' WINCH; stty -echo; echo ready; read x; read x; echo \"<$x>\"");
  // The trap is set by now; a new size before that would go unnoticed.
  read_until(terminal, "ready");
  EXPECT_EQ(terminal.exit_code().value(), std::nullopt);
  ASSERT_TRUE(terminal.resize({.columns = 40, .lines = 10}));
  // \x7F is the erase key. It must take both bytes of "ж" for "second" to come out; one left over
  // would spoil the word.
  ASSERT_TRUE(
      terminal.write_all("first\nseconж\x7F"
                         "d\n"));
  EXPECT_TRUE(read_until(terminal, "<second>").contains("10 40"));
  ASSERT_TRUE(terminal.wait());
}

TEST(PseudoTerminal, KeysEndItsProgramThoughTheyDoNotEndItsOwner) {
  // An ignored signal stays ignored across exec, so the program would inherit this unless it is
  // reset on the way.
  auto before = std::signal(SIGQUIT, SIG_IGN);  // as a shell does for what runs in the background
  auto terminal = start_shell("echo ready; exec sleep 1000");
  std::signal(SIGQUIT, before);
  read_until(terminal, "ready");
  // Ctrl+\, for which the terminal sends SIGQUIT to its foreground programs.
  ASSERT_TRUE(terminal.write_all("\x1c"));
  EXPECT_EQ(terminal.wait().value(), 128 + SIGQUIT);
}

TEST(PseudoTerminal, ProgramIsKilledWithItsOwner) {
  auto terminal = start_shell("exec sleep 1000");
  terminal.kill();
  EXPECT_EQ(terminal.wait().value(), 128 + SIGKILL);
  // The temporary object goes at the end of this line, and its destructor kills and reaps the
  // program, so the number is no longer found.
  pid_t id = start_shell("exec sleep 1000").id();
  EXPECT_EQ(kill(id, 0), -1);
  // A program that can't be started is an error of start(), not an exit code.
  EXPECT_FALSE(PseudoTerminal::start({.program = "/no/such/program"}, {}));
}

}  // namespace
}  // namespace platform
