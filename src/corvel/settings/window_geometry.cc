/*
 * Tells whether a stored window placement is plausible, and describes its JSON form. The
 * descriptions fix field names and refuse unknown fields, but hold no ranges, so a value that was
 * read still needs `Snapshot::is_valid`, which checks the rectangle and the display.
 */
#include "corvel/settings/window_geometry.h"

namespace corvel::placement {
namespace {

bool is_between(int64_t value, int64_t low, int64_t high) {
  return value >= low && value <= high;
}

bool is_position(int32_t value) {
  // Windows puts iconic windows here.
  constexpr int32_t iconic = -32'000;
  // The iconic value lies inside the range, so it has to be excluded by itself.
  return is_between(value, -1'000'000, 1'000'000) && value != iconic;
}

bool is_valid(const Rect& rect) {
  return is_position(rect.x) && is_position(rect.y) && is_between(rect.width, 1, 65'535) &&
         is_between(rect.height, 1, 65'535);
}

}  // namespace

bool Display::is_valid() const {
  // Widened before subtracting, as the difference of two 32-bit values may not fit in 32 bits.
  // With `work.x` 1920 and an origin of 1920 it is 0; an origin of 1921 gives -1, which is
  // refused.
  int64_t left = int64_t{work.x} - origin[0];
  int64_t top = int64_t{work.y} - origin[1];
  // Qualified because the member of the same name hides the free function.
  return placement::is_valid(work) && is_between(dpi, 36, 960) && is_between(left, 0, 65'535) &&
         is_between(top, 0, 65'535);
}

bool Snapshot::is_valid() const {
  return placement::is_valid(normal) && display.is_valid();
}

const json::Record& describe(json::For<Rect>) {
  // Static, because the returned record refers to these fields after the call.
  static constexpr json::Field fields[] = {
      json::required<&Rect::x>("x"),
      json::required<&Rect::y>("y"),
      json::required<&Rect::width>("width"),
      json::required<&Rect::height>("height"),
  };
  static constexpr json::Record record{"struct Rect", json::Unknown::Refused, fields};
  return record;
}

const json::Record& describe(json::For<Display>) {
  static constexpr json::Field fields[] = {
      json::optional<&Display::hint>("hint"),
      json::required<&Display::work>("work"),
      json::required<&Display::origin>("origin"),
      json::required<&Display::dpi>("dpi"),
  };
  static constexpr json::Record record{"struct Display", json::Unknown::Refused, fields};
  return record;
}

const json::Record& describe(json::For<Snapshot>) {
  static constexpr json::Field fields[] = {
      json::required<&Snapshot::normal>("normal"),
      json::required<&Snapshot::maximized>("maximized"),
      json::required<&Snapshot::display>("display"),
  };
  static constexpr json::Record record{"struct Snapshot", json::Unknown::Refused, fields};
  return record;
}

}  // namespace corvel::placement
