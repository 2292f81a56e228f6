// Where the main window was: the value in `window-geometry-v1.json`. All lengths
// are pixels of the screen.
#pragma once
#include <array>
#include <cstdint>
#include <optional>

#include "base/json/record.h"

namespace corvel::placement {

struct Rect {
  int32_t x = 0;
  int32_t y = 0;
  int32_t width = 0;
  int32_t height = 0;
  friend bool operator==(const Rect&, const Rect&) = default;
};

/// A monitor, as it was when the window was on it.
struct Display {
  /// Hash of the monitor's name, where it has one.
  std::optional<uint64_t> hint;
  /// The monitor's area without panels and task bars.
  Rect work;
  /// The top left corner of the whole monitor.
  std::array<int32_t, 2> origin{};
  uint32_t dpi = 96;

  bool is_valid() const;
  friend bool operator==(const Display&, const Display&) = default;
};

struct Snapshot {
  /// Where the window is, or goes back to when it is maximized.
  Rect normal;
  bool maximized = false;
  Display display;

  /// A file can hold a placement that no window ever had.
  bool is_valid() const;
  friend bool operator==(const Snapshot&, const Snapshot&) = default;
};

const json::Record& describe(json::For<Rect>);
const json::Record& describe(json::For<Display>);
const json::Record& describe(json::For<Snapshot>);

}  // namespace corvel::placement
