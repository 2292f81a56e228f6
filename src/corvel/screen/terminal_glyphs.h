// Finds the glyphs that show the text of a terminal's cells. Programs print the same few hundred
// characters over and over, so each is shaped once and then found again.
#pragma once
#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "vantor/text/window_text_system.h"

namespace corvel {

/// Combine as bits.
enum TextStyle : uint8_t { PlainText = 0, BoldText = 1, ItalicText = 2 };

class TerminalGlyphs {
 public:
  struct Glyph {
    vantor::FontId font;
    vantor::GlyphId id;
    /// The character of the text that it stands for, with those that follow up to the next
    /// glyph's.
    uint16_t character = 0;
    bool is_emoji = false;
    /// It may have any width: it's from another font, or no font has it as narrow as its cells.
    bool is_foreign = false;
    /// From where the character begins on the base line, in logical pixels.
    vantor::Point offset;
    /// The width of the character, with all of its glyphs.
    float width = 0;
  };

  /// Forgets everything when it is another font or size.
  void use_font(const vantor::Font& font, float font_size);

  /// Valid until the next call.
  std::span<const Glyph> find(char32_t character, unsigned style,
                              vantor::WindowTextSystem& text_system);
  std::span<const Glyph> find(std::u32string_view text, unsigned style,
                              vantor::WindowTextSystem& text_system);

 private:
  /// The place of a text's glyphs in the list.
  struct Place {
    uint32_t first = 0;
    uint32_t count = unknown;
  };
  static constexpr uint32_t unknown = 0xFFFFFFFF;
  static constexpr std::size_t styles = 4;

  struct TextHash : std::hash<std::u32string_view> {
    using is_transparent = void;
  };
  using Texts = std::unordered_map<std::u32string, Place, TextHash, std::equal_to<>>;

  void forget();
  float widest(char32_t character, vantor::FontId font, vantor::PlatformTextSystem& platform) const;
  Place shape(std::u32string_view text, unsigned style, vantor::WindowTextSystem& text_system);
  void stack(std::span<Glyph> character, vantor::PlatformTextSystem& platform) const;
  std::span<const Glyph> at(Place place) const {
    return std::span(glyphs_).subspan(place.first, place.count);
  }

  std::array<vantor::Font, styles> fonts_;
  float font_size_ = 0;
  std::vector<Glyph> glyphs_;
  /// The alphabets of Europe and the Near East.
  std::array<std::array<Place, 0x800>, styles> letters_;
  std::array<Texts, styles> texts_;
  std::string utf8_;
};

}  // namespace corvel
