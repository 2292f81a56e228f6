/*
 * Checks how names and operators are read, and how a row of requests changes one stack. The
 * numbers in the expected texts are the shapes' positions in PointerShape, from 0 for `Default` to
 * 34 for `None`.
 */
#include "ondrel_vt/pointer_shape.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "ondrel_vt/testing/event_text.h"

namespace ondrel_vt {

TEST(PointerShape, ReadsNames) {
  const std::pair<const char*, const char*> cases[] = {
      {">text,,bogus,wait", "Pointer Push 8 0 5"},
      {">", ""},
      {"bogus", "Pointer Set 34"},
      {"", "Pointer Set 34"},
      {"bogus, hand2", "Pointer Set 3"},
      {"=zoom-out", "Pointer Set 33"},
      {"Text", "Pointer Set 34"},
      {"<anything", "Pointer Pop"},
      {"?__current__", ""},
      {"text\xFF", ""},
  };
  for (auto [payload, expected] : cases) {
    auto op = read_pointer_op(payload);
    EXPECT_EQ(op ? EventText{}(*op) : "", expected) << payload;
  }
}

TEST(PointerShape, StackKeepsTheLastShapes) {
  using testing::ElementsAre;
  PointerStack stack;
  auto apply = [&](const char* payload) {
    // value() throws where nothing was read, so a payload that asks for nothing fails the test.
    apply_pointer_op(stack, read_pointer_op(payload).value());
  };
  apply("<");
  apply("text");
  apply("wait");
  EXPECT_THAT(stack, ElementsAre(PointerShape::Wait));
  apply(">cell,copy");
  // Replaces "copy", so the pop after it leaves "cell" on top.
  apply("help");
  apply("<");
  EXPECT_THAT(stack, ElementsAre(PointerShape::Wait, PointerShape::Cell));
  // Two shapes and 15 more make 17, which pushes out "wait" at the bottom.
  for (int i = 0; i < 15; ++i) apply(">move");
  EXPECT_EQ(stack.size(), 16u);
  EXPECT_EQ(stack.front(), PointerShape::Cell);
  apply("none of ours");
  EXPECT_TRUE(stack.empty());
}

}  // namespace ondrel_vt
