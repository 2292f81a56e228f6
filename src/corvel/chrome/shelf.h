// The title panel in the upper right corner of a window: a grip with the title, and the buttons
// that minimise, maximise and close. It is hidden until somebody clicks at the window's edge, and
// again after the next key or click, or when another window has the keys. The view that fills the
// window keeps one, gives it the keys first, and puts its content into a `window_frame`.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "corvel/chrome/corner_badge.h"
#include "corvel/controls/material.h"
#include "vantor/app/app.h"
#include "vantor/values/geometry.h"
#include "vantor/values/input_event.h"
#include "vantor/window/on_demand_caption.h"
#include "vantor/window/window.h"

namespace corvel {

/// Where the panel is, and where a click shows it.
struct ShelfZone {
  vantor::Bounds panel;
  vantor::Size window;
  /// How wide the band along the edges is: above and at the sides, and below.
  float margin = 0;
  float bottom_band = 0;

  bool is_in_band(vantor::Point point) const;
};
/// A `tall` window has a bar at its bottom: the band there is narrower.
ShelfZone shelf_zone_geometry(vantor::Size window, float scale, bool tall);
/// How far the window's content stands from its edges.
SheetInsets shelf_button_metrics(float scale, bool tall);

/// Copies share the state.
class Shelf {
 public:
  /// The main window's is `tall`, and has what only that window has: the bar at the top by which
  /// it is moved, and the button to close it in the corner.
  explicit Shelf(bool tall = false) : state_(std::make_shared<State>(State{.tall = tall})) {}

  bool is_tall() const { return state_->tall; }
  bool is_shown() const { return state_->caption.is_shown(); }
  /// Shows the panel, unless the system draws the title bar. The caller draws the window again.
  void show() { state_->caption.show(); }
  /// Hides the panel. Whether it was shown.
  bool dismiss() { return state_->caption.dismiss(); }
  /// Whether the window draws its own title bar at all.
  bool is_usable() const { return state_->caption.mode != vantor::CaptionMode::System; }

  /// To be called before the window does anything else with a key. False where the key is still the
  /// window's, though it may have hidden the panel.
  bool handle_key(const vantor::KeyPress& press, vantor::Window& window);

  SheetInsets insets(const vantor::Window& window) const {
    return shelf_button_metrics(window.scale_factor(), state_->tall);
  }
  ShelfZone zone(const vantor::Window& window) const {
    return shelf_zone_geometry(window.viewport_size(), window.scale_factor(), state_->tall);
  }

  // For `window_frame`.

  const vantor::OnDemandCaption& caption() const { return state_->caption; }
  const CornerBadge& corner_badge() const { return state_->corner_badge; }
  /// To be called at the start of each frame. `view` is drawn again when the window changes.
  void follow(const Material& material, vantor::Window& window, vantor::EntityId view);
  /// Listens for clicks at the window's edges, and beside the panel, while the frame is painted.
  void listen_to_pointer(vantor::Window& window) const;

 private:
  enum HeldKey : uint8_t { NoKey, Enter, Space, Escape = 4 };
  struct State {
    vantor::OnDemandCaption caption;
    bool tall = false;
    /// Keys that have done their work, and don't again while they are held.
    uint8_t held_keys = NoKey;
    std::vector<vantor::Subscription> observers;
    CornerBadge corner_badge;
  };
  static HeldKey held_key(std::string_view key);

  std::shared_ptr<State> state_;
};

}  // namespace corvel
