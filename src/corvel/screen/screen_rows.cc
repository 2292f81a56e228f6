/*
 * Keeps the painted form of each screen row between frames and builds a row again only when it is
 * asked for and no longer valid. Damage from the terminal and a change of font, size or colours
 * only mark rows; `built` does the work. Damage and key must both be applied before rows are
 * taken.
 */
#include "corvel/screen/screen_rows.h"

#include <algorithm>

#include "base/fatal.h"
#include "base/utf8.h"

namespace corvel {

std::string row_text(const headless::ScreenRow& row) {
  std::string text;
  for (const headless::ScreenCell& cell : row.cells) {
    if (cell.is_spacer()) continue;
    base::append_char(text, cell.character ? cell.character : U' ');
    // `extra` counts from 1, and 0 means that the cell has no marks: 1 stands for `extras[0]`.
    if (cell.extra == 0) continue;
    for (char32_t mark : row.extras[cell.extra - 1].zero_width) base::append_char(text, mark);
  }
  return text;
}

void ScreenRows::forget_all() {
  for (Row& row : rows_) row.is_valid = false;
}

void ScreenRows::apply_damage(const headless::ExportResult& changes, std::size_t row_count) {
  // Without a list of changed rows, or with another row count, nothing kept can be matched to a
  // row.
  if (changes.changed_rows.empty() || rows_.size() != row_count) {
    rows_.resize(row_count);
    return forget_all();
  }
  if (changes.scrolled > row_count)
    base::fatal("a screen of {} rows scrolled by {}", row_count, changes.scrolled);
  // Comes before the marking, as changed rows are numbered as they stand after scrolling. Scrolled
  // by 1, old row 1 becomes row 0 and old row 0 lands at the end, its memory ready to be reused.
  std::ranges::rotate(rows_, rows_.begin() + static_cast<long>(changes.scrolled));
  for (std::size_t i = 0; i < row_count; ++i) {
    if (changes.changed_rows[i]) rows_[i].is_valid = false;
  }
}

void ScreenRows::check_key(const CellMetrics& metrics, const ScreenColors& colors,
                           vantor::WindowTextSystem& text_system) {
  Key key{.font_id = metrics.font_id,
          .face = metrics.face,
          .font_size = metrics.font_size,
          .scale = metrics.scale,
          .advance = metrics.advance,
          .cell_width = metrics.cell_width,
          .row_pitch = metrics.row_pitch,
          .colors = colors};
  // Called for every painter, so the usual case of an unchanged key must leave the rows alone.
  if (key_ == key) return;
  key_ = key;
  forget_all();
  const vantor::Font& font = terminal_font(metrics.face);
  vantor::FontId font_id = metrics.font_id.value_or(text_system.resolve_font(font));
  builder_.layout = {metrics, text_system.text_system->platform->font_metrics(font_id)};
  builder_.colors = colors;
  builder_.glyphs.use_font(font, metrics.font_size);
}

const PaintedRow& ScreenRows::built(std::size_t index, const headless::ScreenRow& content,
                                    vantor::WindowTextSystem& text_system) {
  // The index must be below `size()`; it isn't checked.
  Row& row = rows_[index];
  if (!row.is_valid) builder_.build(content, text_system, row.painted);
  row.is_valid = true;
  return row.painted;
}

const PaintedRow& ScreenRows::built_apart(const headless::ScreenRow& content,
                                          vantor::WindowTextSystem& text_system) {
  // Built anew at each call into the one shared row, so the result before it is overwritten.
  builder_.build(content, text_system, apart_);
  return apart_;
}

}  // namespace corvel
