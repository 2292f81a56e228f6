/*
 * Turns a drawn scene into lines of text that a test can compare. `describe` walks the batches in
 * order and visits each with one `SceneWriter`, whose overloads append to a shared `text`, so the
 * same writer must serve the whole walk. Glyphs reach it only as tiles of the atlas, so it first
 * builds a table from tile to character, and needs the atlas the scene was drawn with.
 */
#include "vantor/elements/fake/scene_text.h"

#include <fmt/format.h>

#include <cmath>
#include <span>
#include <unordered_map>

#include "base/utf8.h"

namespace vantor {
namespace {

// Each part is scaled to 255 and rounded, so 0.5 gives 127.5 and then `80`. The alpha follows as a
// percentage only when it isn't exactly 1.
std::string color_text(const Hsla& color) {
  Rgba rgba = color.to_rgba();
  auto byte = [](float part) { return static_cast<int>(std::lround(part * 255)); };
  std::string text =
      fmt::format("#{:02x}{:02x}{:02x}", byte(rgba.red), byte(rgba.green), byte(rgba.blue));
  return rgba.alpha == 1 ? text : text + fmt::format(" {}%", std::lround(rgba.alpha * 100));
}

std::string background_text(const Background& background) {
  if (background.kind == BackgroundKind::LinearGradient) {
    return fmt::format("{} to {}", color_text(background.colors[0].color),
                       color_text(background.colors[1].color));
  }
  const char* pattern = background.kind == BackgroundKind::Solid ? "" : " pattern";
  return color_text(background.solid) + pattern;
}

std::string box_text(const Bounds& bounds) {
  auto number = [](float value) { return std::round(value * 100) / 100; };
  return fmt::format("{},{} {}x{}", number(bounds.left()), number(bounds.top()),
                     number(bounds.size.width), number(bounds.size.height));
}

class SceneWriter {
 public:
  explicit SceneWriter(const FakeAtlas& atlas) {
    for (const auto& [key, tile] : atlas.tiles) {
      // The glyph ids of the fake atlas are taken as the characters themselves.
      if (auto* glyph = std::get_if<RenderGlyphParams>(&key))
        characters_[tile.tile_id] = glyph->glyph_id.value;
    }
  }

  void operator()(std::span<const Quad> quads) {
    for (const Quad& quad : quads) {
      // One border width other than zero makes it a border, and then its background isn't told.
      bool bordered = quad.border_widths != Edges();
      add(bordered ? "border" : "quad", quad,
          " " + (bordered ? color_text(quad.border_color) : background_text(quad.background)));
    }
  }
  void operator()(std::span<const Shadow> shadows) {
    for (const Shadow& shadow : shadows) add("shadow", shadow);
  }
  void operator()(std::span<const Underline> underlines) {
    for (const Underline& underline : underlines) add("line", underline);
  }
  void operator()(std::span<const PolychromeSprite> images) {
    for (const PolychromeSprite& image : images) add("image", image);
  }
  void operator()(std::span<const Path* const> paths) {
    for (const Path* path : paths) add("path", *path);
  }
  void operator()(std::span<const Surface> surfaces) {
    for (const Surface& surface : surfaces) add("surface", surface);
  }
  void operator()(const Mesh* mesh) { add("mesh", *mesh); }
  void operator()(const PostRegion* region) { text += "glass " + box_text(region->bounds) + '\n'; }
  /// Glyphs that follow each other on a base line are a text.
  void operator()(std::span<const MonochromeSprite> glyphs) {
    const Bounds* last = nullptr;
    for (const MonochromeSprite& glyph : glyphs) {
      const Bounds& bounds = glyph.bounds;
      float gap = last ? bounds.left() - last->right() : 0;
      // After a glyph 10 wide, a gap of 1 joins the next one to the word, a gap of 5 gives a space
      // and a gap of 21 starts a new text, as does another base line.
      if (!last || bounds.bottom() != last->bottom() || std::abs(gap) > 2 * last->size.width) {
        text += fmt::format("{}text {},{} ", last ? "\n" : "", bounds.left(), bounds.bottom());
      } else if (gap > 1) {
        text += ' ';
      }
      base::append_char(text, characters_[glyph.tile.tile_id]);
      last = &bounds;
    }
    text += '\n';
  }

  std::string text;

 private:
  void add(const char* kind, const auto& shape, std::string_view more = "") {
    std::string whole = box_text(shape.bounds);
    // What the mask cuts off shows as `0,0 200x20 of which 0,0 100x20`. The rounded texts are
    // compared, so a cut that rounding hides isn't told.
    std::string seen = box_text(shape.bounds.intersect(shape.content_mask));
    if (seen != whole) whole += " of which " + seen;
    text += fmt::format("{} {}{}\n", kind, whole, more);
  }

  std::unordered_map<uint32_t, char32_t> characters_;
};

}  // namespace

std::string describe(const Scene& scene, const FakeAtlas& atlas) {
  SceneWriter writer(atlas);
  SceneBatches batches = scene.batches();
  while (std::optional<SceneBatch> batch = batches.next()) std::visit(writer, *batch);
  // A plain return would copy the member.
  return std::move(writer.text);
}

}  // namespace vantor
