/*
 * Builds an escape stream that gives the reading terminal the looks of cells, while PenWriter
 * remembers which pen and charsets that terminal already has. A cell's look is gathered by pen_of,
 * compared with the remembered pen in set, and written only where it differs. The memory is right
 * only as long as other changes to the reader's pen are told to it through assume.
 */
#include "ondrel_vt/pen_writer.h"

#include <fmt/format.h>

#include <iterator>

#include "base/utf8.h"

namespace ondrel_vt {
namespace {

using brindle_terminal::Cell;
using brindle_terminal::Charset;
using brindle_terminal::Color;
using brindle_terminal::Flags;
using brindle_terminal::Pen;
using brindle_terminal::Row;

// Each code brings its own semicolon, because it follows the "0" that opens the sequence.
constexpr std::pair<Flags, std::string_view> attributes[] = {
    {Flags::Bold, ";1"},
    {Flags::Dim, ";2"},
    {Flags::Italic, ";3"},
    {Flags::Underline, ";4"},
    {Flags::DoubleUnderline, ";4:2"},
    {Flags::Undercurl, ";4:3"},
    {Flags::DottedUnderline, ";4:4"},
    {Flags::DashedUnderline, ";4:5"},
    {Flags::Reverse, ";7"},
    {Flags::Hidden, ";8"},
    {Flags::Strike, ";9"},
};

/// A colour as 38, 48 or 58 introduce it.
void write_extended(std::string& out, int introducer, Color color) {
  if (color.kind() == Color::Kind::Spec) {
    auto [red, green, blue] = color.rgb();
    fmt::format_to(std::back_inserter(out), ";{};2;{};{};{}", introducer, red, green, blue);
  } else {
    fmt::format_to(std::back_inserter(out), ";{};5;{}", introducer, color.index());
  }
}

/// `first` is 30 for text and 40 for what is behind it.
void write_color(std::string& out, int first, Color color) {
  // 30 + 8 and 40 + 8 are the introducers of extended colours.
  if (color.kind() != Color::Kind::Named) return write_extended(out, first + 8, color);
  constexpr int bright = 60;
  int index = color.index();
  if (index < 16) {
    // Named colour 9 as text is 30 + 1 + 60 = 91, bright red. Names from 16 on write nothing,
    // since the "0" in front has already brought back the default.
    int code = first + index % 8 + (index < 8 ? 0 : bright);
    fmt::format_to(std::back_inserter(out), ";{}", code);
  }
}

// Links held in different objects count as the same when id and address agree, which saves writing
// them again.
bool same_link(const Pen& a, const Pen& b) {
  if (a.hyperlink == b.hyperlink) return true;
  return a.hyperlink && b.hyperlink && a.hyperlink->id == b.hyperlink->id &&
         a.hyperlink->uri == b.hyperlink->uri;
}

}  // namespace

Pen pen_of(const Row& row, const Cell& cell) {
  Pen pen;
  pen.cell.foreground = cell.foreground;
  pen.cell.background = cell.background;
  pen.cell.flags = cell.flags & Flags::Look;
  if (cell.extra != 0) {
    const brindle_terminal::CellExtra& extra = row.extra(cell);
    pen.underline_color = extra.underline_color;
    pen.hyperlink = extra.hyperlink;
  }
  return pen;
}

void PenWriter::set(const Pen& pen) {
  // Links are compared apart from this, because a reset of the attributes doesn't end a link.
  if (pen.cell != pen_.cell || pen.underline_color != pen_.underline_color) write_attributes(pen);
  if (!same_link(pen, pen_)) {
    if (pen.hyperlink) {
      fmt::format_to(std::back_inserter(out_), "\x1b]8;id={};{}\x1b\\", pen.hyperlink->id,
                     pen.hyperlink->uri);
    } else {
      out_ += "\x1b]8;;\x1b\\";
    }
  }
  pen_ = pen;
}

void PenWriter::write_attributes(const Pen& pen) {
  // Everything is cleared and written anew, so attributes that were dropped need no codes of their
  // own: from bold to italic it is "0;3".
  out_ += "\x1b[0";
  for (const auto& [flag, code] : attributes) {
    if (any(pen.cell.flags & flag)) out_ += code;
  }
  write_color(out_, 30, pen.cell.foreground);
  write_color(out_, 40, pen.cell.background);
  if (!pen.underline_color.is_none()) write_extended(out_, 58, pen.underline_color);
  out_ += 'm';
}

void PenWriter::set_charsets(const std::array<Charset, 4>& charsets) {
  constexpr std::string_view slots = "()*+";
  for (size_t slot = 0; slot < slots.size(); ++slot) {
    if (charsets[slot] == charsets_[slot]) continue;
    out_ += '\x1b';
    out_ += slots[slot];
    // "B" selects ASCII and "0" the line-drawing characters.
    out_ += charsets[slot] == Charset::Ascii ? 'B' : '0';
  }
  charsets_ = charsets;
}

void PenWriter::print(const Row& row, const Cell& cell) {
  set(pen_of(row, cell));
  // A real tab would move the cursor and not fill the cell.
  base::append_char(out_, cell.character == U'\t' ? U' ' : cell.character);
  if (cell.extra == 0) return;
  for (char32_t mark : row.extra(cell).zero_width) base::append_char(out_, mark);
}

}  // namespace ondrel_vt
