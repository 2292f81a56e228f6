// Stories of somebody who types without looking, while connections hang, break and come back. What
// the shells run must have been typed for them, whole, and runs once.
//
//   CORVEL_TYPIST=17 corvel_terminal_view_test --gtest_filter=Typist.*       tells one story
//   CORVEL_TYPIST=1-5000 ...                                                 tries many
#include "corvel/terminal_view/testing/typist.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>
#include <vector>

namespace corvel {
namespace {

using namespace std::chrono_literals;
using Milliseconds = std::chrono::milliseconds;

/// What happens in a story follows from its number.
class Story {
 public:
  explicit Story(uint32_t seed) : random_(seed), has_troubles_(seed % 4 != 0) {}

  std::string steps() const { return typist_.story(); }
  /// What went wrong; empty where all went well.
  std::string tell() {
    typist_.key_time = Milliseconds(40 + below(120));
    pause_chance_ = 1 + below(30);
    if (has_troubles_) typist_.later(Milliseconds(below(4000)), [this] { begin_trouble(); });
    const int lines = 8 + below(12);
    for (int i = 0; i < lines && typist_.faults().empty(); ++i) type_line();
    return end();
  }

 private:
  int below(int limit) { return static_cast<int>(random_() % static_cast<uint32_t>(limit)); }
  bool is_chosen(int of_a_hundred) { return below(100) < of_a_hundred; }
  template <class T>
  const T& one_of(const std::vector<T>& all) {
    return all[static_cast<size_t>(below(static_cast<int>(all.size())))];
  }
  std::string word() {
    std::string word;
    for (int length = 1 + below(7); length > 0; --length)
      word += static_cast<char>('a' + below(26));
    return word;
  }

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
    }
    if (!typist_.is_in_line()) return;
    const bool is_left = is_chosen(5);
    if (!is_left && is_chosen(10)) typist_.pass(Milliseconds(500 + below(1000)));  // looks down
    if (!is_left) typist_.enter();
    if (is_chosen(30)) go_elsewhere();
    if (is_chosen(pause_chance_)) look_up();
  }

  void go_elsewhere() {
    // Who goes while a picture is still on its way gives it up, and the rest of the line.
    if (!has_troubles_) typist_.pass(500ms);
    const std::string shell = one_of(one_of(typist_.machines())->names());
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

  // ---- What goes wrong meanwhile ----

  void begin_trouble() {
    FarShells& machine = is_chosen(50) ? typist_.machine_in_use() : *one_of(typist_.machines());
    const Milliseconds time(is_chosen(60) ? 100 + below(3000) : 3000 + below(15'000));
    auto end_after = [&](const char* what, auto end) {
      typist_.note(fmt::format("          {} {} for {} ms", machine.name, what, time.count()));
      typist_.later(time, [this, end, &machine] {
        typist_.note(fmt::format("          {} is well again", machine.name));
        end(machine);
      });
    };
    switch (below(5)) {
      case 0:
        machine.stop();
        end_after("stands still", [](FarShells& of) { of.go_on(); });
        break;
      case 1:
        machine.cut();
        end_after("is cut off", [](FarShells& of) { of.mend(); });
        break;
      case 2:
        machine.silence();
        end_after("is silent", [](FarShells& of) { of.mend(); });
        break;
      case 3:
        machine.delay = Milliseconds(100 + below(700));
        end_after("is slow", [](FarShells& of) { of.delay = 10ms; });
        break;
      case 4:
        machine.refuses_pictures = true;
        end_after("stores no pictures", [](FarShells& of) { of.refuses_pictures = false; });
        break;
    }
    if (!is_over_) typist_.later(time + Milliseconds(below(12'000)), [this] { begin_trouble(); });
  }

  // ---- The end ----

  std::string end() {
    is_over_ = true;
    typist_.pass(45s);
    std::string faults = typist_.faults();
    if (!has_troubles_ && !typist_.missing().empty())
      faults += fmt::format("These never ran: {}\n", fmt::join(typist_.missing(), ", "));
    return faults;
  }

  std::mt19937 random_;
  const bool has_troubles_;
  int pause_chance_ = 0;
  int last_line_ = 0;
  bool is_over_ = false;
  Typist typist_;
};

/// "17" or "1-5000". Without a wish a few that have found something, and one that nobody has tried.
std::vector<uint32_t> seeds() {
  const char* wanted = std::getenv("CORVEL_TYPIST");
  if (!wanted) return {27, 83, 87, 107, 3283, 3675, std::random_device()()};
  unsigned first = 0, last = 0;
  if (std::sscanf(wanted, "%u-%u", &first, &last) == 1) last = first;
  std::vector<uint32_t> all;
  for (uint32_t seed = first; seed <= last; ++seed) all.push_back(seed);
  return all;
}

TEST(Typist, WhatShellsRunWasTypedForThem) {
  const std::vector<uint32_t> all = seeds();
  for (uint32_t seed : all) {
    fmt::print(stderr, "CORVEL_TYPIST={}\n", seed);
    Story story(seed);
    const std::string faults = story.tell();
    if (!faults.empty()) ADD_FAILURE() << faults << story.steps();
    if (faults.empty() && all.size() == 1) fmt::print("{}\n", story.steps());
  }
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

}  // namespace
}  // namespace corvel
