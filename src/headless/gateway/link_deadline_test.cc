/*
 * Checks the texts that LinkDeadline gives for lateness in each phase, for an unrelated error and
 * for a cancel. One wake serves all cases and is set only at the end, since every check() that
 * sees it set would report the cancel.
 */
#include "headless/gateway/link_deadline.h"

#include <gtest/gtest.h>

namespace headless {
namespace {

using Phase = LinkDeadline::Phase;

TEST(LinkDeadline, EachPhaseEndsWithItsOwnText) {
  struct Case {
    Phase phase;
    GatewayLinkError error;
  };
  const Case cases[] = {
      {Phase::Dial, {"Corvel gateway did not answer in time", true}},
      {Phase::Admission, {"Corvel admission timed out", false}},
      {Phase::MuxStart, {"the gateway's mux did not start in time", true}},
  };
  const auto cancel = platform::Wake::create().value();
  for (const Case& c : cases) {
    LinkDeadline deadline{.cancel = &cancel};
    deadline.extend(c.phase, std::chrono::seconds(20));
    EXPECT_TRUE(deadline.check());
    // With zero seconds the deadline is the present moment, and check() compares with >=, so the
    // time is over without any sleep.
    deadline.extend(c.phase, std::chrono::seconds(0));
    EXPECT_EQ(deadline.check().error(), c.error);
    EXPECT_EQ(deadline.explain({base::ErrorKind::TimedOut, 0, ""}, {"lost"}), c.error);
    EXPECT_EQ(deadline.explain({base::ErrorKind::BrokenPipe, 0, ""}, {"lost"}),
              GatewayLinkError{"lost"});
  }
  cancel.set();
  // Whoever gave up isn't told that it took too long.
  EXPECT_EQ(LinkDeadline{.cancel = &cancel}.check().error(),
            GatewayLinkError{"far mux dial cancelled"});
}

}  // namespace
}  // namespace headless
