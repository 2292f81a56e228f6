// A text, in the text style of the elements around it, wrapped to the room that it gets.
//
//   text("Save")
//   text("12 errors").highlight(0, 2, {.color = red, .font_weight = FontWeight::bold})
//
// In a row, a box is at least as wide as the longest line of its text, which so neither wraps
// nor gets shorter. `min_w(0)` lets it, on the box and on those between it and the row; a box
// that clips its text needs none itself:
//
//   div().row().child(icon).child(div().flex_1().min_w(0).child(text("What has happened")))
#pragma once
#include <cstddef>
#include <optional>
#include <utility>
#include <vector>

#include "vantor/elements/text_layout.h"
#include "vantor/window/window.h"

namespace vantor {

/// What a stretch of a text has besides the style around it.
struct HighlightStyle {
  std::optional<Hsla> color;
  std::optional<float> font_weight;
  std::optional<FontStyle> font_style;
  std::optional<Hsla> background_color;
  std::optional<UnderlineStyle> underline;
  std::optional<StrikethroughStyle> strikethrough;
  /// From 0 to 1, how far the text fades.
  std::optional<float> fade_out;

  void apply_to(TextRun& run) const;
};

class TextElement final : public Element, private MeasuredContent {
 public:
  explicit TextElement(SharedText text) : text_(std::move(text)) {}

  /// Says everything about how the text looks. The runs cover it.
  TextElement& runs(std::vector<TextRun> runs) {
    runs_ = std::move(runs);
    return *this;
  }
  /// How the bytes from `start` to `end` look. Highlights are added in the order of the text.
  TextElement& highlight(size_t start, size_t end, const HighlightStyle& style) {
    highlights_.push_back(element_arena(), {start, end, style});
    return *this;
  }
  TextElement& track_layout(const TextLayout& layout) {
    layout_ = layout;
    return *this;
  }

 protected:
  LayoutId request_layout(Window& window, App& app) override;
  void prepaint(const Bounds& bounds, Window& window, App& app) override;
  void paint(const Bounds& bounds, Window& window, App& app) override;

 private:
  struct Highlight {
    size_t start;
    size_t end;
    HighlightStyle style;
  };
  /// What the lines depend on.
  struct Room {
    std::optional<float> wrap_width;
    std::optional<float> truncate_width;
    bool operator==(const Room&) const = default;
  };

  Size measure(const layout::MeasureRequest& request, Window& window, App& app) override;
  void shape(const Room& room, Window& window);
  /// What the text looks like, stretch by stretch.
  void fill_runs(std::vector<TextRun>& runs) const;

  const SharedText text_;
  std::vector<TextRun> runs_;
  ArenaList<Highlight> highlights_;
  std::optional<TextLayout> layout_;

  // Known from the layout on.
  const TextStyle* style_ = nullptr;
  float font_size_ = 0;
  float line_height_ = 0;
  std::optional<Room> room_;  // that the lines were made for
  ArenaList<WrappedLine> lines_;
  size_t len_ = 0;
  Size size_;
};

inline TextElement& text(SharedText text) {
  return make_element<TextElement>(std::move(text));
}

}  // namespace vantor
