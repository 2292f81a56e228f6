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

struct OnDemandCaption {
  /// While it shows, the button that the keyboard has reached.
  enum class Phase : uint8_t { Shown, Minimize, MaximizeOrRestore, Close, Hidden };

  Phase phase = Phase::Hidden;
  /// What it was drawn with last.
  std::optional<Material> material;
  /// What the system's side knows of it, once the window has that.
  std::shared_ptr<CaptionState> state;

  void hide();
  /// Follows the window, and hides where the system draws the buttons. Answers whether there
  /// is something to draw again.
  bool update(const Material& now, CaptionMode mode);
};

}  // namespace vantor
