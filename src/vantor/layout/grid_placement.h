// Which cells of a grid its items take.
#pragma once
#include <span>

#include "vantor/layout/node.h"
#include "vantor/layout/resolved_box.h"
#include "vantor/layout/scratch.h"

namespace vantor::layout {

struct TrackRange {
  int first = 0, count = 1;

  int end() const { return first + count; }
  bool meets(const TrackRange& other) const { return first < other.end() && other.first < end(); }
};

struct GridItem {
  Node* node = nullptr;
  TrackRange columns, rows;
  bool column_is_set = false, row_is_set = false;  // by its style

  ResolvedBox box;
  float width = 0, height = 0;
  float whole_height = unknown;
  float text_at = unknown;  // if it lines up by its text: where, from the top of its margin
  float text_shift = 0;     // so that its text lines up with the row's
};

/// The tracks of one axis. Items may reach beyond those that the style asks
/// for, on both sides.
struct GridAxis {
  int count = 0;
  TrackRange own;  // those of the style
};

struct GridShape {
  GridAxis columns, rows;
};

/// Items without a place of their own fill the free cells row by row.
GridShape place_items(const Style& grid, std::span<GridItem> items, Scratch& scratch);

/// The lines that placements name for a box outside the flow, counted from the
/// first track of all. -1: none, or one that doesn't exist.
struct GridLines {
  int start = -1, end = -1;
};
GridLines lines_of(GridPlacement start, GridPlacement end, const GridAxis& axis);

}  // namespace vantor::layout
