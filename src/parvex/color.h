// Colours as programs name them: a slot of the terminal's colour table, a palette
// index or plain red, green and blue. Which RGB value a slot has is the reader's business.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

namespace parvex {

struct Rgb {
  uint8_t red = 0;
  uint8_t green = 0;
  uint8_t blue = 0;

  friend bool operator==(const Rgb&, const Rgb&) = default;
};

/// Slots of the colour table. 0 to 255 are the palette, of which the first 16 have names.
enum class NamedColor : uint16_t {
  Black,
  Red,
  Green,
  Yellow,
  Blue,
  Magenta,
  Cyan,
  White,
  BrightBlack,
  BrightRed,
  BrightGreen,
  BrightYellow,
  BrightBlue,
  BrightMagenta,
  BrightCyan,
  BrightWhite,
  Foreground = 256,
  Background,
  Cursor,
  DimBlack,
  DimRed,
  DimGreen,
  DimYellow,
  DimBlue,
  DimMagenta,
  DimCyan,
  DimWhite,
  BrightForeground,
  DimForeground,
};

/// Number of slots of the colour table.
inline constexpr size_t color_count = 269;

class Color {
 public:
  enum class Kind : uint8_t { Named, Spec, Indexed, None };

  constexpr Color(NamedColor name) : Color(Kind::Named, static_cast<uint32_t>(name)) {}
  constexpr Color(Rgb rgb) : Color(Kind::Spec, rgb.red << 16 | rgb.green << 8 | rgb.blue) {}
  static constexpr Color indexed(uint8_t index) { return Color(Kind::Indexed, index); }
  /// No colour: what a cell without an underline colour has.
  static constexpr Color none() { return Color(Kind::None, 0); }

  constexpr Kind kind() const { return static_cast<Kind>(bits_ >> 24); }
  constexpr bool is_none() const { return kind() == Kind::None; }
  /// The colour table's slot of a named or indexed colour.
  constexpr uint16_t index() const { return static_cast<uint16_t>(bits_); }
  constexpr NamedColor name() const { return static_cast<NamedColor>(index()); }
  constexpr Rgb rgb() const {
    return {static_cast<uint8_t>(bits_ >> 16), static_cast<uint8_t>(bits_ >> 8),
            static_cast<uint8_t>(bits_)};
  }

  friend constexpr bool operator==(Color, Color) = default;

 private:
  constexpr Color(Kind kind, uint32_t value) : bits_(static_cast<uint32_t>(kind) << 24 | value) {}

  uint32_t bits_;
};

/// Reads "#rgb" to "#rrrrggggbbbb" and "rgb:r/g/b" with one to four digits a part.
std::optional<Rgb> parse_color(std::string_view text);

}  // namespace parvex
