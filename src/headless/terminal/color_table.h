// Which red, green and blue a terminal's colours have: a theme's, unless the program
// changed them.
#pragma once
#include <array>
#include <cstdint>
#include <optional>

#include "headless/terminal/theme.h"
#include "parvex/color.h"

namespace headless {

/// Where a colour comes from. A view with a palette of its own uses that for `Theme`.
enum class ColorSource : uint8_t {
  Default,     // none of its own: the screen's, or for an underline the text's
  Direct,      // red, green and blue as the program gave them
  Theme,       // by its number, see `index`
  Changed,     // the same, but the program has changed what the number means
  Special,     // a dim colour, or the cursor's
  Foreground,  // the text's default colour, changed by the program
  Background,  // the background's, likewise
};

struct CellColor {
  Rgb rgb;
  ColorSource source = ColorSource::Default;
  /// The low byte of the colour's slot.
  uint8_t index = 0;

  bool is_set() const { return source != ColorSource::Default; }
  friend bool operator==(const CellColor&, const CellColor&) = default;
};

/// The colours that a program set, by slot.
using ChangedColors = std::array<std::optional<Rgb>, parvex::color_count>;

/// The default colours of a screen, where the program has set them.
struct TerminalColors {
  explicit TerminalColors(const ChangedColors& changed);
  TerminalColors() = default;

  std::optional<Rgb> foreground;
  std::optional<Rgb> background;

  friend bool operator==(const TerminalColors&, const TerminalColors&) = default;
};

class ColorTable {
 public:
  ColorTable(const Theme& theme, const ChangedColors& changed);

  CellColor operator[](parvex::Color color) const {
    switch (color.kind()) {
      case parvex::Color::Kind::Spec: return {color.rgb(), ColorSource::Direct};
      case parvex::Color::Kind::None: return {};
      default: return slots_[color.index()];
    }
  }

 private:
  std::array<CellColor, parvex::color_count> slots_;
};

}  // namespace headless
