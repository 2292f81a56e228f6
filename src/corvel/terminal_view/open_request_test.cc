/*
 * Follows requests through their states: which answer ends one, in what order held input comes
 * out, and what is lost with a picture, with age or with the pane. Time is passed in as values, so
 * nothing here sleeps.
 */
#include "corvel/terminal_view/open_request.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <chrono>

namespace corvel {
namespace {

constexpr vantor::Instant start{std::chrono::hours(1)};

/// What can be had now: texts as they are, a walk as "<2>".
std::string taken(OpenRequest& request) {
  std::string text;
  // Other kinds of items are taken out as well but leave no trace in the text.
  while (auto item = request.take_next()) {
    if (auto* typed = std::get_if<TypedInput>(&*item)) text += typed->text;
    if (auto* walk = std::get_if<PaneWalk>(&*item)) text += fmt::format("<{}>", walk->steps);
  }
  return text;
}

TEST(OpenRequest, OnlyItsOwnAnswerEndsIt) {
  OpenRequest request;
  EXPECT_FALSE(request.matches({}));
  uint64_t old = request.begin();
  uint64_t number = request.begin();
  EXPECT_FALSE(request.matches(old));
  EXPECT_FALSE(request.matches({}));
  EXPECT_TRUE(request.matches(number));
  request.finish();
  EXPECT_FALSE(request.matches(number));
  // The last number is still the same, but a numbered answer no longer fits, because a new
  // terminal is awaited.
  request.begin_new_terminal();
  EXPECT_TRUE(request.matches({}));
  EXPECT_FALSE(request.matches(number));
}

TEST(OpenRequest, WhatWasTypedIntoABrokenConnectionComesFirst) {
  OpenRequest request;
  request.begin_return(start);
  request.queue(TypedInput{"c"});
  request.queue(PaneStep{});
  request.queue(PaneStep{});
  // "a" and "b" go before the waiting "c" and keep their own order, and the two steps at the end
  // become one walk: "abc<2>".
  request.put_first({TypedInput{"a"}, TypedInput{"b"}});
  EXPECT_EQ(taken(request), "") << "the pane isn't back";
  EXPECT_TRUE(request.holds_input());
  // Nine seconds are within the lifetime, so everything stays. Ten, further down, are not, and the
  // command is gone.
  request.drop_old_input(start + std::chrono::seconds(9));
  request.finish();
  EXPECT_EQ(taken(request), "abc<2>");
  EXPECT_FALSE(request.holds_input());

  request.begin_return(start);
  request.queue(TypedInput{"make install\r"});
  request.drop_old_input(start + std::chrono::seconds(10));
  request.finish();
  EXPECT_EQ(taken(request), "");
}

TEST(OpenRequest, NothingFollowsAPictureThatWasLostWithItsConnection) {
  OpenRequest request;
  request.lose_picture();
  // Nothing was queued when the picture was lost, so no input has been lost yet.
  EXPECT_FALSE(request.holds_input());
  request.queue(TypedInput{" x\r"});  // before anybody knows that the connection is gone
  request.begin_return(start);
  // Goes into the queue although the picture is lacking, since it was typed before it. The "y"
  // after it is dropped like the " x", so "rm " comes out alone.
  request.put_first({TypedInput{"rm "}});
  request.queue(TypedInput{"y\r"});
  EXPECT_TRUE(request.holds_input());
  request.finish();
  EXPECT_EQ(taken(request), "rm ");
  // `finish` has also ended the lack of the picture, so typing flows again.
  EXPECT_FALSE(request.must_queue());
}

TEST(OpenRequest, WhatWasMeantForAnotherPaneDoesNotGoToTheOneThatComesBack) {
  OpenRequest request;
  request.begin();
  // Has no effect, as a numbered answer is already awaited.
  request.begin_return(start);
  EXPECT_FALSE(request.awaits_return());
  // The queue is empty here, so this mark alone makes `holds_input` true, and `clear` must remove
  // it too.
  request.note_unconfirmed();
  EXPECT_TRUE(request.holds_input());
  request.clear();
  EXPECT_FALSE(request.holds_input());
}

}  // namespace
}  // namespace corvel
