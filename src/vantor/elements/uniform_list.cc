/*
 * Lays out a list whose rows all have the same height, building just the rows in sight and one
 * more to measure. `request_layout` measures a row, and `measure` multiplies its height by the
 * count. `prepaint` may measure again at the real width, answers a scroll request from the handle,
 * and has `place_rows` build the visible rows into `content_`, which `paint` then draws. The steps
 * depend on this order, because `item_size_` and `content_` carry the results from one to the
 * next.
 */
#include "vantor/elements/uniform_list.h"

#include <algorithm>
#include <cmath>

namespace vantor {
namespace {

/// A value as the number of a row: 0 where it is below, `count` where it lies behind the end.
size_t row_number(double value, size_t count) {
  // Written this way round, the test also catches NaN. Both limits come before the cast, which is
  // undefined for values that a size_t can't hold. With 10 rows, -2.5 gives 0, 3.7 gives 3 and 12
  // gives 10.
  if (!(value > 0)) return 0;
  return value >= static_cast<double>(count) ? count : static_cast<size_t>(value);
}

// The padding stays inside, so rows can scroll through it and are cut off only at the border.
Bounds inside_border(const Bounds& bounds, const Style& style, const Window& window) {
  Edges border = in_pixels(style.border_widths, window.rem_size());
  return Bounds::from_corners(bounds.origin + Point{border.left, border.top},
                              bounds.far_corner() - Point{border.right, border.bottom});
}

}  // namespace

Size UniformList::measure_one(std::optional<float> width, Window& window, App& app) {
  if (count_ == 0) return {};
  // A measured row beyond the end falls back to the last one, so a list that has shrunk can still
  // be measured.
  size_t row = std::min(measured_item_, count_ - 1);
  ArenaList<AnyElement> rows;
  // This row serves for measuring alone; `place_rows` builds the ones that are drawn anew.
  render_(ListRows(row, row + 1, rows), window, app);
  if (rows.empty()) return {};
  Scoped path = window.enter_row(*rows.begin(), row);
  Available across = width ? Available::exactly(*width) : Available::min_content();
  return (*rows.begin()).layout_as_root({across, Available::min_content()}, window, app);
}

LayoutId UniformList::request_layout(Window& window, App& app) {
  return interactivity_.request_layout(path(), window, app, [&](const Style& style) {
    // Has to be set before the layout is requested, as `measure` reads it.
    item_size_ = measure_one({}, window, app);
    return window.request_measured_layout(style, *this);
  });
}

Size UniformList::measure(const layout::MeasureRequest& request, Window&, App&) {
  float content = static_cast<float>(count_) * item_size_.height;
  auto exactly = [](Available available) {
    return available.kind == Available::Kind::Pixels ? std::optional(available.pixels)
                                                     : std::nullopt;
  };
  std::optional<float> width = request.known_width;
  if (!width) width = exactly(request.available.width);
  // The height is that of the content, up to an exact height on offer: with 300 available, 5 rows
  // of 20 take 100 and 50 rows take 300.
  return {width.value_or(item_size_.width),
          std::min(exactly(request.available.height).value_or(content), content)};
}

void UniformList::prepaint(const Bounds& bounds, Window& window, App& app) {
  const Style& style = interactivity_.style();
  Edges padding = in_pixels(style.padding, window.rem_size(), bounds.size);
  Bounds inside = inside_border(bounds, style, window);
  float room = inside.size.width - padding.left - padding.right;
  // Where rows may be wider than the list, they keep the width that their content asked for.
  if (!scrolls_horizontally_) item_size_ = measure_one(room, window, app);
  Size content{scrolls_horizontally_ ? std::max(room, item_size_.width) : room,
               static_cast<float>(count_) * item_size_.height};
  if (handle_) handle_->state_->last_item_size = {{room, inside.size.height}, content};
  interactivity_.prepaint(bounds, content, window, [&](Point offset) {
    // A request is answered even where there is nothing to scroll to.
    carry_out_request(padding, inside.size.height, offset);
    // `place_rows` divides by the height of a row, so a row without height must not get there.
    if (count_ > 0 && item_size_.height > 0) place_rows(inside, padding, offset, window, app);
  });
}

void UniformList::carry_out_request(const Edges& padding, float height, Point& offset) {
  if (!handle_) return;
  // Taking the request out makes sure that it is answered once; in an empty list it is dropped.
  auto request = std::exchange(handle_->state_->request, std::nullopt);
  if (!request || count_ == 0) return;
  size_t row = std::min(request->index, count_ - 1);
  // In a flipped list row 0 stands last: of 10 rows it has place 9.
  if (handle_->state_->flipped) row = count_ - 1 - row;

  const float item = item_size_.height;
  const float top = padding.top + static_cast<float>(row) * item;
  const float bottom = top + item;
  const float above = static_cast<float>(request->rows_above) * item;
  const float before = offset.y;
  // The shortest way to where it can be seen ...
  bool revealed = true;
  // Offsets are negative when scrolled down. Take rows of 20, a height of 100, no padding and an
  // offset of -200, which shows rows 10 to 14. Row 5 begins at 100, above the 200 in view, and the
  // offset becomes -100. Row 20 ends at 420, below 300, and it becomes 100 - 420 = -320.
  if (top < padding.top - before + above) {
    offset.y = padding.top + above - top;
  } else if (bottom > height - before - padding.bottom) {
    offset.y = height - bottom - padding.bottom;
  } else {
    revealed = false;
  }
  // ... unless it has to come to a certain place.
  bool was_outside = top < above - before || bottom > height - before;
  // A row that was already in view is left where the shortest way put it, unless the request is
  // strict.
  if (request->strict || (revealed && was_outside)) {
    float target = 0;
    switch (request->strategy) {
      case ScrollStrategy::Top: target = top - above; break;
      // With the same numbers, row 20 gives 400 + 10 - 50 = 360 and stands from 40 to 60 in the
      // list.
      case ScrollStrategy::Center: target = top + item / 2 - (above + (height - above) / 2); break;
      case ScrollStrategy::Bottom: target = bottom - height + above; break;
    }
    float content = static_cast<float>(count_) * item + padding.top + padding.bottom;
    // Keeps the end of the content from leaving the bottom edge: 1000 of content in a height of
    // 100 scrolls to -900 at most. The outer `max` comes last, so content shorter than the list
    // ends at 0.
    offset.y = -std::max(0.0f, std::min(target, content - height));
  }
  // `offset` serves the rows of this frame; the handle needs the same value for the next ones.
  handle_->state_->base.set_offset(offset);
}

void UniformList::place_rows(const Bounds& inside, const Edges& padding, Point offset,
                             Window& window, App& app) {
  const float item = item_size_.height;
  // A million rows reach further than a float counts pixels.
  const double scrolled = -offset.y;
  // Rows cut by an edge count as seen: scrolled by 50 in a height of 100, rows of 20 give 2.5 and
  // 7.5, so places 2 to 7 are built.
  const size_t first = row_number(std::floor((scrolled - padding.top) / item), count_);
  const size_t end = row_number(std::ceil((scrolled + inside.size.height) / item), count_);
  const bool flipped = handle_ && handle_->state_->flipped;
  // Places count from the top, rows in the caller's order. Of 20 rows, places 2 to 7 are rows 12
  // to 17 when flipped, and row 12 stands at place 7.
  const size_t first_row = flipped ? count_ - end : first;
  const size_t end_row = flipped ? count_ - first : end;
  const Point origin = inside.origin + Point{padding.left + offset.x, padding.top + offset.y};
  const float room = inside.size.width - padding.left - padding.right;
  // Rows reach to the edge of the list wherever it is scrolled to.
  const float width = scrolls_horizontally_ ? room + std::abs(offset.x) : room;

  Scoped clip = window.clip_to(inside);
  ArenaList<AnyElement> rows;
  render_(ListRows(first_row, end_row, rows), window, app);
  // The elements are numbered in the order they were added, so `render_` has to add them in row
  // order from `first_row` on.
  size_t row = first_row;
  for (const AnyElement& element : rows) {
    Scoped path = window.enter_row(element, row);
    size_t place = flipped ? count_ - 1 - row : row;
    // Subtracted as doubles, so only the small distance from the top becomes a float. Row
    // 1,000,000 of height 20 begins at 20,000,000, where floats no longer hold odd numbers.
    auto top = static_cast<float>(static_cast<double>(place) * item - scrolled);
    element.prepaint_as_root({origin.x, inside.top() + padding.top + top},
                             {Available::exactly(width), Available::exactly(item)}, window, app);
    content_.push_back(element_arena(), element);
    ++row;
  }

  const Bounds place{origin, {room, inside.size.height}};
  for (const auto& decoration : decorations_) {
    // Decorations are told places, not rows, which differ in a flipped list. They are added after
    // the rows and so painted over them.
    AnyElement element = decoration({first, end, place, offset, item, count_}, window, app);
    element.prepaint_as_root(
        place.origin, {Available::exactly(place.size.width), Available::exactly(place.size.height)},
        window, app);
    content_.push_back(element_arena(), element);
  }
}

void UniformList::paint(const Bounds& bounds, Window& window, App& app) {
  interactivity_.paint(bounds, window, app, [&] {
    Scoped clip = window.clip_to(inside_border(bounds, interactivity_.style(), window));
    for (const AnyElement& element : content_) element.paint(window, app);
  });
}

}  // namespace vantor
