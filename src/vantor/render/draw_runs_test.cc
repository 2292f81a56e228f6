/*
 * Checks, without a graphics device, how drawing is divided into runs of one shader each. The
 * first test feeds efforts and pixel counts straight into DrawRuns. The others go through
 * QuadPieces, which cuts and rates the quads before it makes runs of them.
 */
#include "vantor/render/draw_runs.h"

#include <gmock/gmock.h>

#include "vantor/render/quad_pieces.h"

namespace vantor {
namespace {

TEST(DrawRuns, ChangeTheShaderOnlyWhereThatSavesEnough) {
  struct Case {
    const char* name;
    std::vector<std::pair<uint8_t, float>> records;  // effort and pixels
    std::vector<DrawRun> runs;
  };
  // A split takes 30,000 pixels. In the second case the cheap start has 50,000 and stays a run of
  // its own. In the last, two cheap stretches of 20,000 would be enough together, but the dear
  // record between them resets the count.
  const Case cases[] = {
      {"little ones are drawn with their dearest neighbour",
       {{0, 10}, {2, 10}, {0, 10}, {1, 10}},
       {{0, 4, 2}}},
      {"a large cheap start stays cheap", {{0, 50'000}, {2, 10}, {0, 10}}, {{0, 1, 0}, {1, 2, 2}}},
      {"a long cheap end becomes cheap once it is long enough",
       {{2, 10}, {0, 20'000}, {1, 20'000}, {0, 10}},
       {{0, 1, 2}, {1, 3, 1}}},
      {"a dear one among cheap ones starts the count anew",
       {{2, 10}, {0, 20'000}, {2, 10}, {0, 20'000}},
       {{0, 4, 2}}},
  };
  for (const Case& c : cases) {
    DrawRuns runs;
    for (auto [effort, pixels] : c.records) runs.add(effort, pixels);
    EXPECT_THAT(runs.runs(), testing::ElementsAreArray(c.runs)) << c.name;
  }
}

TEST(QuadPieces, ALargeRoundedQuadHasAPlainMiddle) {
  Quad quad{.bounds = {{10.5f, 20}, {600, 400}},
            .content_mask = {{0, 0}, {1000, 300}},
            .background = Hsla(0, 0, 0.5f, 1),
            .border_color = black,
            .corner_radii = Corners::all(8),
            .border_widths = Edges::all(2)};
  QuadPieces pieces;
  pieces.prepare(std::span(&quad, 1), false);

  float covered = 0;
  for (const Quad& piece : pieces.quads()) {
    // The mask ends at 300 and the quad starts at 20, so 280 of its 400 rows are seen. The pieces
    // together have to show that same area.
    Bounds seen = piece.bounds.intersect(piece.content_mask);
    covered += seen.size.width * seen.size.height;
  }
  EXPECT_FLOAT_EQ(covered, 600 * 280);
  ASSERT_EQ(pieces.quads().size(), 4u) << "its lower edge is clipped away";
  // The corners end at 18.5 and 28. The middle keeps at least one more pixel away and lies on
  // whole pixels, so it starts at 20, 29. On the right it stops at 601, before 602.5, and below at
  // the mask.
  EXPECT_EQ(pieces.quads().back().bounds, (Bounds{{20, 29}, {581, 271}}));
  EXPECT_THAT(pieces.runs(),
              testing::ElementsAre(DrawRun{0, 3, static_cast<uint8_t>(QuadEffort::Rounded)},
                                   DrawRun{3, 1, static_cast<uint8_t>(QuadEffort::Opaque)}));
}

TEST(QuadPieces, LargeGlassOnAnEmptyPictureHidesNothing) {
  constexpr Bounds window{{0, 0}, {1000, 1000}};
  auto glass = [&](const Bounds& bounds) {
    return Quad{.bounds = bounds, .content_mask = window, .background = Hsla(0, 0, 0.5f, 0.5f)};
  };
  // The first two only touch at 500, so both lie on nothing. The third overlaps them and has to be
  // blended. With 250,000 pixels each, a change of shader pays off.
  const Quad quads[] = {glass({{0, 0}, {500, 500}}), glass({{500, 0}, {500, 500}}),
                        glass({{400, 400}, {500, 500}})};
  auto efforts = [&](bool on_nothing) {
    QuadPieces pieces;
    pieces.prepare(quads, on_nothing);
    std::vector<std::pair<uint32_t, QuadEffort>> found;
    for (const DrawRun& run : pieces.runs())
      found.emplace_back(run.count, static_cast<QuadEffort>(run.effort));
    return found;
  };
  EXPECT_THAT(efforts(true), testing::ElementsAre(std::pair(2, QuadEffort::Opaque),
                                                  std::pair(1, QuadEffort::Plain)));
  // On a picture that already has something in it, all three need blending and stay in one run.
  EXPECT_THAT(efforts(false), testing::ElementsAre(std::pair(3, QuadEffort::Plain)));
}

}  // namespace
}  // namespace vantor
