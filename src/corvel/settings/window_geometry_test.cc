/*
 * Checks a window placement from three sides: the exact JSON text that a save leaves on disk, the
 * shapes that parsing takes or refuses, and the numbers that make a well-formed snapshot invalid.
 * Parsing and validity are tested apart, because a text can have the right types and still
 * describe a place where no window can be.
 */
#include "corvel/settings/window_geometry.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "corvel/profile/profile_state.h"
#include "testing/temp_folder.h"

namespace corvel::placement {
namespace {

// The hint is the largest uint64_t. A detour through double would round it to
// 18446744073709551616, so finding it unchanged in the file shows that integers stay integers.
const Snapshot usual{
    .normal = {-10, 20, 940, 600},
    .maximized = true,
    .display = {
        .hint = 18446744073709551615u, .work = {0, 30, 1920, 1050}, .origin = {0, 0}, .dpi = 144}};

TEST(WindowGeometry, IsStoredWithItsRevision) {
  testing::TempFolder folder;
  StateStore store(geometry_path(folder.path()));
  ASSERT_TRUE(store.claim());
  ASSERT_TRUE(store.save_checked(usual));
  EXPECT_EQ(testing::read_file(folder / "window-geometry-v1.json"),
            R"({"version":1,"revision":1,"value":{)"
            R"("normal":{"x":-10,"y":20,"width":940,"height":600},"maximized":true,)"
            R"("display":{"hint":18446744073709551615,)"
            R"("work":{"x":0,"y":30,"width":1920,"height":1050},"origin":[0,0],"dpi":144}}})");
  EXPECT_EQ(store.load<Snapshot>().value(), (VersionedDoc<Snapshot>{1, 1, usual}));
}

TEST(WindowGeometry, IsReadStrictly) {
  struct Case {
    const char* display;
    bool good;
  };
  // The display may be an object or an array of its fields in order. An object may leave out the
  // hint, but an array must hold null in its place: with three items the others would shift.
  // 2147483648 is one more than an int32_t can hold.
  const Case cases[] = {
      {R"({"hint":7,"work":[0,30,1920,1050],"origin":[0,0],"dpi":96})", true},
      {R"([null,[0,30,1920,1050],[0,0],96])", true},
      {R"({"work":[0,30,1920,1050],"origin":[0,0],"dpi":96})", true},
      {R"([[0,30,1920,1050],[0,0],96])", false},
      {R"({"work":[0,30,1920,1050],"origin":[0,0]})", false},
      {R"({"work":[0,30,1920,1050],"origin":[0,0],"dpi":96.0})", false},
      {R"({"work":[0,30,1920,1050],"origin":[0,0],"dpi":-96})", false},
      {R"({"work":[0,30,1920,1050],"origin":{"x":0,"y":0},"dpi":96})", false},
      {R"({"work":[2147483648,30,1920,1050],"origin":[0,0],"dpi":96})", false},
      {R"({"work":[0,30,1920,1050,1],"origin":[0,0],"dpi":96})", false},
  };
  for (const Case& c : cases) {
    // Version 1, revision 5, then the snapshot in array form. Everything around the display is
    // good, so the display alone decides the result.
    std::string text = fmt::format("[1,5,[[1,2,3,4],false,{}]]", c.display);
    EXPECT_EQ(parse_doc<Snapshot>(text).has_value(), c.good) << c.display;
  }
}

TEST(WindowGeometry, KnowsPlacementsThatNoWindowHas) {
  constexpr int32_t lowest = std::numeric_limits<int32_t>::min();
  struct Case {
    const char* name;
    std::function<void(Snapshot&)> change;
    bool valid;
  };
  // The limits for position are inclusive: -1,000,000 passes and 1,000,001 does not. With the
  // origin at `lowest`, the offset of the work area would be 30 + 2147483648 = 2147483678, which
  // no longer fits an int32_t.
  const Case cases[] = {
      {"as it was", [](Snapshot&) {}, true},
      {"iconic", [](Snapshot& s) { s.normal.x = -32'000; }, false},
      {"far away", [](Snapshot& s) { s.normal.y = 1'000'001; }, false},
      {"just there", [](Snapshot& s) { s.normal.y = -1'000'000; }, true},
      {"no width", [](Snapshot& s) { s.normal.width = 0; }, false},
      {"too high", [](Snapshot& s) { s.normal.height = 65'536; }, false},
      {"coarse", [](Snapshot& s) { s.display.dpi = 35; }, false},
      {"fine", [](Snapshot& s) { s.display.dpi = 961; }, false},
      {"work area outside", [](Snapshot& s) { s.display.origin = {1, 0}; }, false},
      {"work area far inside", [](Snapshot& s) { s.display.origin = {0, lowest}; }, false},
      {"work area iconic", [](Snapshot& s) { s.display.work.y = -32'000; }, false},
  };
  for (const Case& c : cases) {
    // Each case changes a fresh copy, so that no change carries over into the next.
    Snapshot snapshot = usual;
    c.change(snapshot);
    EXPECT_EQ(snapshot.is_valid(), c.valid) << c.name;
  }
}

}  // namespace
}  // namespace corvel::placement
