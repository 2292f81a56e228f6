// A story that somebody lives through at a window (typist.h), while its machines hang, break and
// come back. What happens follows from its number, so that each can be told again.
//
//   struct Visit : Story {
//     using Story::Story;
//     std::string tell();   // what went wrong; empty where all went well
//   };
//   tell_stories<Visit>("CORVEL_VISITOR", {27, 83});
#pragma once
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cstdint>
#include <cstdio>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "corvel/terminal_view/testing/typist.h"
#include "testing/random_cases.h"

namespace corvel {

struct Text {
  vantor::Point place;
  std::string text;
};
/// All that can be read in a window, and so clicked.
std::vector<Text> texts_in(const std::string& scene);

class Story {
 public:
  explicit Story(uint32_t number) : random_(number) {}

  /// All that happened, each with its time.
  std::string steps() const { return typist_.story(); }
  /// Prints each step when it happens: the last one may be the end of the program.
  void tell_steps() { typist_.tells_at_once = true; }

 protected:
  int below(int limit) { return static_cast<int>(random_() % static_cast<uint32_t>(limit)); }
  bool is_chosen(int of_a_hundred) { return below(100) < of_a_hundred; }
  template <class T>
  const T& one_of(const std::vector<T>& all) {
    return all[static_cast<size_t>(below(static_cast<int>(all.size())))];
  }
  std::string word();

  /// The window has closed, or shows the list of servers.
  bool has_left();

  /// Something goes wrong with a machine, and ends after a while. Then the next, until the story is
  /// over.
  void begin_trouble();

  bool is_over_ = false;
  Typist typist_;

 private:
  std::mt19937 random_;
  bool has_left_ = false;
};

template <class S>
void tell_story(uint32_t number, bool is_only_one) {
  S story(number);
  if (is_only_one) story.tell_steps();
  const std::string faults = story.tell();
  if (!faults.empty()) ADD_FAILURE() << faults << story.steps();
}

template <class S>
void tell_stories(const char* variable, std::vector<uint32_t> usual) {
  const std::vector<uint32_t> all = testing::random_cases(variable, std::move(usual));
  for (uint32_t number : all) {
    fmt::print(stderr, "{}={}\n", variable, number);
    tell_story<S>(number, all.size() == 1);
  }
}

}  // namespace corvel
