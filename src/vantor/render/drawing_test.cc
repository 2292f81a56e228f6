/*
 * Draws small scenes off-screen and compares the captured frames with pictures, at scale 1 and at
 * 1.5. The helpers take logical pixels, scale them and insert the shapes into a scene, which is
 * then finished and drawn once. They have to be called from the paint callback of expect_drawn,
 * because tiles need its renderer and the default mask needs its window size. The last test has no
 * picture to compare with: it holds frames against each other, byte by byte.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "vantor/render/gpu_devices.h"
#include "vantor/render/pictures/picture_check.h"
#include "vantor/render/window_renderer.h"

namespace vantor {
namespace {

// Hue is a part of the full circle, so 0.58 is about 209 degrees. Saturation, lightness and alpha
// also run from 0 to 1.
const Hsla ground(0.6f, 0.2f, 0.12f, 1);
const Hsla blue(0.58f, 0.6f, 0.45f, 1);
const Hsla amber(0.11f, 0.9f, 0.6f, 1);
const Hsla paper(0.12f, 0.3f, 0.92f, 1);

/// A pen stroke in one byte a pixel: a ring, open to the right.
AtlasPicture letter_c(int size) {
  AtlasPicture picture{{size, size}, std::vector<uint8_t>(static_cast<size_t>(size * size))};
  float middle = static_cast<float>(size) / 2;
  for (int y = 0; y < size; ++y) {
    for (int x = 0; x < size; ++x) {
      // The added 0.5 measures from the centre of the pixel.
      float dx = static_cast<float>(x) + 0.5f - middle;
      float dy = static_cast<float>(y) + 0.5f - middle;
      // The distance to the edge of the pen, negative inside it. At size 24 the middle is 12, so
      // the ring has a radius of 9 and the pen reaches 2.4 to each side, from 6.6 to 11.4.
      float off_pen = std::abs(std::hypot(dx, dy) - middle * 0.75f) - middle * 0.2f;
      // The quarter that faces right counts as a full pixel off the pen, which makes it empty.
      if (dx > std::abs(dy)) off_pen = 1;
      // Coverage falls from full to none within one pixel across the edge, for smooth outlines.
      // Exactly on the edge it is 0.5, stored as 127.
      picture.bytes[static_cast<size_t>(y * size + x)] =
          static_cast<uint8_t>(std::clamp(0.5f - off_pen, 0.0f, 1.0f) * 255);
    }
  }
  return picture;
}

/// 4 x 4 colours, blue first.
AtlasPicture colours() {
  AtlasPicture picture{{4, 4}, {}};
  for (int i = 0; i < 16; ++i) {
    Rgba color = Hsla(static_cast<float>(i) / 16, 0.8f, 0.5f, 1).to_rgba();
    // Four bytes a pixel, so the 16 pixels make the 64 bytes that a 4 x 4 colour picture takes.
    for (float part : {color.blue, color.green, color.red, color.alpha})
      picture.bytes.push_back(static_cast<uint8_t>(part * 255));
  }
  return picture;
}

/// Paints in logical pixels, like a window with that scale, and off-screen.
class Drawing : public testing::TestWithParam<float> {
 protected:
  /// Compares with the picture NAME, or NAME_at_1.5 for a larger scale.
  template <class Paint>
  void expect_drawn(const std::string& name, Size size, Paint paint) {
    // A static in a template exists once for each type of Paint. Each test passes its own lambda,
    // so it makes the devices once and both scales share them.
    static const GpuDevices devices = create_gpu_devices().value();
    renderer_ = create_window_renderer(devices, {}).value();
    // Set before anything is painted, as mask() falls back on it.
    window_ = {{}, size * scale_};
    // The cast cuts off fractions, so sizes should stay whole at both scales: 200 x 120 becomes
    // 300 x 180.
    ASSERT_TRUE(renderer_->resize(static_cast<uint32_t>(window_.size.width),
                                  static_cast<uint32_t>(window_.size.height)));
    // An opaque ground under everything, drawn before `paint` can set a clip.
    quad({.bounds = {{}, size}, .background = ground});
    paint();
    scene_.finish();
    // The request has to come before the draw, since it is that frame which is captured.
    renderer_->request_frame_capture();
    base::Result<> drawn = renderer_->draw(scene_);
    ASSERT_TRUE(drawn) << drawn.error().text;
    expect_picture(name + (scale_ == 1 ? "" : "_at_1.5"), *renderer_->take_captured_frame());
  }

  void quad(const PaintQuad& quad) {
    // Each length is scaled here, except for the mask, which comes in device pixels already.
    scene_.insert_quad({.border_style = quad.border_style,
                        .bounds = quad.bounds * scale_,
                        .content_mask = mask(),
                        .background = quad.background,
                        .border_color = quad.border_color,
                        .corner_radii = quad.corner_radii * scale_,
                        .border_widths = quad.border_widths * scale_});
  }
  void shadow(const Bounds& bounds, float radius, float blur) {
    scene_.insert_shadow({.blur_radius = blur * scale_,
                          .bounds = bounds * scale_,
                          .corner_radii = Corners::all(radius * scale_),
                          .content_mask = mask(),
                          .color = {0, 0, 0, 0.8f}});
  }
  void underline(Point origin, float width, float thickness, bool wavy) {
    // A wave swings up and down, so it gets three times the height of its line.
    Size size{width, wavy ? thickness * 3 : thickness};
    scene_.insert_underline({.bounds = Bounds{origin, size} * scale_,
                             .content_mask = mask(),
                             .color = amber,
                             .thickness = thickness * scale_,
                             .wavy = wavy});
  }

  AtlasTile tile(const AtlasKey& key, AtlasPicture picture) {
    // The picture is used only if the key is new. A known key returns the earlier tile whatever is
    // passed, so a key has to stand for one picture.
    auto found = renderer_->sprite_atlas()->get_or_insert_with(
        key, [&] { return std::optional(std::move(picture)); });
    return **found;
  }
  /// Draws a glyph at whole device pixels, one texel a pixel, as text is painted.
  void glyph(Point place, int size, const Hsla& color) {
    // At scale 1.5 a glyph of 12 is made with 18 pixels instead of being stretched. The pixel size
    // is part of the key, so each size has its own tile.
    auto pixels = static_cast<int>(std::lround(static_cast<float>(size) * scale_));
    AtlasTile found = tile(MaskKey{1, static_cast<uint32_t>(pixels), 0}, letter_c(pixels));
    Point origin = place * scale_;
    // Whole origins, a size equal to the tile and no transformation are what the renderer asks of
    // text. At 1.5 an x of 23 becomes 34.5 and is moved to 34.
    scene_.insert_monochrome_sprite(
        {.bounds = {{std::floor(origin.x), std::floor(origin.y)},
                    {static_cast<float>(pixels), static_cast<float>(pixels)}},
         .content_mask = mask(),
         .color = color,
         .tile = found,
         .transformation = {}});
  }
  void icon(const Bounds& bounds, float turn) {
    Bounds placed = bounds * scale_;
    Point center = placed.center();
    float c = std::cos(turn);
    float s = std::sin(turn);
    // Turns about the centre of the icon instead of the origin: the translation is the centre
    // minus the turned centre. With a turn of 0 it is 0, which leaves the identity.
    TransformationMatrix turned{
        {{c, -s}, {s, c}},
        {center.x - c * center.x + s * center.y, center.y - s * center.x - c * center.y}};
    // The tile has 24 texels at both scales, so unlike a glyph it is stretched to its bounds.
    scene_.insert_monochrome_sprite({.bounds = placed,
                                     .content_mask = mask(),
                                     .color = amber,
                                     .tile = tile(MaskKey{2, 0, 0}, letter_c(24)),
                                     .transformation = turned});
  }
  void picture(const Bounds& bounds, float radius, bool grey, bool whole_texels) {
    // The `pad` field of the record carries the flag for whole texels.
    scene_.insert_polychrome_sprite({.pad = whole_texels,
                                     .grayscale = grey,
                                     .opacity = 1,
                                     .bounds = bounds * scale_,
                                     .content_mask = mask(),
                                     .corner_radii = Corners::all(radius * scale_),
                                     .tile = tile(ImageKey{1, 0}, colours())});
  }
  void path(const PathBuilder& outline, const Background& fill) {
    // Only the outline is scaled. The mask is set afterwards because it is in device pixels
    // already and would otherwise be scaled twice.
    Path path = outline.build()->scale_to_device(scale_);
    path.color = fill;
    path.content_mask = mask();
    scene_.insert_path(std::move(path));
  }

  // The clip is kept in logical pixels and scaled here, while window_ is scaled from the start.
  Bounds mask() const { return clip_ ? *clip_ * scale_ : window_; }

  std::unique_ptr<WindowRenderer> renderer_;
  Scene scene_;
  Bounds window_;
  std::optional<Bounds> clip_;
  float scale_ = GetParam();
};
// Each TEST_P runs once for each scale.
INSTANTIATE_TEST_SUITE_P(, Drawing, testing::Values(1, 1.5f));

TEST_P(Drawing, Quads) {
  expect_drawn("quads", {200, 120}, [&] {
    // The quads stand on a grid of 48 x 32 logical pixels, so that they do not touch.
    quad({.bounds = {{8, 8}, {40, 24}}, .background = blue});
    quad({.bounds = {{56, 8}, {40, 24}},
          .corner_radii = Corners::all(8),
          .background = blue,
          .border_widths = Edges::all(1),
          .border_color = amber});
    // Four different borders and unequal corners show whether sides or corners are mixed up.
    quad({.bounds = {{104, 8}, {40, 24}},
          .corner_radii = {12, 0, 12, 4},
          .background = blue,
          .border_widths = {1, 2, 4, 6},
          .border_color = amber});
    quad({.bounds = {{152, 8}, {40, 24}},
          .corner_radii = Corners::all(12),
          .border_widths = Edges::all(2),
          .border_color = amber,
          .border_style = BorderStyle::Dashed});
    // The colours run from end to end here. In the next quad the stops lie at 0.25 and 0.75, which
    // also shows what comes before the first and after the last.
    quad({.bounds = {{8, 40}, {40, 24}},
          .background = Background::linear_gradient(90, {blue, 0}, {amber, 1})});
    quad({.bounds = {{56, 40}, {40, 24}},
          .corner_radii = Corners::all(6),
          .background = Background::linear_gradient(180, {blue, 0.25f}, {amber, 0.75f})});
    // The same two colours, mixed in another colour space.
    Background oklab = Background::linear_gradient(45, {blue, 0}, {amber, 1});
    oklab.color_space = ColorSpace::Oklab;
    quad({.bounds = {{104, 40}, {40, 24}}, .background = oklab});
    Background pattern(amber);
    pattern.kind = BackgroundKind::PatternSlash;
    // One field serves both kinds of background: the angle of a gradient or, as here, the size of
    // a pattern.
    pattern.gradient_angle_or_pattern_height = 8;
    quad({.bounds = {{152, 40}, {40, 24}}, .background = pattern});
    pattern.kind = BackgroundKind::Checkerboard;
    quad({.bounds = {{8, 72}, {40, 24}}, .background = pattern});
    // A radius of 20 on a side of 40 makes a circle. Fill and border are both translucent, so the
    // ground shows through each of them.
    quad({.bounds = {{56, 72}, {40, 40}},
          .corner_radii = Corners::all(20),
          .background = Hsla(0, 0, 1, 0.4f),
          .border_widths = Edges::all(3),
          .border_color = Hsla(0.95f, 0.8f, 0.5f, 0.6f)});
    // Only one side has a border, next to rounded corners without one.
    quad({.bounds = {{104, 72}, {88, 40}},
          .corner_radii = Corners::all(6),
          .background = blue,
          .border_widths = {0, 0, 0, 4},
          .border_color = amber});
  });
}

TEST_P(Drawing, ShadowsLinesAndSprites) {
  expect_drawn("shadows_lines_and_sprites", {200, 120}, [&] {
    // Light paper on the left and the dark ground on the right give text both kinds of background.
    quad({.bounds = {{0, 0}, {96, 120}}, .background = paper});
    for (auto [left, radius, blur] : {std::tuple(12, 6, 4), {60, 10, 2}}) {
      Bounds card{{static_cast<float>(left), 14}, {24, 24}};
      // Drawn before its card, which then covers the middle of it.
      shadow(card, static_cast<float>(radius), static_cast<float>(blur));
      quad({.bounds = card,
            .corner_radii = Corners::all(static_cast<float>(radius)),
            .background = blue});
    }
    underline({104, 10}, 40, 1, false);
    // This wave ends at 144, where the next one starts, so a break in the pattern would show at
    // the seam.
    underline({104, 18}, 40, 1, true);
    underline({144, 18}, 40, 1, true);
    underline({104, 28}, 80, 2, true);
    for (int i = 0; i < 4; ++i) {
      float x = static_cast<float>(i) * 16;
      // On paper the text goes from black to grey, on the ground from white to grey.
      glyph({10 + x, 56}, 12, Hsla(0, 0, static_cast<float>(i) * 0.2f, 1));
      glyph({104 + x, 56}, 12, Hsla(0, 0, 1 - static_cast<float>(i) * 0.2f, 1));
    }
    // Not turned, but 24 texels are stretched over 30 pixels, so this still takes the icon shader.
    // The next one is turned and lies between the pixels.
    icon({{10, 78}, {30, 30}}, 0);
    icon({{50.3f, 80.6f}, {24, 24}}, 0.5f);
    picture({{104, 78}, {30, 30}}, 0, false, false);
    picture({{138, 78}, {20, 30}}, 8, false, true);
    // Half of the side as radius makes a disc, here in grey.
    picture({{162, 78}, {30, 30}}, 15, true, false);
  });
}

TEST_P(Drawing, EverythingIsClipped) {
  expect_drawn("everything_is_clipped", {120, 80}, [&] {
    // Shapes are seen from 20 to 100 across and from 10 to 70 down. Each one below crosses at
    // least one of these edges.
    clip_ = {{20, 10}, {80, 60}};
    quad({.bounds = {{0, 0}, {60, 40}}, .corner_radii = Corners::all(10), .background = blue});
    shadow({{70, 20}, {50, 20}}, 4, 6);
    underline({0, 50}, 120, 2, true);
    for (int i = 0; i < 9; ++i) glyph({static_cast<float>(i) * 14, 60}, 14, paper);
    icon({{4, 20}, {30, 30}}, 0.8f);
    picture({{80, 44}, {40, 20}}, 6, false, false);
    PathBuilder triangle = PathBuilder::new_fill();
    triangle.move_to({60, -10});
    triangle.line_to({120, 40});
    triangle.line_to({50, 40});
    path(triangle, Hsla(0.9f, 0.7f, 0.5f, 0.6f));
    auto corners = std::make_shared<std::vector<MeshVertex>>();
    // Three corners make one triangle. The colours are taken from the positions, so they change
    // across it.
    for (auto [x, y] : {std::pair(0.0f, 0.0f), {1.0f, 0.5f}, {0.0f, 1.0f}})
      corners->push_back({{x, y, 0, 1}, {x, 1 - x, y, 1}});
    scene_.insert_mesh({.vertices = corners,
                        .bounds = Bounds{{10, 30}, {60, 60}} * scale_,
                        .content_mask = mask(),
                        .opacity = 0.8f});
  });
}

TEST_P(Drawing, Glass) {
  expect_drawn("glass", {160, 100}, [&] {
    // Text and a bright quad come first, so that the glass has something behind it.
    for (int i = 0; i < 9; ++i)
      glyph({6 + static_cast<float>(i) * 17, 8}, 14,
            Hsla(static_cast<float>(i) / 9, 0.8f, 0.7f, 1));
    for (int i = 0; i < 9; ++i) glyph({6 + static_cast<float>(i) * 17, 40}, 14, paper);
    quad({.bounds = {{100, 64}, {60, 36}}, .background = amber});
    Rgba page = ground.to_rgba();
    Rgba rim{1, 1, 1, 0.9f};
    // This region covers both lines of text. The second lies over the end of the lower line and
    // the amber quad, the third over bare ground. Their settings are not scaled here, which is why
    // the scale is passed along with the bounds.
    scene_.insert_post_region(Bounds{{0, 0}, {76, 60}} * scale_,
                              {.page = page, .bloom = 1, .accent = true}, scale_);
    scene_.insert_post_region(Bounds{{84, 30}, {70, 60}} * scale_,
                              {.shade_tint = {0.1f, 0.3f, 0.5f, 0.8f},
                               .page = page,
                               .chrome = rim,
                               .level_b = 0.8f,
                               .bezel = 4,
                               .accent = true,
                               .force_blur = true},
                              scale_);
    scene_.insert_post_region(Bounds{{8, 66}, {68, 26}} * scale_,
                              {.page = page,
                               .role_ok = {0, 1, 0, 1},
                               .role_warn = {1, 0.8f, 0, 1},
                               .bezel = 8,
                               .style = 1,
                               .variant = 3,
                               .accent = true,
                               .roles_lit = true},
                              scale_);
  });
}

// Small quads share one run, whose shader has to be enough for the dearest of them. The three
// quads here are therefore drawn by whichever shader the fourth one needs, and their pixels must
// not depend on that.
TEST(Quads, LookTheSameWhateverIsDrawnWithThem) {
  GpuDevices devices = create_gpu_devices().value();
  auto drawn_with = [&](const Quad& other) {
    auto renderer = create_window_renderer(devices, {}).value();
    EXPECT_TRUE(renderer->resize(40, 20));
    constexpr Bounds window{{0, 0}, {40, 20}};
    Scene scene;
    // Two that touch between the pixels, and a hairline.
    for (Bounds bounds : {Bounds{{2.5f, 3.25f}, {8.75f, 6}},
                          {{11.25f, 3.25f}, {8.75f, 6}},
                          {{2.5f, 12.5f}, {20, 1.25f}}})
      scene.insert_quad({.bounds = bounds, .content_mask = window, .background = paper});
    scene.insert_quad(other);
    scene.finish();
    renderer->request_frame_capture();
    EXPECT_TRUE(renderer->draw(scene));
    return renderer->take_captured_frame()->rgba;
  };
  // Clear and apart from the others, the fourth quad changes no pixel itself. A difference between
  // two frames can only come from the shader.
  constexpr Bounds unseen{{30, 10}, {6, 6}};
  Quad plain{.bounds = unseen, .content_mask = unseen, .background = Hsla(0, 0, 0, 0)};
  Quad rounded = plain;
  rounded.corner_radii = Corners::all(2);
  Quad rich = plain;
  // Both ends are clear, so nothing is seen of the gradient, but it still needs the shader for
  // rich quads.
  rich.background = Background::linear_gradient(90, {Hsla(0, 0, 0, 0), 0}, {Hsla(0, 0, 0, 0), 1});
  EXPECT_EQ(drawn_with(rounded), drawn_with(plain));
  EXPECT_EQ(drawn_with(rich), drawn_with(plain));
}

}  // namespace
}  // namespace vantor
