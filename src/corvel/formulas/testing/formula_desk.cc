/*
 * Feeds output into a real terminal, has the formulas in it placed, and tells which text lies
 * where. Printing and scrolling both end in show(), which reads the terminal and places frames
 * until no formula waits for its picture. What is seen, counted or pointed at comes from the frame
 * that the last show() left, so a change made directly to the terminal counts only after another
 * one.
 */
#include "corvel/formulas/testing/formula_desk.h"

#include <fmt/format.h>

namespace corvel {

FormulaDesk::FormulaDesk(int columns, int rows)
    : terminal(headless::Terminal::create(columns, rows).value()) {
  layout = {.colors = screen_colors(vantor::WindowAppearance::Dark),
            .metrics = {.font_size = 14,
                        .cell_width = 10,
                        .row_pitch = 20,
                        .cols = static_cast<uint16_t>(columns),
                        .rows = static_cast<uint16_t>(rows)},
            .base_line = 15};
}

// Makes up a size from the source alone, so that tests can rely on exact places. A displayed
// "\frac{a}{b}" has 11 characters and one fraction: 110 wide, and 16 + 20 + 4 = 40 high with its
// margins.
static std::optional<FormulaImage> picture_of(const FormulaKey& key) {
  int height = 16;
  for (size_t at = key.source.find("\\frac"); at != std::string::npos;
       at = key.source.find("\\frac", at + 1))
    height += key.is_display ? 20 : 4;
  // "\foo" stands for a source that can't be typeset. Within a line, a formula that is too high is
  // refused too, as typeset() does.
  if (key.source.contains("\\foo") || (!key.is_display && height > key.row_height + key.free_edge))
    return std::nullopt;
  // The picture has a margin of two pixels on every side.
  FormulaImage image{.picture = vantor::RenderImage::create({}),
                     .width = static_cast<uint32_t>(key.source.size() * 10),
                     .height = static_cast<uint32_t>(height + 4),
                     .baseline = static_cast<uint32_t>(height - 2)};
  // The copy is made before `low` is set, so it has no lower one itself and the chain ends there.
  if (!key.is_display) image.low = std::make_shared<FormulaImage>(image);
  return image;
}

void FormulaDesk::print(std::string_view output) {
  std::string lines;
  for (char c : output) lines += c == '\n' ? "\r\n" : std::string(1, c);
  terminal->lock()->feed_bytes(lines, {});
  show();
}

void FormulaDesk::show() {
  {
    // Held only while the terminal is read. It is given back before on_frame runs, which may then
    // lock the terminal itself.
    const headless::Terminal::Lock state = terminal->lock();
    const bool changed = view.sync(*state);
    screen.read(*state, changed);
  }
  auto look = [&] {
    screen.update(view.content, layout, cache);
    frame = screen.place(layout.metrics);
    if (on_frame) on_frame();
  };
  look();
  // A frame with new pictures may ask for further ones, so this goes on until none wait. A formula
  // without a picture is finished as well, with none, and counts as typeset.
  while (cache.has_waiting()) {
    for (const auto& formula : cache.take_waiting()) {
      ++typeset;
      cache.finish(*formula, draw ? draw(formula->key) : picture_of(formula->key));
    }
    look();
  }
}

void FormulaDesk::scroll(int lines) {
  terminal->lock()->term().scroll_display(lines);
  show();
}

std::string FormulaDesk::seen() const {
  std::string text;
  for (const FormulaPlacement& placed : blocks()) {
    for (const FlowItem& item : placed.block->items) {
      if (!placed.shows(item)) continue;
      const std::string shown = item.formula ? "[" + item.formula->key.source + "]" : item.text;
      // From a place in the block to one in the view: with top 0 and offset 20, an item at 60 is
      // seen at 40.
      text += fmt::format("{},{} {}\n", item.x, placed.top + item.y - placed.offset, shown);
    }
  }
  return text;
}

// Begins with what the bare cells say and lets the block at this height correct it. For a block
// with top 40 and offset 20, a y of 50 is 30 within the block.
std::optional<PointedText> FormulaDesk::point_at(vantor::Point point) const {
  std::optional<PointedText> text = pointed_text(layout.metrics, point);
  const vantor::Point pixel = point * layout.metrics.scale;
  const auto y = static_cast<int>(pixel.y);
  for (const FormulaPlacement& placed : blocks()) {
    if (text && y >= placed.top && y < placed.bottom)
      screen.text_of(*placed.block)
          .point_at(static_cast<int>(pixel.x), y - placed.top + placed.offset, *text);
  }
  return text;
}

size_t FormulaDesk::formulas() const {
  const std::string text = seen();
  size_t count = 0;
  for (size_t at = text.find(" ["); at != std::string::npos; at = text.find(" [", at + 1)) ++count;
  return count;
}

}  // namespace corvel
