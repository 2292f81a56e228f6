/*
 * Turns text in one of four styles into positioned glyphs and keeps them in one growing list. Both
 * find() calls look up a Place, a range in that list, in a table for characters below 0x800 or a
 * map for the rest, and call shape() on a miss. use_font() comes first, as shape() reads its fonts
 * and size. Because Places are indexes into the list, forget() empties list and tables together.
 */
#include "corvel/screen/terminal_glyphs.h"

#include <algorithm>

#include "base/utf8.h"
#include "brindle_terminal/char_width.h"

namespace corvel {

// Counts the bytes that begin a character: C3 A9 is one, as A9 has the form 10xxxxxx.
static std::size_t count_characters(std::string_view utf8) {
  return std::ranges::count_if(utf8, [](char byte) { return (byte & 0xC0) != 0x80; });
}

/// One character, and the marks that stand on it.
static bool is_one_character(std::u32string_view text) {
  // substr(1) throws on an empty text, so there must be a first character.
  return std::ranges::all_of(text.substr(1), [](char32_t character) {
    return brindle_terminal::char_width(character) <= 0;
  });
}

void TerminalGlyphs::forget() {
  glyphs_.clear();
  for (auto& letters : letters_) letters.fill({});
  for (Texts& texts : texts_) texts.clear();
}

void TerminalGlyphs::use_font(const vantor::Font& font, float font_size) {
  // Style 0 keeps the font as given, so comparing it is enough for all four.
  if (fonts_[PlainText] == font && font_size_ == font_size) return;
  for (unsigned style = 0; style < styles; ++style) {
    fonts_[style] = font;
    if (style & BoldText) fonts_[style].weight = vantor::FontWeight::bold;
    if (style & ItalicText) fonts_[style].style = vantor::FontStyle::Italic;
  }
  font_size_ = font_size;
  forget();
}

std::span<const TerminalGlyphs::Glyph> TerminalGlyphs::find(char32_t character, unsigned style,
                                                            vantor::WindowTextSystem& text_system) {
  if (character >= letters_[style].size()) return find({&character, 1}, style, text_system);
  if (letters_[style][character].count == unknown) {
    // Stored after shape() returns, because shape() may call forget() and clear this table.
    Place place = shape({&character, 1}, style, text_system);
    letters_[style][character] = place;
  }
  return at(letters_[style][character]);
}

std::span<const TerminalGlyphs::Glyph> TerminalGlyphs::find(std::u32string_view text,
                                                            unsigned style,
                                                            vantor::WindowTextSystem& text_system) {
  if (auto known = texts_[style].find(text); known != texts_[style].end()) return at(known->second);
  Place place = shape(text, style, text_system);
  return at(texts_[style].emplace(text, place).first->second);
}

/// What a character may have in ems, half a cell more than its own.
float TerminalGlyphs::widest(char32_t character, vantor::FontId font,
                             vantor::PlatformTextSystem& platform) const {
  // Glyph advances are in font units: with an M of 600 in an em of 1000, one cell allows 1.5 × 0.6
  // = 0.9 em and two cells 1.5 em. Without an M the em itself counts as the cell.
  const auto em = static_cast<float>(platform.font_metrics(font).units_per_em);
  const auto m = platform.glyph_for_char(font, U'M');
  const auto cell = m ? platform.advance(font, *m) : vantor::Size{em, 0};
  const int cells = std::max(brindle_terminal::char_width(character), 1);
  return (static_cast<float>(cells) + 0.5f) * (cell ? cell->width : em) / em;
}

TerminalGlyphs::Place TerminalGlyphs::shape(std::u32string_view text, unsigned style,
                                            vantor::WindowTextSystem& text_system) {
  // Text that never comes again must not fill the memory.
  constexpr std::size_t most_glyphs = 1 << 16;
  // Cleared before `first` is taken; later it would cut off the glyphs just added.
  if (glyphs_.size() > most_glyphs) forget();

  utf8_.clear();
  for (char32_t character : text) base::append_char(utf8_, character);
  const vantor::TextRun run{.len = utf8_.size(), .font = fonts_[style]};
  auto line = text_system.layout_line(utf8_, font_size_, {&run, 1});
  const vantor::FontId own_font = text_system.resolve_font(run.font);
  vantor::PlatformTextSystem& platform = *text_system.text_system->platform;

  // Some terminal fonts have signs that are as wide as two of their letters.
  const float most_ems = widest(text[0], own_font, platform);
  const bool is_emoji = !line->runs.empty() && line->runs[0].glyphs[0].is_emoji;
  // At 14 pixels and 0.9 em the limit is 12.6 pixels. Longer texts are left out, since the limit
  // is computed from their first character alone.
  const bool is_too_wide =
      is_one_character(text) && !is_emoji && line->width > most_ems * font_size_;
  if (auto font =
          is_too_wide ? platform.narrower_font(own_font, text[0], most_ems) : std::nullopt) {
    // is_too_wide stays true after the second layout, so the glyphs count as foreign even where a
    // narrower font was found.
    const vantor::FontRun other{utf8_.size(), *font};
    line =
        std::make_shared<vantor::LineLayout>(platform.layout_line(utf8_, font_size_, {&other, 1}));
  }

  const std::size_t first = glyphs_.size();
  // All of this is about the character at hand, to which the marks that stand on it belong.
  std::size_t start_glyph = first;
  std::size_t number = 0;
  float start_x = 0;
  bool is_foreign = false;
  // Gives the glyphs since the last call the distance to x as width. The first call finds none and
  // just sets start_x.
  auto end_character = [&](float x) {
    for (std::size_t i = start_glyph; i < glyphs_.size(); ++i) glyphs_[i].width = x - start_x;
    start_glyph = glyphs_.size();
    start_x = x;
  };
  for (const vantor::ShapedRun& shaped : line->runs) {
    for (const vantor::ShapedGlyph& glyph : shaped.glyphs) {
      // The index counts UTF-8 bytes, but text[at] and Glyph::character need characters.
      const std::size_t at = count_characters(std::string_view(utf8_).substr(0, glyph.index));
      const bool is_mark = at > 0 && brindle_terminal::char_width(text[at]) <= 0;
      // Several glyphs of one character share its number, so the second doesn't begin anew.
      const bool begins = !is_mark && (at != number || glyphs_.size() == first);
      // A mark that no font has would stand beside its character as a box.
      constexpr vantor::GlyphId missing{0};
      if (!begins && glyph.id == missing) continue;
      if (begins) {
        // Must run before the push below, whose offset is measured from the new start_x.
        end_character(glyph.position.x);
        number = at;
        is_foreign = shaped.font_id != own_font || is_too_wide;
      }
      glyphs_.push_back({.font = shaped.font_id,
                         .id = glyph.id,
                         .character = static_cast<uint16_t>(number),
                         .is_emoji = glyph.is_emoji,
                         .is_foreign = is_foreign,
                         .offset = glyph.position - vantor::Point{start_x, 0}});
    }
  }
  end_character(line->width);
  if (text.size() > 1 && is_one_character(text)) stack(std::span(glyphs_).subspan(first), platform);
  return {static_cast<uint32_t>(first), static_cast<uint32_t>(glyphs_.size() - first)};
}

/// Some fonts draw a mark in a box as wide as a character's, to be laid over it. The shaper
/// puts such a box beside it.
void TerminalGlyphs::stack(std::span<Glyph> character, vantor::PlatformTextSystem& platform) const {
  auto box_width = [&](const Glyph& glyph) {
    const auto advance = platform.advance(glyph.font, glyph.id);
    const auto em = static_cast<float>(platform.font_metrics(glyph.font).units_per_em);
    return advance ? advance->width * font_size_ / em : 0;
  };
  float widest = 0;
  for (const Glyph& glyph : character) widest = std::max(widest, box_width(glyph));
  // Letter and mark, both 7 wide at 0 and 7, come in with width 14: it becomes 7, and as 7 + 3.5
  // lies beyond it, the mark moves to 7 - 7 = 0.
  for (Glyph& glyph : character) {
    glyph.width = std::min(glyph.width, widest);
    const float box = box_width(glyph);
    const bool is_beside = glyph.offset.x + box / 2 >= glyph.width;
    if (is_beside) glyph.offset.x = glyph.width - box;
  }
}

}  // namespace corvel
