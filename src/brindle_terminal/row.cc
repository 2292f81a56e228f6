/*
 * Changes and measures rows whose trailing blanks exist only as a colour. Edits first split wide
 * characters at the borders they touch, then store just the cells they need, and leave the rest to
 * `rest_` where they can. Storing works on const rows too, since readers may trigger it. Underline
 * colours, hyperlinks and zero-width characters lie in a side table that cells refer to by a
 * number counted from 1. Entries pile up there as cells are overwritten, until a sweep renumbers
 * those still in use.
 */
#include "brindle_terminal/row.h"

#include <cstring>
#include <new>
#include <utility>

#include "brindle_terminal/cell_run.h"

namespace brindle_terminal {
namespace {

/// What makes a blank visible: all but what only changes characters.
constexpr Flags visible_flags =
    (Flags::Look & ~(Flags::Bold | Flags::Italic | Flags::Dim | Flags::Hidden)) |
    Flags::WrappedLine | Flags::WideSpacer | Flags::LeadingWideSpacer;

/// What a row's last cell says about its place: it doesn't move along with the cell.
constexpr Flags place_flags = Flags::WrappedLine | Flags::LeadingWideSpacer;

bool is_plain_blank(const Cell& cell) {
  return (cell.character == U' ' || cell.character == U'\t') &&
         cell.background == NamedColor::Background && cell.foreground == NamedColor::Foreground &&
         !any(cell.flags & visible_flags);
}

// The ranges may overlap, as they do when cells shift within a row.
void copy_cells(Cell* to, const Cell* from, int count) {
  if (count > 0) std::memmove(to, from, count * sizeof(Cell));
}

}  // namespace

const CellExtra& Row::extra(const Cell& cell) const {
  static const CellExtra none;
  return cell.extra == 0 ? none : (*extras_)[cell.extra - 1];
}

int Row::occupied() const {
  // Unstored cells in another colour are visible, so the row counts as full.
  if (stored_ < columns_ && rest_ != NamedColor::Background) return columns_;
  int count = stored_;
  while (count > 0 && is_plain_blank(cells_[count - 1]) &&
         extra(cells_[count - 1]).zero_width.empty()) {
    --count;
  }
  return count;
}

void Row::reserve(int count) const {
  if (capacity_ >= count) return;
  // The spare cells let a whole block be written at the row's end when fewer are needed.
  auto* cells =
      static_cast<Cell*>(std::realloc(cells_.release(), (count + cell_block - 1) * sizeof(Cell)));
  if (!cells) throw std::bad_alloc();
  cells_.reset(cells);
  capacity_ = static_cast<uint16_t>(count);
}

void Row::store_blanks(int count) const {
  // Room is made for the full width at once. This comes before the early return because a widened
  // row may have enough cells stored but too little room.
  reserve(columns_);
  if (count <= stored_) return;
  fill_blocks(cells_.get() + stored_, count - stored_, blank(rest_));
  stored_ = static_cast<uint16_t>(count);
}

void Row::part(int column) {
  if (column <= 0 || column >= stored_) return;
  Cell& second = cells_[column];
  if (!any(second.flags & Flags::WideSpacer)) return;
  Cell& first = cells_[column - 1];
  first.character = U' ';
  first.flags &= ~Flags::Wide;
  first.extra = 0;
  second.flags &= ~Flags::WideSpacer;
}

void Row::erase(int first, int last, Color background) {
  if (has_wide_) part(first, last);
  if (last == columns_) {
    // With 10 cells stored, erasing 20 to 80 in a new colour first stores 10 to 19 in the old one;
    // otherwise they would change colour too.
    if (first > stored_ && rest_ != background) store(first);
    stored_ = static_cast<uint16_t>(std::min<int>(stored_, first));
    rest_ = background;
  } else if (first < stored_ || rest_ != background) {
    fill_cells(overwrite(first, last), last - first, blank(background));
  }
}

void Row::insert_blanks(int column, int count, Color background) {
  count = std::min(count, columns_ - column);
  clear_at_end(place_flags);
  if (column < stored_) {
    part(column);
    part(columns_ - count);
    // Counted before `store` raises `stored_`. With 80 columns and 10 cells stored, inserting 3 at
    // column 4 moves 6 cells, 4 to 9, to 7 to 12.
    int moved = std::min<int>(stored_, columns_ - count) - column;
    store(std::min(stored_ + count, columns()));
    copy_cells(cells_.get() + column + count, cells_.get() + column, moved);
  }
  erase(column, column + count, background);
}

void Row::remove(int column, int count, Color background) {
  count = std::min(count, columns_ - column);
  clear_at_end(place_flags);
  if (column < stored_) {
    part(column);
    part(column + count);
    // With 10 cells stored, removing 3 at column 4 moves 7 to 9 to 4 to 6 and leaves 7 stored.
    int moved = std::max(stored_ - column - count, 0);
    copy_cells(cells_.get() + column, cells_.get() + column + count, moved);
    stored_ = static_cast<uint16_t>(column + moved);
  }
  erase(columns_ - count, columns_, background);
}

uint16_t Row::keep_extra(const Pen& pen) {
  if (extra_count_ > 0) {
    const CellExtra& last = (*extras_)[extra_count_ - 1];
    // Only the newest entry is compared, which is enough for a run of text from one pen. One with
    // zero-width characters belongs to a single cell and isn't shared.
    if (last.zero_width.empty() && last.underline_color == pen.underline_color &&
        last.hyperlink == pen.hyperlink) {
      return extra_count_;
    }
  }
  CellExtra& extra = add_extra();
  extra.zero_width.clear();
  extra.underline_color = pen.underline_color;
  extra.hyperlink = pen.hyperlink;
  return extra_count_;
}

void Row::add_zero_width(int column, char32_t character) {
  Cell& cell = at(column);
  if (cell.extra == 0 || (*extras_)[cell.extra - 1].zero_width.empty()) {
    // Cells may share what the pen gave them, but these characters are a cell's own.
    CellExtra& own = add_extra();
    // Looked up only now, because `add_extra` may renumber the entries or move them in memory.
    const CellExtra& shared = extra(cell);
    own.zero_width.assign(1, character);
    own.underline_color = shared.underline_color;
    own.hyperlink = shared.hyperlink;
    cell.extra = extra_count_;
    return;
  }
  std::u32string& characters = (*extras_)[cell.extra - 1].zero_width;
  // Characters beyond the limit are dropped.
  if (characters.size() < max_zero_width) characters += character;
}

/// Makes room for one more cell's extras. They hold anything: the caller sets all of them.
CellExtra& Row::add_extra() {
  if (!extras_) extras_ = std::make_unique<std::vector<CellExtra>>();
  // Cells that are overwritten leave theirs behind.
  if (extra_count_ >= 2 * columns_ + 64) forget_unused_extras();
  // Entries behind the count are left from earlier use and are taken again before the table grows.
  if (extra_count_ == extras_->size()) extras_->emplace_back();
  return (*extras_)[extra_count_++];
}

// Cells numbered 5, 5 and 9 become 1, 1 and 2, so sharing survives. A number that no stored cell
// holds yet is lost, and references into the table become invalid.
void Row::forget_unused_extras() {
  std::vector<CellExtra> used;
  std::vector<uint16_t> new_index(extra_count_ + 1);
  for (Cell& cell : std::span(cells_.get(), stored_)) {
    if (cell.extra == 0) continue;
    uint16_t& index = new_index[cell.extra];
    if (index == 0) {
      used.push_back(std::move((*extras_)[cell.extra - 1]));
      index = static_cast<uint16_t>(used.size());
    }
    cell.extra = index;
  }
  *extras_ = std::move(used);
  extra_count_ = static_cast<uint16_t>(extras_->size());
}

void Row::set_columns(int columns) {
  if (columns == columns_) return;
  clear_at_end(place_flags);
  if (rest_ != NamedColor::Background) {
    // The coloured blanks are stored at the old width, so that columns added later get the default
    // colour.
    store(columns_);
    rest_ = NamedColor::Background;
  }
  if (has_wide_) part(columns);
  columns_ = static_cast<uint16_t>(columns);
  stored_ = std::min(stored_, columns_);
}

void Row::append(int length, const Row& source, int first, int last) {
  if (first == last) return;
  source.store(last);
  // This also makes room for the whole width, but no more: the copied cells must fit into the
  // row's columns.
  store(length);
  Cell* to = cells_.get() + length;
  copy_cells(to, source.cells_.get() + first, last - first);
  stored_ = static_cast<uint16_t>(length + last - first);
  to[last - first - 1].flags &= ~place_flags;
  has_wide_ |= source.has_wide_;
  if (source.extra_count_ > 0) take_extras(length, source, first, last - first);
}

/// Gives the cells that were copied from `source` their extras. Until a cell has its own it has
/// none, because making room for more looks at all cells.
void Row::take_extras(int to, const Row& source, int from, int count) {
  for (int i = 0; i < count; ++i) cells_[to + i].extra = 0;
  const Cell* last = nullptr;  // cells that shared their extras go on sharing them
  for (int i = 0; i < count; ++i) {
    const Cell& cell = source.cells_[from + i];
    if (cell.extra == 0) continue;
    if (!last || last->extra != cell.extra) {
      add_extra() = source.extra(cell);
      cells_[to + i].extra = extra_count_;
    } else {
      // The number is read from this row's copy, not remembered, since a sweep in between may have
      // changed it.
      cells_[to + i].extra = cells_[to + (last - &source.cells_[from])].extra;
    }
    last = &cell;
  }
}

void Row::release() {
  cells_.reset();
  extras_.reset();
  // With no capacity left, the next access to cells allocates again.
  stored_ = capacity_ = extra_count_ = 0;
}

}  // namespace brindle_terminal
