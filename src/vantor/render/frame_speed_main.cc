// How fast a window's frames are.
//
// The frame is a full terminal at 1920 x 1080: some 5,000 glyphs, 500 rounded
// rectangles and a shadow, off-screen. The first frame of a new process is timed in
// a window, where there is a screen.
#include <fmt/format.h>
#include <ft2build.h>
#include FT_FREETYPE_H

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "platform/gpu/testing/screen_window.h"
#include "testing/allocations.h"
#include "vantor/render/gpu_devices.h"
#include "vantor/render/window_renderer.h"

namespace vantor {
namespace {

// Unwraps a result, or prints its error and ends the process with status 1. In the child process
// that status also stops the parent.
template <class T>
T must(base::Result<T> result) {
  if (result) return std::move(result).value();
  fmt::print(stderr, "{}\n", result.error().text);
  std::exit(1);
}
void must(base::Result<> result) {
  if (result) return;
  fmt::print(stderr, "{}\n", result.error().text);
  std::exit(1);
}

// `left` and `top` are FreeType's bearings: from the pen to the bitmap's left edge, and from the
// baseline up to its top row.
struct Glyph {
  AtlasTile tile;
  int left = 0;
  int top = 0;
};

/// A terminal that fills a window of a certain size with some 5,000 characters.
class Terminal {
 public:
  Terminal(Size size, SpriteAtlas& atlas) : window_{{0, 0}, size} {
    // Solves columns * rows = 5000 for the height. At 1920 x 1080 it is sqrt(2073600 / 2600),
    // floored to 28, and the width is 15; the margins then leave 126 columns and 38 rows, 4788
    // glyphs.
    constexpr float aspect = 0.52f;
    cell_.height = std::floor(std::sqrt(size.width * size.height / (5000 * aspect)));
    cell_.width = std::floor(cell_.height * aspect + 0.5f);
    load_glyphs(atlas);
  }

  void paint(Scene& scene) const {
    paint_boxes(scene);
    paint_text(scene);
  }

 private:
  void load_glyphs(SpriteAtlas& atlas);
  void paint_boxes(Scene& scene) const;
  void paint_text(Scene& scene) const;
  void add_quad(Scene& scene, const Bounds& bounds, const Background& fill, const Hsla& border,
                float radius, float border_width) const;

  Bounds window_;
  Size cell_;
  std::map<char, Glyph> glyphs_;
};

void Terminal::load_glyphs(SpriteAtlas& atlas) {
  FT_Library library;
  FT_Face face;
  FT_Init_FreeType(&library);
  if (FT_New_Face(library, "/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf", 0, &face)) {
    fmt::print(stderr, "DejaVu Sans Mono is missing\n");
    std::exit(1);
  }
  // A character of this font is 0.602 of the font size wide, so a cell of 15 pixels asks for size
  // 24.9. FreeType counts in 64ths of a point, and at 72 dpi a point is a pixel.
  FT_Set_Char_Size(face, 0, static_cast<FT_F26Dot6>(cell_.width / 0.602f * 64), 72, 72);
  // The space is left out: it has no pixels, and GpuAtlas refuses a tile without area.
  // `paint_text` must not look it up.
  for (char character = '!'; character <= '~'; ++character) {
    FT_Load_Char(face, static_cast<FT_ULong>(character), FT_LOAD_RENDER);
    const FT_Bitmap& bitmap = face->glyph->bitmap;
    AtlasPicture picture{{static_cast<int>(bitmap.width), static_cast<int>(bitmap.rows)}, {}};
    for (unsigned row = 0; row < bitmap.rows; ++row) {
      // The pitch can be wider than the row, or negative, so rows are copied one by one into a
      // picture without gaps.
      const unsigned char* start = bitmap.buffer + static_cast<int>(row) * bitmap.pitch;
      picture.bytes.insert(picture.bytes.end(), start, start + bitmap.width);
    }
    // The character code serves as the glyph id, which is enough of a key while one face at one
    // size fills the atlas.
    RenderGlyphParams key{.glyph_id = {static_cast<uint32_t>(character)}};
    auto tile = must(atlas.get_or_insert_with(key, [&] { return std::optional(picture); }));
    // The bearings must be read before the next FT_Load_Char, which overwrites the glyph slot.
    glyphs_[character] = {*tile, face->glyph->bitmap_left, face->glyph->bitmap_top};
  }
  FT_Done_Face(face);
  FT_Done_FreeType(library);
}

void Terminal::add_quad(Scene& scene, const Bounds& bounds, const Background& fill,
                        const Hsla& border, float radius, float border_width) const {
  scene.insert_quad({.border_style = BorderStyle::Solid,
                     .bounds = bounds,
                     .content_mask = window_,
                     .background = fill,
                     .border_color = border,
                     .corner_radii = Corners::all(radius),
                     .border_widths = Edges::all(border_width)});
}

/// The window with its bar, a card with a shadow, many small rounded boxes.
void Terminal::paint_boxes(Scene& scene) const {
  auto [width, height] = window_.size;
  add_quad(scene, window_, Hsla(0.62f, 0.25f, 0.10f, 0.86f), {0.6f, 0.3f, 0.4f, 1}, 10, 1);
  Background bar =
      Background::linear_gradient(90, {{0.6f, 0.5f, 0.22f, 1}, 0}, {{0.8f, 0.5f, 0.22f, 1}, 1});
  add_quad(scene, {{8, 8}, {width - 16, cell_.height * 1.4f}}, bar, {}, 6, 0);
  Bounds card{{width * 0.55f, height * 0.30f}, {width * 0.32f, height * 0.36f}};
  scene.insert_shadow({.blur_radius = 14,
                       .bounds = card,
                       .corner_radii = Corners::all(12),
                       .content_mask = window_,
                       .color = {0, 0, 0, 0.75f}});
  add_quad(scene, card, Hsla(0.6f, 0.2f, 0.16f, 1), {0.6f, 0.4f, 0.5f, 1}, 12, 1.5f);

  // With the window, the bar and the card this makes 500 quads. The grid has 500 places, so the
  // last three stay empty.
  constexpr int boxes = 497;
  constexpr int columns = 25;
  constexpr int rows = 20;
  Size step{(width - 16) / columns, (height - cell_.height * 2 - 8) / rows};
  for (int i = 0; i < boxes; ++i) {
    float hue = static_cast<float>(i) / boxes;
    Point place{10 + static_cast<float>(i % columns) * step.width,
                cell_.height * 2 + 2 + static_cast<float>(i / columns) * step.height};
    add_quad(scene, {place, {step.width - 4, cell_.height}}, Hsla(hue, 0.45f, 0.25f, 0.55f),
             {hue, 0.6f, 0.5f, 0.8f}, 4, i % 2 ? 1 : 0);
  }
}

void Terminal::paint_text(Scene& scene) const {
  constexpr std::string_view line =
      "drwxr-xr-x 2 user user 4096 build.log $ make -j8 && ctest --output-on-failure | grep -v "
      "PASS; echo done {42} <ok> ";
  int rows = static_cast<int>((window_.size.height - 8) / cell_.height);
  int columns = static_cast<int>((window_.size.width - 16) / cell_.width);
  for (int row = 0; row < rows; ++row) {
    for (int column = 0; column < columns; ++column) {
      // The text is 114 characters long; a remainder of 113 stays inside it and drops only the
      // last space. Each row starts 7 characters further on.
      char character = line[static_cast<size_t>(column + row * 7) % 113];
      // Spaces become some printable character, so that each cell costs a sprite. The remainder of
      // 94 stays within '!' to '~', the glyphs that were loaded; otherwise `at` would throw.
      // Column 10 of row 0 is a space: 310 % 94 is 28, which gives '='.
      if (character == ' ') character = static_cast<char>('!' + (column * 31 + row * 17) % 94);
      const Glyph& glyph = glyphs_.at(character);
      // The baseline lies at 0.8 of the cell's height, 22 of 28 pixels. In row 0 it is at y = 26,
      // and a glyph with a `top` of 20 starts at 6.
      Point origin{8 + static_cast<float>(column) * cell_.width + static_cast<float>(glyph.left),
                   4 + static_cast<float>(row) * cell_.height + std::floor(cell_.height * 0.8f) -
                       static_cast<float>(glyph.top)};
      const DeviceSize& size = glyph.tile.bounds.size;
      float hue = static_cast<float>((row * 5 + column / 9) % 12) / 12;
      scene.insert_monochrome_sprite(
          {.bounds = {origin, {static_cast<float>(size.width), static_cast<float>(size.height)}},
           .content_mask = window_,
           .color = {hue, 0.55f, 0.78f, 1},
           .tile = glyph.tile,
           .transformation = {}});
    }
  }
}

class Times {
 public:
  void add(double milliseconds) { all_.push_back(milliseconds); }
  template <class Work>
  void measure(Work work) {
    auto start = std::chrono::steady_clock::now();
    work();
    add(std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start)
            .count());
  }
  // Sorts the samples in place, as their order means nothing. An even count gives the upper of the
  // two middle ones: index 150 of 300.
  double median() {
    std::ranges::sort(all_);
    return all_.empty() ? NAN : all_[all_.size() / 2];
  }

 private:
  std::vector<double> all_;
};

/// Each frame is waited for.
void draw_frames(WindowRenderer& renderer, const Scene& scene, Times& times) {
  for (int i = 0; i < 60; ++i) {
    // The wait is part of the measured work; without it the time could end while the GPU is still
    // drawing.
    times.measure([&] {
      must(renderer.draw(scene));
      renderer.wait_for_last_frame();
    });
  }
}

/// In a process of its own: a window of usual size, and its first picture.
void show_first_frame() {
  constexpr uint32_t width = 940;
  constexpr uint32_t height = 600;
  std::optional<gpu::ScreenWindow> window;
  // Without a display the window id stays 0 and the frame is drawn off-screen.
  if (std::getenv("DISPLAY")) window.emplace(width, height, 32);
  GpuDevices devices = must(create_gpu_devices());
  auto renderer = must(create_window_renderer(devices, {.window = window ? window->id() : 0}));
  must(renderer->resize(width, height));
  Scene scene;
  Terminal({width, height}, *renderer->sprite_atlas()).paint(scene);
  scene.finish();
  must(renderer->draw(scene));
  renderer->wait_for_last_frame();
  // Ends the process at once, so that `main` does not go on to the other timings, and the parent's
  // time does not include taking down the device and the window.
  std::_Exit(0);
}

void time_frames() {
  constexpr Size size{1920, 1080};
  GpuDevices devices = must(create_gpu_devices());
  auto renderer = must(create_window_renderer(devices, {}));
  must(renderer->resize(static_cast<uint32_t>(size.width), static_cast<uint32_t>(size.height)));
  Terminal terminal(size, *renderer->sprite_atlas());
  Scene plain;
  terminal.paint(plain);
  plain.finish();
  Scene glass;
  terminal.paint(glass);
  glass.insert_post_region({{0, 0}, size},
                           {.shade_tint = {0, 0, 0, 0.2f},
                            .page = {0.08f, 0.1f, 0.13f, 1},
                            .chrome = {0.3f, 0.35f, 0.4f, 0.6f},
                            .level_a = 1,
                            .bloom = 0.3f,
                            .bezel = 3},
                           1);
  glass.finish();

  // What is made on first use is made in this draw, so that the next one counts only what a steady
  // frame allocates.
  must(renderer->draw(plain));
  size_t before = testing::allocations();
  must(renderer->draw(plain));
  fmt::print("{}\nallocations in a steady frame: {}\n", devices->identity().description,
             testing::allocations() - before);

  Times of_plain, of_glass, collecting;
  // The two scenes take turns, so that a drift of the machine's speed falls on both. Each gets 5 *
  // 60 = 300 samples.
  for (int round = 0; round < 5; ++round) {
    draw_frames(*renderer, plain, of_plain);
    draw_frames(*renderer, glass, of_glass);
  }
  Scene scene;
  for (int i = 0; i < 50; ++i) {
    collecting.measure([&] {
      scene.clear();
      terminal.paint(scene);
      scene.finish();
    });
  }
  fmt::print("a terminal: {:.2f} ms\n", of_plain.median());
  fmt::print("the same behind glass: {:.2f} ms\n", of_glass.median());
  fmt::print("collecting its scene: {:.2f} ms\n", collecting.median());
}

}  // namespace
}  // namespace vantor

int main(int argc, char** argv) {
  if (argc > 1) vantor::show_first_frame();

  vantor::Times first;
  // The program runs itself again, so each sample holds the shell, process start, device creation,
  // glyph loading and one drawn frame. This comes before `time_frames`, while the parent has no
  // device of its own.
  std::string command = fmt::format("'{}' --first-frame", argv[0]);
  for (int i = 0; i < 9; ++i) {
    first.measure([&] {
      if (std::system(command.c_str())) std::exit(1);
    });
  }
  fmt::print("a new process's first frame: {:.0f} ms\n", first.median());
  vantor::time_frames();
}
