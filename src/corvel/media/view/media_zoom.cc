/*
 * Computes where and how large a picture is shown in its room, and changes that by panning and
 * zooming. Everything goes through the scale, which is either the fixed one or the one that fits
 * the room. The offset is limited again whenever the place is computed, because the room may have
 * shrunk since the last pan. Zooming must store the new scale before it pans, as the limits of the
 * pan depend on it.
 */
#include "corvel/media/view/media_zoom.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace corvel {

using vantor::Bounds;
using vantor::Point;
using vantor::Size;

float MediaZoom::scale(Size picture) const {
  if (fixed) return *fixed;
  if (!room) return 1;
  // The smaller ratio lets both sides fit: 400 x 100 in a room of 200 x 200 gives min(0.5, 2) =
  // 0.5. Epsilon keeps the scale above zero in an empty room, since zoom_at divides by it.
  return std::max(std::min(room->size.width / picture.width, room->size.height / picture.height),
                  std::numeric_limits<float>::epsilon());
}

/// The picture can't leave the room.
Point MediaZoom::clamped(Point wanted, Size picture) const {
  if (!room) return {};
  const Size seen = picture * scale(picture);
  auto keep = [](float offset, float seen, float room) {
    // A side of 300 in a room of 200 may move 50 either way. A side that fits gets 0 and stays
    // centred.
    const float limit = std::max((seen - room) / 2, 0.0f);
    return std::clamp(offset, -limit, limit);
  };
  return {keep(wanted.x, seen.width, room->size.width),
          keep(wanted.y, seen.height, room->size.height)};
}

Bounds MediaZoom::place(Size picture) const {
  const Size seen = picture * scale(picture);
  const Point middle = room.value_or(Bounds()).center() + clamped(offset, picture);
  return {middle - Point{seen.width / 2, seen.height / 2}, seen};
}

bool MediaZoom::can_pan(Size picture) const {
  if (!room) return false;
  const Size seen = picture * scale(picture);
  return seen.width > room->size.width || seen.height > room->size.height;
}

void MediaZoom::pan_to(Point wanted, Size picture) {
  offset = clamped(wanted, picture);
}

bool MediaZoom::zoom_at(float factor, std::optional<Point> anchor, Size picture) {
  const bool has_size = picture.width > 0 && picture.height > 0 && std::isfinite(picture.width) &&
                        std::isfinite(picture.height);
  if (!room || !std::isnormal(factor) || factor < 0 || !has_size) return false;
  // One that is smaller or larger already isn't forced into the limits.
  constexpr float smallest = 0.1f, largest = 8;
  const float before = scale(picture);
  // At a scale of 0.05 the lower bound is 0.05 itself, so zooming out does nothing and zooming in
  // still works.
  const float after =
      std::clamp(before * factor, std::min(before, smallest), std::max(before, largest));
  if (after == before) return false;
  const Point from_middle = anchor ? *anchor - room->center() : Point();
  const Point old = clamped(offset, picture);
  fixed = after;
  // An anchor 10 right of the middle, with no old offset and a doubled scale, gives 10 - 10 * 2 =
  // -10. At the edges the limits win over the anchor.
  pan_to(from_middle - (from_middle - old) * (after / before), picture);
  return true;
}

}  // namespace corvel
