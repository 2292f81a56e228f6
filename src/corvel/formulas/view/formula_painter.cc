// How the overlay looks.
#include <cmath>
#include <vector>

#include "corvel/formulas/view/formula_overlay.h"
#include "vantor/elements/caption_glyph.h"
#include "vantor/platform/log_error.h"

namespace corvel {

using vantor::Bounds;
using vantor::Point;

static const vantor::Hsla button_tint = vantor::color_from_rgba_hex(0x4F96AD27);

void FormulaOverlay::paint(ScreenPainter& painter, vantor::Window& window, vantor::App& app) {
  // Empty while the source is shown. The panel is still there then, and with it the button that
  // leads back.
  const std::span<const FormulaPlacement> shown = shown_blocks();
  if (!shown.empty()) {
    painter.paint_together([&] {
      for (const FormulaPlacement& placed : shown) paint_text(placed, painter, window);
    });
  }
  // A pass of its own, after the ground of all blocks: a formula may reach beyond its block, and
  // the ground of the next one would cover that part.
  for (const FormulaPlacement& placed : shown) paint_formulas(placed, window);
  for (const FormulaPlacement& placed : shown) {
    paint_marks(placed, painter, window);
    paint_caret(placed, painter, app);
  }
  if (!frame_.panel) return;
  // Has to come before paint_buttons, since buttons() returns none while the pointer is away. It
  // catches the case that the hitbox is no longer hovered though no move or leave was reported.
  if (!window.is_hovered(hitbox_)) pointer_ = Pointer::Away;
  paint_buttons(window);
  listen(window);
}

void FormulaOverlay::paint_text(const FormulaPlacement& placed, ScreenPainter& painter,
                                vantor::Window& window) const {
  const Bounds bounds = bounds_of(placed);
  // Hides the terminal's own text, which is already painted in these rows.
  window.insert_quad(fill(bounds, ground()));
  vantor::Scoped clip = window.clip_to(bounds);
  const auto left = static_cast<int>(layout_.metrics.column_left(0));
  for (const FlowItem& item : placed.block->items) {
    if (item.formula || !placed.shows(item)) continue;
    // The offset is the part of the block above the view. With a top of 40 and an offset of 20, an
    // item at 0 is painted at 20, and the clip cuts off what lies above 40.
    painter.paint_line(item.cells, {left + item.x, placed.top + item.y - placed.offset});
  }
}

void FormulaOverlay::paint_formulas(const FormulaPlacement& placed, vantor::Window& window) const {
  const float scale = layout_.metrics.scale;
  const Bounds bounds = bounds_of(placed);
  // Wider than the clip of the text, but only upwards and downwards: to the sides a formula that
  // is too wide must end with its block.
  vantor::Scoped clip = window.clip_to(Bounds::from_corners(
      {bounds.left(), static_cast<float>(placed.top - placed.free_edge) / scale},
      {bounds.right(), static_cast<float>(placed.bottom + placed.free_edge) / scale}));
  for (const FlowItem& item : placed.block->items) {
    if (!item.formula || !placed.shows(item)) continue;
    // The column is cut to a whole pixel as in paint_text, so that formulas and text keep their
    // distance.
    const Point place{static_cast<float>(static_cast<int>(layout_.metrics.column_left(0)) + item.x),
                      static_cast<float>(placed.top + item.y - placed.offset)};
    const vantor::Size size{static_cast<float>(item.width), static_cast<float>(item.height)};
    // Within the first and the last pixel, so that no rounding moves or stretches it.
    const Bounds inner{place + Point{0.25f, 0.25f}, {size.width - 0.5f, size.height - 0.5f}};
    vantor::log_error_with_module(
        window.paint_image(inner * (1 / scale), *item.image->picture, {.keep_texels = true}));
    const Bounds box = Bounds{place, size} * (1 / scale);
    if (box.size.width <= bounds.size.width) continue;
    // A line that shows which part of it is seen.
    const float share = bounds.size.width / box.size.width;
    vantor::Hsla color = ink();
    color.alpha = 0.6f;
    window.insert_quad(fill(
        {{bounds.left() - static_cast<float>(item.x) / scale * share, box.bottom() - 1 / scale},
         {bounds.size.width * share, 1 / scale}},
        color));
  }
}

void FormulaOverlay::paint_marks(const FormulaPlacement& placed, ScreenPainter& painter,
                                 vantor::Window& window) const {
  const std::optional<ScreenSelection>& selection = view_->selection;
  // Spares the work of text_of for blocks without marks.
  if (!selection && painter.links().empty()) return;
  const SeenText text = screen_.text_of(*placed.block);
  const Bounds bounds = bounds_of(placed);
  vantor::Scoped clip = window.clip_to(bounds);
  const auto column = static_cast<int>(layout_.metrics.column_left(0));
  // Where the block's first line would be, which is above the view if there is an offset. Boxes
  // and pieces count from there.
  const int top = placed.top - placed.offset;
  if (selection) {
    const float scale = layout_.metrics.scale;
    // The height includes the hidden part above, as the boxes are in the block's own pixels; the
    // clip removes what isn't seen.
    const vantor::DeviceSize size{static_cast<int>(std::lround(bounds.size.width * scale)),
                                  placed.offset + placed.height()};
    for (const vantor::DeviceBounds& box : text.boxes(selection->range(), size)) {
      const Bounds place{
          {static_cast<float>(column + box.origin.x), static_cast<float>(top + box.origin.y)},
          {static_cast<float>(box.size.width), static_cast<float>(box.size.height)}};
      window.insert_quad(fill(place * (1 / scale), painter.selection_color()));
    }
  }
  for (const LinkRange& link : painter.links()) {
    // A link is known by its cells in the terminal. In the block it may be in several pieces, each
    // with a corner of its own.
    for (const auto& [columns, corner] : text.pieces(link.row, {link.first, link.end}))
      painter.paint_link(link, columns, {column + corner.x, top + corner.y});
  }
}

/// Whoever reads back in tmux has a cursor in the text. It glides if the one below it does.
void FormulaOverlay::paint_caret(const FormulaPlacement& placed, ScreenPainter& painter,
                                 vantor::App& app) const {
  const headless::ScreenCursor& cursor = view_->content.look.cursor;
  if (!cursor.is_visible()) return;
  const CellMetrics& metrics = layout_.metrics;
  const auto row_top = static_cast<int>(metrics.row_top(*cursor.row));
  // The lower edge is excluded, so a cursor in the row right below a block isn't taken for one in
  // it.
  if (row_top < placed.top || row_top >= placed.bottom) return;
  vantor::DevicePoint way;
  if (auto place = screen_.text_of(*placed.block).caret_at({*cursor.row, cursor.column})) {
    // How far the caret is moved from its cell. With cells of 7 pixels, a cursor in column 6 whose
    // text stands at 19 in the block gets 19 - 42 = -23. For the height, the base line is taken
    // off to get to the top of the line.
    way = {place->x - cursor.column * static_cast<int>(metrics.cell_width),
           placed.top - placed.offset + place->y - layout_.base_line - row_top};
  }
  painter.paint_caret(app.now(), true, way);
}

void FormulaOverlay::paint_buttons(vantor::Window& window) const {
  for (const PlacedButton& placed : buttons()) {
    // The tint is translucent, so the ground goes below it; otherwise text under the button would
    // shine through.
    window.insert_quad(fill(placed.bounds, ground()));
    window.insert_quad(fill(placed.bounds, button_tint));
    const Point origin = placed.bounds.origin;
    if (placed.button == Button::Copy) {
      paint_caption_glyph(vantor::CaptionGlyph::Restore, ink(), origin + Point{5, 2}, window);
      continue;
    }
    const bool shows_source = screen_.shows_source;
    // The label names what a click leads to, not what is shown now.
    std::string_view label = placed.button == Button::End ? "↓" : shows_source ? "∑" : "TeX";
    // The length is in bytes, not characters: "↓" has 3.
    const vantor::TextRun run{
        .len = label.size(), .font = terminal_font(layout_.metrics.face), .color = ink()};
    const vantor::ShapedLine line = window.text_system.shape_line(label, 12, {&run, 1});
    vantor::log_error_with_module(
        window.paint_line(line, origin + Point{5, 0}, placed.bounds.size.height));
  }
}

}  // namespace corvel
