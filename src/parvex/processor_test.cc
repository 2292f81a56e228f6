/*
 * Feeds a processor its input in pieces and checks when text between the begin and end markers
 * reaches the Screen. Screen writes all it is told into one string, with "." where SyncUpdate is
 * unset, so one comparison covers content and order alike. Time comes from `now`, which a test
 * moves by hand.
 */
#include "parvex/processor.h"

#include <gmock/gmock.h>

#include <string>

namespace parvex {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view begin = "\x1b[?2026h";
constexpr std::string_view end = "\x1b[?2026l";

// Keeps its value from one test to the next, so deadlines are only compared relative to it.
Processor::Instant now;

struct Screen : Handler {
  void print(AsciiText ascii) override { text.append(ascii.data, ascii.size); }
  void unset_private_mode(PrivateMode mode) override {
    text += mode == PrivateMode::SyncUpdate ? "." : "?";
  }
  std::string text;
};

class SyncUpdate : public testing::Test {
 protected:
  void feed(std::initializer_list<std::string_view> inputs) {
    for (std::string_view input : inputs) processor.feed(screen, input);
  }

  Processor processor{[] { return now; }};
  Screen screen;
};

TEST_F(SyncUpdate, ShowsTextAtItsEnd) {
  feed({"a", begin, "b"});
  EXPECT_EQ(screen.text, "a");
  // Cut after "\x1b[?2", so the marker has to be recognised across two inputs.
  feed({end.substr(0, 4), end.substr(4)});
  EXPECT_EQ(screen.text, "ab.");
  EXPECT_FALSE(processor.sync_deadline());
}

TEST_F(SyncUpdate, EndsWhenItsOwnerSaysSo) {
  feed({begin, "a\x1b["});
  EXPECT_EQ(processor.sync_deadline(), now + 150ms);
  now += 100ms;
  feed({begin});
  EXPECT_EQ(processor.sync_deadline(), now + 150ms);
  processor.stop_sync(screen);
  EXPECT_EQ(screen.text, "a.");
  EXPECT_FALSE(processor.sync_deadline());
  feed({"31mb"});
  EXPECT_EQ(screen.text, "a.31mb") << "the second marker ended the sequence before it";
}

TEST_F(SyncUpdate, MayFollowAnotherOneInTheSameInput) {
  std::string input;
  for (std::string_view part :
       {begin, std::string_view("a"), end, std::string_view("b"), begin, std::string_view("c")})
    input += part;
  feed({input});
  EXPECT_EQ(screen.text, "a.b");
  feed({end});
  EXPECT_EQ(screen.text, "a.bc.");
}

TEST_F(SyncUpdate, EndsWhenItGetsTooLong) {
  std::string half(1 << 20, 'x');
  feed({begin, half});
  EXPECT_EQ(screen.text, "");
  feed({half});
  // The one character more is the ".": the update ended without its marker.
  EXPECT_EQ(screen.text.size(), 2 * half.size() + 1);
  feed({"y"});
  EXPECT_TRUE(screen.text.ends_with("y"));
}

}  // namespace
}  // namespace parvex
