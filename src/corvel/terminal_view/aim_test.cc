/*
 * Plays short stories of changing rows to an Aim, then clicks in the middle of each place and
 * compares the late ones with a pattern. The clock is advanced by hand, so the limit can be tested
 * to the millisecond.
 */
#include "corvel/terminal_view/aim.h"

#include <gtest/gtest.h>

#include <chrono>
#include <string>
#include <string_view>
#include <vector>

namespace corvel {
namespace {

using std::chrono::milliseconds;

/// A letter for each row, and a space where none is.
SeenRows rows(std::string_view letters) {
  // Row i lies at 10 * i and is 10 high. A space adds no row but still takes up its place, so
  // those after it do not move up.
  SeenRows rows;
  for (size_t i = 0; i < letters.size(); ++i) {
    if (letters[i] != ' ')
      rows.push_back({letters[i], {{0, static_cast<float>(i) * 10}, {100, 10}}});
  }
  return rows;
}

TEST(Aim, AClickIsLateWhereAnotherRowWasSeenAMomentAgo) {
  struct Frame {
    const char* rows;
    int milliseconds;  // for so long
    bool by_user = false;
  };
  struct Case {
    const char* name;
    std::vector<Frame> frames;
    /// The places where a click after that is late.
    const char* late;
  };
  // In "the first picture may be what counts" the click comes at 599: "ab" went at 0 and "cb" at
  // 300, both less than 600 ago, so both places are late.
  const Case cases[] = {
      {"nothing has changed", {{"abc", 0}, {"abc", 0}}, "..."},
      {"one has gone", {{"abcd", 0}, {"acd", 0}}, ".xx."},
      {"another one has its place", {{"abc", 0}, {"axc", 599}}, ".x."},
      {"that was seen for long enough", {{"abc", 0}, {"axc", 600}}, "..."},
      {"the first rows, and one below", {{"", 0}, {"ab", 0}, {"abc", 0}}, "..."},
      {"one comes to where another was", {{"ab", 0}, {"a", 9}, {"ac", 0}}, ".x"},
      {"the first picture may be what counts", {{"ab", 0}, {"cb", 300}, {"cd", 299}}, "xx"},
      {"and the second one after that", {{"a", 0}, {"b", 300}, {"c", 300}}, "x"},
      {"only the second change is new", {{"ab", 0}, {"cb", 300}, {"cd", 300}}, ".x"},
      {"the user has scrolled", {{"abcd", 0}, {"acd", 100}, {"cd", 0, true}}, ".."},
      {"more has changed since they did", {{"ab", 0}, {"bc", 0, true}, {"bd", 0}}, ".x"},
  };
  for (const Case& story : cases) {
    SCOPED_TRACE(story.name);
    Aim aim;
    vantor::Instant now{};
    for (const Frame& frame : story.frames) {
      // Has to come before see(), which uses the announcement up.
      if (!frame.by_user) aim.expect_change();
      aim.see(rows(frame.rows), now);
      now += milliseconds(frame.milliseconds);
    }
    std::string late;
    for (size_t i = 0; story.late[i]; ++i)
      late += aim.is_late({50, static_cast<float>(i) * 10 + 5}, now) ? 'x' : '.';
    EXPECT_EQ(late, story.late);
  }
}

}  // namespace
}  // namespace corvel
