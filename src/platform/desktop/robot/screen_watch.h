// Somebody who looks at the screen: which colours are there, and when do they come?
//
//   ScreenWatch screen;
//   auto place = screen.wait_for(0xFF00FF, 5s);
#pragma once
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>

namespace platform::robot {

struct ScreenPoint {
  int x = 0;
  int y = 0;
};

/// Colours are 0xRRGGBB. A look at the whole screen takes less than a millisecond.
class ScreenWatch {
 public:
  /// The display that the environment names; ends the program where there is none.
  ScreenWatch();
  ~ScreenWatch();

  /// The first pixel of the colour, row by row; none when none comes in time.
  std::optional<ScreenPoint> wait_for(uint32_t color, std::chrono::milliseconds at_most);
  /// How many pixels have the colour.
  int count(uint32_t color);
  uint32_t color_at(ScreenPoint place);

 private:
  struct Pictures;
  const std::unique_ptr<Pictures> pictures_;
};

}  // namespace platform::robot
