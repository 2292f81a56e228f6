/*
 * Places the caret for one frame and lets it glide from cell to cell. caret_geometry first brings
 * from_, target_ and start_ up to date, then reads the place at `now` from them, so a glide needs
 * a call for each of its frames.
 */
#include "corvel/screen/caret.h"

#include <algorithm>
#include <chrono>
#include <cmath>

namespace corvel {
namespace {

using vantor::Point;

constexpr std::chrono::duration<float> time_to_glide{0.07f};
constexpr float width = 2;

Point on_whole_pixels(Point point, float scale) {
  return {std::round(point.x * scale) / scale, std::round(point.y * scale) / scale};
}

}  // namespace

bool CaretMotion::is_on_the_way(vantor::Instant now) const {
  return from_ != target_ && now - start_ < time_to_glide;
}

/// Fast at first, and slower towards its target.
Point CaretMotion::position(vantor::Instant now) const {
  // Past its time the parabola would turn back: at 2 it gives 0 again.
  if (!is_on_the_way(now)) return target_;
  float time = (now - start_) / time_to_glide;
  return from_ + (target_ - from_) * ((2 - time) * time);
}

std::optional<Caret> CaretMotion::caret_geometry(const headless::ScreenCursor& cursor,
                                                 const CellMetrics& metrics, Rgb default_color,
                                                 vantor::Instant now, bool is_smooth) {
  vantor::Bounds cell;
  if (cursor.is_visible()) cell = cell_bounds(metrics, {*cursor.row, cursor.column});
  if (cell.is_empty()) {
    stop();
    return std::nullopt;
  }

  // An empty metrics_, as after stop(), differs too, so a first caret doesn't glide.
  if (metrics_ != metrics) {
    // The cells themselves have moved.
    metrics_ = metrics;
    from_ = target_ = cell.origin;
  } else if (target_ != cell.origin) {
    // Has to come before target_ and start_ change, as position() reads both.
    from_ = is_smooth ? position(now) : cell.origin;
    target_ = cell.origin;
    start_ = now;
  }
  bool is_moving = is_smooth && is_on_the_way(now);
  if (!is_moving) from_ = target_;

  // At scale 20 the wanted 40 pixels become the cell's 10.
  float pixels =
      std::clamp(std::round(metrics.scale * width), 1.0f, static_cast<float>(metrics.cell_width));
  return Caret{.bounds = {is_moving ? on_whole_pixels(position(now), metrics.scale) : target_,
                          {pixels / metrics.scale, cell.size.height}},
               .color = cursor.color.value_or(default_color),
               .is_moving = is_moving};
}

}  // namespace corvel
