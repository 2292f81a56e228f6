// What text looks like in a window: fonts, shaping, glyphs and the shaders that colour them.
#include <gtest/gtest.h>

#include <cmath>

#include "platform/text/embedded/embedded_fonts.h"
#include "vantor/desktop/text/direct_write_text_system.h"
#include "vantor/render/pictures/picture_check.h"
#include "vantor/render/window_renderer.h"
#include "vantor/text/window_text_system.h"

namespace vantor {
namespace {

// Paints text into a real window renderer and reads the frame back. A test calls `start`, then
// `line` as often as it likes, then `finish`; `start` empties the scene, so one fixture can make
// several pictures in a row. All fixtures share one graphics device.
class TextPicture : public testing::Test {
 protected:
  static const GpuDevices& devices() {
    static const GpuDevices shared = create_gpu_devices().value();
    return shared;
  }

  TextPicture() {
    std::vector<FontData> fonts;
    for (std::span<const uint8_t> font : platform::text::embedded_fonts()) fonts.emplace_back(font);
    EXPECT_TRUE(platform_->add_fonts(std::move(fonts)));
  }

  // `size` is in unscaled units, while `window_` and all that goes into the scene are in device
  // pixels: 364 by 204 at 1.5 gives 546 by 306.
  void start(Size size, float scale, const Hsla& ground) {
    renderer_ = create_window_renderer(devices(), {}).value();
    window_ = Bounds{{}, size} * scale;
    EXPECT_TRUE(renderer_->resize(static_cast<uint32_t>(window_.size.width),
                                  static_cast<uint32_t>(window_.size.height)));
    scale_ = scale;
    scene_.clear();
    scene_.insert_quad({.bounds = window_, .content_mask = window_, .background = ground});
  }

  /// A line with its upper left corner at `origin`, painted like a window does it.
  void line(Point origin, std::string_view text, float font_size, const Font& font,
            const Hsla& color) {
    TextRun run{.len = text.size(), .font = font};
    ShapedLine line = text_system_.shape_line(text, font_size, {&run, 1});
    // Glyph ids count only within the font of their run, which can be a fallback instead of the
    // font asked for, so `run.font_id` is passed on.
    for (const ShapedRun& run : line.layout->runs) {
      for (const ShapedGlyph& glyph : run.glyphs) {
        // `origin` is the upper left corner but glyphs stand on the base line, hence the ascent.
        // Scaling comes last: origin {6, 4}, glyph at 10, ascent 12 and scale 1.5 give {24, 24}.
        Point place = (origin + Point{glyph.position.x, line.layout->ascent}) * scale_;
        paint(place, run.font_id, glyph, font_size, color);
      }
    }
  }

  CapturedFrame finish() {
    scene_.finish();
    // The capture is requested before drawing and fetched after it.
    renderer_->request_frame_capture();
    EXPECT_TRUE(renderer_->draw(scene_));
    return renderer_->take_captured_frame().value();
  }

 private:
  void paint(Point place, FontId font, const ShapedGlyph& glyph, float font_size,
             const Hsla& color) {
    Point whole{std::floor(place.x), std::floor(place.y)};
    RenderGlyphParams params{.font_id = font,
                             .glyph_id = glyph.id,
                             .font_size = font_size,
                             .scale_factor = scale_,
                             .is_emoji = glyph.is_emoji};
    // The part of x lost by rounding down picks one of four variants, a quarter pixel apart: 10.6
    // gives pixel 10 and variant 2. Emoji keep variant 0, and y is cut to whole pixels for both
    // kinds.
    if (!glyph.is_emoji) params.subpixel_variant_x = static_cast<uint8_t>((place.x - whole.x) * 4);
    DeviceBounds bounds = text_system_.raster_bounds(params).value();
    if (bounds.is_empty()) return;
    // `params` is the key of the picture in the atlas, so whatever changes the pixels, such as
    // scale or variant, has to be set in it before this call.
    auto tile = renderer_->sprite_atlas()->get_or_insert_with(
        params, [&]() -> base::Result<std::optional<AtlasPicture>> {
          GlyphPicture picture = TRY(text_system_.rasterize_glyph(params, bounds));
          return AtlasPicture{picture.size, std::move(picture.bytes)};
        });
    Bounds box{
        whole + Point{static_cast<float>(bounds.origin.x), static_cast<float>(bounds.origin.y)},
        {static_cast<float>(bounds.size.width), static_cast<float>(bounds.size.height)}};
    // An emoji brings its own colours. Other glyphs are just coverage, so the text colour goes
    // along with the sprite.
    if (glyph.is_emoji) {
      scene_.insert_polychrome_sprite(
          {.opacity = 1, .bounds = box, .content_mask = window_, .tile = **tile});
    } else {
      scene_.insert_monochrome_sprite(
          {.bounds = box, .content_mask = window_, .color = color, .tile = **tile});
    }
  }

  std::shared_ptr<DirectWriteTextSystem> platform_ =
      std::make_shared<DirectWriteTextSystem>(devices());
  // Built from `platform_`, so it has to be declared after it. Both share one system, and fonts
  // added to `platform_` are found through this one.
  WindowTextSystem text_system_{std::make_shared<TextSystem>(platform_, std::vector<Font>{})};
  std::unique_ptr<WindowRenderer> renderer_;
  Scene scene_;
  Bounds window_;
  float scale_ = 1;
};

// Whatever else is installed.
const Font terminal_font{.family = "Corvel Embedded Mono H",
                         .fallbacks = {"Droid Sans Fallback", "Noto Color Emoji"}};
const Font fira{.family = "Corvel Embedded Mono F"};

TEST_F(TextPicture, LooksTheSameInBothThemesAndScales) {
  struct {
    const char* name;
    float scale;
    Hsla ground, text;
  } const sheets[] = {
      {"text_dark", 1, {0.67f, 0.08f, 0.1f, 1}, {0, 0, 0.85f, 1}},
      {"text_light", 1, {0, 0, 0.98f, 1}, {0, 0, 0.12f, 1}},
      {"text_dark_at_1.5", 1.5f, {0.67f, 0.08f, 0.1f, 1}, {0, 0, 0.85f, 1}},
  };
  for (const auto& sheet : sheets) {
    start({364, 204}, sheet.scale, sheet.ground);
    Point at{6, 4};
    auto next = [&](std::string_view text, float size, const Font& font) {
      line(at, text, size, font, sheet.text);
      // Size 13 moves on by 18, which is 17.55 rounded up. The five sizes take 91 and the six
      // lines after them 108, so with the 4 on top the sheet ends at 203 of 204. Another line
      // needs a higher window.
      at.y += std::ceil(size * 1.35f);
    };
    for (float size : {11.0f, 12.0f, 13.0f, 14.0f, 16.0f})
      next("Quick brown fox 0O1lI| Файлы сервера", size, terminal_font);
    Font bold = terminal_font;
    bold.weight = 700;
    next("bold: error в строке 42 [main] 漢字", 13, bold);
    Font italic = terminal_font;
    italic.style = FontStyle::Italic;
    next("italic: see also комментарий", 13, italic);
    next("ligatures: a => b != c -> d www 0xFF", 13, fira);
    next("漢字と仮名 服务器文件 ├─┤ ⠿⣿ ▁▃▅▇", 13, terminal_font);
    next("emoji 😀 ❤️ ⚡ 👩‍💻 🇫🇷 ✔ ok", 13, terminal_font);
    next("Interface: Настройки, Settings, AVATAR", 13, {.family = "DejaVu Sans"});
    expect_picture(sheet.name, finish());
  }
}

}  // namespace
}  // namespace vantor
