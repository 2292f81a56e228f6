// The formulas of one screen, found anew whenever its rows have changed. Knows no window: it's told
// what the screen shows, and tells what is to be drawn in place of it.
//
//   screen.read(*terminal, content, changed);      // where the screen is copied
//   screen.update(content, layout, cache);         // in each frame
//   FormulaFrame frame = screen.place(metrics);
#pragma once
#include <cstdint>
#include <optional>

#include "corvel/formulas/find_blocks.h"
#include "corvel/formulas/history_above.h"
#include "corvel/formulas/placement.h"
#include "corvel/formulas/reader.h"
#include "corvel/formulas/seen_text.h"
#include "corvel/formulas/take_snapshot.h"

namespace corvel {

class FormulaScreen {
 public:
  /// Under the terminal's lock.
  void read(const headless::TerminalState& terminal, const headless::ScreenContent& content,
            bool changed) {
    history_.read(terminal, content, changed, reader.wanted_rows);
  }
  /// Formulas that the cache doesn't have yet wait in it, and are text until then.
  void update(const headless::ScreenContent& content, const FormulaLayout& layout,
              FormulaCache& cache);
  FormulaFrame place(const CellMetrics& metrics) const {
    return place_blocks(found_.blocks, snapshot_, metrics, reader);
  }
  SeenText text_of(const MathBlock& block) const { return {block, snapshot_, reader}; }
  /// What is marked anywhere on the screen, as it is to be copied.
  std::optional<std::string> selected_text(const ScreenViewState& view) const {
    return selection_text_from_rows(view.selection, view.content.rows, history_.lines());
  }

  FormulaReader reader;

  /// By device pixels, upwards for more than 0. False where it can't be scrolled that way.
  bool scroll(const FormulaPlacement& panel, int pixels);
  /// The same for a formula that is wider than the panel, at this height in the block.
  bool scroll_sideways(const FormulaPlacement& panel, int y, int pixels);
  /// How far the terminal has to be scrolled back to show what the reader sees.
  int lines_above(const FormulaPlacement& panel) const;

 private:
  struct Key {
    uint64_t history = 0;
    uint64_t cache = 0;
    FormulaLayout layout;
    friend bool operator==(const Key&, const Key&) = default;
  };

  HistoryAbove history_;
  HistoryAbove::Context context_;
  std::optional<Key> key_;
  MathSnapshot snapshot_;
  FoundMath found_;
};

}  // namespace corvel
