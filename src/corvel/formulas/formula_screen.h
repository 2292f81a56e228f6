// The formulas of one screen, found anew whenever its rows have changed. Knows no window: it's told
// what the screen shows, and tells what is to be drawn in place of it.
//
//   screen.read(*terminal, changed);               // where the screen is copied
//   screen.update(content, layout, cache);         // in each frame
//   FormulaFrame frame = screen.place(metrics);
//
// Each rule has its place in one file, on the way from the terminal's lines to a picture in their
// place:
//
//   lines_around.h    which lines are read, and which are commands, as far as the shell tells
//   line_kinds.h      what a line is by its look: a prompt, a command, a part of a diff, a frame
//   code_fence.h      where code blocks begin and end
//   take_snapshot.h   which rows are text and nothing more, and from where on somebody types
//   find_blocks.h     which of them are looked through
//   scanner.h         where a formula begins and ends, by what stands around it, as in listings
//   is_formula.h      whether it's one at all, by what stands in it
//   typesetting.h     its pictures, which formula_cache.h keeps
//   flow.h            where it has room between the text
//   line_flow.h       where it has room within a line; keep_apart.h beside other formulas
//   placement.h       what of that is in view
//   seen_text.h       which text the pointer is on there, and where the selection and the caret are
//
// What programs print without a formula in it is collected in samples/no_formulas.txt, and stays
// free of them whatever rule is added.
#pragma once
#include <algorithm>
#include <cstdint>
#include <optional>

#include "corvel/formulas/find_blocks.h"
#include "corvel/formulas/lines_around.h"
#include "corvel/formulas/placement.h"
#include "corvel/formulas/seen_text.h"
#include "corvel/formulas/take_snapshot.h"

namespace corvel {

class FormulaScreen {
 public:
  /// Under the terminal's lock. Returns whether the formulas may be others than before.
  bool read(const headless::TerminalState& terminal, bool changed);
  /// Formulas that the cache doesn't have yet wait in it, and are text until then.
  void update(const headless::ScreenContent& content, const FormulaLayout& layout,
              FormulaCache& cache);
  FormulaFrame place(const CellMetrics& metrics) const {
    return place_blocks(found_.blocks, snapshot_, metrics);
  }
  SeenText text_of(const MathBlock& block) const { return {block, snapshot_}; }

  /// The text is wanted as it is.
  bool shows_source = false;

  /// Moves the formula at this height in the block by device pixels, to the right for more than 0.
  /// False where it has room, or can't be moved that way.
  bool move_sideways(const MathBlock& block, int y, int pixels);

 private:
  struct Key {
    uint64_t cache = 0;
    FormulaLayout layout;
    friend bool operator==(const Key&, const Key&) = default;
  };
  /// The line in which a formula begins that was moved to the left.
  struct Moved {
    uint64_t line = 0;
    int pixels = 0;
  };
  /// How much of a formula has no room beside the rest.
  int overhang(const FlowItem& item) const {
    return item.formula ? std::max(item.width - static_cast<int>(snapshot_.width_px), 0) : 0;
  }

  LinesAround lines_;
  std::optional<Key> key_;
  std::optional<Moved> moved_;
  MathSnapshot snapshot_;
  FoundMath found_;
};

}  // namespace corvel
