// The picture, and the pointer on it.
#include <algorithm>
#include <cmath>
#include <utility>

#include "corvel/media/view/media_view.h"
#include "vantor/elements/canvas.h"

namespace corvel {

using vantor::App;
using vantor::Bounds;
using vantor::Div;
using vantor::Point;
using vantor::Size;
using vantor::Window;

// The size in the window's units, not in device pixels: 1280 pixels at a window scale of 2 are 640
// wide. The first of the sizes counts as the picture's own.
Size MediaView::picture_size() const {
  if (!picture_) return {};
  const vantor::DeviceSize size = picture_->frames().front().size;
  return Size{static_cast<float>(size.width), static_cast<float>(size.height)} *
         (1 / window_scale_);
}

// ---- The pointer ----

void MediaView::press(Point place) {
  // Keeps the offset from before the drag, so that `drag()` can reckon each place from the start
  // instead of adding up small moves.
  pointer_->press = Press{.start = place, .offset = pointer_->zoom.offset};
}

void MediaView::drag(Point place) {
  // Also serves the track: a press there sets `seek` and no `press`, so the rest is skipped.
  if (pointer_->seek) drag_seek(place);
  std::optional<Press>& press = pointer_->press;
  if (!press) return;
  constexpr float threshold = 3;
  const Point moved = place - press->start;
  // A move by (2, 2) is still a click, one by (3, 0) is a drag. Once set, it stays set: a pointer
  // that comes back to its start doesn't turn the drag into a click.
  press->is_drag |= std::max(std::abs(moved.x), std::abs(moved.y)) >= threshold;
  if (press->is_drag) pointer_->zoom.pan_to(press->offset + moved, picture_size());
}

void MediaView::release(Point place) {
  // The place of the release counts as a last move, and has to be handled before `end_seek()`
  // sends the fraction and `press` is cleared.
  drag(place);
  end_seek();
  const std::optional<Press> press = std::exchange(pointer_->press, std::nullopt);
  // A click on a still picture does nothing, as `toggle_play()` refuses without a status.
  if (press && !press->is_drag) toggle_play();
}

void MediaView::follow_pointer(vantor::Div& area, const Owner& owner) {
  auto listen = [&]<class Event>(void (MediaView::*change)(Point)) {
    area.on_any<Event>(
        [owner, change, pointer = pointer_](const Event& event, vantor::DispatchPhase phase,
                                            vantor::HitboxId, Window& window, App& app) {
          // Asks the shared state before it calls the owner, because each such call has the view
          // drawn again. A pointer that merely passes over costs nothing.
          if (phase != vantor::DispatchPhase::Bubble || (!pointer->press && !pointer->seek)) return;
          owner([&](MediaView& view) { (view.*change)(event.position); }, window, app);
        });
  };
  // `Event` stands in no parameter and can't be deduced, so the operator is called by its name.
  listen.operator()<vantor::PointerMove>(&MediaView::drag);
  listen.operator()<vantor::ButtonRelease>(&MediaView::release);
}

void MediaView::scroll(const vantor::WheelScroll& wheel) {
  if (is_film()) return;
  Point delta = wheel.delta.in_pixels(18);
  if (wheel.modifiers.control || wheel.modifiers.platform) {
    // A purely sideways turn would otherwise count as "not up" and zoom out.
    if (delta.y == 0) return;
    // The two factors undo each other, so one step in and one out give the old scale again, unless
    // a limit was met.
    pointer_->zoom.zoom_at(delta.y > 0 ? 1.15f : 1 / 1.15f, wheel.position, picture_size());
    return;
  }
  // Shift turns an upright wheel sideways. If the delta is sideways already, a swap would turn it
  // back.
  if (wheel.modifiers.shift && delta.x == 0) std::swap(delta.x, delta.y);
  pointer_->zoom.pan_to(pointer_->zoom.offset + delta, picture_size());
}

// ---- What is seen ----

/// Paints the squares behind what is transparent, but only those that can be seen: a picture can be
/// a thousand times larger than its window.
static void paint_squares(const Bounds& picture, const Bounds& seen, Window& window) {
  constexpr float side = 16;
  const Bounds part = picture.intersect(seen);
  if (part.is_empty()) return;
  // The squares at the edges reach beyond the part and are cut off here.
  vantor::Scoped clip = window.clip_to(part);
  // Counts squares from the picture's corner, so the pattern moves along with the picture. If that
  // starts at -100 and is seen from 0, 100 / 16 = 6.25 gives square 6, which starts at -4.
  auto first = [](float start, float from) { return std::floor((start - from) / side); };
  const Point end = part.far_corner();
  for (float row = first(part.origin.y, picture.origin.y); picture.origin.y + row * side < end.y;
       ++row) {
    float column = first(part.origin.x, picture.origin.x);
    // Squares are painted where row and column add up to an even number: in row 1 a start at
    // column 6 moves on to 7. From there every second one follows.
    if (std::fmod(row + column, 2.0f) != 0) ++column;
    for (; picture.origin.x + column * side < end.x; column += 2) {
      const Point corner = picture.origin + Point{column, row} * side;
      window.insert_quad(
          vantor::fill({corner, {side, side}}, vantor::color_from_rgb_hex(0x344154)));
    }
  }
}

/// The smallest of the picture's sizes that needn't be enlarged.
static size_t best_size(const vantor::RenderImage& picture, float width) {
  // Expects the sizes from large to small. With 1600, 800 and 400 and a width of 500 it stops at
  // 800. If even the first is too small, that one is taken.
  size_t best = 0;
  while (best + 1 < picture.frames().size() &&
         static_cast<float>(picture.frames()[best + 1].size.width) >= width)
    ++best;
  return best;
}

vantor::AnyElement MediaView::render_picture(const Material& material, const Owner& owner,
                                             Window& window) {
  if (!picture_) {
    return vantor::div()
        .size_full()
        .row()
        .center()
        .text_color(material.muted_text())
        .child("Декодирование первого кадра…");
  }
  // Has to be set before `picture_size()`, which divides by it.
  window_scale_ = window.scale_factor();
  const Size size = picture_size();
  const bool can_pan = pointer_->zoom.can_pan(size);
  vantor::CursorStyle cursor = vantor::CursorStyle::Arrow;
  // Panning comes first, though a click still plays or pauses a picture that can be panned.
  if (can_pan) {
    const bool is_dragged = pointer_->press && pointer_->press->is_drag;
    cursor = is_dragged ? vantor::CursorStyle::ClosedHand : vantor::CursorStyle::OpenHand;
  } else if (status_) {
    cursor = vantor::CursorStyle::PointingHand;
  }

  // The room is known only now, after the cursor was chosen with the old one. One more frame puts
  // that right, and as the room is then the same, it asks for no other.
  auto find_place = [pointer = pointer_, size](const Bounds& bounds, Window& window, App&) {
    // The cursor depends on it.
    if (pointer->zoom.room != bounds) window.request_animation_frame();
    pointer->zoom.room = bounds;
    return pointer->zoom.place(size);
  };
  auto paint = [picture = picture_, pointer = pointer_, has_squares = has_backdrop_ && !is_film()](
                   const Bounds& bounds, const Bounds& place, Window& window, App&) {
    // Tells `awaits_drawing()` that this version was seen, and gives it its full patience for the
    // next one.
    pointer->drawn = picture->version();
    pointer->patience = Pointer::most_patience;
    if (has_squares) paint_squares(place, bounds, window);
    // In device pixels, as the sizes of the frames are. A frame 100 pixels wide keeps its texels
    // from a width of 400 on.
    const float width = place.size.width * window.scale_factor();
    const size_t index = best_size(*picture, width);
    // Enlarged so far, somebody looks at single pixels.
    const bool shows_pixels = width >= 4 * static_cast<float>(picture->frames()[index].size.width);
    (void)window.paint_image(place, *picture, {.frame_index = index, .keep_texels = shows_pixels});
  };
  // Wraps a change so that it reaches the view through the owner. The listeners stay in what was
  // drawn and must not hold `this`.
  auto call = [owner](auto change) {
    return [owner, change](const auto& event, Window& window, App& app) {
      owner([&](MediaView& view) { change(view, event); }, window, app);
    };
  };
  Div& area = vantor::div();
  follow_pointer(area, owner);
  return area.id("media-canvas")
      .size_full()
      .overflow_hidden()
      .bg(vantor::color_from_rgb_hex(background))
      .cursor(cursor)
      .on_mouse_down(vantor::MouseButton::Left,
                     call([](MediaView& view, const vantor::ButtonPress& press) {
                       view.press(press.position);
                     }))
      .on_scroll_wheel(
          call([](MediaView& view, const vantor::WheelScroll& wheel) { view.scroll(wheel); }))
      .child(vantor::canvas(find_place, paint).size_full());
}

}  // namespace corvel
