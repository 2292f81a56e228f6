/*
 * Turns the placements in the items' styles into ranges of tracks and finds cells for items whose
 * style leaves a choice. place_items resolves the ranges, then fills the grid in three passes:
 * items with a row and a column, items with only a row, then the rest. FreeCells carries the
 * occupied places, the column bounds and a forward-moving cursor through those passes. Ranges may
 * start below zero until the last step, which shifts them to count from the outermost track.
 * lines_of resolves lines against such a finished axis.
 */
#include "vantor/layout/grid_placement.h"

#include <algorithm>

namespace vantor::layout {
namespace {

// No line lies further out, and no item covers more.
constexpr int most_tracks = 10'000;

/// The line that a placement names, counted from the first of the style's tracks.
int line_number(GridPlacement placement, int own) {
  const int line = std::clamp(placement.value, -most_tracks, most_tracks);
  return line > 0 ? line - 1 : own + 1 + line;
}

bool is_line(GridPlacement placement) {
  return placement.kind == GridPlacement::Kind::Line && placement.value != 0;
}

int span_of(GridPlacement placement) {
  return placement.kind == GridPlacement::Kind::Span ? std::clamp(placement.value, 1, most_tracks)
                                                     : 1;
}

/// Sets the tracks between two placements; answers whether they name a place and
/// not only a number of tracks.
bool set_range(TrackRange& range, GridPlacement start, GridPlacement end, int own) {
  if (is_line(start) && is_line(end)) {
    const auto [first, last] = std::minmax({line_number(start, own), line_number(end, own)});
    range = {first, std::max(1, last - first)};
  } else if (is_line(start)) {
    range = {line_number(start, own), span_of(end)};
  } else if (is_line(end)) {
    range.count = span_of(start);
    range.first = line_number(end, own) - range.count;
  } else {
    range = {0, start.kind == GridPlacement::Kind::Span ? span_of(start) : span_of(end)};
    return false;
  }
  return true;
}

/// Finds free cells for the items whose style leaves a choice.
class FreeCells {
 public:
  FreeCells(std::span<const GridItem*> taken, int first_column, int last_column)
      : taken_(taken), first_column_(first_column), last_column_(last_column) {}

  /// Items that later ones could run into.
  void take(const GridItem& item) { taken_[count_++] = &item; }

  const GridItem* in_the_way(const TrackRange& columns, const TrackRange& rows) const {
    for (const GridItem* item : taken_.first(count_)) {
      if (item->columns.meets(columns) && item->rows.meets(rows)) return item;
    }
    return nullptr;
  }

  /// Places the item behind those that were placed in the same row before.
  void place_in_row(GridItem& item) const {
    item.columns.first = first_column_;
    for (const GridItem* other : taken_.first(count_)) {
      if (other->column_is_set || other->rows.first != item.rows.first) continue;
      item.columns.first = std::max(item.columns.first, other->columns.end());
    }
    // Each turn moves past an item in the way, so the column only grows and the loop ends. It may
    // pass the last column, which is why place_items calls widen.
    while (const GridItem* other = in_the_way(item.columns, item.rows))
      item.columns.first = other->columns.end();
  }

  /// Goes on from the item placed last, and never back.
  void place_next(GridItem& item) {
    if (item.column_is_set) {
      if (item.columns.first < column_) ++row_;
      column_ = item.columns.first;
    }
    while (true) {
      // An item already at the first column never wraps, as another row would be no wider. With
      // columns 0 to 2 and the cursor at 2, an item 2 wide goes to the next row.
      if (!item.column_is_set && column_ > first_column_ &&
          column_ + item.columns.count > last_column_) {
        column_ = first_column_;
        ++row_;
      }
      item.columns.first = column_;
      item.rows.first = row_;
      const GridItem* other = in_the_way(item.columns, item.rows);
      if (!other) break;
      if (item.column_is_set) {
        ++row_;
      } else {
        column_ = other->columns.end();
      }
    }
    // Items one row high stay behind the cursor, so only higher ones can meet a later item.
    if (item.rows.count > 1) take(item);
    column_ = item.columns.end();
  }

  void start_at(int row) {
    row_ = row;
    column_ = first_column_;
  }

  void widen(int last_column) { last_column_ = std::max(last_column_, last_column); }

 private:
  std::span<const GridItem*> taken_;
  size_t count_ = 0;
  int first_column_, last_column_;
  int column_ = 0, row_ = 0;
};

}  // namespace

GridLines lines_of(GridPlacement start, GridPlacement end, const GridAxis& axis) {
  TrackRange range;
  if (!set_range(range, start, end, axis.own.count)) return {};
  const auto existing = [&](GridPlacement placement, int line) {
    line += axis.own.first;
    return placement.kind == GridPlacement::Kind::Auto || line < 0 || line > axis.count ? -1 : line;
  };
  return {existing(start, range.first), existing(end, range.end())};
}

GridShape place_items(const Style& grid, std::span<GridItem> items, Scratch& scratch) {
  const int own_columns = grid.grid_columns, own_rows = grid.grid_rows;
  int first_column = 0, last_column = own_columns, first_row = 0;
  for (GridItem& item : items) {
    const GridLocation& location = item.node->style.grid_location;
    item.column_is_set =
        set_range(item.columns, location.column_start, location.column_end, own_columns);
    item.row_is_set = set_range(item.rows, location.row_start, location.row_end, own_rows);
    if (item.column_is_set) first_column = std::min(first_column, item.columns.first);
    if (item.row_is_set) first_row = std::min(first_row, item.rows.first);
    last_column =
        std::max(last_column, item.column_is_set ? item.columns.end() : item.columns.count);
  }

  Scratch::Scope scope(scratch);
  FreeCells cells(scratch.take<const GridItem*>(items.size()), first_column, last_column);
  for (GridItem& item : items) {
    // These come first because the later passes must avoid them, whatever the items' order.
    if (item.column_is_set && item.row_is_set) cells.take(item);
  }
  for (GridItem& item : items) {
    if (!item.row_is_set || item.column_is_set) continue;
    cells.place_in_row(item);
    cells.take(item);
    cells.widen(item.columns.end());
  }
  cells.start_at(first_row);
  for (GridItem& item : items) {
    if (!item.row_is_set) cells.place_next(item);
  }

  // If the leftmost item starts at column -1 of 3 own columns, the own range becomes {1, 3} and
  // the count at least 4.
  GridShape shape = {{0, {-first_column, own_columns}}, {0, {-first_row, own_rows}}};
  shape.columns.count = shape.columns.own.end();
  shape.rows.count = shape.rows.own.end();
  for (GridItem& item : items) {
    item.columns.first -= first_column;
    item.rows.first -= first_row;
    shape.columns.count = std::max(shape.columns.count, item.columns.end());
    shape.rows.count = std::max(shape.rows.count, item.rows.end());
  }
  return shape;
}

}  // namespace vantor::layout
