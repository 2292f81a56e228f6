/*
 * Fills the frame around a sheet's content: bands above and below, margins at the sides. With a
 * tint on glass, GlassPainter works in device pixels and lets the content's colour fade into the
 * frame, pixel row by row and column by column. Otherwise paint_bands() fills four plain bands
 * with their lines, to which a Glow may add its own. Both begin with the same inner bounds, and
 * both take a band higher than the side inset for one with a bar in it.
 */
#include "corvel/chrome/glass_fill.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <limits>

#include "corvel/chrome/glow.h"

namespace corvel {

using vantor::Bounds;
using vantor::Hsla;
using vantor::Rgba;
using vantor::total_less;

namespace {

// ---- Colours ----

Hsla with_alpha(Hsla color, float alpha) {
  color.alpha = alpha;
  return color;
}

/// How dense the glass is in the margins, and in a band that is no higher than they are wide.
float side_alpha(const Material& material) {
  return material.dark ? 0.35f : 0.30f;
}
/// How dense it is in a higher band, which has something in it.
float bar_alpha(const Material& material) {
  return material.dark ? 0.86f : 0.62f;
}

/// From `other` at 0 to `color` at 1, as light would mix.
Rgba mix(const Rgba& other, const Rgba& color, float share) {
  // Colours are weighted by their alpha, so that a nearly clear one adds little. With alphas of
  // 0.95 for `color` and 0.35 for `other`, a share of 0.5 gives weights of 0.475 and 0.175, an
  // alpha of 0.65 and about 73% of `color`.
  float of_color = share * color.alpha;
  float of_other = (1 - share) * other.alpha;
  float alpha = of_color + of_other;
  // Two clear colours would otherwise lead to a division by zero.
  if (alpha <= 0) return {};
  auto channel = [&](float a, float b) { return (of_color * a + of_other * b) / alpha; };
  return {channel(color.red, other.red), channel(color.green, other.green),
          channel(color.blue, other.blue), alpha};
}

/// How much of the content's colour is left `step` of `count` pixels away from it: from 1 to 0.
float fade_quintic(int step, int count) {
  // Step 0 gives 1 and step `count` would give 0; half way it is still 0.6875. Callers loop below
  // `count`, so a count of 0 never gets here.
  float x = static_cast<float>(step) / static_cast<float>(count);
  return 1 - 2 * x * x + 4 * x * x * x - 7 * x * x * x * x + 4 * x * x * x * x * x;
}
float fade_smoothstep(int step, int count) {
  // Symmetric, unlike the curve above: half way it gives 0.5.
  float t = 1 - static_cast<float>(step) / static_cast<float>(count);
  return t * t * (3 - 2 * t);
}

// ---- Places ----

/// The nearest whole number. What is no number is 0.
int32_t whole(float value) {
  // A double holds the limits of int32_t exactly, which a float doesn't. Clamping before the cast
  // matters because converting a value out of range is undefined, as it is for NaN.
  constexpr double most = std::numeric_limits<int32_t>::max();
  if (std::isnan(value)) return 0;
  return static_cast<int32_t>(std::clamp(std::round(double{value}), -most - 1, most));
}

/// What is left for the content.
Bounds inner_bounds(const Bounds& bounds, const SheetInsets& insets) {
  // Negative insets and NaN both fail the comparison and count as 0.
  auto usable = [](float inset) { return inset > 0 ? inset : 0; };
  vantor::Size size = bounds.size;
  // Left and top are served first, right and bottom get what remains, so the result never turns
  // inside out. With a width of 10 and a side inset of 8, the left takes 8, the right 2, and the
  // content is left with none.
  float left = vantor::total_min(size.width, usable(insets.side));
  float top = vantor::total_min(size.height, usable(insets.top));
  float room_x = vantor::total_max(size.width - left, 0);
  float room_y = vantor::total_max(size.height - top, 0);
  float right = vantor::total_min(room_x, usable(insets.side));
  float bottom = vantor::total_min(room_y, usable(insets.bottom));
  return Bounds::from_corners(bounds.origin + vantor::Point{left, top},
                              bounds.far_corner() - vantor::Point{right, bottom});
}

/// A place in device pixels.
struct Box {
  int32_t left, top, right, bottom;

  // Edges are rounded, not sizes, so two bounds that share an edge still share it in pixels,
  // without a gap or an overlap.
  static Box of(const Bounds& bounds, float scale) {
    return {whole(bounds.left() * scale), whole(bounds.top() * scale),
            whole(bounds.right() * scale), whole(bounds.bottom() * scale)};
  }
  bool is_empty() const { return right <= left || bottom <= top; }
  bool contains(int32_t x, int32_t y) const {
    // The far edges are outside, so a pixel on a common edge belongs to one box only.
    return x >= left && x < right && y >= top && y < bottom;
  }
};

// ---- Glass ----

class GlassPainter {
 public:
  GlassPainter(const Bounds& bounds, const Bounds& inner, const Material& material,
               const GlassTint& tint, vantor::Window& window)
      : window_(window),
        scale_(window.scale_factor()),
        outer_(Box::of(bounds, scale_)),
        inner_(Box::of(inner, scale_)),
        side_(with_alpha(material.surface(), side_alpha(material)).to_rgba()),
        bar_(with_alpha(material.surface(), bar_alpha(material)).to_rgba()) {
    // A single colour counts as the content's own and makes the edge at a bar sharp. With regions,
    // the material's surface stands in wherever neither region reaches; any other tint uses the
    // surface at a fixed density.
    if (auto* color = std::get_if<GlassTint::Color>(&tint.kind)) {
      content_ = color->color.to_rgba();
      has_own_color_ = true;
    } else if (auto* regions = std::get_if<GlassTint::Regions>(&tint.kind)) {
      content_ = material.surface().to_rgba();
      for (const auto& region : {regions->first, regions->second}) {
        if (region)
          regions_[region_count_++] = {Box::of(region->bounds, scale_), region->color.to_rgba()};
      }
    } else {
      content_ = with_alpha(material.surface(), material.dark ? 0.95f : 0.9f).to_rgba();
    }
  }

  void paint(bool has_bar_above, bool has_bar_below) {
    if (inner_.is_empty()) return;
    // The fade is no wider than the narrower margin, and at most 11 logical pixels: at a scale of
    // 2 with margins of 8 and 30 device pixels it is 8, not 22. It must be known before
    // paint_edge(), which paints margins too.
    fade_ = std::max(
        0, std::min({inner_.left - outer_.left, outer_.right - inner_.right, whole(11 * scale_)}));
    // Rows that paint_edge() has already painted beside the content are left out below. The glass
    // is translucent, and painting them twice would make them denser.
    int32_t top = inner_.top + paint_edge(Edge::Top, has_bar_above);
    int32_t bottom = inner_.bottom - paint_edge(Edge::Bottom, has_bar_below);
    for_each_piece(top, bottom, &Box::top, &Box::bottom,
                   [&](int32_t start, int32_t end) { paint_margins(start, end, side_, 1); });
  }

 private:
  enum class Edge { Top, Bottom };
  struct Region {
    Box box;
    Rgba color;
  };

  Rgba content_at(int32_t x, int32_t y) const {
    // Rows above and below the content take the colour of its nearest row. The clamp needs a
    // content that isn't empty, which paint() has checked.
    y = std::clamp(y, inner_.top, inner_.bottom - 1);
    for (size_t i = 0; i < region_count_; ++i) {
      if (regions_[i].box.contains(x, y)) return regions_[i].color;
    }
    return content_;
  }

  void fill(int32_t left, int32_t top, int32_t right, int32_t bottom, const Rgba& color) {
    if (right <= left || bottom <= top) return;
    // Places are whole device pixels until here; the window takes logical ones.
    auto logical = [&](int32_t x, int32_t y) {
      return vantor::Point{static_cast<float>(x) / scale_, static_cast<float>(y) / scale_};
    };
    window_.insert_quad(
        vantor::fill(Bounds::from_corners(logical(left, top), logical(right, bottom)), color));
  }

  /// Calls `f(start, end)` for what lies between the edges of the regions.
  template <class F>
  void for_each_piece(int32_t start, int32_t end, int32_t Box::*near, int32_t Box::*far, F f) {
    // Room for two edges of each of two regions, and for `end`.
    std::array<int32_t, 5> ends;
    size_t count = 0;
    for (size_t i = 0; i < region_count_; ++i) {
      ends[count++] = regions_[i].box.*near;
      ends[count++] = regions_[i].box.*far;
    }
    ends[count++] = end;
    std::sort(ends.begin(), ends.begin() + count);
    for (size_t i = 0; i < count && start < end; ++i) {
      // Skips edges before the start and repeated ones. From 0 to 100 with regions at 20 to 60 and
      // 60 to 150, the sorted ends 20, 60, 60, 100, 150 give the pieces 0 to 20, 20 to 60 and 60
      // to 100.
      if (ends[i] <= start) continue;
      int32_t piece_end = std::min(ends[i], end);
      f(start, piece_end);
      start = piece_end;
    }
  }

  /// Rows at the left and right of the content, which shines into them.
  void paint_margins(int32_t top, int32_t bottom, const Rgba& color, float strength) {
    // The part beyond the fade is one quad at each side; the columns that fade follow one by one
    // and don't overlap it.
    fill(outer_.left, top, inner_.left - fade_, bottom, color);
    fill(inner_.right + fade_, top, outer_.right, bottom, color);
    // The content's colour is read at the top row only, so callers pass a single row or a piece
    // that crosses no region's edge.
    const Rgba left = content_at(inner_.left, top);
    // One less, because the right edge itself is already outside the content.
    const Rgba right = content_at(inner_.right - 1, top);
    for (int i = 0; i < fade_; ++i) {
      // The column next to the content has the full strength. In the rows of a band `strength` is
      // below 1 further out, so towards the corners both fades multiply.
      float share = fade_quintic(i, fade_) * strength;
      int32_t x = inner_.left - 1 - i;
      fill(x, top, x + 1, bottom, mix(color, left, share));
      x = inner_.right + i;
      fill(x, top, x + 1, bottom, mix(color, right, share));
    }
  }

  /// One row above or below the content, which shines into it.
  void paint_fading_row(int32_t row, const Rgba& color, float strength) {
    if (strength == 0) return fill(outer_.left, row, outer_.right, row + 1, color);
    // A row is split where regions meet, so that each part takes the colour of the content nearest
    // to it.
    for_each_piece(inner_.left, inner_.right, &Box::left, &Box::right,
                   [&](int32_t start, int32_t end) {
                     fill(start, row, end, row + 1, mix(color, content_at(start, row), strength));
                   });
    paint_margins(row, row + 1, color, strength);
  }

  /// Paints a band, and with a bar in it also the rows beside the content in which its density
  /// fades into that of the margins. Gives how many rows that are.
  int32_t paint_edge(Edge edge, bool has_bar) {
    const bool is_top = edge == Edge::Top;
    const Rgba& color = has_bar ? bar_ : side_;
    const int32_t height =
        std::max(0, is_top ? inner_.top - outer_.top : outer_.bottom - inner_.bottom);
    // The colour of a terminal ends sharply at a bar.
    const bool is_sharp = has_own_color_ && has_bar;
    // At most 11 logical pixels fade, or 2 where the edge is sharp, and never more than the band
    // has.
    const int32_t fading =
        std::min(is_sharp ? static_cast<int32_t>(2 * scale_) : whole(11 * scale_), height);
    // The plain part of the band stops where the fading rows begin, so no pixel is filled twice.
    if (is_top) {
      fill(outer_.left, outer_.top, outer_.right, inner_.top - fading, color);
    } else {
      fill(outer_.left, inner_.bottom + fading, outer_.right, outer_.bottom, color);
    }
    for (int i = 0; i < fading; ++i) {
      float strength = is_sharp ? fade_smoothstep(i, fading) : fade_quintic(i, fading);
      // Row 0 touches the content, and the rows go outwards from there.
      paint_fading_row(is_top ? inner_.top - 1 - i : inner_.bottom + i, color, strength);
    }
    if (!has_bar) return 0;

    // Half the content's height at most, so that the rows from the top and those from the bottom
    // never meet.
    const int32_t passing = std::min(whole(10 * scale_), (inner_.bottom - inner_.top) / 2);
    for (int i = 0; i < passing; ++i) {
      Rgba between = side_;
      // Starts at the bar's density beside the band and falls to that of the margins. In dark
      // glass it goes from 0.86 to 0.35, with 0.605 half way.
      between.alpha += (bar_.alpha - side_.alpha) * fade_smoothstep(i, passing);
      int32_t row = is_top ? inner_.top + i : inner_.bottom - 1 - i;
      paint_margins(row, row + 1, between, 1);
    }
    return passing;
  }

  vantor::Window& window_;
  const float scale_;
  const Box outer_;
  const Box inner_;
  const Rgba side_;
  const Rgba bar_;
  Rgba content_;
  bool has_own_color_ = false;
  std::array<Region, 2> regions_;
  size_t region_count_ = 0;
  /// How many columns beside the content it shines into.
  int32_t fade_ = 0;
};

// ---- Plain bands ----

/// `glow` may be null.
void paint_bands(const Bounds& bounds, const Bounds& inner, const SheetInsets& insets,
                 const Material& material, const Glow* glow, vantor::Window& window) {
  const bool has_bar_above = total_less(insets.side, insets.top);
  const bool has_bar_below = total_less(insets.side, insets.bottom);
  // Of windows side by side one sees at once which has the keys.
  const bool is_dimmed = !window.is_active() && !material.solid;
  auto paint = [&](vantor::Point near, vantor::Point far, float alpha_on_glass) {
    Bounds band = Bounds::from_corners(near, far);
    if (band.is_empty()) return;
    Hsla color = material.surface();
    // Only glass is translucent here; other materials keep the alpha of their surface.
    if (material.glass) color.alpha = alpha_on_glass;
    if (is_dimmed) color.lightness *= material.dark ? 0.55f : 0.92f;
    window.insert_quad(vantor::fill(band, color));
  };
  const float side = side_alpha(material);
  const float bar = bar_alpha(material);
  // The bands above and below take the full width and the side ones only the height between them,
  // so corners aren't painted twice.
  paint(bounds.origin, {bounds.right(), inner.top()}, has_bar_above ? bar : side);
  paint({bounds.left(), inner.bottom()}, bounds.far_corner(), has_bar_below ? bar : side);
  paint({bounds.left(), inner.top()}, {inner.left(), inner.bottom()}, side);
  paint({inner.right(), inner.top()}, {bounds.right(), inner.bottom()}, side);
  if (material.solid) return;

  if (glow) glow->paint_lines(window);

  // One device pixel in logical units, for hairlines at any scale.
  const float pixel = 1 / window.scale_factor();
  const auto [width, height] = bounds.size;
  auto paint_line = [&](float y, const Hsla& color) {
    window.insert_quad(vantor::fill({{bounds.left(), y}, {width, pixel}}, color));
  };
  // The bright line at the top edge is left out where the frame is too thin or too low to carry
  // it.
  if (insets.top >= 3 * pixel && insets.side >= 3 * pixel && width > pixel &&
      height >= insets.top + insets.side)
    paint_line(bounds.top(), material.sheen().scale_alpha(material.dark ? 0.35f : 0.75f));
  // With a glow there are no dividers at the bars; the line at the top edge stays.
  if (glow) return;
  // Each divider lies inside its band, at the edge towards the content. With a top inset of 40 at
  // a scale of 2 the line starts at 39.5 and ends where the content begins.
  if (has_bar_above && insets.top > pixel)
    paint_line(bounds.top() + insets.top - pixel, material.divider());
  if (has_bar_below && height > insets.top + insets.bottom)
    paint_line(bounds.bottom() - insets.bottom, material.divider());
}

}  // namespace

void paint_glass_fill(const Bounds& bounds, const SheetInsets& insets, const Material& material,
                      const std::optional<GlassTint>& tint, vantor::Window& window) {
  const Bounds inner = inner_bounds(bounds, insets);
  // Without a tint, on a solid material or with no room for content, nothing shines into the frame
  // and the plain bands do.
  const bool is_framed = tint && !material.solid && !inner.is_empty();
  // A glow is for a single colour on a material that is neither glass nor solid. Regions there get
  // plain bands.
  std::optional<Glow> glow;
  if (auto* color = tint ? std::get_if<GlassTint::Color>(&tint->kind) : nullptr;
      color && is_framed && !material.glass)
    glow.emplace(inner, insets, color->color, window.scale_factor());

  window.scene().push_layer();
  if (is_framed && material.glass) {
    GlassPainter(bounds, inner, material, *tint, window)
        .paint(total_less(insets.side, insets.top), total_less(insets.side, insets.bottom));
  } else {
    paint_bands(bounds, inner, insets, material, glow ? &*glow : nullptr, window);
  }
  window.scene().pop_layer();
  // Painted after the layer is closed, so the corners don't belong to it.
  if (glow) glow->paint_corners(window);
}

}  // namespace corvel
