// What a window that draws its own title bar and the system's window procedure
// know of it together. Shared by both; main thread only.
#pragma once
#include <cstdint>

#include "vantor/values/caption_buttons.h"

namespace vantor {

/// The user's high-contrast colours, 0xRRGGBB. Read only while it is on.
struct HighContrast {
  bool on = false;
  uint32_t window = 0;
  uint32_t window_text = 0;
  uint32_t highlight = 0;
  uint32_t highlight_text = 0;
  friend bool operator==(const HighContrast&, const HighContrast&) = default;
};

struct CaptionState {
  explicit CaptionState(const HighContrast& high_contrast) : high_contrast(high_contrast) {}

  HighContrast high_contrast;
  /// The buttons and the drag area of the last frame.
  CaptionRegions regions;
  /// The title bar is on screen; only then do its buttons act.
  bool is_shown = false;
  CaptionHit pressed = CaptionHit::None;
  CaptionHit hovered = CaptionHit::None;
  Bounds hovered_bounds;
  /// Where the system reports that the pointer leaves.
  enum class TrackedArea : uint8_t { Client, NonClient, Unknown };
  TrackedArea tracked_area = TrackedArea::Unknown;
  /// The window lost the focus to its own menu or move, and hasn't said so.
  bool deactivation_held = false;

  /// Hides the title bar and forgets pointer and press.
  void clear_hover() {
    is_shown = false;
    pressed = hovered = CaptionHit::None;
  }
};

}  // namespace vantor
