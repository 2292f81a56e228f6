// What the glass, path and mesh passes work out before they draw.
#include <gmock/gmock.h>

#include <cmath>

#include "vantor/render/mesh_pass.h"
#include "vantor/render/path_cells.h"
#include "vantor/render/post_records.h"

namespace vantor {
namespace {

using gpu::Box;
using testing::ElementsAre;

TEST(PostRecords, EffectsArePackedForTheShaders) {
  PostRegion region{.bounds = {{1, 2}, {3, 4}},
                    .scale = 2,
                    .effects = {.chrome = {1, 0.5f, 0, 0.5f},
                                .level_a = 0.5f,
                                .level_b = 7,
                                .bloom = -1,
                                .bezel = 3,
                                .afterglow = NAN,
                                .style = 9,
                                .variant = 12,
                                .accent = true,
                                .page_lit = true}};
  PostSprite sprite = post_sprite_of(region);
  // level_a of 0.5 becomes 0x80 (127.5 rounded up) and level_b of 7 is held at 0xFF.
  EXPECT_EQ(sprite.flags, 0x00FF80'FEu);
  EXPECT_EQ(sprite.bloom, 0);
  EXPECT_EQ(sprite.bezel, 6);
  // The colour is multiplied by its alpha of 0.5, while alpha itself stays.
  EXPECT_THAT(sprite.chrome, ElementsAre(0.5f, 0.25f, 0, 0.5f));
  EXPECT_EQ(sprite.role_ok[3], 0) << "the roles aren't lit";
}

TEST(PostRecords, OnlyBlocksNearTheRegionAreLookedAt) {
  PostRegion region{.bounds = {{100, 80}, {60, 30}}, .scale = 1, .effects = {}};
  // The region covers 100 to 160 by 80 to 110; 32 pixels more on each side make this box.
  EXPECT_EQ(read_back_box(region, 1000, 500), (Box{68, 48, 192, 142}));
  std::optional<PostGates> gates = post_gates_of(region, 1000, 500);
  ASSERT_TRUE(gates);
  // The same box in blocks of 8 pixels, with starts rounded down and ends rounded up: 68 / 8 gives
  // 8 and 142 / 8 gives 18.
  EXPECT_THAT(gates->scan.blocks, ElementsAre(8, 6, 24, 18));
  EXPECT_THAT(gates->scan.grid, ElementsAre(125, 63, 2, 0));
  EXPECT_THAT(gates->spread.blocks, ElementsAre(11, 9, 22, 15));
  EXPECT_THAT(gates->spread.scanned, ElementsAre(8, 6, 24, 18));

  region.scale = 10;
  EXPECT_FALSE(post_gates_of(region, 1000, 500)) << "the blur reaches too far";
  region.scale = 1;
  EXPECT_FALSE(post_gates_of(region, 16, 16)) << "hardly any window";
  region.bounds.origin.x = 5000;
  EXPECT_TRUE(read_back_box(region, 1000, 500).is_empty());
}

std::array<PathVertex, 3> triangle(Point a, Point b, Point c) {
  return {{{a, {}, {}}, {b, {}, {}}, {c, {}, {}}}};
}

TEST(PathCells, OnlyWhatTrianglesTouchIsClearedAndCopied) {
  const Bounds window{{0, 0}, {100, 40}};
  PathCellIndex cells;
  cells.reset(100, 40, false);
  // Covers x from 20 to 30 and y from 4 to 10, which lies within the second cell of the first row.
  cells.touch(triangle({20, 4}, {30, 4}, {20, 10}), window);
  // Cut at the window's edges: from x = 70 it reaches columns 4 to 6 and rows 1 and 2, counted
  // from 0, and the outermost cells end at 100 and 40.
  cells.touch(triangle({70, 20}, {200, 20}, {70, 90}), window);
  // Neither this one, above the window, nor the next, without a finite corner, may touch a cell.
  cells.touch(triangle({0, -50}, {9, -50}, {0, -40}), window);
  cells.touch(triangle({NAN, 1}, {INFINITY, 1}, {NAN, NAN}), window);
  cells.finish();
  EXPECT_THAT(cells.rects(),
              ElementsAre(Box{16, 0, 32, 16}, Box{64, 16, 100, 32}, Box{64, 32, 100, 40}));

  std::vector<PathSprite> sprites;
  // The first two queries are cut to the touched cells; the one above the window and the one
  // without height add nothing.
  cells.clip_rects({{0, 0}, {24, 100}}, sprites);
  cells.clip_rects({{90, 30}, {50, 1}}, sprites);
  cells.clip_rects({{0, -20}, {100, 10}}, sprites);
  cells.clip_rects({{0, 0}, {100, 0}}, sprites);
  ASSERT_EQ(sprites.size(), 2u);
  EXPECT_THAT(sprites[0].edges, ElementsAre(16, 0, 24, 16));
  EXPECT_THAT(sprites[1].edges, ElementsAre(90, 30, 100, 31));

  // Touched without any triangle: a height of 20 makes one row of 16 pixels and one of 4.
  cells.reset(100, 20, true);
  cells.finish();
  EXPECT_THAT(cells.rects(), ElementsAre(Box{0, 0, 100, 16}, Box{0, 16, 100, 20}));
}

TEST(MeshBox, HoldsTheCornersThatCanBeSeen) {
  auto mesh = [](std::vector<MeshVertex> vertices) {
    return Mesh{.vertices = std::make_shared<const std::vector<MeshVertex>>(std::move(vertices)),
                .bounds = {{10, 20}, {100, 50}},
                .content_mask = {{0, 0}, {80, 80}}};
  };
  MeshVertex start{{0, 0, 0, 1}, {}};
  MeshVertex end{{1, 1, 0, 1}, {}};
  MeshVertex nowhere{{NAN, 0, 0, 1}, {}};
  // The mesh spans 10 to 110 by 20 to 70. The mask cuts x at 80, a pixel of margin gives 9 to 81
  // by 19 to 71, and the window ends at 60.
  EXPECT_EQ(mesh_box(mesh({start, end, nowhere}), 300, 60), (Box{9, 19, 81, 60}));
  EXPECT_EQ(mesh_box(mesh({nowhere}), 300, 60), std::nullopt);
  EXPECT_EQ(mesh_box(mesh({start, end}), 300, 10), std::nullopt) << "below the window";
}

}  // namespace
}  // namespace vantor
