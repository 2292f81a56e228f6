// What a window that draws its own title bar and the system's window procedure
// know of it together. Shared by both; main thread only.
#pragma once
#include <cstdint>
#include <functional>
#include <optional>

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

/// While the title bar shows, the system moves the window by the drag area and carries out
/// the buttons that are clicked; elements mark them with `.window_control(CaptionHit::Close)`
/// and the like, and their own click listeners never run. A drag of the window's outer 4
/// pixels (2 at the bottom) resizes it. All else, also a click there, is the program's.
struct CaptionState {
  explicit CaptionState(const HighContrast& high_contrast) : high_contrast(high_contrast) {}

  /// While it is on, the system draws the title bar and this one never shows.
  HighContrast high_contrast;
  /// The buttons and the drag area of the last frame.
  CaptionRegions regions;
  /// The title bar is on screen; only then do its buttons act.
  bool is_shown = false;
  /// A strip by which the window is moved while the title bar is hidden.
  std::optional<Bounds> hover_area;

  void show();
  /// Hides the title bar, and forgets where it and the strip were.
  void clear_hover();
  /// Sets the strip that is drawn in this frame. None while the title bar shows.
  void hover(const std::optional<Bounds>& area);
  /// What the system finds under the point.
  CaptionHit hit_test(Point point) const;
  /// The title bar shows, and the topmost button under the point is this one.
  bool is_button_at(CaptionHit button, Point point) const;

  /// Does what a click on the button does, soon: closes the window if `on_should_close`
  /// lets it, minimises it, maximises or restores it. Nothing for other places, and
  /// nothing once the window is gone.
  void carry_out(CaptionHit button) const;
  /// What `carry_out` calls. The system's side sets it for as long as there is a window.
  std::function<void(CaptionHit)> on_carry_out;

  // What the window procedure remembers.

  /// Where the system reports that the pointer leaves.
  enum class TrackedArea : uint8_t { Client, NonClient, Unknown };
  TrackedArea tracked_area = TrackedArea::Unknown;
  /// The window lost the focus to its own menu or move, and hasn't said so.
  bool deactivation_held = false;
};

}  // namespace vantor
