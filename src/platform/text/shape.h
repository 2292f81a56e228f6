// Turns text into glyphs: joins letters, places accents, finds other fonts for what the
// text's own doesn't have.
#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "platform/text/font_face.h"
#include "platform/text/plain_text.h"
#include "platform/text/system_fonts.h"

struct hb_buffer_t;

namespace platform::text {

/// A font the way a text asks for it.
struct TextFont {
  FontFace* face = nullptr;
  FaceStyle style;
  std::vector<Feature> features;
  /// Where to look first for characters that the face doesn't have.
  std::vector<FontFace*> fallbacks;
  /// Made from the face and the features; may be missing.
  std::unique_ptr<PlainText> plain;
};

/// One thread at a time.
class Shaper {
 public:
  explicit Shaper(SystemFonts& system);
  ~Shaper();

  /// Gets glyphs of one face, from left to right. Text that runs from right to left does
  /// so within its own stretch.
  using Use = std::function<void(FontFace&, std::span<const Glyph>)>;

  /// Shapes the bytes from `start` to `end`.
  void shape(std::string_view text, size_t start, size_t end, const TextFont& font, const Use& use);
  /// The same without the fast way for plain text.
  void shape_fully(std::string_view text, size_t start, size_t end, const TextFont& font,
                   const Use& use);

 private:
  struct Piece;

  /// Where text begins that needs shaping, and the character because of which it does.
  struct Special {
    size_t start = 0;
    size_t character = 0;
  };

  Special take_plain(std::string_view text, size_t start, size_t end, PlainText& plain);
  void shape_word(std::string_view text, size_t start, size_t end, const TextFont& font,
                  const Use& use);
  void split(std::string_view text, size_t start, size_t end, const TextFont& font);
  /// What follows the words of a piece that runs to the left becomes a piece of its own.
  void end_words(std::string_view text, size_t end);
  FontFace* face_for(char32_t character, char32_t next, const TextFont& font);

  SystemFonts& system_;
  std::unique_ptr<hb_buffer_t, void (*)(hb_buffer_t*)> buffer_;
  std::vector<Piece> pieces_;
  std::vector<Glyph> glyphs_;
  std::vector<Glyph> plain_glyphs_;
  std::vector<Glyph> word_;
};

}  // namespace platform::text
