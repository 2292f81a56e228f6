// How the overlay looks.
#include <algorithm>

#include "corvel/formulas/view/formula_overlay.h"
#include "vantor/elements/caption_glyph.h"
#include "vantor/platform/log_error.h"

namespace corvel {

using vantor::Bounds;
using vantor::Point;

static const vantor::Hsla button_tint = vantor::color_from_rgba_hex(0x4F96AD27);
static const vantor::Hsla selection_tint = vantor::color_from_rgba_hex(0x489AD24F);

void FormulaOverlay::paint(vantor::Window& window, vantor::App&) {
  if (!screen_.reader.shows_source) {
    for (const FormulaPlacement& placed : frame_.blocks) paint_block(placed, false, window);
    if (frame_.panel) paint_block(*frame_.panel, true, window);
  }
  if (!frame_.panel) return;
  paint_buttons(window);
  listen(window);
}

void FormulaOverlay::paint_block(const FormulaPlacement& placed, bool is_panel,
                                 vantor::Window& window) const {
  Bounds bounds = bounds_of(placed);
  window.insert_quad(fill(bounds, ground()));
  if (is_panel) bounds.size.width -= button_strip().size.width;
  vantor::Scoped clip = window.clip_to(bounds);
  const float scale = layout_.metrics.scale;
  const FormulaReader& reader = screen_.reader;
  for (const FlowItem& item : placed.block->items) {
    if (item.y + item.height <= placed.offset || item.y >= placed.offset + placed.height())
      continue;
    const int aside = is_panel ? reader.sideways_offset(item) : 0;
    const Point place{
        static_cast<float>(static_cast<int>(layout_.metrics.column_left(0)) + item.x - aside),
        static_cast<float>(placed.top + item.y - placed.offset)};
    const Bounds box =
        Bounds{place, {static_cast<float>(item.width), static_cast<float>(item.height)}} *
        (1 / scale);
    const std::optional<ByteRange>& selected = reader.selection;
    if (is_panel && selected && item.range.end > selected->start &&
        item.range.start < selected->end)
      window.insert_quad(fill(box, selection_tint));
    paint_item(item, place, window);
    if (!is_panel || !item.formula || box.size.width <= bounds.size.width) continue;
    // A line that shows which part of it is seen.
    const float share = bounds.size.width / box.size.width;
    vantor::Hsla color = ink();
    color.alpha = 0.6f;
    window.insert_quad(
        fill({{bounds.left() + static_cast<float>(aside) / scale * share, box.bottom() - 1 / scale},
              {bounds.size.width * share, 1 / scale}},
             color));
  }
}

/// `place` is in device pixels.
void FormulaOverlay::paint_item(const FlowItem& item, Point place, vantor::Window& window) const {
  const float scale = layout_.metrics.scale;
  if (!item.formula) {
    const float base_line = place.y + static_cast<float>(item.baseline - item.y);
    return paint_text(item.text, Point{place.x, base_line} * (1 / scale), item.is_plain_cells,
                      window);
  }
  // Within the first and the last pixel, so that no rounding moves or stretches it.
  const Bounds box{place + Point{0.25f, 0.25f},
                   {static_cast<float>(item.width) - 0.5f, static_cast<float>(item.height) - 0.5f}};
  vantor::log_error_with_module(
      window.paint_image(box * (1 / scale), *item.formula->image->picture, {.keep_texels = true}));
}

void FormulaOverlay::paint_text(std::string_view text, Point base_line, bool is_grid,
                                vantor::Window& window) const {
  const CellMetrics& metrics = layout_.metrics;
  const vantor::TextRun run{
      .len = text.size(), .font = terminal_font(metrics.face), .color = ink()};
  std::optional<float> cell_width;
  if (is_grid) cell_width = static_cast<float>(metrics.cell_width) / metrics.scale;
  const vantor::ShapedLine line =
      window.text_system.shape_line(text, metrics.font_size, {&run, 1}, cell_width);
  const float height = line.layout->ascent + line.layout->descent;
  const float little = 0.1f / metrics.scale;  // or rounding could put it into the pixel before
  vantor::log_error_with_module(
      window.paint_line(line, base_line + Point{little, little - line.layout->ascent}, height));
}

void FormulaOverlay::paint_buttons(vantor::Window& window) const {
  for (const PlacedButton& placed : buttons()) {
    window.insert_quad(fill(placed.bounds, ground()));
    window.insert_quad(fill(placed.bounds, button_tint));
    const Point origin = placed.bounds.origin;
    if (placed.button == Button::Copy) {
      paint_caption_glyph(vantor::CaptionGlyph::Restore, ink(), origin + Point{5, 2}, window);
      continue;
    }
    const bool shows_source = screen_.reader.shows_source;
    std::string_view label = placed.button == Button::End ? "↓" : shows_source ? "∑" : "TeX";
    const vantor::TextRun run{
        .len = label.size(), .font = terminal_font(layout_.metrics.face), .color = ink()};
    const vantor::ShapedLine line = window.text_system.shape_line(label, 12, {&run, 1});
    vantor::log_error_with_module(
        window.paint_line(line, origin + Point{5, 0}, placed.bounds.size.height));
  }
}

}  // namespace corvel
