/*
 * Finds fonts, lays out lines and draws glyphs with the functions of `platform::text`. `font_id`
 * turns a description into an id, an index into `fonts_`, which measuring, layout and drawing
 * take. `layout_line` yields positioned glyphs; `glyph_raster_bounds` and then `rasterize_glyph`
 * give a glyph's place and pixels and share one drawn image, `last_image_`. These entry points
 * hold `lock_`, while helpers such as `resolve_font`, `id_of_fallback` and `draw_last` expect
 * their caller to hold it. Layered colour glyphs need the painter that `recover` makes and turn
 * black without it.
 */
#include "vantor/desktop/text/direct_write_text_system.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <thread>

#include "base/fatal.h"
#include "base/log.h"

namespace vantor {

using namespace std::chrono_literals;
namespace text = platform::text;

namespace {

constexpr std::string_view log_target = "vantor::platform::windows::direct_write";

template <class... Args>
void log_error(fmt::format_string<Args...> format, Args&&... args) {
  base::log(base::LogLevel::Error, log_target, format, std::forward<Args>(args)...);
}

text::FaceStyle style_of(const Font& font) {
  // `std::clamp` would let a NaN through, so that is replaced first.
  float weight = std::isnan(font.weight) ? 0 : std::clamp(font.weight, 0.0f, 1000.0f);
  return {.weight = weight, .italic = font.style != FontStyle::Normal};
}

/// Families that the framework calls by names of its own.
std::string_view real_family(std::string_view family) {
  constexpr std::pair<std::string_view, std::string_view> aliases[] = {
      {".KelmSans", "IBM Plex Sans"},
      {"Kelm Plex Sans", "IBM Plex Sans"},
      {".KelmMono", "Lilex"},
      {"Kelm Plex Mono", "Lilex"},
      {"Corvel Embedded Mono", "Corvel Embedded Mono H"},
  };
  // The result points to a literal or to the text behind `family`, so it is good for as long as
  // the argument's text.
  auto alias = std::ranges::find(aliases, family, [](const auto& entry) { return entry.first; });
  return alias == std::end(aliases) ? family : alias->second;
}

/// Paints a glyph black when the graphics device can't paint its colours. It is just as large,
/// because the size of a glyph is remembered.
void paint_black(std::span<const ColorGlyphPainter::Layer> layers, text::GlyphImage& glyph) {
  glyph.pixels.assign(static_cast<size_t>(glyph.width) * static_cast<size_t>(glyph.height) * 4, 0);
  for (const auto& [coverage, color] : layers) {
    // Pixel 7 of a coverage 5 wide lies in column 2, row 1. Its place is inside `pixels` because
    // the box made in `draw_color` encloses the layers. Where layers overlap, the stronger
    // coverage wins.
    for (int32_t i = 0; i < coverage.width * coverage.height; ++i) {
      int32_t x = coverage.left - glyph.left + i % coverage.width;
      int32_t y = coverage.top - glyph.top + i / coverage.width;
      uint8_t& alpha = glyph.pixels[static_cast<size_t>(y * glyph.width + x) * 4 + 3];
      alpha = std::max(alpha, coverage.pixels[static_cast<size_t>(i)]);
    }
  }
}

// Stops lie four font sizes apart, and a tab that stands on a stop goes to the next: at size 16, x
// = 70 gives (1 + 1) * 64 = 128, and so does x = 64.
float next_tab_stop(float x, float font_size) {
  float distance = 4 * font_size;
  return (std::floor(x / distance) + 1) * distance;
}

}  // namespace

DirectWriteTextSystem::DirectWriteTextSystem(const GpuDevices& device, std::string ui_family)
    : ui_family_(std::move(ui_family)) {
  if (device) recover(device);
}

// ---- Fonts ----

const text::TextFont& DirectWriteTextSystem::font(FontId id) const {
  if (id.value >= fonts_.size()) base::fatal("there is no font {}", id.value);
  return *fonts_[id.value];
}

// The id is the index, so entries must not be removed or reordered. Each font has its own
// allocation because `layout_line` holds a reference to one while `id_of_fallback` adds others,
// which may move the vector's contents.
FontId DirectWriteTextSystem::add_font(TextFont font) {
  fonts_.push_back(std::make_unique<TextFont>(std::move(font)));
  return {fonts_.size() - 1};
}

// The key is the face's address: a face gets one id however often it is met as a fallback, and
// `fonts_` doesn't grow with each line. The new font is given the face alone, without style,
// features or fallbacks of its own.
FontId DirectWriteTextSystem::id_of_fallback(FontFace& face) {
  auto [known, is_new] = fallback_ids_.try_emplace(&face);
  if (is_new) known->second = add_font({.face = &face});
  return known->second;
}

// Added fonts win over the system's. After a miss the system's are refreshed and, if that returns
// true, searched once more.
text::FontFace* DirectWriteTextSystem::find_face(std::string_view family, text::FaceStyle style) {
  if (FontFace* face = added_.find(family, style)) return face;
  if (FontFace* face = system_.find(family, style)) return face;
  return system_.refresh() ? system_.find(family, style) : nullptr;
}

/// What the user has chosen for terminals, or else a font that came with the program:
/// columns don't line up in any other kind.
text::FontFace* DirectWriteTextSystem::find_terminal_face(text::FaceStyle style) {
  // The user's choice must have a fixed pitch too. Null sends `resolve_face` on to the desktop's
  // font.
  FontFace* face = system_.find(system_.default_family(true), style);
  if (face && face->is_fixed_pitch()) return face;
  for (const std::string& family : added_.families()) {
    face = added_.find(family, style);
    if (face && face->is_fixed_pitch()) return face;
  }
  return nullptr;
}

/// The font of the desktop's own texts.
std::string DirectWriteTextSystem::ui_family() {
  bool is_known = !ui_family_.empty() && find_face(ui_family_, {});
  return is_known ? ui_family_ : system_.default_family(false);
}

// The steps go from the wish to the last resort: the name that stands for the desktop's font, the
// family under its real name, a terminal font in place of Consolas, and then the desktop's font
// with an error logged. Null comes back when that has no face either.
text::FontFace* DirectWriteTextSystem::resolve_face(std::string_view family,
                                                    text::FaceStyle style) {
  if (family == ".SystemUIFont") return find_face(ui_family(), style);
  family = real_family(family);
  if (FontFace* face = find_face(family, style)) return face;
  if (family == "Consolas") {
    if (FontFace* face = find_terminal_face(style)) return face;
  }
  std::string instead = ui_family();
  log_error("{} not found, use {} instead.", family, instead);
  return find_face(instead, style);
}

base::Result<FontId> DirectWriteTextSystem::resolve_font(const Font& font) {
  text::FaceStyle style = style_of(font);
  FontFace* face = resolve_face(font.family, style);
  if (!face) {
    return base::fail(
        base::ErrorKind::NotFound,
        fmt::format("there is neither {} nor a font in its place", font.family.view()));
  }

  TextFont text_font{.face = face, .style = style};
  for (const FontFeature& feature : font.features) {
    if (feature.tag.size() != 4) base::fatal("'{}' is no font feature", feature.tag);
    uint32_t tag = 0;
    // The first letter ends up in the highest byte: "liga" becomes 0x6C696761. The cast keeps a
    // negative char from filling the bits above its own.
    for (char c : feature.tag) tag = tag << 8 | static_cast<uint8_t>(c);
    text_font.features.push_back({tag, feature.value});
  }
  // A missing fallback is logged and left out; the font itself still resolves.
  for (const SharedText& fallback : font.fallbacks) {
    if (FontFace* found = find_face(fallback, style)) {
      text_font.fallbacks.push_back(found);
    } else {
      log_error("No matching font found for {}", fallback.view());
    }
  }
  text_font.plain = std::make_unique<text::PlainText>(*face, text_font.features);
  return add_font(std::move(text_font));
}

// Successes are remembered, failures are tried again. A description that was given a replacement
// keeps it, even when `add_fonts` brings the wanted family later.
base::Result<FontId> DirectWriteTextSystem::font_id(const Font& font) {
  std::lock_guard lock(lock_);
  if (auto known = font_ids_.find(font); known != font_ids_.end()) return known->second;
  FontId id = TRY(resolve_font(font));
  font_ids_.emplace(font, id);
  return id;
}

// A vector's bytes are moved on, a span is passed as it is. The first data that is no font ends
// the loop, and the fonts added before it stay.
base::Result<> DirectWriteTextSystem::add_fonts(std::vector<FontData> fonts) {
  std::lock_guard lock(lock_);
  for (FontData& data : fonts) {
    auto* own = std::get_if<std::vector<uint8_t>>(&data);
    text::FontBytes bytes = own ? text::keep_font(std::move(*own))
                                : text::borrow_font(std::get<std::span<const uint8_t>>(data));
    if (!added_.add(bytes)) return base::fail(base::ErrorKind::InvalidData, "the data is no font");
  }
  return {};
}

std::vector<std::string> DirectWriteTextSystem::all_font_names() {
  std::lock_guard lock(lock_);
  std::vector<std::string> names = system_.families();
  names.insert(names.end(), added_.families().begin(), added_.families().end());
  return names;
}

// ---- Measures ----

FontMetrics DirectWriteTextSystem::font_metrics(FontId id) {
  std::lock_guard lock(lock_);
  const FontFace& face = *font(id).face;
  const text::FaceMetrics& metrics = face.metrics();
  text::InkBox box = face.bounding_box();
  return {.units_per_em = metrics.units_per_em,
          .ascent = metrics.ascent,
          .descent = metrics.descent,
          .line_gap = metrics.line_gap,
          .underline_position = metrics.underline_position,
          .underline_thickness = metrics.underline_thickness,
          .cap_height = metrics.cap_height,
          .x_height = metrics.x_height,
          .bounding_box = {{box.left, box.bottom}, {box.width, box.height}}};
}

base::Result<Bounds> DirectWriteTextSystem::typographic_bounds(FontId id, GlyphId glyph) {
  std::lock_guard lock(lock_);
  text::InkBox box = font(id).face->ink_box(glyph.value);
  return Bounds{{box.left, box.bottom}, {box.width, box.height}};
}

base::Result<Size> DirectWriteTextSystem::advance(FontId id, GlyphId glyph) {
  std::lock_guard lock(lock_);
  return Size{font(id).face->advance(glyph.value), 0};
}

std::optional<GlyphId> DirectWriteTextSystem::glyph_for_char(FontId id, char32_t character) {
  std::lock_guard lock(lock_);
  return GlyphId{font(id).face->glyph_for_char(character)};
}

std::optional<FontId> DirectWriteTextSystem::narrower_font(FontId id, char32_t character,
                                                           float most_ems) {
  std::lock_guard lock(lock_);
  const text::FaceStyle style = font(id).style;
  // The system's fonts come first here, the reverse of `find_face`.
  if (FontFace* face = system_.find_narrow(character, style, most_ems))
    return id_of_fallback(*face);
  for (const std::string& family : added_.families()) {
    FontFace* face = added_.find(family, style);
    if (face && face->is_narrow(character, most_ems)) return id_of_fallback(*face);
  }
  return std::nullopt;
}

// ---- Lines ----

LineLayout DirectWriteTextSystem::layout_line(std::string_view text, float font_size,
                                              std::span<const FontRun> runs) {
  LineLayout line{.font_size = font_size};
  if (runs.empty()) return line;
  std::lock_guard lock(lock_);
  auto pixels_per_unit = [&](const FontFace& face) {
    return font_size / static_cast<float>(face.metrics().units_per_em);
  };
  // Only the first font counts: characters that come from another one don't move the line.
  const FontFace& first = *font(runs[0].font_id).face;
  line.ascent = first.metrics().ascent * pixels_per_unit(first);
  // The face counts upwards and the line downwards, so the descent changes its sign here, as
  // `y_offset` does below.
  line.descent = -first.metrics().descent * pixels_per_unit(first);
  line.len = text.size();

  size_t start = 0;
  for (const FontRun& run : runs) {
    const TextFont& text_font = font(run.font_id);
    // A run that is longer than the text is cut at its end, and the runs after it are empty.
    size_t end = std::min(start + run.len, text.size());
    shaper_.shape(text, start, end, text_font, [&](FontFace& face, auto glyphs) {
      // Glyphs from another face go under that face's id. A new run is opened when the id changes,
      // so neighbouring runs of one font are joined.
      FontId id = &face == text_font.face ? run.font_id : id_of_fallback(face);
      if (line.runs.empty() || line.runs.back().font_id != id) line.runs.push_back({id, {}});
      std::vector<ShapedGlyph>& shaped = line.runs.back().glyphs;
      shaped.reserve(shaped.size() + glyphs.size());
      float scale = pixels_per_unit(face);
      for (const text::Glyph& glyph : glyphs) {
        shaped.push_back(
            {.id = {glyph.id},
             .position = {line.width + glyph.x_offset * scale, -glyph.y_offset * scale},
             .index = glyph.index,
             .is_emoji = face.has_color(glyph.id)});
        line.width += glyph.advance * scale;
        // `index` is a byte offset into the whole text. The tab's own advance, just added, is
        // overwritten: the next glyph begins at the stop after the tab's position.
        if (text[glyph.index] == '\t')
          line.width = next_tab_stop(shaped.back().position.x, font_size);
      }
    });
    start = end;
  }
  return line;
}

// ---- Pixels ----

base::Result<text::GlyphImage> DirectWriteTextSystem::draw_color(const RenderGlyphParams& glyph) {
  const FontFace& face = *font(glyph.font_id).face;
  float size = glyph.font_size * glyph.scale_factor;
  if (auto picture = text::draw_color_picture(face, glyph.glyph_id.value, size)) return picture;

  std::vector<ColorGlyphPainter::Layer> layers;
  for (const text::ColorLayer& layer : face.color_layers(glyph.glyph_id.value)) {
    GlyphImage coverage =
        TRY(text::draw_glyph(face, layer.glyph, {.size = size, .fit_to_rows = false}));
    // A layer without ink must not widen the box that is computed below.
    if (coverage.pixels.empty()) continue;
    layers.push_back({std::move(coverage), {layer.red, layer.green, layer.blue, layer.alpha}});
  }
  if (layers.empty()) return base::fail(base::ErrorKind::NotFound, "the glyph has no colours");

  // The smallest box around the layers. Lefts of -1 and 3 with widths of 10 and 8 end at 9 and 11,
  // so the glyph lies at -1 and is 12 wide. The extreme starting values are replaced, because
  // there is at least one layer.
  GlyphImage image{.left = INT32_MAX, .top = INT32_MAX};
  int32_t right = INT32_MIN;
  int32_t bottom = INT32_MIN;
  for (const auto& [coverage, color] : layers) {
    image.left = std::min(image.left, coverage.left);
    image.top = std::min(image.top, coverage.top);
    right = std::max(right, coverage.left + coverage.width);
    bottom = std::max(bottom, coverage.top + coverage.height);
  }
  image.width = right - image.left;
  image.height = bottom - image.top;
  // `paint_black` assigns the pixels anew, so what a failed `paint` has left in them doesn't
  // matter.
  if (!color_painter_ || !color_painter_->paint(layers, image)) paint_black(layers, image);
  return image;
}

base::Result<text::GlyphImage> DirectWriteTextSystem::draw(const RenderGlyphParams& glyph) {
  if (glyph.is_emoji) {
    if (auto image = draw_color(glyph)) return image;
  }
  // Reached by emojis too, when they can't be drawn in colour. The variant counts quarters of a
  // pixel: 3 gives an x of 0.75.
  auto image = text::draw_glyph(*font(glyph.font_id).face, glyph.glyph_id.value,
                                {.size = glyph.font_size * glyph.scale_factor,
                                 .x = static_cast<float>(glyph.subpixel_variant_x) / 4,
                                 .fit_to_rows = glyph.rendering_mode != 2});
  if (!image || !glyph.is_emoji) return image;
  std::vector<uint8_t> black;
  // An emoji's picture has four bytes per pixel, so each byte of coverage becomes the alpha of a
  // black pixel.
  for (uint8_t alpha : image->pixels) black.insert(black.end(), {0, 0, 0, alpha});
  image->pixels = std::move(black);
  return image;
}

base::Result<> DirectWriteTextSystem::draw_last(const RenderGlyphParams& glyph) {
  // The pixels are part of the test because `rasterize_glyph` takes them away and `recover` drops
  // them: the same glyph must then be drawn again.
  if (glyph == last_glyph_ && !last_image_.pixels.empty()) return {};
  // A failure returns before the assignment, so the old image and `last_glyph_` still belong
  // together.
  last_image_ = TRY(draw(glyph));
  last_glyph_ = glyph;
  return {};
}

base::Result<DeviceBounds> DirectWriteTextSystem::glyph_raster_bounds(
    const RenderGlyphParams& glyph) {
  std::lock_guard lock(lock_);
  TRY(draw_last(glyph));
  return DeviceBounds{{last_image_.left, last_image_.top}, {last_image_.width, last_image_.height}};
}

base::Result<GlyphPicture> DirectWriteTextSystem::rasterize_glyph(
    const RenderGlyphParams& glyph, const DeviceBounds& raster_bounds) {
  if (raster_bounds.is_empty())
    return base::fail(base::ErrorKind::InvalidData, "glyph bounds are empty");
  std::lock_guard lock(lock_);
  TRY(draw_last(glyph));
  // The picture joins the caller's size with the pixels drawn here, so the two must agree.
  if (raster_bounds.size != DeviceSize{last_image_.width, last_image_.height})
    return base::fail(base::ErrorKind::InvalidData, "the bounds are another glyph's");
  return GlyphPicture{raster_bounds.size, std::exchange(last_image_.pixels, {})};
}

// The painter is made outside the lock, so text can be laid out and drawn during the attempts.
// They can hold up the calling thread for five waits of 100 ms, half a second, besides the work
// itself. When the fifth fails too, a former painter stays in place.
void DirectWriteTextSystem::recover(const GpuDevices& device) {
  for (int attempt = 0; attempt < 5; ++attempt) {
    auto painter = ColorGlyphPainter::create(device);
    if (painter) {
      std::lock_guard lock(lock_);
      color_painter_ = *std::move(painter);
      last_image_ = {};  // it may be black
      return;
    }
    log_error("Recreating GPU state for DirectWrite: {}", painter.error().text);
    std::this_thread::sleep_for(100ms);
  }
  log_error("Failed to recreate GPU state for DirectWrite after multiple attempts.");
}

}  // namespace vantor
