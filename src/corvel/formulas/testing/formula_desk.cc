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

static FormulaImage picture_of(const FormulaKey& key) {
  uint32_t height = 16;
  for (size_t at = key.source.find("\\frac"); at != std::string::npos;
       at = key.source.find("\\frac", at + 1))
    height += 20;
  // With a margin of two pixels.
  return {.picture = vantor::RenderImage::create({}),
          .width = static_cast<uint32_t>(key.source.size() * 10),
          .height = height + 4,
          .baseline = height - 2};
}

void FormulaDesk::print(std::string_view output) {
  std::string lines;
  for (char c : output) lines += c == '\n' ? "\r\n" : std::string(1, c);
  terminal->lock()->feed_bytes(lines, {});
  show();
}

void FormulaDesk::show() {
  {
    const headless::Terminal::Lock state = terminal->lock();
    const bool changed = view.sync(*state);
    screen.read(*state, view.content, changed);
  }
  screen.update(view.content, layout, cache);
  while (cache.has_waiting()) {
    for (const auto& formula : cache.take_waiting()) {
      ++typeset;
      const bool is_formula = !formula->key.source.contains("\\foo");
      cache.finish(*formula, is_formula ? std::optional(picture_of(formula->key)) : std::nullopt);
    }
    screen.update(view.content, layout, cache);
  }
  frame = screen.place(layout.metrics);
}

std::string FormulaDesk::seen() const {
  std::string text;
  auto describe = [&](const FormulaPlacement& placed) {
    for (const FlowItem& item : placed.block->items) {
      if (item.y + item.height <= placed.offset || item.y >= placed.offset + placed.height())
        continue;
      const std::string shown = item.formula ? "[" + item.formula->key.source + "]" : item.text;
      text += fmt::format("{},{} {}\n", item.x, placed.top + item.y - placed.offset, shown);
    }
  };
  if (frame.panel) describe(*frame.panel);
  for (const FormulaPlacement& placed : frame.blocks) describe(placed);
  return text;
}

}  // namespace corvel
