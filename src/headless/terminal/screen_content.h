// A copy of what a terminal shows, in the form that a painter wants: colours are resolved,
// each row is a plain array, and nothing in it changes until the next export. See
// export_screen.h.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <vector>

#include "brindle_terminal/cell.h"
#include "brindle_terminal/selection.h"
#include "headless/terminal/color_table.h"
#include "headless/terminal/row_tracking.h"
#include "headless/terminal/theme.h"
#include "ondrel_vt/pointer_shape.h"
#include "parvex/handler.h"

namespace headless {

enum class UnderlineStyle : uint8_t { None, Single, Double, Curly, Dotted, Dashed };

struct ScreenCell {
  char32_t character = U' ';
  /// Bold, dim, italic, reverse, hidden, strike; and which half of a wide character it is.
  brindle_terminal::Flags flags = brindle_terminal::Flags::None;
  /// Which of the row's `extras` belongs to the cell, counted from 1; 0 for none.
  uint16_t extra = 0;
  CellColor foreground;
  CellColor background;
  CellColor underline_color;
  UnderlineStyle underline = UnderlineStyle::None;

  /// Shows nothing of its own: the cell beside it, or the one that begins the next row,
  /// holds the character.
  bool is_spacer() const {
    using brindle_terminal::Flags;
    return any(flags & (Flags::WideSpacer | Flags::LeadingWideSpacer));
  }
  friend bool operator==(const ScreenCell&, const ScreenCell&) = default;
};
static_assert(std::has_unique_object_representations_v<ScreenCell>, "rows are compared as bytes");

struct ScreenExtra {
  /// Characters of no width that stand on the cell's own.
  std::u32string zero_width;
  std::shared_ptr<const brindle_terminal::Hyperlink> hyperlink;

  friend bool operator==(const ScreenExtra&, const ScreenExtra&) = default;
};

struct ScreenRow {
  std::vector<ScreenCell> cells;
  std::vector<ScreenExtra> extras;
  /// The text goes on in the next row.
  bool wraps = false;
};

/// What the shell said about a row.
enum class RowMark : uint8_t {
  None,
  Prompt,     // of a command that runs, or whose end nobody knows
  Succeeded,  // the prompt of a command that ended well
  Failed,
  Bookmark,
};

struct ScreenCursor {
  /// None where the view doesn't show its line. Then it has no column, either.
  std::optional<int> row;
  int column = 0;
  parvex::CursorShape shape = parvex::CursorShape::Hidden;
  bool blinking = false;
  std::optional<Rgb> color;

  bool is_visible() const { return row && shape != parvex::CursorShape::Hidden; }
  friend bool operator==(const ScreenCursor&, const ScreenCursor&) = default;
};

/// Everything about a screen but its rows.
struct ScreenLook {
  ScreenCursor cursor;
  /// Default colours that the program has set itself.
  TerminalColors colors;
  /// The selection in rows of the view, as far as they are shown.
  std::optional<brindle_terminal::SelectionRange> selection;
  ondrel_vt::PointerShape pointer = ondrel_vt::PointerShape::None;

  friend bool operator==(const ScreenLook&, const ScreenLook&) = default;
};

/// Blank until the first export. The memory is kept from one export to the next.
struct ScreenContent {
  std::vector<ScreenRow> rows;
  std::vector<RowMark> marks;  // one for each row
  ScreenLook look;

  Rgb foreground() const { return look.colors.foreground.value_or(theme->foreground); }
  Rgb background() const { return look.colors.background.value_or(theme->background); }
  bool is_blank() const { return terminal == 0; }

  // What it is a copy of, for the next export.
  const Theme* theme = &Theme::active();
  uint64_t terminal = 0;
  uint64_t generation = 0;
  uint64_t changes = 0;
  int columns = 0;
  RowChanges row_changes;
  ScreenRow spare_row;
};

}  // namespace headless
