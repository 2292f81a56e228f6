/*
 * Paints light that fades with the distance from the content, out of lines one device pixel wide
 * and up to four corner masks. The constructor turns the insets into counts of lines, paint_lines
 * draws them along the content, and paint_corners fills the places between them with the product
 * of both shares.
 */
#include "corvel/chrome/glow.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "vantor/platform/log_error.h"

namespace corvel {

using vantor::Point;

namespace {

/// How much of the light is left, so many lines away from the content.
float share_beside(int away, int count) {
  // The line at the content gets the full colour; of six lines the last keeps 0.5 / 5.5, about
  // 0.09. A count of 1 gives 1, and no caller asks with a count of 0.
  return (static_cast<float>(count - away) - 0.5f) / (static_cast<float>(count) - 0.5f);
}
float share_above(int away, int count) {
  return 1 - static_cast<float>(away) / static_cast<float>(count);
}

// A negative inset gives no lines. At a scale of 1.25 a reach of 6.4 means 8 lines, which the cast
// would cut to 7 if the product came out just below 8.
int line_count(float inset, float reach, float scale) {
  // Whole pixels must survive having been divided by the scale.
  return std::max(0, static_cast<int>(vantor::total_min(inset, reach) * scale + 1.0f / 32));
}
/// How many lines there are above or below the content: fewer in a band that has a bar in it.
int row_count(float inset, float side, float scale) {
  return line_count(inset, vantor::total_less(side, inset) ? 2 : 6, scale);
}

/// Where the lines of both directions would cross.
struct Corner {
  vantor::DeviceSize size;
  bool is_left = false;
  bool is_top = false;

  // Size and position don't overlap in the id as long as the height stays below 2^30. The colour
  // isn't part of it, because the mask holds shares alone and is coloured when it is painted.
  vantor::MaskKey key() const {
    constexpr uint32_t kind = 'g';  // no other masks are of it
    return {.id = static_cast<uint64_t>(size.width) << 32 |
                  static_cast<uint64_t>(size.height) << 2 | (is_left ? 2 : 0) | (is_top ? 1 : 0),
            .kind = kind};
  }
  vantor::AtlasPicture draw() const {
    vantor::AtlasPicture picture{size, {}};
    for (int y = 0; y < size.height; ++y) {
      for (int x = 0; x < size.width; ++x) {
        // The content lies to the right of a left corner and below a top one, so those count
        // backwards. In a top left corner of 6 by 6 the byte at (5, 5) is 255 and the one at (0,
        // 0) is 4.
        const float share = share_beside(is_left ? size.width - 1 - x : x, size.width) *
                            share_above(is_top ? size.height - 1 - y : y, size.height);
        picture.bytes.push_back(static_cast<uint8_t>(std::lround(share * 255)));
      }
    }
    return picture;
  }
};

}  // namespace

// above_ and below_ read beside_, so it must stay declared before them. Without lines beside the
// content there are none above or below it either.
Glow::Glow(const vantor::Bounds& inner, const SheetInsets& insets, const vantor::Hsla& color,
           float scale)
    : inner_(inner),
      color_(color),
      pixel_(1 / scale),
      beside_(line_count(insets.side, snap(6, scale), scale)),
      above_(beside_ > 0 ? row_count(insets.top, insets.side, scale) : 0),
      below_(beside_ > 0 ? row_count(insets.bottom, insets.side, scale) : 0) {}

void Glow::paint_lines(vantor::Window& window) const {
  auto fill = [&](float x, float y, const vantor::Size& size, float share) {
    window.insert_quad(vantor::fill({{x, y}, size}, color_.scale_alpha(share)));
  };
  // Columns are as high as the content and rows as wide, which leaves the corners free for the
  // masks.
  const vantor::Size column{pixel_, inner_.size.height}, row{inner_.size.width, pixel_};
  for (int i = 0; i < beside_; ++i) {
    const float way = static_cast<float>(i) * pixel_, share = share_beside(i, beside_);
    fill(inner_.left() - way - pixel_, inner_.top(), column, share);
    fill(inner_.right() + way, inner_.top(), column, share);
  }
  for (int i = 0; i < above_; ++i)
    fill(inner_.left(), inner_.top() - static_cast<float>(i + 1) * pixel_, row,
         share_above(i, above_));
  for (int i = 0; i < below_; ++i)
    fill(inner_.left(), inner_.bottom() + static_cast<float>(i) * pixel_, row,
         share_above(i, below_));
}

void Glow::paint_corners(vantor::Window& window) const {
  const float left = inner_.left() - static_cast<float>(beside_) * pixel_;
  const float top = inner_.top() - static_cast<float>(above_) * pixel_;
  for (bool is_top : {true, false}) {
    for (bool is_left : {true, false}) {
      const Corner corner{{beside_, is_top ? above_ : below_}, is_left, is_top};
      // The width needs no such test: without columns the constructor leaves no rows.
      if (corner.size.height == 0) continue;
      const Point place{is_left ? left : inner_.right(), is_top ? top : inner_.bottom()};
      vantor::log_error_with_module(window.paint_mask(
          place, corner.key(), color_, [&corner] { return std::optional(corner.draw()); }));
    }
  }
}

}  // namespace corvel
