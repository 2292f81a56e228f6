// Stories of somebody who types without looking, while connections hang, break and come back. What
// the shells run must have been typed for them, whole, and runs once.
//
//   CORVEL_TYPIST=17 corvel_terminal_view_test --gtest_filter=Typist/*       tells one story
//   CORVEL_TYPIST=1-5000 ...                                                 tries many
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

#include "corvel/terminal_view/testing/story.h"
#include "platform/desktop/keyboard.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using Milliseconds = std::chrono::milliseconds;

class TypingStory : public Story {
 public:
  explicit TypingStory(uint32_t number)
      : Story(number), has_troubles_(number % 4 != 0), changes_mind_(number % 2 == 0) {}

  /// What went wrong; empty where all went well.
  std::string tell() {
    typist_.key_time = Milliseconds(40 + below(120));
    pause_chance_ = 1 + below(30);
    if (has_troubles_) typist_.later(Milliseconds(below(4000)), [this] { begin_trouble(); });
    const int lines = 8 + below(12);
    for (int i = 0; i < lines && typist_.faults().empty() && !has_left(); ++i) type_line();
    return end();
  }

 private:
  // ---- What somebody does ----

  void type_line() {
    if (!typist_.is_in_line()) typist_.type(fmt::format("{}", ++last_line_));
    for (int words = 1 + below(6); words > 0; --words) {
      if (!typist_.is_in_line()) return;  // it has to begin anew
      if (is_chosen(8)) {
        typist_.paste(" " + word() + " " + word());
      } else if (is_chosen(6)) {
        typist_.paste_picture();
      } else {
        typist_.type(" " + word());
      }
      if (is_chosen(pause_chance_)) look_up();
      if (changes_mind_ && is_chosen(5)) look_down();
    }
    if (!typist_.is_in_line()) return;
    const bool is_left = is_chosen(5);
    if (!is_left && is_chosen(10)) look_down();
    if (!is_left) typist_.enter();
    if (changes_mind_ && !is_left && is_chosen(20)) return end_shell();
    if (is_chosen(30)) go_elsewhere();
    if (has_left()) return;  // the button for a new terminal wasn't where it usually is
    if (changes_mind_ && is_chosen(10)) typist_.call_off();
    if (is_chosen(pause_chance_)) look_up();
  }

  void end_shell() {
    int shells = 0;
    for (const auto& machine : typist_.machines()) shells += std::ssize(machine->names());
    if (shells < 3) return;
    typist_.end_shell();
    for (int lines = below(4); lines > 0; --lines) {
      typist_.type(fmt::format("{} ", ++last_line_));
      if (is_chosen(30)) look_down();
      // A folder's name, say, by which a terminal can be found, too.
      const std::vector<std::string> shells = one_of(typist_.machines())->names();
      typist_.type(shells.empty() ? word() : one_of(shells));
      if (is_chosen(60)) look_down();
      typist_.enter();
    }
    look_up();
  }

  void go_elsewhere() {
    // Who goes while a picture is still on its way gives it up, and the rest of the line.
    if (!has_troubles_) typist_.pass(500ms);
    const std::vector<std::string> shells = one_of(typist_.machines())->names();
    if (shells.empty()) return;
    const std::string shell = one_of(shells);
    switch (below(6)) {
      case 0:
        for (int steps = 1 + below(3); steps > 0; --steps) typist_.step(1);
        break;
      case 1: typist_.step(-1); break;
      case 2:
        if (!typist_.choose_in_palette(shell)) look_up();
        break;
      case 3: typist_.choose_in_list(shell); break;
      case 4: typist_.look_into_palette(); break;
      case 5:
        if (!typist_.open_new_terminal(shell)) look_up();
        break;
    }
  }

  void look_up() { typist_.look_up(Milliseconds(700 + below(1500))); }
  /// A pause in which they look at the keyboard, and not at the window.
  void look_down() { typist_.pass(Milliseconds(500 + below(1000))); }

  // ---- The end ----

  std::string end() {
    is_over_ = true;
    typist_.pass(45s);
    std::string faults = typist_.faults();
    if (!has_troubles_ && !typist_.missing().empty())
      faults += fmt::format("These never ran: {}\n", fmt::join(typist_.missing(), ", "));
    return faults;
  }

  const bool has_troubles_;
  /// Ends shells, and calls off what is late.
  const bool changes_mind_;
  int pause_chance_ = 0;
  int last_line_ = 0;
};

// The numbers of stories that have once found a fault.
const std::vector<uint32_t> stories = testing::random_cases(
    "CORVEL_TYPIST",
    {27, 83, 87, 107, 3283, 3675, 30070, 101122, 732734, 951666, 1011334, 2000778, 7002177,
     8001499});

// Each story takes seconds, and on a busy machine a minute. So each is a test of its own.
class WhatShellsRun : public testing::TestWithParam<uint32_t> {};
INSTANTIATE_TEST_SUITE_P(Typist, WhatShellsRun, testing::ValuesIn(stories));

TEST_P(WhatShellsRun, WasTypedForThem) {
  tell_story<TypingStory>(GetParam(), stories.size() == 1);
}

TEST(Typist, ReadsWhatWasLostInATerminalThatTheyHadLeft) {
  Typist typist;
  typist.machine("home").silence();
  typist.type("1 make");
  typist.enter();
  ASSERT_TRUE(typist.choose_in_palette("daisy"));  // which isn't beside it
  typist.pass(30s);                                // the connection is given up
  typist.machine("home").mend();
  typist.pass(20s);
  ASSERT_TRUE(typist.choose_in_palette("apple"));
  typist.pass(1s);
  EXPECT_TRUE(typist.look().tells_loss) << typist.look().text << typist.story();
}

TEST(Typist, ChoosesNoRowThatHasJustTakenThePlaceOfAnother) {
  Typist typist;
  typist.press("ctrl-,", platform::VK_OEM_COMMA);
  typist.pass(2s);
  typist.machine("home").kill();
  typist.pass(100ms);
  typist.press("enter", platform::VK_RETURN);
  EXPECT_EQ(typist.look().front, Typist::Seen::Front::Palette) << typist.look().text;
  typist.pass(1s);
  typist.press("enter", platform::VK_RETURN);
  EXPECT_EQ(typist.look().front, Typist::Seen::Front::Palette) << "nobody has chosen any";
  for (int row = 0; row < 3; ++row) typist.press("down", platform::VK_DOWN);  // over its headings
  typist.press("enter", platform::VK_RETURN);
  EXPECT_EQ(typist.look().shell, "cedar") << typist.look().text;
}

}  // namespace
}  // namespace corvel
