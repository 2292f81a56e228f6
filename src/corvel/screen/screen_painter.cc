/*
 * Paints one frame of a terminal screen into a window: background, rows, selection, link
 * underlines and caret, each by a call of its own, with later ones meant to lie over earlier ones.
 * The constructor first brings the kept rows in line with font and colours; the steps then read
 * the view's content and turn device pixels into the window's units in `place`. Glyphs and drawn
 * characters go through `stamps_`, which `paint_together` finishes before it closes the layer.
 * `paint_line` opens no layer, so its caller has to wrap it in `paint_together`.
 */
#include "corvel/screen/screen_painter.h"

#include <algorithm>
#include <cmath>

namespace corvel {
namespace {

using vantor::Bounds;

// The selection is laid over the text, which stays readable because so little of the colour covers
// it.
constexpr float selection_opacity = 0.26f;

}  // namespace

// View, metrics and window are only referred to and must outlive the painter. The horizontal
// offset goes into `left_`, the vertical one is added in `edges`.
ScreenPainter::ScreenPainter(ScreenViewState& view, const CellMetrics& metrics,
                             vantor::Window& window, vantor::DevicePoint offset)
    : view_(view),
      metrics_(metrics),
      window_(window),
      offset_(offset),
      left_(static_cast<float>(metrics.origin_x) + static_cast<float>(offset.x)),
      stamps_(window),
      colors_(screen_colors(window.appearance(), view.content.look.colors)) {
  // Has to come before any row is painted: it drops rows built with another font, size or colours,
  // and sets the layout from which base line and shape sizes are taken.
  view_.rows.check_key(metrics, colors_, window.text_system);
}

// ---- Places ----

ScreenPainter::Edges ScreenPainter::edges(int row) const {
  // A row ends exactly where the next one begins, since both come from the same cut-off value.
  // With row tops at 17.5 and 35 the row reaches from 17 to 35, without a gap or an overlap.
  return {static_cast<int>(metrics_.row_top(row)) + offset_.y,
          static_cast<int>(metrics_.row_top(row + 1)) + offset_.y};
}

Bounds ScreenPainter::place(int left, int right, int top, int bottom) const {
  // Only x gets an offset here, as y already holds it from `edges`. With `left_` 18 and a scale of
  // 1.5, pixel 9 becomes (18 + 9) / 1.5 = 18.
  auto x = [&](int pixels) { return (left_ + static_cast<float>(pixels)) / metrics_.scale; };
  auto y = [&](int pixels) { return static_cast<float>(pixels) / metrics_.scale; };
  return Bounds::from_corners({x(left), y(top)}, {x(right), y(bottom)});
}

Bounds ScreenPainter::place(ColumnRange columns, int top, int bottom) const {
  const auto width = static_cast<int>(metrics_.cell_width);
  return place(columns.first * width, columns.end * width, top, bottom);
}

// ---- Rows ----

void ScreenPainter::paint_background(const Bounds& bounds) {
  window_.insert_quad(fill(bounds, to_color(colors_.background)));
}

void ScreenPainter::paint_rows(int count) {
  // Kept rows are reached by index without a check, so the count may exceed neither them nor the
  // content.
  count = std::min<int>(count, std::min(view_.rows.size(), view_.content.rows.size()));
  paint_together([&] {
    for (int index = 0; index < count; ++index) {
      const headless::ScreenRow& content = view_.content.rows[index];
      paint_row(view_.rows.built(index, content, window_.text_system), edges(index));
    }
  });
}

void ScreenPainter::paint_line(const headless::ScreenRow& cells, vantor::DevicePoint corner) {
  const int height = static_cast<int>(std::lround(metrics_.row_pitch));
  // `left_` is added again when the row is painted, so the origin is taken off here. The corner's
  // x thus leaves out the painter's offset, while its y must already hold it.
  paint_row(view_.rows.built_apart(cells, window_.text_system),
            {.top = corner.y,
             .bottom = corner.y + height,
             .left = corner.x - static_cast<int>(metrics_.origin_x)});
}

// Boxes come first, so that shapes and glyphs lie on top of the cells' backgrounds.
void ScreenPainter::paint_row(const PaintedRow& row, const Edges& edges) {
  for (const PaintedRow::Box& box : row.boxes) {
    const int top = edges.top + box.top;
    // A height of 0 means down to the end of the row: in a row from 40 to 58, a box with top 0 and
    // height 0 fills it, one with top 16 and height 1 covers 56 to 57.
    const int bottom = box.height ? top + box.height : edges.bottom;
    const int left = edges.left + static_cast<int>(box.left);
    const int right = edges.left + static_cast<int>(box.right);
    window_.insert_quad(fill(place(left, right, top, bottom), box.color));
  }
  paint_shapes(row, edges);
  paint_text(row, edges);
}

void ScreenPainter::paint_text(const PaintedRow& row, const Edges& edges) {
  const float left = left_ + static_cast<float>(edges.left);
  const auto base_line = static_cast<float>(edges.top + view_.rows.layout().base_line);
  // Runs on through all runs, since a run's end counts in the glyphs of the whole row: ends of 3
  // and 5 mean glyphs 0 to 2, then 3 and 4.
  std::size_t next = 0;
  for (const PaintedRow::GlyphRun& run : row.runs) {
    for (; next < run.end; ++next) {
      const PaintedRow::Glyph& glyph = row.glyphs[next];
      stamps_.paint({left + glyph.x, base_line + glyph.y}, glyph.id, run.look);
    }
  }
}

void ScreenPainter::paint_shapes(const PaintedRow& row, const Edges& edges) {
  if (row.shapes.empty()) return;
  const float left = left_ + static_cast<float>(edges.left);
  // Taken from this row's real height, which may differ by a pixel from its neighbour's, so that
  // box drawing meets across rows.
  const CellShapeSize size = view_.rows.layout().shape_size(edges.bottom - edges.top);
  for (const PaintedRow::Shape& shape : row.shapes) {
    if (auto tile = view_.shape_tiles.find(shape.character, size, window_)) {
      stamps_.paint_sprite({left + static_cast<float>(shape.left), static_cast<float>(edges.top)},
                           *tile, shape.color);
    }
  }
}

// ---- What lies over the text ----

vantor::Hsla ScreenPainter::selection_color() const {
  vantor::Hsla color = to_color(colors_.foreground);
  color.alpha = selection_opacity;
  return color;
}

void ScreenPainter::paint_selection() {
  if (!view_.selection) return;
  const vantor::Hsla color = selection_color();
  for (int row = 0; row < std::ssize(view_.content.rows); ++row) {
    ColumnRange columns = selected_columns(*view_.selection, row, view_.content.rows[row]);
    if (columns.is_empty()) continue;
    Edges row_edges = edges(row);
    window_.insert_quad(fill(place(columns, row_edges.top, row_edges.bottom), color));
  }
}

void ScreenPainter::paint_links() {
  for (const LinkRange& range : links()) {
    // x without the painter's offset, y with it, as `paint_link` expects.
    const auto left = static_cast<int>(metrics_.column_left(range.first));
    paint_link(range, {range.first, range.end}, {left, edges(range.row).bottom});
  }
}

void ScreenPainter::paint_link(const LinkRange& range, ColumnRange columns,
                               vantor::DevicePoint corner) {
  // Compared by value: a link over two rows has two ranges, and both are drawn as hovered when the
  // pointer is on either.
  const bool is_hovered = view_.hovered_link && std::ranges::count(*view_.hovered_link, range) > 0;
  const headless::ScreenRow& row = view_.content.rows.at(range.row);
  auto is_on_dark = [&](int column) { return is_dark(colors_.background_of(row.cells[column])); };
  // At a scale of 1.5 a plain line is 2 pixels thick and a hovered one 3; at a small scale it
  // still keeps 1.
  const int thickness =
      std::max(1, static_cast<int>(std::round((is_hovered ? 2 : 1) * metrics_.scale)));
  const auto width = static_cast<int>(metrics_.cell_width);
  // Where column 0 would lie if the text stood in its cells. With a cell width of 9, columns from
  // 4 on and a corner 36 pixels right of the origin, this is 0.
  const int origin = corner.x - static_cast<int>(metrics_.origin_x) - columns.first * width;
  const int end = std::min<int>(columns.end, std::ssize(row.cells));
  // Each round takes the longest stretch of columns whose backgrounds are all dark or all light,
  // so the line changes colour where the background does. It ends because `first` itself fits its
  // own stretch.
  for (int first = columns.first, last = first; first < end; first = last) {
    const bool is_dark = is_on_dark(first);
    while (last < end && is_on_dark(last) == is_dark) ++last;
    uint32_t color = is_hovered ? (is_dark ? 0x59F0CA : 0x005C52) : (is_dark ? 0x85CFFF : 0x0C4BA9);
    window_.insert_quad(
        fill(place(origin + first * width, origin + last * width, corner.y - thickness, corner.y),
             vantor::color_from_rgb_hex(color)));
  }
}

/// Right behind inverted text the caret would be one with it.
bool ScreenPainter::touches_its_colour(const headless::ScreenCursor& cursor, Rgb color) const {
  // The cursor must have a row here. In column 0, or behind the last cell, there is no pair of
  // cells to compare.
  const auto& cells = view_.content.rows.at(*cursor.row).cells;
  if (cursor.column < 1 || cursor.column >= std::ssize(cells)) return false;
  const Rgb before = colors_.background_of(cells[cursor.column - 1]);
  return before != colors_.background_of(cells[cursor.column]) && !is_readable(color, before);
}

void ScreenPainter::paint_caret(vantor::Instant now, bool is_smooth, vantor::DevicePoint way) {
  const headless::ScreenCursor& cursor = view_.content.look.cursor;
  Rgb color = colors_.foreground;
  // A hidden cursor may have no row, so the row is looked up only for a visible one.
  if (cursor.is_visible()) {
    const auto& cells = view_.content.rows.at(*cursor.row).cells;
    if (cursor.column < std::ssize(cells))
      color = colors_.visible_on(colors_.background_of(cells[cursor.column]));
  }
  std::optional<Caret> caret = view_.caret.caret_geometry(cursor, metrics_, color, now, is_smooth);
  if (!caret) return;
  const int gap = touches_its_colour(cursor, caret->color) ? 1 : 0;
  vantor::Point offset{static_cast<float>(offset_.x + way.x + gap),
                       static_cast<float>(offset_.y + way.y)};
  // The offset is in device pixels and the bounds are in the window's units: 3 pixels at a scale
  // of 1.5 move the caret by 2.
  caret->bounds.origin = caret->bounds.origin + offset * (1 / metrics_.scale);
  window_.insert_quad(fill(caret->bounds, to_color(caret->color)));
  // Asks for another frame only while the caret moves; a resting one causes none from here.
  if (caret->is_moving) window_.request_animation_frame();
}

}  // namespace corvel
