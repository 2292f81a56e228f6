// The way from the keyboard and the input method into a text field. The focused
// field offers one; the platform window asks it and hands it what was typed.
// Ranges and places in the text count UTF-16 units.
#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "vantor/values/geometry.h"

namespace vantor {

struct Utf16Range {
  size_t start = 0;
  size_t end = 0;
  friend constexpr bool operator==(Utf16Range, Utf16Range) = default;
};

struct Utf16Selection {
  Utf16Range range;
  /// The caret stands at the start.
  bool reversed = false;
  friend constexpr bool operator==(const Utf16Selection&, const Utf16Selection&) = default;
};

/// Main thread only, outside of updates: each call enters the application state.
class TextInputHandler {
 public:
  virtual ~TextInputHandler() = default;

  virtual std::optional<Utf16Selection> selection() = 0;
  /// The text that an input method is still composing.
  virtual std::optional<Utf16Range> composition() = 0;
  virtual std::optional<std::string> text_for_range(Utf16Range range) = 0;
  /// Replaces `range`, or else the composition, or else the selection.
  virtual void insert_text(std::optional<Utf16Range> range, std::string_view text) = 0;
  /// Like `insert_text`, but the text stays a composition. `selected` counts from its start.
  virtual void set_composition(std::optional<Utf16Range> range, std::string_view text,
                               std::optional<Utf16Range> selected) = 0;
  /// Ends the composition and keeps its text.
  virtual void clear_composition() = 0;
  /// Where the text of `range` stands in the window: the input method opens there.
  virtual std::optional<Bounds> composition_bounds(Utf16Range range) = 0;
  virtual std::optional<size_t> index_for_point(Point point) = 0;
  /// Whether a key held down may offer accented characters.
  virtual bool allows_press_and_hold() { return true; }
};

}  // namespace vantor
