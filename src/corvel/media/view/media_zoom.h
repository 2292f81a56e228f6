// How large a picture is seen in the room that it has, and which part of it. Sizes and places are
// logical pixels, as if a picture's were, too.
#pragma once
#include <optional>

#include "vantor/values/geometry.h"

namespace corvel {

struct MediaZoom {
  /// None: it fits into the room.
  std::optional<float> fixed;
  /// How far the picture's middle is from that of the room.
  vantor::Point offset;
  /// Where there was room for the picture in the last frame; none before the first.
  std::optional<vantor::Bounds> room;

  float scale(vantor::Size picture) const;
  /// Where the picture is seen.
  vantor::Bounds place(vantor::Size picture) const;
  /// Whether some of the picture lies outside of the room.
  bool can_pan(vantor::Size picture) const;

  /// What lies at the anchor stays there; without one, the middle. False where nothing changes.
  bool zoom_at(float factor, std::optional<vantor::Point> anchor, vantor::Size picture);
  void pan_to(vantor::Point wanted, vantor::Size picture);

 private:
  vantor::Point clamped(vantor::Point wanted, vantor::Size picture) const;
};

}  // namespace corvel
