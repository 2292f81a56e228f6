// Where the characters of a text stand, for a view that places a caret or selects with
// the pointer. The view keeps it and hands it to the text element in every frame; its
// answers are those of the last one.
//
//   text(line_).track_layout(layout_)
#pragma once
#include <cstddef>
#include <memory>
#include <optional>
#include <vector>

#include "vantor/text/wrapped_line.h"

namespace vantor {

/// Copies share the state. Asking before the text was drawn stops the process.
class TextLayout {
 public:
  Bounds bounds() const { return drawn().bounds; }
  float line_height() const { return drawn().line_height; }
  /// Bytes of the text, as far as it wasn't cut short.
  size_t len() const { return drawn().len; }

  // These take every line to begin at the left edge, whatever the alignment.

  /// The corner above the character, in the window; none behind the end of the text.
  std::optional<Point> position_for_index(size_t index) const;
  /// The character at a place of the window, or else the nearest end of a line.
  WrappedLineLayout::Index index_for_position(Point position) const;

 private:
  friend class TextElement;

  struct State {
    std::vector<WrappedLine> lines;
    Bounds bounds;
    float line_height = 0;
    size_t len = 0;
    bool measured = false;
    bool prepainted = false;
  };

  const State& drawn() const;

  std::shared_ptr<State> state_ = std::make_shared<State>();
};

}  // namespace vantor
