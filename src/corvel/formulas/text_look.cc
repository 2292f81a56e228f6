/*
 * Takes the look of a cell apart from its character, and later builds cells from text and looks
 * again. Both ways have to agree on widths: a wide character takes two cells, the second a spacer,
 * and a combining mark takes none.
 */
#include "corvel/formulas/text_look.h"

#include <algorithm>

#include "base/utf8.h"
#include "brindle_terminal/char_width.h"

namespace corvel {

using brindle_terminal::Flags;
using headless::ScreenCell;

// `extra` is a number within the cell's own row and would mean something else in another one, so
// it goes too.
headless::ScreenCell look_of(const ScreenCell& cell) {
  ScreenCell look = cell;
  look.character = U' ';
  look.extra = 0;
  look.flags = cell.flags & ~(Flags::Wide | Flags::WideSpacer | Flags::LeadingWideSpacer);
  return look;
}

int width_of(std::string_view text) {
  int width = 0;
  while (!text.empty()) {
    base::DecodedChar next = base::decode_char(text);
    width += brindle_terminal::char_width(next.code);
    text.remove_prefix(next.length);
  }
  return width;
}

headless::ScreenRow cells_of(std::string_view text, size_t start, size_t end,
                             std::span<const TextLook> looks) {
  headless::ScreenRow row;
  // Finds the part that holds `start`, so `looks` must be in order of their ends. With ends 4 and
  // 9, a start of 4 belongs to the second.
  auto look = std::ranges::upper_bound(looks, start, {}, &TextLook::end);
  while (start < end) {
    while (look != looks.end() && look->end <= start) ++look;
    const base::DecodedChar next = base::decode_char(text.substr(start));
    start += next.length;
    const int width = brindle_terminal::char_width(next.code);
    // A mark joins the character before it, which is one cell further back if that ended with a
    // spacer. Without a cell before it, it gets its own.
    if (width <= 0 && !row.cells.empty()) {
      ScreenCell& marked = row.cells[row.cells.size() - (row.cells.back().is_spacer() ? 2 : 1)];
      // Numbers in `extra` begin at 1, because 0 means there is none.
      if (marked.extra == 0) {
        row.extras.emplace_back();
        marked.extra = static_cast<uint16_t>(row.extras.size());
      }
      row.extras[marked.extra - 1].zero_width += next.code;
      continue;
    }
    ScreenCell cell = look == looks.end() ? ScreenCell() : look->cell;
    const Flags flags = cell.flags;
    cell.character = next.code;
    if (width == 2) cell.flags = flags | Flags::Wide;
    row.cells.push_back(cell);
    if (width != 2) continue;
    cell.character = U' ';
    cell.flags = flags | Flags::WideSpacer;
    row.cells.push_back(cell);
  }
  return row;
}

}  // namespace corvel
