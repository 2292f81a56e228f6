// The text of a document in a window: its rows with their numbers, and where in the text the
// pointer is. The view that shows it keeps a `ReaderSurface`:
//
//   div().id("document").child(surface_.render(ReaderFrame(reader, material, 14), window))
//       .on_mouse_down(..., [] { surface_.hit_at(press.position) ... })
#pragma once
#include <memory>
#include <optional>
#include <vector>

#include "corvel/reader/view/display_text.h"
#include "corvel/reader/view/row_marks.h"
#include "vantor/elements/div.h"
#include "vantor/elements/text_layout.h"
#include "vantor/elements/uniform_list.h"

namespace corvel {

/// Copies share the state. Main thread only.
class ReaderSurface {
 public:
  static float row_height(float font_size) { return font_size + 10; }

  vantor::AnyElement render(ReaderFrame frame, vantor::Window& window);
  /// Brings a place into sight, in the next frame.
  void scroll_to(const ScrollTo& place);

  /// What the pointer was on in the last frame. None below the text.
  std::optional<Hit> hit_at(vantor::Point point) const;
  size_t top_row() const;
  /// Whether a row stands in the middle, or as near to it as it can.
  bool is_centred(size_t row) const;

  /// The offset, and what can be seen.
  const vantor::ScrollHandle& scroll() const { return state_->scroll.base(); }

 private:
  /// A text that was drawn.
  struct Block {
    size_t row = 0;
    /// Where the text lies in the document.
    Range text;
    DisplayText display;
    vantor::TextLayout layout;
  };
  struct State {
    vantor::UniformListScrollHandle scroll;
    std::shared_ptr<const Document> document;
    float row_height = 0;
    /// Room for the line numbers, left of the text.
    float gutter = 0;
    /// How wide a character is.
    float column = 0;
    std::vector<Block> blocks;
    /// An offset to bring into sight once it is known where it stands.
    std::optional<size_t> aim;
  };

  static vantor::AnyElement render_row(State& state, const ReaderFrame& frame, size_t index);
  static vantor::AnyElement render_block(State& state, const ReaderFrame& frame, size_t index,
                                         const Row& row, const RowForm& form);
  static void add_blocks(vantor::Div& box, State& state, const ReaderFrame& frame, size_t index,
                         const Row& row, const RowForm& form);
  static bool bring_into_sight(State& state);
  static Hit hit_in_block(const Block& block, vantor::Point point);

  std::shared_ptr<State> state_ = std::make_shared<State>();
};

}  // namespace corvel
