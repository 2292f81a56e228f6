// The places in a window's own title bar that act like the system's caption.
#pragma once
#include <cstdint>
#include <optional>
#include <vector>

#include "vantor/values/geometry.h"

namespace vantor {

enum class CaptionHit : uint8_t { DragArea, Close, MaximizeOrRestore, Minimize, None };

struct CaptionButton {
  CaptionHit hit = CaptionHit::None;
  Bounds bounds;
};

struct CaptionRegions {
  /// The last one lies on top.
  std::vector<CaptionButton> buttons;
  std::optional<Bounds> drag_area;

  CaptionHit hit_test(Point point) const;
};

enum class CaptionCommand : uint8_t { Close, Restore, Maximize, Minimize };

/// What a press of the button asks of the system; none for other places.
std::optional<CaptionCommand> caption_command(CaptionHit hit, bool is_maximized);

}  // namespace vantor
