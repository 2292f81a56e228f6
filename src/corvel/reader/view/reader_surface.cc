/*
 * Draws the rows of a document in a uniform list and turns pixels back into text offsets. Drawing
 * refills `state.blocks` with the texts and layouts of the rows last asked for; pointer lookups
 * and sideways scrolling read these blocks, so they answer for what was drawn last. `render` has
 * to run first, since it notes the document, row height, gutter and column width that the rest
 * relies on. A scroll to a place works in two steps: the list moves to the row, and the offset
 * waits in `aim` until the layouts of a frame are known.
 */
#include "corvel/reader/view/reader_surface.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/unicode/graphemes.h"
#include "corvel/reader/view/preview_row.h"
#include "vantor/elements/div.h"

namespace corvel {

using vantor::App;
using vantor::div;
using vantor::Point;
using vantor::Window;

/// Between the numbers and the text, and behind the longest row.
static constexpr float text_margin = 10;

// ---- What is seen ----

/// There is room for the highest number. The lines of a preview have none.
static float gutter_width(const Document& document, float font_size) {
  if (document.mode == ViewMode::Preview) return text_margin;
  auto digits = static_cast<float>(fmt::formatted_size("{}", document.line_count()));
  // At font size 14 a digit counts as 9 wide: three digits need 27 + 14 = 41 and get the minimum
  // of 44, four need 50.
  return std::max(44.0f, digits * font_size * 9 / 14 + 14);
}

/// How wide one character is; all are the same.
static float column_width(float font_size, Window& window) {
  // The font must be the one that `render` sets, or indents and cell widths, which are counted in
  // columns, would not fit the text.
  const vantor::TextRun run{.len = 1, .font = {.family = "Consolas"}};
  return window.text_system.shape_line("0", font_size, {&run, 1}).layout->width;
}

vantor::AnyElement ReaderSurface::render_block(State& state, const ReaderFrame& frame, size_t index,
                                               const Row& row, const RowForm& form) {
  std::string buffer;
  std::string text(frame.document->text(row.text, buffer));
  const bool has_target = frame.target && frame.target->row == index && frame.target->offset;
  // A target at or behind the end has no character to mark, so a blank is added for it;
  // `row_marks` counts on this.
  if (has_target && *frame.target->offset >= row.text.end) text += ' ';

  if (!form.callouts.empty()) set_in_callout(text, form);
  std::vector<RowForm::Padding> paddings = form.paddings;
  // Paddings are placed by document offset, but the display text counts from its own start: in a
  // text that starts at 100, place 104 becomes 4.
  for (RowForm::Padding& padding : paddings) padding.place -= row.text.start;

  // The reference holds only until the next block is added, because the vector may then move its
  // elements.
  Block& block = state.blocks.emplace_back(index, row.text, DisplayText(text, paddings));
  const std::string& shown = block.display.text();
  vantor::TextElement& element =
      vantor::text(shown.empty() ? vantor::SharedText(" ") : vantor::SharedText(shown));
  // Marks count bytes of the source text, highlights count bytes of what is shown. A tab is shown
  // as four blanks, so both ends have to be converted.
  for (const RowMark& mark : row_marks(frame, index, row, text, form))
    element.highlight(block.display.to_display(mark.start), block.display.to_display(mark.end),
                      mark.style);
  return element.track_layout(block.layout);
}

/// The text of a row, or its cells.
void ReaderSurface::add_blocks(vantor::Div& box, State& state, const ReaderFrame& frame,
                               size_t index, const Row& row, const RowForm& form) {
  if (form.cells.empty()) {
    box.child(div().flex_none().child(render_block(state, frame, index, row, form)));
    return;
  }
  for (const RowForm::Cell& cell : form.cells) {
    // A cell is drawn as a row of its own with a narrower text. Its blocks share one row index, by
    // which `hit_at` knows that they stand side by side.
    Row part = row;
    part.text = cell.text;
    box.child(div()
                  .flex_none()
                  .w(static_cast<float>(cell.columns + 3) * state.column)
                  .pl(state.column)
                  .border_l(1)
                  .border_color(frame.material.divider_strong())
                  .overflow_hidden()
                  .child(render_block(state, frame, index, part, form)));
  }
}

vantor::AnyElement ReaderSurface::render_row(State& state, const ReaderFrame& frame, size_t index) {
  const Material& material = frame.material;
  const Row row = frame.document->row(index);
  const RowForm form = frame.document->form(index);
  const bool is_target = frame.target && frame.target->row == index;
  const vantor::Hsla fill = is_target ? material.selected_fill() : material.card();
  // Rows move as a whole; the numbers stay.
  const float scrolled = -state.scroll.base().offset().x;
  // The offset is negative once the text is scrolled to the right: at -120 the box is put 120
  // further right within its row, and so stays at the edge of the view.
  auto& number = div()
                     .absolute()
                     .left(scrolled)
                     .top(0)
                     .w(state.gutter)
                     .h(state.row_height)
                     .pr(text_margin)
                     .bg(fill)
                     .text_align(vantor::TextAlign::Right)
                     .text_color(is_target ? material.selected_text() : material.muted_text());
  const bool has_number = frame.document->mode != ViewMode::Preview;
  if (!row.is_continuation) number.child(fmt::format("{}", row.line));
  const float indent = callout_indent(form) + static_cast<float>(form.indent);
  auto& box = div()
                  .relative()
                  .row()
                  .h(state.row_height)
                  .pl(state.gutter + text_margin + indent * state.column)
                  .pr(frame.font_size + text_margin);
  // The order of the children is the order in which they are painted: the boxes behind, then the
  // text, and the number last, so that its fill covers text scrolled beneath it.
  add_callout_boxes(box, form, material, state.gutter, state.column);
  add_blocks(box, state, frame, index, row, form);
  if (has_number) box.child(number);
  if (is_target) box.bg(fill).text_color(material.selected_text());
  return box;
}

vantor::AnyElement ReaderSurface::render(ReaderFrame frame, Window& window) {
  State& state = *state_;
  state.document = frame.document;
  state.row_height = row_height(frame.font_size);
  state.gutter = gutter_width(*frame.document, frame.font_size);
  state.column = column_width(frame.font_size, window);
  // These are taken out first because `frame` is moved into `make_rows` below.
  const size_t count = frame.document->row_count(), widest = frame.document->widest_row();
  const float font_size = frame.font_size;
  const Material material = frame.material;

  // Both callbacks hold the shared state, so it lives as long as they do, even if the surface is
  // gone.
  auto make_rows = [state = state_, frame = std::move(frame)](const vantor::ListRows& rows, Window&,
                                                              App&) {
    // The last rows that are asked for are those that are seen.
    state->blocks.clear();
    for (size_t row : rows) rows.add(render_row(*state, frame, row));
  };
  // Only now do the layouts have positions. The rows of this frame already stand by the old
  // offset, so a changed one needs another frame.
  auto aim = [state = state_](std::span<const vantor::Bounds>, Window& window, App&) {
    if (bring_into_sight(*state)) window.request_animation_frame();
  };
  return div()
      .size_full()
      .font_family("Consolas")
      .text_size(font_size)
      .line_height(state.row_height)
      .nowrap()
      .text_color(material.text())
      .on_children_prepainted(aim)
      .child(vantor::uniform_list("reader-rows", count, std::move(make_rows))
                 .measure_item(widest)
                 .scroll_horizontally()
                 .track_scroll(state.scroll)
                 .size_full());
}

// ---- Scrolling ----

void ReaderSurface::scroll_to(const ScrollTo& place) {
  vantor::UniformListScrollHandle& scroll = state_->scroll;
  if (place.to_top) {
    scroll.scroll_to_item(place.row, vantor::ScrollStrategy::Top);
  } else if (place.to_middle) {
    scroll.scroll_to_item(place.row, vantor::ScrollStrategy::Center);
  } else {
    scroll.reveal_item(place.row, vantor::ScrollStrategy::Center);
  }
  // This replaces an aim that is still waiting: the last place asked for counts.
  state_->aim = place.offset;
}

/// A place that can't be seen comes near to the left edge, with what follows it.
bool ReaderSurface::bring_into_sight(State& state) {
  // The aim is taken out even if its block isn't found. If it stayed, a later frame could pull the
  // view away from where the user has scrolled.
  std::optional<size_t> aim = std::exchange(state.aim, std::nullopt);
  if (!aim) return false;
  auto block = std::ranges::find_if(state.blocks, [&](const Block& block) {
    return *aim >= block.text.start && *aim <= block.text.end;
  });
  if (block == state.blocks.end()) return false;
  auto place =
      block->layout.position_for_index(block->display.to_display(*aim - block->text.start));
  if (!place) return false;

  constexpr float lead = 80;
  vantor::ScrollHandle scroll = state.scroll.base();
  const vantor::Bounds view = scroll.bounds();
  const float left = view.left() + state.gutter + text_margin;
  // In a view narrower than the gutter and the lead, the right limit would fall left of the left
  // one.
  const float right = std::max(left, view.right() - lead);
  if (place->x >= left && place->x <= right) return false;
  const Point offset = scroll.offset();
  // Without the present offset this is the distance from the start of the text. With `left` at 60
  // and a place at 1000 in an unscrolled view it is 940; the new offset is -860, and the place
  // then stands at 140, which is `lead` behind `left`. The clamp keeps the offset within what can
  // be scrolled.
  const float from_start = place->x - offset.x - left;
  const float x = -std::clamp(from_start - lead, 0.0f, scroll.max_offset().width);
  scroll.set_offset({x, offset.y});
  return x != offset.x;
}

size_t ReaderSurface::top_row() const {
  // The height is zero until the first `render`.
  if (state_->row_height <= 0) return 0;
  // Rounds to the nearest row: with rows of 24, an offset of -40 gives 1.67 and so row 2.
  return static_cast<size_t>(std::max(0.0f, std::round(-scroll().offset().y / state_->row_height)));
}

bool ReaderSurface::is_centred(size_t row) const {
  const float height = scroll().bounds().size.height;
  const float middle = (static_cast<float>(row) + 0.5f) * state_->row_height;
  // The offset that would centre the row, limited like the scrolling itself. In a view of 480 with
  // rows of 24, row 100 needs 240 - 2412 = -2172. Row 2 would need +180 and gets 0, so it counts
  // as centred when the text is at its top.
  const float offset = std::clamp(height / 2 - middle, -scroll().max_offset().height, 0.0f);
  return std::abs(offset - scroll().offset().y) <= 0.5f;
}

// ---- The pointer ----

Hit ReaderSurface::hit_in_block(const Block& block, Point point) {
  // The height is set to the middle of the line, so only the x position decides. Beside the text
  // the error carries an index too, which gives a caret but no character.
  auto index = block.layout.index_for_position(
      {point.x, block.layout.bounds().top() + block.layout.line_height() / 2});
  const size_t length = block.text.size();
  const size_t place = std::min(block.display.to_source(index ? *index : index.error()), length);
  if (!index || place == length) return {block.text.start + place, std::nullopt};

  // A whole character as people see it, and the nearer side of it.
  std::string_view shown = block.display.text();
  const size_t first = block.display.to_display(place);
  // Going one grapheme on and then back finds the start even if `first` lies within one: for an
  // "e" with a two-byte accent, 1 leads to 3 and then to 0.
  size_t start = base::previous_grapheme(shown, base::next_grapheme(shown, first));
  size_t end = base::next_grapheme(shown, start);
  Hit hit{block.text.start + block.display.to_source(start),
          block.text.start + block.display.to_source(start)};
  // The blanks of a tab all lead to one source place. In "a\tb" the tab starts at 1, and `end`
  // moves from 2 to 5, so that its halves are those of the whole gap.
  const bool is_tab = block.display.to_source(start + 1) == block.display.to_source(start);
  if (is_tab) {
    while (end < shown.size() && block.display.to_source(end) == block.display.to_source(start))
      ++end;
  }
  auto left = block.layout.position_for_index(start), right = block.layout.position_for_index(end);
  if (left && right && point.x - left->x >= (right->x - left->x) / 2)
    hit.caret = block.text.start + std::min(block.display.to_source(end), length);
  return hit;
}

std::optional<Hit> ReaderSurface::hit_at(Point point) const {
  const State& state = *state_;
  if (state.blocks.empty()) return std::nullopt;
  // Blocks stand from top to bottom, so the first one whose lower edge is below the point is
  // meant. A point above them all gets the first.
  auto block = std::ranges::find_if(state.blocks, [&](const Block& block) {
    return point.y < block.layout.bounds().top() + state.row_height;
  });
  if (block == state.blocks.end()) {
    const Block& last = state.blocks.back();
    // Below the last drawn row there is nothing only if the document ends there; otherwise the end
    // of that row is the nearest place.
    if (last.row + 1 >= state.document->row_count()) return std::nullopt;
    return Hit{last.text.end, std::nullopt};
  }
  if (point.x < scroll().bounds().left() + state.gutter)
    return Hit{block->text.start, std::nullopt};
  // Of several side by side, the nearest.
  auto distance = [&](const Block& block) {
    // The distance is zero within a block. Between two that are equally near, the left one stays.
    const vantor::Bounds bounds = block.layout.bounds();
    return std::abs(point.x - std::clamp(point.x, bounds.left(), bounds.right()));
  };
  for (auto next = block + 1; next != state.blocks.end() && next->row == block->row; ++next)
    if (distance(*next) < distance(*block)) block = next;
  Hit hit = hit_in_block(*block, point);
  // Beside a short title there is room to click, too.
  if (!hit.character && state.document->fold_at(block->text.start))
    hit.character = block->text.start;
  return hit;
}

}  // namespace corvel
