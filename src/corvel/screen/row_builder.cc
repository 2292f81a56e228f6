/*
 * Turns one row of screen cells into boxes, glyph runs and shapes with their places in pixels.
 * build splits the row into stretches that look alike: start_look sets their colours and style,
 * add_text gathers characters into words or shows them one by one, and end_look adds background
 * and lines. These steps share the current look, the word in hand and the pointers that build
 * sets, so they can't run before it, and a word has to end before the look changes.
 */
#include "corvel/screen/row_builder.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <cmath>

namespace corvel {
namespace {

using brindle_terminal::Flags;
using headless::ScreenCell;
using headless::UnderlineStyle;

bool is_blank(const ScreenCell& cell) {
  // Also covers character 0 and control characters, which lie below the space.
  return cell.character <= U' ' || cell.character == U'\u00A0';
}

/// Emoji that are written as several characters, each with cells of its own.
bool is_one_emoji(char32_t last, char32_t next) {
  constexpr char32_t joiner = 0x200D;
  // A flag is a pair of these letters, for example D and E for Germany.
  auto is_half_flag = [](char32_t c) { return c >= 0x1F1E6 && c <= 0x1F1FF; };
  const bool is_skin_tone = next >= 0x1F3FB && next <= 0x1F3FF;
  return last == joiner || is_skin_tone || (is_half_flag(last) && is_half_flag(next));
}

/// Signs that change the letter before them, though they have a cell of their own: the vowels of
/// India's scripts.
bool joins_letter(char32_t character) {
  constexpr char32_t first = 0x900;
  // The comparison comes first, so that Latin text and the like needs no lookup in ICU.
  return character >= first &&
         u_charType(static_cast<UChar32>(character)) == U_COMBINING_SPACING_MARK;
}

}  // namespace

void PaintedRow::clear() {
  boxes.clear();
  runs.clear();
  glyphs.clear();
  shapes.clear();
}

RowLayout::RowLayout(const CellMetrics& metrics, const vantor::FontMetrics& font)
    : cell_width(metrics.cell_width),
      scale(metrics.scale),
      font_size(metrics.font_size),
      has_ligatures(metrics.face.ligatures) {
  // Pixels for one unit of the font: size 14 at scale 2 with 1000 units gives 0.028.
  const float unit = font_size * scale / static_cast<float>(font.units_per_em);
  const float height = static_cast<float>(metrics.row_pitch);
  // The descent counts as negative, so the difference is the full height of the text. With 0.028,
  // ascent 1000 and descent -250 it is 35 pixels; a row of 41 leaves 3 above, and the base line is
  // at 3 + 28 = 31.
  const float above = (height - (font.ascent - font.descent) * unit) / 2;
  auto pixels = [](float value) { return static_cast<int>(std::round(value)); };
  line = std::max(1, pixels(scale * font_size / 14));
  base_line = pixels(above + font.ascent * unit);
  // Lines below the text stay in their row.
  const int lowest = static_cast<int>(height) - line;
  underline = std::min(base_line + std::max(1, pixels(-font.underline_position * unit)), lowest);
  second_underline = std::min(underline + 2 * line, lowest);
  // This is the top of the line. Adding half its thickness puts its middle at half the height of
  // an x.
  strikethrough = base_line - pixels((font.x_height * unit + static_cast<float>(line)) / 2);
}

// ---- Cells that look the same ----

void RowBuilder::start_look(const ScreenCell& cell) {
  const Rgb text = colors.text_of(cell);
  look_.text = to_color(text);
  look_.underline = to_color(colors.resolve(cell.underline_color, text));
  // Has to follow both colours, as it changes their alpha. The background keeps its own.
  if (any(cell.flags & Flags::Dim)) look_.text.alpha = look_.underline.alpha = dim_opacity;
  look_.style = (any(cell.flags & Flags::Bold) ? BoldText : PlainText) |
                (any(cell.flags & Flags::Italic) ? ItalicText : PlainText);
  look_.is_hidden = any(cell.flags & Flags::Hidden);
}

void RowBuilder::end_look(const ScreenCell& cell, int first, int end) {
  const uint32_t left = first * layout.cell_width;
  const uint32_t right = end * layout.cell_width;
  const Rgb background = colors.background_of(cell);
  // The background goes in ahead of the lines, so that painting the boxes in order leaves the
  // lines on top.
  if (background != colors.background)
    row_->boxes.push_back({left, right, 0, 0, vantor::Hsla(to_color(background))});
  // Hidden text keeps its background but gets neither underline nor strikethrough.
  if (look_.is_hidden) return;

  auto add_line = [&](int top, const vantor::Hsla& color) {
    row_->boxes.push_back({left, right, top, layout.line, color});
  };
  auto add_pattern = [&](char32_t pattern) {
    // One shape for each column, so a wide character gets two, the second under its spacer.
    for (int column = first; column < end; ++column)
      row_->shapes.push_back({pattern, column * layout.cell_width, look_.underline});
  };
  switch (cell.underline) {
    case UnderlineStyle::None: break;
    case UnderlineStyle::Double:
      add_line(layout.second_underline, look_.underline);
      [[fallthrough]];
    case UnderlineStyle::Single: add_line(layout.underline, look_.underline); break;
    case UnderlineStyle::Curly: add_pattern(curly_underline); break;
    case UnderlineStyle::Dotted: add_pattern(dotted_underline); break;
    case UnderlineStyle::Dashed: add_pattern(dashed_underline); break;
  }
  if (any(cell.flags & Flags::Strike)) add_line(layout.strikethrough, look_.text);
}

// ---- Text ----

void RowBuilder::add_glyph(const TerminalGlyphs::Glyph& glyph, float x, float size) {
  const PaintedRow::GlyphRun* last = row_->runs.empty() ? nullptr : &row_->runs.back();
  // A glyph joins the last run as long as font, size, kind and colour agree. A run stores just its
  // end; it begins where the one before it ended, so the glyphs have to be added in the same order
  // as the runs.
  if (!last || last->look.font != glyph.font || last->look.font_size != size ||
      last->look.is_emoji != glyph.is_emoji || last->look.color != look_.text)
    row_->runs.push_back({{glyph.font, size, glyph.is_emoji, look_.text}});
  row_->glyphs.push_back({glyph.id, x, glyph.offset.y * layout.scale});
  row_->runs.back().end = static_cast<uint32_t>(row_->glyphs.size());
}

/// `columns` are those of the characters, and the one behind them. With room the last
/// character may reach into the cell that follows.
void RowBuilder::show(std::span<const TerminalGlyphs::Glyph> word, std::span<const int> columns,
                      bool has_room) {
  for (std::size_t i = 0; i < word.size(); ++i) {
    const TerminalGlyphs::Glyph& glyph = word[i];
    // A glyph knows the index of its character in the word, and columns turns that into a place on
    // the row.
    const int column = columns[glyph.character];
    float x = static_cast<float>(column * layout.cell_width) + glyph.offset.x * layout.scale;
    if (!glyph.is_foreign) {
      add_glyph(glyph, x, layout.font_size);
      continue;
    }
    // A character of another font is put into the middle of its one or two cells, and made
    // smaller where it is too wide. An emoji of several characters has cells to spare.
    auto next = std::find_if(word.begin() + static_cast<long>(i), word.end(),
                             [&](const auto& other) { return other.character != glyph.character; });
    const bool is_last = next == word.end();
    const int end = is_last ? columns.back() : columns[next->character];
    const auto cells = static_cast<float>((end - column) * layout.cell_width);
    const float room = is_last && has_room ? cells + static_cast<float>(layout.cell_width) : cells;
    const float width = glyph.width * layout.scale;
    // With cells of 10 pixels, a glyph 16 wide shrinks to 0.625 of its size. If the next cell is
    // free, the room is 20 and it keeps its size.
    const float share = std::min(1.0f, room / width);
    // The middle is sought in two cells at most, so a joined emoji that owns four cells stands in
    // the first two. A glyph 6 wide in a cell of 10 moves 2 aside; one that is too wide starts at
    // the left edge.
    const float usual = std::min(cells, 2 * static_cast<float>(layout.cell_width));
    const float aside = std::max(0.0f, std::round((usual - width * share) / 2));
    x = static_cast<float>(column * layout.cell_width) + glyph.offset.x * layout.scale * share +
        aside;
    add_glyph(glyph, x, layout.font_size * share);
  }
}

void RowBuilder::end_word(int column, bool has_room) {
  if (word_.empty()) return;
  // The column behind the word makes columns_ one longer than word_; show needs it to know where
  // the last character ends.
  columns_.push_back(column);
  show(glyphs.find(word_, look_.style, *text_system_), columns_, has_room);
  word_.clear();
  columns_.clear();
}

void RowBuilder::add_text(const ScreenCell& cell, int column) {
  const auto& cells = content_->cells;
  const int end = column + (any(cell.flags & Flags::Wide) ? 2 : 1);
  const bool has_room = end < std::ssize(cells) && is_blank(cells[end]);
  const bool is_shape = has_cell_shape(cell.character);
  const bool has_ligatures = layout.has_ligatures && cell.character < 0x80;
  const bool goes_on = !word_.empty() && !is_blank(cell) && !is_shape &&
                       ((has_ligatures && word_.back() < 0x80) ||
                        is_one_emoji(word_.back(), cell.character) || joins_letter(cell.character));
  // The word before ends at this cell, so it has room to spill over just when this cell is blank.
  if (!goes_on) end_word(column, is_blank(cell));
  // Comes after end_word, since a blank has nothing to draw but still ends a word.
  if (is_blank(cell) || look_.is_hidden) return;
  if (is_shape) {
    row_->shapes.push_back({cell.character, column * layout.cell_width, look_.text});
    return;
  }
  // A character that a later cell may join has to wait in word_, because one shown now can't be
  // shaped together with its follower. From 0x2600 on this takes in the emoji and the halves of
  // flags.
  const bool may_go_on = has_ligatures || cell.extra != 0 || cell.character >= 0x2600 ||
                         (end < std::ssize(cells) && joins_letter(cells[end].character));
  if (!goes_on && !may_go_on) {
    const int columns[] = {column, end};
    return show(glyphs.find(cell.character, look_.style, *text_system_), columns, has_room);
  }
  word_ += cell.character;
  columns_.push_back(column);
  // extra counts from 1, and 0 means that the cell has no marks.
  if (cell.extra == 0) return;
  for (char32_t mark : content_->extras[cell.extra - 1].zero_width) {
    word_ += mark;
    // A mark shares the column of its letter and so keeps columns_ in step with word_. If the last
    // mark is a joiner, the next cell is taken into the same word.
    columns_.push_back(column);
  }
}

void RowBuilder::build(const headless::ScreenRow& content, vantor::WindowTextSystem& text_system,
                       PaintedRow& row) {
  content_ = &content;
  text_system_ = &text_system;
  row_ = &row;
  row.clear();

  const int length = static_cast<int>(content.cells.size());
  const ScreenCell* look = nullptr;  // the first of those that look like it
  int start = 0;
  for (int column = 0; column < length; ++column) {
    const ScreenCell& cell = content.cells[column];
    // The stretch still covers this column, as it reaches up to the start of the next look.
    if (any(cell.flags & Flags::WideSpacer)) continue;  // drawn with the cell before it
    if (!look || !looks_like(cell, *look)) {
      // The word and the lines are still drawn with the old look_, so both have to be finished
      // before start_look replaces it. For two red cells and a blue one, column 2 ends the stretch
      // from 0 to 2.
      end_word(column, is_blank(cell));
      if (look) end_look(*look, start, column);
      look = &cell;
      start = column;
      start_look(cell);
    }
    add_text(cell, column);
  }
  // No cell follows the last word, so it has no room to spill into. An empty row has no look, and
  // the painted row stays cleared.
  end_word(length, false);
  if (look) end_look(*look, start, length);
}

}  // namespace corvel
