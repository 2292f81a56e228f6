/*
 * Grants room to the position first, then to the name, and the rest to the folder.
 */
#include "corvel/viewer/location_fit.h"

#include <algorithm>

namespace corvel {

LocationFit fit_location(const LocationWidths& natural, float room) {
  room = std::max(room, 0.0f);
  const float origin = std::min(natural.origin, room);
  LocationFit fit;
  fit.is_one_line = room >= origin + natural.separator + natural.name + natural.position;
  // Room 100, origin 20, separator 5, name 50, position 10: path is 75, the folder gets up to 15.
  const float path = fit.is_one_line ? room - origin - natural.separator : room;
  fit.name = std::min(natural.name, std::max(0.0f, path - natural.position));
  fit.folder = std::min(natural.folder, std::max(0.0f, path - fit.name - natural.position));
  return fit;
}

}  // namespace corvel
