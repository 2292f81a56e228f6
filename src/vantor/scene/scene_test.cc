/*
 * Paints small scenes and compares the batches that come out, written as text by `drawn`, with the
 * expected ones. Primitives are told apart by their left edges, so the text shows their sequence
 * as well. The tests go from batching over clipping and layers to replaying, and the last one
 * checks that replaying an unfinished group of layers ends the program.
 */
#include "vantor/scene/scene.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace vantor {
namespace {

constexpr Bounds window{{0, 0}, {100, 100}};

Quad quad(const Bounds& bounds) {
  return {.bounds = bounds, .content_mask = window};
}
// Without blur the shadow covers just its bounds, so overlaps can be read off the numbers.
Shadow shadow(const Bounds& bounds) {
  return {.blur_radius = 0, .bounds = bounds, .content_mask = window};
}
MonochromeSprite glyph(const Bounds& bounds, uint32_t texture = 0) {
  return {.bounds = bounds, .content_mask = window, .tile = {.texture_id = {texture}}};
}
Path path(const Bounds& bounds) {
  Path path;
  path.bounds = bounds;
  path.content_mask = window;
  return path;
}

/// The batches as a renderer meets them, each with its members' left edges:
/// "Shadow 0 | Quad 0 50".
std::string drawn(const Scene& scene) {
  std::string text;
  SceneBatches batches = scene.batches();
  while (auto batch = batches.next()) {
    // In the order of `SceneBatch`, not of `PrimitiveKind`: there PostRegion stands before Mesh.
    constexpr PrimitiveKind kinds[] = {PrimitiveKind::Shadow,
                                       PrimitiveKind::Quad,
                                       PrimitiveKind::Path,
                                       PrimitiveKind::Underline,
                                       PrimitiveKind::MonochromeSprite,
                                       PrimitiveKind::PolychromeSprite,
                                       PrimitiveKind::Surface,
                                       PrimitiveKind::PostRegion,
                                       PrimitiveKind::Mesh};
    text += fmt::format("{}{}", text.empty() ? "" : " | ", name_of(kinds[batch->index()]));
    std::visit(
        [&]<class T>(const T& members) {
          // Batches have three shapes: a single pointer, a span of pointers for paths, and spans
          // of records.
          if constexpr (std::is_pointer_v<T>) {
            text += fmt::format(" {}", members->bounds.left());
          } else {
            for (const auto& member : members) {
              if constexpr (std::is_pointer_v<std::remove_cvref_t<decltype(member)>>) {
                text += fmt::format(" {}", member->bounds.left());
              } else {
                text += fmt::format(" {}", member.bounds.left());
              }
            }
          }
        },
        *batch);
  }
  return text;
}

TEST(Scene, IsDrawnInBatchesOfOneKindAndTexture) {
  Scene scene;
  scene.insert_quad(quad({{0, 0}, {90, 90}}));
  scene.insert_monochrome_sprite(glyph({{1, 0}, {5, 5}}));
  scene.insert_monochrome_sprite(glyph({{11, 0}, {5, 5}}, 1));
  scene.insert_monochrome_sprite(glyph({{21, 0}, {5, 5}}, 1));
  scene.insert_quad(quad({{50, 0}, {10, 10}}));
  scene.insert_shadow(shadow({{2, 50}, {9, 9}}));
  scene.insert_quad(quad({{3, 50}, {9, 9}}));
  scene.insert_path(path({{4, 70}, {9, 9}}));
  scene.insert_mesh({.bounds = {{5, 80}, {9, 9}}, .content_mask = window});
  scene.insert_mesh({.bounds = {{25, 80}, {9, 9}}, .content_mask = window});
  scene.finish();
  // Glyph 1 is alone because of its texture, and each mesh is a batch of its own. Shadow 2 lies on
  // quad 0 but is of a lower kind, so it needs a higher order; quad 3 may share that order.
  EXPECT_EQ(drawn(scene),
            "Quad 0 50 | Path 4 | MonochromeSprite 1 | MonochromeSprite 11 21 | Mesh 5 | Mesh 25 | "
            "Shadow 2 | Quad 3");
}

TEST(Scene, WhatCannotBeSeenLeavesNoTrace) {
  Scene scene;
  scene.push_layer();
  // These are dropped for three reasons: outside the window, without width, without effects.
  scene.insert_quad(quad({{200, 0}, {10, 10}}));
  scene.insert_quad(quad({{10, 0}, {0, 10}}));
  scene.insert_post_region(window, {}, 1);
  scene.pop_layer();
  EXPECT_EQ(scene.paint_position(), 2u) << "the layer's start and end";
  // Three times the blur radius reaches 15 past the right edge at -5, to 10.
  scene.insert_shadow({.blur_radius = 5, .bounds = {{-10, 0}, {5, 5}}, .content_mask = window});
  MonochromeSprite turned = glyph({{-20, 0}, {10, 10}});
  // Mirrors x, so that -20 to -10 becomes 10 to 20; the text still shows the untransformed edge.
  turned.transformation.rotation_scale[0][0] = -1;
  scene.insert_monochrome_sprite(turned);
  scene.finish();
  EXPECT_EQ(drawn(scene), "Shadow -10 | MonochromeSprite -20");
}

TEST(Scene, ALayerIsDrawnAsAWhole) {
  Scene scene;
  scene.insert_monochrome_sprite(glyph({{0, 0}, {10, 10}}));
  // Only the first of these overlaps the glyph, and yet all come later.
  scene.push_layer();
  scene.insert_quad(quad({{5, 5}, {10, 10}}));
  scene.insert_quad(quad({{50, 50}, {10, 10}}));
  scene.insert_path(path({{60, 60}, {10, 10}}));
  scene.pop_layer();
  scene.insert_quad(quad({{80, 80}, {10, 10}}));
  scene.finish();
  // Quad 80 touches nothing and keeps a low order, while quad 50 and path 60 follow their layer
  // above the glyph.
  EXPECT_EQ(drawn(scene), "Quad 80 | MonochromeSprite 0 | Quad 5 50 | Path 60");
}

/// An outer layer that goes on after an inner one has closed.
void paint_nested_layers(Scene& scene) {
  scene.push_layer();
  scene.insert_quad(quad({{1, 0}, {50, 50}}));
  scene.push_layer();
  scene.insert_quad(quad({{2, 0}, {50, 50}}));
  scene.insert_path(path({{3, 0}, {50, 50}}));
  scene.pop_layer();
  scene.insert_quad(quad({{4, 0}, {50, 50}}));
  scene.insert_shadow(shadow({{5, 0}, {50, 50}}));
  scene.pop_layer();
}

TEST(Scene, InnerLayersAreDrawnOverAllOfTheOuterOne) {
  Scene scene;
  paint_nested_layers(scene);
  scene.finish();
  // The outer layer gets the lower order, with shadow 5 and quads 1 and 4. Quad 2 has the inner
  // layer's order but joins the same batch, since nothing comes between; path 3 follows.
  EXPECT_EQ(drawn(scene), "Shadow 5 | Quad 1 4 2 | Path 3");
}

TEST(Scene, ARangeOfTheLastFrameCanBePaintedAgain) {
  Scene last;
  last.insert_quad(quad({{90, 0}, {5, 5}}));
  size_t start = last.paint_position();
  last.insert_monochrome_sprite(glyph({{0, 0}, {9, 9}}));
  last.insert_shadow(shadow({{0, 0}, {9, 9}}));
  // Makes `finish` reorder the shadows, so that replaying has to find them in their painted
  // sequence.
  last.insert_shadow(shadow({{70, 0}, {9, 9}}));  // drawn before the one above
  last.insert_mesh({.bounds = {{30, 60}, {9, 9}}, .content_mask = window});
  last.insert_post_region({{40, 60}, {9, 9}}, {.bloom = 1}, 2);
  paint_nested_layers(last);
  size_t end = last.paint_position();
  last.insert_quad(quad({{95, 0}, {5, 5}}));
  last.finish();

  Scene next;
  next.insert_quad(quad({{60, 90}, {5, 5}}));
  next.replay_range(last, start, end);
  next.finish();
  // The quad painted first, plus one entry for each in the range.
  EXPECT_EQ(next.paint_position(), 1 + end - start);
  std::string expected = drawn(last);
  EXPECT_EQ(drawn(next),
            "Shadow 70 | Quad 60 | MonochromeSprite 0 | Mesh 30 | PostRegion 40 | Shadow 0 5 | "
            "Quad 1 4 2 | Path 3")
      << "while the last frame was " << expected;
}

TEST(Scene, ReplayingHalfAGroupOfLayersIsABug) {
  Scene last;
  last.push_layer();
  last.push_layer();
  // Goes into the second of two open layers, so it waits and only a placeholder is in the paint
  // order.
  last.insert_quad(quad({{0, 0}, {9, 9}}));
  Scene next;
  EXPECT_DEATH(next.replay_range(last, 0, last.paint_position()),
               "unbalanced scene layer left a pending paint operation");
}

}  // namespace
}  // namespace vantor
