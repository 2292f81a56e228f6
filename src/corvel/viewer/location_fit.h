// How the place of a file fits into the bottom row of its window. The name and the line stay as
// long as they can; folders give way first.
#pragma once

namespace corvel {

/// In pixels.
struct LocationWidths {
  float origin = 0;
  float separator = 0;
  float folder = 0;
  float name = 0;
  float position = 0;
};
struct LocationFit {
  /// Else the machine stands above the path, and there is no separator.
  bool is_one_line = true;
  float folder = 0;
  float name = 0;
};
LocationFit fit_location(const LocationWidths& natural, float room);

}  // namespace corvel
