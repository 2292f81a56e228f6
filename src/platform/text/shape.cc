/*
 * Turns a range of UTF-8 text into glyphs and hands them to a callback, one face at a time.
 * `shape` lets `take_plain` map characters straight to glyphs until one needs the shaper;
 * `shape_word` then handles that stretch, remembering short results with the font, and plain text
 * goes on behind it. `shape_fully` is the slow way under both: `split` cuts the text into pieces
 * of one face and script, and HarfBuzz shapes them one by one. The vectors and the buffer are
 * members that later calls refill, so a callback must not keep its span or call the same shaper
 * again.
 */
#include "platform/text/shape.h"

#include <hb.h>
#include <unicode/uchar.h>

#include <algorithm>

#include "base/utf8.h"
#include "platform/text/emoji.h"

namespace platform::text {
namespace {

constexpr char32_t zero_width_joiner = 0x200D;
constexpr char32_t as_text = 0xFE0E;
constexpr char32_t as_emoji = 0xFE0F;

/// A tab or the like: fonts have nothing to show for it.
bool is_control(char32_t character) {
  return character < ' ' || character == 0x7F;
}

/// Characters that belong to the one before them.
bool continues(char32_t character) {
  // The first combining mark is U+0300, so plain Latin text gets by without the Unicode lookup.
  if (character < 0x300) return false;
  bool is_skin = character >= 0x1F3FB && character <= 0x1F3FF;
  bool is_flag_tag = character >= 0xE0020 && character <= 0xE007F;
  // The mask covers the three kinds of marks. Variation selectors such as `as_emoji` are among
  // them, so they stay with their character too.
  return character == zero_width_joiner || is_skin || is_flag_tag ||
         (U_GET_GC_MASK(static_cast<UChar32>(character)) & U_GC_M_MASK);
}

// Blanks, signs and combining accents have no script of their own and go with the text around
// them.
bool is_shared(hb_script_t script) {
  return script == HB_SCRIPT_COMMON || script == HB_SCRIPT_INHERITED;
}

hb_script_t script_of(char32_t character) {
  return hb_unicode_script(hb_unicode_funcs_get_default(), character);
}

bool runs_left(hb_script_t script) {
  return hb_script_get_horizontal_direction(script) == HB_DIRECTION_RTL;
}

/// The character at a place; with a length of 0 at the end.
base::DecodedChar decode(std::string_view text, size_t at, size_t end) {
  if (at < end && static_cast<unsigned char>(text[at]) < 0x80)
    return {static_cast<unsigned char>(text[at]), 1, true};
  // Cut at `end`, so bytes behind the range can't complete a character.
  return base::decode_char(text.substr(at, end - at));
}

bool is_digit(char32_t character) {
  UCharDirection direction = u_charDirection(static_cast<UChar32>(character));
  return direction == U_EUROPEAN_NUMBER || direction == U_ARABIC_NUMBER;
}

/// Behind the last letter or digit: the blanks and signs that follow belong to what comes next.
size_t end_of_words(std::string_view text, size_t start, size_t end) {
  size_t words_end = start;
  for (size_t at = start; at < end;) {
    base::DecodedChar character = decode(text, at, end);
    at += character.length;
    // Digits and marks count although their script is shared: in "سعر 2024 " the letters take 6
    // bytes, and the result is 11, behind the last digit, not 6. Only the last blank is left over.
    if (!is_shared(script_of(character.code)) || is_digit(character.code) ||
        continues(character.code))
      words_end = at;
  }
  return words_end;
}

/// Numbers are read from the left, also in text that runs to the left.
void turn_numbers(std::string_view text, hb_script_t script, std::span<Glyph> glyphs) {
  auto character = [&](size_t at) { return decode(text, glyphs[at].index, text.size()).code; };
  auto is_number = [&](size_t at) { return at < glyphs.size() && is_digit(character(at)); };
  auto separates = [&](size_t at) {
    if (at >= glyphs.size()) return false;
    const UCharDirection kind = u_charDirection(static_cast<UChar32>(character(at)));
    // A hyphen keeps numbers apart in Arabic, and belongs to them in Hebrew.
    return kind == U_COMMON_NUMBER_SEPARATOR ||
           (kind == U_EUROPEAN_NUMBER_SEPARATOR && script == HB_SCRIPT_HEBREW);
  };
  // HarfBuzz gives a piece that runs to the left with its last character first, so 2024 arrives as
  // 4 2 0 2. Turning round just that run makes it readable and leaves the order of words alone.
  for (size_t at = 0; at < glyphs.size(); ++at) {
    if (!is_number(at)) continue;
    // A separator counts only between two digits, so 12.50 is turned as one number. In Arabic
    // "10-25" the run ends at the hyphen: each number is turned alone, and the line shows 25-10.
    size_t end = at + 1;
    while (is_number(end) || (separates(end) && is_number(end + 1))) ++end;
    std::ranges::reverse(glyphs.subspan(at, end - at));
    // The glyph at `end` is known not to be a digit, so the loop's own step may pass over it.
    at = end;
  }
}

/// Chinese characters look different in each of the languages that use them.
bool depends_on_language(hb_script_t script) {
  return script == HB_SCRIPT_HAN || script == HB_SCRIPT_HIRAGANA || script == HB_SCRIPT_KATAKANA ||
         script == HB_SCRIPT_HANGUL || script == HB_SCRIPT_BOPOMOFO;
}

/// Behind a character that needs shaping, where plain text can begin again.
size_t end_of_special(std::string_view text, size_t at, size_t end, PlainText& plain) {
  while (at < end) {
    base::DecodedChar character = decode(text, at, end);
    // Text that runs to the left stays whole.
    if (plain.find(character.code).needs_whole_text || runs_left(script_of(character.code)))
      return end;
    // The special character itself is passed before looking for a free one, so `shape` gets ahead
    // with each turn.
    at += character.length;
    const PlainText::Character& next = plain.find(decode(text, at, end).code);
    if (!next.is_special && next.group == PlainText::free_group) break;
  }
  return at;
}

}  // namespace

/// Text in one script, from one face.
struct Shaper::Piece {
  // A piece ends where the next one starts, and the last one at the end of the range.
  size_t start = 0;
  FontFace* face = nullptr;
  hb_script_t script = HB_SCRIPT_COMMON;
};

Shaper::Shaper(SystemFonts& system)
    : system_(system), buffer_(hb_buffer_create(), hb_buffer_destroy) {}
// Defined here because destroying the vector needs the whole `Piece`, which the header only
// declares.
Shaper::~Shaper() = default;

// ---- Plain text ----

void Shaper::shape(std::string_view text, size_t start, size_t end, const TextFont& font,
                   const Use& use) {
  // `take_plain` gives every glyph the same advance, so a font without one can't go that way.
  if (!font.plain || font.plain->advance() == 0) return shape_fully(text, start, end, font, use);
  while (start < end) {
    Special special = take_plain(text, start, end, *font.plain);
    if (!plain_glyphs_.empty()) use(*font.face, plain_glyphs_);
    if (special.start == end) return;
    start = end_of_special(text, special.character, end, *font.plain);
    shape_word(text, special.start, start, font, use);
  }
}

// Leaves the glyphs that are certain in `plain_glyphs_` and returns where shaping must begin. Say
// blanks and letters are free and a font joins `=` with `>`. In "a => b" the last free character
// before the join is the blank at 1, so only the glyph of `a` is kept and {1, 3} returned.
// `end_of_special` goes on from 3 and stops at the blank at 4; bytes 1 to 4 are shaped, and the
// next turn begins with " b".
Shaper::Special Shaper::take_plain(std::string_view text, size_t start, size_t end,
                                   PlainText& plain) {
  plain_glyphs_.clear();
  // The last character that no substitution looks at: the shaper can begin there.
  size_t cut = start;
  size_t glyphs_at_cut = 0;
  PlainText::Character previous;
  for (size_t at = start; at < end;) {
    base::DecodedChar character = decode(text, at, end);
    const PlainText::Character& found = plain.find(character.code);
    if (found.is_special || (!previous.is_special && plain.is_joined(previous, found))) {
      // Nothing gathered so far may stay. `end_of_special` meets the same character first and
      // returns `end`, so the whole rest is shaped in one go.
      if (found.needs_whole_text) return plain_glyphs_.clear(), Special{start, at};
      plain_glyphs_.resize(glyphs_at_cut);
      return {cut, at};
    }
    if (found.group == PlainText::free_group) {
      cut = at;
      glyphs_at_cut = plain_glyphs_.size();
    }
    plain_glyphs_.push_back({.id = found.glyph, .index = at, .advance = plain.advance()});
    previous = found;
    at += character.length;
  }
  return {end, end};
}

void Shaper::shape_word(std::string_view text, size_t start, size_t end, const TextFont& font,
                        const Use& use) {
  constexpr size_t longest_word = 32;
  constexpr size_t most_words = 4096;
  auto& words = font.plain->words;
  std::string_view word = text.substr(start, end - start);
  auto known = words.find(word);
  if (known == words.end()) {
    bool is_own = true;
    std::vector<Glyph> shaped;
    shape_fully(text, start, end, font, [&](FontFace& face, std::span<const Glyph> glyphs) {
      // A remembered word is given out with the font's own face, so one that needed another face
      // can't be kept.
      is_own &= &face == font.face;
      shaped.insert(shaped.end(), glyphs.begin(), glyphs.end());
      use(face, glyphs);
    });
    if (!is_own || word.size() > longest_word) return;
    // Keeps memory bounded: a full map starts afresh instead of choosing what to drop.
    if (words.size() == most_words) words.clear();
    // Places are kept relative to the word: 10 and 12 in a word at 10 become 0 and 2, and give 40
    // and 42 when it comes again at 40.
    for (Glyph& glyph : shaped) glyph.index -= start;
    words.emplace(word, std::move(shaped));
    return;
  }
  // A copy, so that the remembered places stay relative.
  word_ = known->second;
  for (Glyph& glyph : word_) glyph.index += start;
  use(*font.face, word_);
}

// ---- Everything else ----

FontFace* Shaper::face_for(char32_t character, char32_t next, const TextFont& font) {
  // `shape_fully` replaces controls by a blank, so there is no point in looking for a face that
  // has them.
  if (is_control(character)) return font.face;
  // A selector behind the character outweighs what the character is by default.
  bool emoji = next == as_emoji || (next != as_text && is_emoji(character));
  auto has_color = [&](const FontFace& face) {
    uint32_t glyph = face.glyph_for_char(character);
    return glyph != 0 && face.has_color(glyph);
  };
  bool is_own = font.face->glyph_for_char(character) != 0;
  if (is_own && (!emoji || has_color(*font.face))) return font.face;
  for (FontFace* face : font.fallbacks) {
    if (emoji ? has_color(*face) : face->glyph_for_char(character) != 0) return face;
  }
  // If this finds nothing, the font's own face is the answer even without the character, so the
  // caller gets a face to shape with.
  FontFace* face = system_.find_for_char(character, font.style, font.face->is_fixed_pitch(), emoji);
  // Without colours the font's own emoji are as good as any.
  return !face || (is_own && !has_color(*face)) ? font.face : face;
}

void Shaper::split(std::string_view text, size_t start, size_t end, const TextFont& font) {
  pieces_.clear();
  char32_t previous = 0;
  for (size_t at = start; at < end;) {
    base::DecodedChar character = decode(text, at, end);
    size_t after = at + character.length;
    // A cluster must not be divided between fonts. In 👩, joiner, 💻 the joiner continues the first
    // sign, and the second one follows a joiner, so all three get the face of the first.
    bool joined = !pieces_.empty() && (continues(character.code) || previous == zero_width_joiner);
    char32_t next = decode(text, after, end).code;
    FontFace* face = joined ? pieces_.back().face : face_for(character.code, next, font);
    hb_script_t script = script_of(character.code);
    previous = character.code;

    bool is_new = pieces_.empty() || pieces_.back().face != face;
    if (!is_new && !is_shared(script)) {
      // A piece that began with signs takes the first real script. With one face for all, "(a) б"
      // starts as common, turns Latin at `a`, and is cut at byte 4, before `б`.
      if (is_shared(pieces_.back().script)) pieces_.back().script = script;
      is_new = pieces_.back().script != script;
    }
    if (is_new) {
      // Has to come before the new piece, since it looks at the last one and may add another
      // behind it.
      end_words(text, at);
      pieces_.push_back({at, face, script});
    }
    at = after;
  }
  end_words(text, end);
}

void Shaper::end_words(std::string_view text, size_t end) {
  if (pieces_.empty() || !runs_left(pieces_.back().script)) return;
  const size_t words_end = end_of_words(text, pieces_.back().start, end);
  // Shared signs run to the right, so "!? " behind an Arabic word is shown in that order on its
  // right. The piece before keeps at least the letter that gave it its script, so it isn't empty.
  if (words_end < end) pieces_.push_back({words_end, pieces_.back().face, HB_SCRIPT_COMMON});
}

void Shaper::shape_fully(std::string_view text, size_t start, size_t end, const TextFont& font,
                         const Use& use) {
  std::vector<hb_feature_t> features;
  for (const Feature& feature : font.features) {
    features.push_back(
        {feature.tag, feature.value, HB_FEATURE_GLOBAL_START, HB_FEATURE_GLOBAL_END});
  }

  hb_buffer_t* buffer = buffer_.get();
  split(text, start, end, font);
  for (size_t i = 0; i < pieces_.size(); ++i) {
    const Piece& piece = pieces_[i];
    size_t piece_end = i + 1 < pieces_.size() ? pieces_[i + 1].start : end;
    // Also forgets script, direction and language, so the language of one piece doesn't reach the
    // next.
    hb_buffer_reset(buffer);
    // HarfBuzz gets the whole text and the range in it: letters at a cut can join by their
    // neighbours, and clusters are byte places in `text`.
    hb_buffer_add_utf8(buffer, text.data(), static_cast<int>(text.size()),
                       static_cast<unsigned>(piece.start),
                       static_cast<int>(piece_end - piece.start));
    hb_buffer_set_script(buffer, piece.script);
    // For some scripts HarfBuzz names no single direction; those run to the right.
    hb_buffer_set_direction(buffer, runs_left(piece.script) ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);
    if (depends_on_language(piece.script))
      hb_buffer_set_language(buffer, hb_language_from_string(system_.language().c_str(), -1));
    hb_shape(piece.face->shaping(), buffer, features.data(),
             static_cast<unsigned>(features.size()));

    unsigned count = 0;
    const hb_glyph_info_t* infos = hb_buffer_get_glyph_infos(buffer, &count);
    const hb_glyph_position_t* positions = hb_buffer_get_glyph_positions(buffer, &count);
    glyphs_.clear();
    for (unsigned n = 0; n < count; ++n) {
      glyphs_.push_back({.id = infos[n].codepoint,
                         .index = infos[n].cluster,
                         .advance = static_cast<float>(positions[n].x_advance),
                         .x_offset = static_cast<float>(positions[n].x_offset),
                         .y_offset = static_cast<float>(positions[n].y_offset)});
      // One byte is enough, as controls are single bytes in UTF-8 and longer characters consist of
      // bytes above 0x7F.
      if (!is_control(static_cast<unsigned char>(text[infos[n].cluster]))) continue;
      Glyph& blank = glyphs_.back();
      blank.id = piece.face->glyph_for_char(' ');
      blank.advance = piece.face->advance(blank.id);
    }
    if (runs_left(piece.script)) turn_numbers(text, piece.script, glyphs_);
    use(*piece.face, glyphs_);
  }
}

}  // namespace platform::text
