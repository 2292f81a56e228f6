// The title bar of a window that has none of the system's: a panel with its buttons that
// shows only when somebody asks for it.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>

#include "vantor/platform/caption_state.h"

namespace vantor {

/// What the colours of a window's own surfaces depend on.
struct Material {
  /// Only in high contrast, where they are known.
  std::optional<HighContrast> system_colors;
  bool dark = false;
  /// Surfaces let through what lies behind them.
  bool glass = false;
  /// High contrast: plain colours, and nothing shines through.
  bool solid = false;
  friend bool operator==(const Material&, const Material&) = default;
};

/// Who draws the buttons of the title bar.
enum class CaptionMode : uint8_t { Unset, System, Drawn };

class Window;
/// `Drawn` unless the window covers the screen, has no caption state, or contrast is high.
CaptionMode caption_mode(const Window& window);

/// A press at the window's edge that shows the title bar if it becomes a click.
struct CaptionPress {
  bool armed = false;
  Point place;
  /// How far it may move and still be one.
  Size threshold;
};

struct OnDemandCaption {
  /// While it shows, the button that the keyboard has reached.
  enum class Phase : uint8_t { Shown, Minimize, MaximizeOrRestore, Close, Hidden };

  Phase phase = Phase::Hidden;
  CaptionMode mode = CaptionMode::Unset;
  /// What it was drawn with last.
  std::optional<Material> material;
  /// What the system's side knows of it, once the window has that.
  std::shared_ptr<CaptionState> state;
  /// Shared with the frame's listeners. Never null.
  std::shared_ptr<CaptionPress> press = std::make_shared<CaptionPress>();

  bool is_shown() const;
  /// Shows it, unless the system draws the buttons.
  void show();
  void hide();
  /// Hides it, and answers whether it was shown.
  bool dismiss();
  /// Takes over the window's caption state, once the window has one.
  void attach(std::shared_ptr<CaptionState> found);
  /// Follows the window, and hides where the system draws the buttons. Answers whether there
  /// is something to draw again.
  bool update(const Material& now, CaptionMode window_mode);
  /// Hides the title bar and does what the button is for; `Shown` is none. Nothing while it
  /// is hidden.
  void press_button(Phase button, Window& window);
};

}  // namespace vantor
