// The steps in which a screen is painted, for the terminal and for its small preview in the
// settings.
#pragma once
#include <span>

#include "corvel/screen/glyph_stamps.h"
#include "corvel/screen/screen_view_state.h"
#include "vantor/window/window.h"

namespace corvel {

/// Lives for one frame.
class ScreenPainter {
 public:
  /// All that is painted is moved by `offset`, in device pixels.
  ScreenPainter(ScreenViewState& view, const CellMetrics& metrics, vantor::Window& window,
                vantor::DevicePoint offset = {});

  void paint_background(const vantor::Bounds& bounds);
  /// The first rows with their text.
  void paint_rows(int count);
  void paint_selection();
  void paint_links();
  std::span<const LinkRange> links() const { return view_.links.underlined(view_.content); }
  /// Underlines some columns of a link, whose text has its lower left corner at this device pixel.
  void paint_link(const LinkRange& range, ColumnRange columns, vantor::DevicePoint corner);
  /// Moved by `way`, in device pixels: the text may be drawn elsewhere than in its cells.
  void paint_caret(vantor::Instant now, bool is_smooth, vantor::DevicePoint way = {});

  /// One layer for all that `paint` does: whatever is of one kind can be drawn together.
  template <class F>
  void paint_together(F paint) {
    window_.scene().push_layer();
    paint();
    stamps_.finish();
    window_.scene().pop_layer();
  }
  /// Text that looks like that of the rows, with its upper left corner at this device pixel.
  void paint_line(const headless::ScreenRow& cells, vantor::DevicePoint corner);
  vantor::Hsla selection_color() const;

 private:
  struct Edges {
    int top = 0;
    int bottom = 0;
    /// From the first column.
    int left = 0;
  };
  Edges edges(int row) const;
  /// From device pixels: `left` and `right` count from the first column.
  vantor::Bounds place(int left, int right, int top, int bottom) const;
  vantor::Bounds place(ColumnRange columns, int top, int bottom) const;

  void paint_row(const PaintedRow& row, const Edges& edges);
  void paint_text(const PaintedRow& row, const Edges& edges);
  void paint_shapes(const PaintedRow& row, const Edges& edges);
  bool touches_its_colour(const headless::ScreenCursor& cursor, Rgb color) const;

  ScreenViewState& view_;
  const CellMetrics& metrics_;
  vantor::Window& window_;
  const vantor::DevicePoint offset_;
  /// The left edge of the first column, in device pixels.
  const float left_;
  GlyphStamps stamps_;
  const ScreenColors colors_;
};

}  // namespace corvel
