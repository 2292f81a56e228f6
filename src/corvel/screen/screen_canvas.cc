/*
 * Paints a terminal's screen through a ScreenPainter, one layer over the other: background, rows,
 * selection, links, caret, and formulas last. Before that, prepaint gives the formula layer the
 * layout it has to match. Metrics without cells leave only the background. The settings' preview
 * takes the same way for a single row, moved by an offset.
 */
#include "corvel/screen/screen_canvas.h"

#include <algorithm>
#include <cmath>

#include "corvel/screen/screen_painter.h"

namespace corvel {

using vantor::Bounds;

/// The rectangle around the first cells, in logical pixels.
static Bounds grid_bounds(const CellMetrics& metrics, int rows, int columns) {
  return Bounds::from_corners(cell_bounds(metrics, {0, 0}).origin,
                              cell_bounds(metrics, {rows - 1, columns - 1}).far_corner());
}

std::optional<FormulaLayout> terminal_prepaint(const CellMetrics& metrics,
                                               const ScreenViewState& view,
                                               vantor::Window& window) {
  // A block without a head marks nothing yet, so formulas stay.
  const bool has_block = view.selection && view.selection->is_block && view.selection->head;
  if (metrics.is_empty() || has_block) return std::nullopt;
  vantor::TextSystem& text_system = *window.text_system.text_system;
  const vantor::FontId font =
      metrics.font_id.value_or(text_system.resolve_font(terminal_font(metrics.face)));
  return FormulaLayout{
      .colors = screen_colors(window.appearance(), view.content.look.colors),
      .metrics = metrics,
      .base_line = RowLayout(metrics, text_system.platform->font_metrics(font)).base_line};
}

void ScreenCanvas::prepaint(vantor::Window& window, vantor::App& app) {
  // The layer is called without a layout too, so that it learns that nothing is to be drawn.
  if (formulas)
    formulas->prepare_frame(view, terminal_prepaint(metrics, *view, window), window, app);
}

void ScreenCanvas::paint(const Bounds& bounds, vantor::Window& window, vantor::App& app) {
  ScreenPainter painter(*view, metrics, window);
  painter.paint_background(bounds);
  if (metrics.is_empty()) {
    view->caret.stop();
  } else {
    {
      // The clip ends with this inner block: formulas are painted without it.
      vantor::Scoped clip = window.clip_to(grid_bounds(metrics, metrics.rows, metrics.cols));
      painter.paint_rows(metrics.rows);
      painter.paint_selection();
      painter.paint_links();
      painter.paint_caret(app.now(), smooth_caret);
    }
    if (formulas) formulas->paint(painter, window, app);
  }
  // Called for an empty grid as well.
  if (painted) painted(window, app);
}

void paint_empty_terminal(const CellMetrics& metrics, const Bounds& bounds,
                          vantor::Window& window) {
  Rgb background = screen_colors(window.appearance()).background;
  if (auto area = terminal_grid_area(metrics, bounds))
    window.insert_quad(fill(*area, to_color(background)));
}

void paint_terminal_preview(ScreenViewState& view, const CellMetrics& metrics, bool smooth_caret,
                            const Bounds& bounds, vantor::Window& window, vantor::App& app) {
  constexpr int most_columns = 18;
  if (metrics.is_empty() || bounds.is_empty()) return;
  const Bounds sample = grid_bounds(metrics, 1, std::min<int>(metrics.cols, most_columns));
  // The offset is rounded to whole device pixels, and `moved` is the same offset in logical ones,
  // so that the clip lies exactly on the painted cells. At scale 1, a sample with its centre at
  // 82,30 in bounds around 100,20 moves by 18,-10.
  const vantor::Point way = (bounds.center() - sample.center()) * metrics.scale;
  const vantor::DevicePoint offset{static_cast<int>(std::lround(way.x)),
                                   static_cast<int>(std::lround(way.y))};
  const vantor::Point moved{static_cast<float>(offset.x) / metrics.scale,
                            static_cast<float>(offset.y) / metrics.scale};

  ScreenPainter painter(view, metrics, window, offset);
  painter.paint_background(bounds);
  if (bounds.size.width < cell_bounds(metrics, {0, 0}).size.width) return;
  vantor::Scoped clip =
      window.clip_to(Bounds{sample.origin + moved, sample.size}.intersect(bounds));
  painter.paint_rows(1);
  // Overwrites the cursor in the caller's view: column 17 for a gliding caret, 8 for one that
  // jumps.
  view.content.look.cursor = {.row = 0,
                              .column = smooth_caret ? most_columns - 1 : most_columns / 2 - 1,
                              .shape = parvex::CursorShape::Beam};
  painter.paint_caret(app.now(), smooth_caret);
}

}  // namespace corvel
