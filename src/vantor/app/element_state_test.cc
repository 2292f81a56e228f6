/*
 * Checks that element paths are distinct and that states last from frame to frame as promised. The
 * fixture's counter shows through its result whether a state was found: 1 means a fresh start, a
 * higher number a state that was kept.
 */
#include "vantor/app/element_state.h"

#include <gtest/gtest.h>

#include <string>

namespace vantor {
namespace {

class States : public testing::Test {
 protected:
  ElementStates states;

  /// Counts how often the element at `path` has asked, and ends the access.
  int visit(const ElementPath& path) {
    return states.access<int>(path, [](std::optional<int> last) {
      int visits = last.value_or(0) + 1;
      return std::pair(visits, visits);
    });
  }
};

const ElementPath list = ElementPath() / "list";

TEST(ElementPath, TellsElementsApart) {
  const ElementPath paths[] = {
      list,
      list / 0,
      list / 1,
      list / ElementId("row", 1),
      list / ElementId("row", 2),
      list / "row",
      list / "r" / "ow",
      list / EntityId{0, 1},
      list / FocusId{0, 1},
      list / ElementId::child("row", "a"),
      list / ElementId::child("col", "a"),
      list / ElementId::file("row"),
      list / ElementId::here(),
      ElementPath() / 1 / 2,
      ElementPath() / 2 / 1,
  };
  // Compares each path with all of them, itself included, so equality may hold only on the
  // diagonal.
  for (size_t i = 0; i < std::size(paths); ++i) {
    for (size_t j = 0; j < std::size(paths); ++j) EXPECT_EQ(paths[i] == paths[j], i == j) << i << j;
  }
  EXPECT_EQ(list / std::string("row"), list / "row");
}

TEST_F(States, LiveAsLongAsSomebodyAsksInEveryFrame) {
  EXPECT_EQ(visit(list / 1), 1);
  EXPECT_EQ(visit(list / 2), 1);
  states.finish_frame();
  EXPECT_EQ(visit(list / 1), 2);
  EXPECT_EQ(visit(list / 1), 3);  // again in the same frame
  states.finish_frame();
  EXPECT_EQ(states.size(), 1u);
  EXPECT_EQ(visit(list / 2), 1);  // was away for a frame
}

TEST_F(States, DifferByTypeAndStartAfreshInsideOfThemselves) {
  visit(list);
  states.access<std::string>(list, [&](std::optional<std::string> last) {
    EXPECT_EQ(last, std::nullopt);
    return std::pair(0, std::string("text"));
  });
  states.finish_frame();
  states.access<int>(list, [&](std::optional<int> last) {
    EXPECT_EQ(last, 1);
    // The outer access has taken the 1 out, so the inner one starts afresh and stores 1. The outer
    // one ends later and overwrites that with 50, which the next visit raises to 51.
    EXPECT_EQ(visit(list), 1);
    return std::pair(0, 50);
  });
  EXPECT_EQ(visit(list), 51);
}

TEST_F(States, OfReusedOutputAreKept) {
  for (int i = 0; i < 3; ++i) visit(list / i);
  states.finish_frame();
  ElementStateKey last_row{list / 2, type_id<int>};
  // The rows were asked for in the order 0, 1, 2, and the end is exclusive, so this keeps rows 1
  // and 2. Their counts stay at 1, as no visit runs.
  states.reuse(1, 3);
  EXPECT_EQ(*states.find<int>(last_row), 1);
  states.finish_frame();
  EXPECT_EQ(visit(list / 0), 1);
  EXPECT_EQ(visit(list / 1), 2);
  EXPECT_EQ(states.find<int>({list / 9, type_id<int>}), nullptr);
}

}  // namespace
}  // namespace vantor
