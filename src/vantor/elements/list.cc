/*
 * Makes, places and draws the rows of a list around a place given as a row and an offset into it.
 * In each frame prepaint lays the rows out from that place, corrects it to what can be shown and
 * leaves the rows in the shared `ListState::Data`, from which paint draws them. Row sizes and the
 * place outlive the frame there. The wheel just moves the place and notifies the view; the next
 * prepaint brings it back into range. So paint relies on a prepaint before it.
 */
#include "vantor/elements/list.h"

#include <algorithm>
#include <ranges>

#include "base/fatal.h"

namespace vantor {
namespace {

// Counts for each line a wheel reports, whatever the text size; `Interactivity::listen_to_wheel`
// takes the line height of the text instead.
constexpr float wheel_line_height = 20;

}  // namespace

// ---- Rows ----

List::Item List::make_row(size_t row, std::optional<float> width, Window& window, App& app) {
  ArenaList<AnyElement> elements;
  {
    Scoped busy(state_->is_making_rows, true);
    render_(ListRows(row, row + 1, elements), window, app);
  }
  // A renderer that adds nothing still gives a row, with an empty element. Of several elements the
  // first is used.
  AnyElement element = elements.empty() ? make_element<EmptyElement>() : *elements.begin();
  Scoped path = window.enter_row(element, row);
  Available across = width ? Available::exactly(*width) : Available::min_content();
  return {row, element, element.layout_as_root({across, Available::min_content()}, window, app)};
}

void List::measure_all(float width, Window& window, App& app) {
  RowSizes& rows = state_->rows;
  std::vector<Size> sizes(rows.count());
  for (size_t row = 0; row < sizes.size(); ++row) {
    // Known sizes are kept: prepaint has forgotten them all if the width changed.
    std::optional<Size> known = rows.size(row);
    sizes[row] = known ? *known : make_row(row, width, window, app).size;
  }
  rows.set(0, sizes);
}

// Starts at the place wanted, fills downwards, then upwards if the end leaves room, and stores the
// place it ended up with. `filled` counts from the start of row `top.item_ix`, so that `filled -
// offset_in_item` is a position below the list's upper edge.
void List::lay_out_rows(float width, float height, Window& window, App& app) {
  ListState::Data& data = *state_;
  RowSizes& rows = data.rows;
  const size_t count = rows.count();
  const float overdraw = data.overdraw;
  ListOffset top = ListState(state_).logical_scroll_top();
  data.items.clear();
  data.sizes.clear();

  // The wheel may have moved the offset to a row further up ...
  while (top.offset_in_item < 0 && top.item_ix > 0)
    top.offset_in_item += make_row(--top.item_ix, width, window, app).size.height;
  // Still negative just when row 0 was reached. Otherwise the loop has found the row: {5, -30}
  // with row 4 at 20 and row 3 at 25 pixels becomes {4, -10} and then {3, 15}.
  top.offset_in_item = std::max(0.0f, top.offset_in_item);

  // Down from the upper edge, until nothing more can be seen.
  float filled = data.padding.top;
  size_t row = top.item_ix;
  for (; row < count; ++row) {
    float place = filled - top.offset_in_item;
    if (place >= height + overdraw) break;
    std::optional<Size> size = rows.size(row);
    // Rows on screen are made in every pass, even when their size is known. Those in the overdraw
    // are made just to be measured.
    if (place < height || !size) {
      Item item = make_row(row, width, window, app);
      float last_height = size ? size->height : 0;
      size = item.size;
      if (row == top.item_ix && top.offset_in_item > 0 && top.offset_in_item >= size->height) {
        // ... or further down. What a row has lost in height isn't taken from the next one.
        float passed = std::max(size->height, last_height);
        // A row that was 50 high and is now 30, with an offset of 60, leaves 10 for the next row,
        // not 30. The row is left out of `filled` and `sizes`, as both begin at `top`.
        top = {row + 1, std::max(0.0f, top.offset_in_item - passed)};
        continue;
      }
      if (place < height) data.items.push_back(item);
    }
    data.sizes.push_back(*size);
    filled += size->height;
  }
  filled += data.padding.bottom;

  // Up, if the end leaves room.
  size_t first = top.item_ix;
  auto add_above = [&](Size size) { data.sizes_above.push_back(size); };
  data.end.reset();
  // All rows are used up and the last one ends above the lower edge or on it.
  if (row == count && filled - top.offset_in_item <= height) {
    while (filled < height && first > 0) {
      Item item = make_row(--first, width, window, app);
      data.items.insert(data.items.begin(), item);
      add_above(item.size);
      filled += item.size.height;
    }
    // The last row now ends at the lower edge. With a height of 100 and 110 filled, 10 pixels of
    // row `first` lie above. If all rows fill just 60, this is -40: aligned to the top it becomes
    // 0, aligned to the bottom it stays and moves the rows down by 40.
    top = {first, filled - height};
    if (data.alignment == ListAlignment::Top) {
      top.offset_in_item = std::max(0.0f, top.offset_in_item);
    } else {
      data.scroll_top.reset();
    }
    data.end = top;
  }
  data.drawn_top = top;
  // An empty `scroll_top` stays empty, so the list keeps standing where its alignment wants it.
  if (data.scroll_top) data.scroll_top = top;

  // A little further up, so that the way there is known.
  for (float above = top.offset_in_item; above < overdraw && first > 0;) {
    std::optional<Size> size = rows.size(--first);
    add_above(size ? *size : make_row(first, width, window, app).size);
    above += data.sizes_above.back().height;
  }

  // The sizes above were collected going up, for example rows 4 and 3, so they are reversed to
  // make `sizes` begin with row `first`, as `rows.set` needs.
  data.sizes.insert(data.sizes.begin(), data.sizes_above.rbegin(), data.sizes_above.rend());
  data.sizes_above.clear();
  rows.set(first, data.sizes);
}

// Appends the row behind those on screen even if it belongs above them; `place_rows` tells it by
// that position.
void List::add_focused_row(float width, Window& window, App& app) {
  for (const auto& [row, handle] : state_->focus_handles) {
    if (!window.contains_focused(handle, app)) continue;
    if (std::ranges::find(state_->items, row, &Item::row) == state_->items.end())
      state_->items.push_back(make_row(row, width, window, app));
    return;
  }
}

// ---- Layout ----

LayoutId List::request_layout(Window& window, App& app) {
  if (sized_by_content_) style_.overflow.y = Overflow::Scroll;
  style_.refine(refinement_);
  if (!sized_by_content_) return window.request_layout(style_);
  Scoped text = window.refine_text_style(style_.text);
  // No more of them than the window could show.
  const float enough = window.viewport_size().height;
  // Rows of 30 pixels in a window of 800 stop after 27, at 810.
  for (size_t row = 0; row < state_->rows.count() && content_size_.height < enough; ++row) {
    Size size = make_row(row, std::nullopt, window, app).size;
    content_size_.width = std::max(content_size_.width, size.width);
    content_size_.height += size.height;
  }
  return window.request_measured_layout(style_, *this);
}

Size List::measure(const layout::MeasureRequest& request, Window&, App&) {
  Size size = content_size_;
  const auto& [width, height] = request.available;
  if (width.kind == Available::Kind::Pixels) size.width = width.pixels;
  // A known width beats the available one, which beats that of the rows. The height is the rows'
  // own, cut to what is available.
  if (request.known_width) size.width = *request.known_width;
  if (height.kind == Available::Kind::Pixels) size.height = std::min(size.height, height.pixels);
  return size;
}

// ---- Prepaint ----

void List::prepaint(const Bounds& bounds, Window& window, App& app) {
  if (style_.display == Display::None) return;
  ListState::Data& data = *state_;
  data.was_reset = false;
  hitbox_ = window.insert_hitbox(bounds);
  // Heights depend on the width, so a new width makes all stored sizes void. A new height doesn't.
  if (!data.bounds || data.bounds->size.width != bounds.size.width) {
    data.rows.forget_all();
    data.all_measured = false;
  }
  data.padding = in_pixels(style_.padding, window.rem_size(), bounds.size);

  Scoped text = window.refine_text_style(style_.text);
  Scoped fade = window.fade_to(style_.opacity.value_or(1));
  if (data.measures_all && !std::exchange(data.all_measured, true))
    measure_all(bounds.size.width, window, app);
  // A row may ask to be seen. Then all is done again from there.
  bool placed = window.transact([&] {
    std::optional<ListOffset> wanted = place_rows(bounds, true, window, app);
    if (wanted) data.scroll_top = wanted;
    return !wanted;
  });
  // This pass may not scroll again, so rows that keep asking can't make it go on forever.
  if (!placed) place_rows(bounds, false, window, app);
  data.bounds = bounds;
}

std::optional<ListOffset> List::place_rows(const Bounds& bounds, bool may_scroll, Window& window,
                                           App& app) {
  ListState::Data& data = *state_;
  lay_out_rows(bounds.size.width, bounds.size.height, window, app);
  const size_t on_screen = data.items.size();
  add_focused_row(bounds.size.width, window, app);
  (void)window.take_autoscroll();
  if (data.padding.top + data.padding.bottom >= bounds.size.height) {
    data.items.clear();
    return std::nullopt;
  }
  Scoped clip = window.clip_to(bounds);
  // The first row begins above the edge by its offset: with the list at y 100, a padding of 8 and
  // an offset of 15 it is at 93.
  Point origin = bounds.origin + Point{0, data.padding.top - data.drawn_top.offset_in_item};
  for (size_t i = 0; i < data.items.size(); ++i) {
    const Item& item = data.items[i];
    // A row that is only there for the keys isn't seen, in the lower padding neither.
    if (i == on_screen) origin.y = std::max(origin.y, bounds.bottom());
    item.element.prepaint_at(origin, window, app);
    std::optional<Bounds> wanted = window.take_autoscroll();
    if (wanted && may_scroll) {
      if (wanted->top() < bounds.top()) return ListOffset{item.row, wanted->top() - origin.y};
      // Puts the lower end of what is wanted at the lower padding. In a list from 0 to 100 with
      // paddings of 5, a row at 80 that wants 120 seen gives 40 + 10 - 100 = -50. The next pass
      // puts that row at 55, and 120 comes to 95.
      if (wanted->bottom() > bounds.bottom())
        return ListOffset{item.row, wanted->bottom() - origin.y + data.padding.top +
                                        data.padding.bottom - bounds.size.height};
    }
    origin.y += item.size.height;
  }
  return std::nullopt;
}

// ---- Paint ----

void List::paint(const Bounds& bounds, Window& window, App& app) {
  window.paint_box(style_, bounds, [&] {
    {
      Scoped text = window.refine_text_style(style_.text);
      Scoped clip = window.clip_to(bounds);
      for (const Item& item : state_->items) item.element.paint(window, app);
    }
    listen_to_wheel(window);
  });
}

void List::listen_to_wheel(Window& window) {
  window.on_element_event<WheelScroll>(
      hitbox_->id, [state = ListState(state_), view = window.current_view()](
                       const WheelScroll& event, DispatchPhase phase, HitboxId hitbox,
                       Window& window, App& app) {
        if (phase != DispatchPhase::Bubble || !window.is_hit(hitbox)) return;
        // At its end the list leaves the event to the elements around it.
        if (!state.scroll_by(event.delta.in_pixels(wheel_line_height).y)) return;
        app.notify(view);
        app.stop_propagation();
      });
}

}  // namespace vantor
