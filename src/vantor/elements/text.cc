/*
 * Shapes a text into wrapped lines and paints them. request_layout notes the text style and sizes
 * and asks to be measured; measure turns the offered width into a Room, and shape remakes the
 * lines when that differs from the last one. prepaint then copies the lines to a tracked layout,
 * and paint draws them. Each step reads what the one before has left in the element, so the order
 * matters.
 */
#include "vantor/elements/text.h"

#include <algorithm>
#include <cmath>

#include "vantor/platform/log_error.h"

namespace vantor {

void HighlightStyle::apply_to(TextRun& run) const {
  if (font_weight) run.font.weight = *font_weight;
  if (font_style) run.font.style = *font_style;
  // Blended before the fade below, so that the highlight's own colour fades too. A fade_out of 0.3
  // leaves 0.7 of the alpha.
  if (color) run.color = run.color.blend(*color);
  if (fade_out) run.color = run.color.scale_alpha(1 - std::clamp(*fade_out, 0.0f, 1.0f));
  if (background_color) run.background_color = background_color;
  if (underline) run.underline = underline;
  if (strikethrough) run.strikethrough = strikethrough;
}

// Runs given by the caller win, and the highlights are then left out. Otherwise plain runs fill
// the gaps: "12 errors" with a highlight from 0 to 2 gives runs of 2 and 7 bytes. Highlights
// mustn't overlap, as the runs are simply laid end to end.
void TextElement::fill_runs(std::vector<TextRun>& runs) const {
  runs = runs_;
  if (!runs.empty()) return;
  size_t place = 0;
  for (const Highlight& highlight : highlights_) {
    if (place < highlight.start) runs.push_back(style_->to_run(highlight.start - place));
    runs.push_back(style_->to_run(std::max(highlight.start, highlight.end) - highlight.start));
    highlight.style.apply_to(runs.back());
    place = highlight.end;
  }
  if (place < text_.size()) runs.push_back(style_->to_run(text_.size() - place));
}

LayoutId TextElement::request_layout(Window& window, App&) {
  // Measuring comes later, when the elements around have put their styles away.
  style_ = &window.current_text_style();
  font_size_ = style_->font_size.in_pixels(window.rem_size());
  line_height_ = style_->line_height_in_pixels(window.rem_size());
  return window.request_measured_layout(Style(), *this);
}

Size TextElement::measure(const layout::MeasureRequest& request, Window& window, App&) {
  std::optional<float> width = request.known_width;
  if (!width && request.available.width.kind == Available::Kind::Pixels)
    width = request.available.width.pixels;
  Room room;
  const bool wraps = style_->white_space == WhiteSpace::Normal;
  if (wraps) room.wrap_width = width;
  // Counted over all the lines together: 200 pixels and a clamp of 3 lines make 600.
  if (style_->text_overflow && width)
    room.truncate_width = *width * static_cast<float>(wraps ? style_->line_clamp.value_or(1) : 1);
  if (room_ != room) shape(room, window);
  return size_;
}

namespace {

/// How far the text stands out of its room at the end of its last line.
float excess_width(const WrappedLineLayout& last, float wrap_width) {
  const auto& boundaries = last.wrap_boundaries;
  float start = boundaries.empty() ? 0 : last.glyph_at(boundaries.back()).position.x;
  return last.unwrapped_layout->width - start - wrap_width;
}

}  // namespace

void TextElement::shape(const Room& room, Window& window) {
  // Shared by all texts, so that none has to make room of its own.
  static thread_local std::vector<WrappedLine> lines;
  static thread_local std::vector<TextRun> runs;
  auto shape_to = [&](std::optional<float> truncate_width) {
    fill_runs(runs);
    std::string_view shown = text_;
    // Declared outside the `if` so that it lives until shape_text has read what truncate_line
    // returned.
    LineWrapperHandle wrapper;
    if (truncate_width) {
      wrapper = window.text_system.line_wrapper(style_->font, font_size_);
      auto layout = window.text_system.layout_line(shown, font_size_, runs);
      shown = wrapper->truncate_line(shown, *layout, *truncate_width, *style_->text_overflow, runs);
    }
    window.text_system.shape_text(shown, font_size_, runs, room.wrap_width, style_->line_clamp,
                                  lines);
    len_ = shown.size();
  };

  shape_to(room.truncate_width);
  // Lines that end before a long word leave less room than was counted on.
  for (int tries = 0; tries < 3 && room.truncate_width && room.wrap_width && !lines.empty();
       ++tries) {
    float excess = excess_width(*lines.back().layout, *room.wrap_width);
    if (excess < 1) break;
    // With a wrap width of 100 and 300 to fill, lines that end at 80 and 90 leave 130 for the
    // last. That is 30 too many, so the next try cuts at 270.
    float width = 0;
    for (const WrappedLine& line : lines) width += line.layout->unwrapped_layout->width;
    shape_to(width - excess);
  }

  room_ = room;
  lines_ = {};
  size_ = {};
  for (WrappedLine& line : lines) {
    size_.width = std::max(size_.width, std::ceil(line.layout->width()));
    size_.height += static_cast<float>(line.layout->line_count()) * line_height_;
    lines_.push_back(element_arena(), std::move(line));
  }
}

void TextElement::prepaint(const Bounds& bounds, Window&, App&) {
  if (!layout_) return;
  TextLayout::State& state = *layout_->state_;
  // Copied, not moved: paint still needs them.
  state.lines.assign(lines_.begin(), lines_.end());
  state.bounds = bounds;
  state.line_height = line_height_;
  state.len = len_;
  state.measured = state.prepainted = true;
}

void TextElement::paint(const Bounds& bounds, Window& window, App&) {
  Point origin = bounds.origin;
  LinePlace place{line_height_, style_->text_align, bounds.size.width};
  for (const WrappedLine& line : lines_) {
    window.paint_line_background(line, origin, place);
    log_error_with_module(window.paint_line(line, origin, place));
    origin.y += static_cast<float>(line.layout->line_count()) * line_height_;
  }
}

}  // namespace vantor
