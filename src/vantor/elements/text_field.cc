/*
 * Shows an entry in a box of one line and turns keys, the clipboard, the pointer and an input
 * method into edits. The field draws from a ShownEntry made when it is built; changes reach the
 * real entry through the edit_ callback. A layout state kept by the window under the element's
 * path holds the line, its origin, the scroll and whether a drag is on. request_layout fetches it,
 * prepaint fills it in, and the handlers set up in paint use it to find the place under the
 * pointer.
 */
#include "vantor/elements/text_field.h"

#include <algorithm>
#include <cmath>

#include "vantor/platform/log_error.h"

namespace vantor {

// ---- What the last frame showed ----

size_t TextFieldLayout::index_for_position(const TextEntry& entry, Point position) const {
  // There is no line while the placeholder shows, so a press leaves the caret alone. Otherwise the
  // origin already has the scroll in it, and the difference is a place in the whole line.
  if (!state_->line) return entry.cursor();
  return offset_in_entry(entry, state_->line->closest_index_for_x(position.x - state_->origin.x));
}

std::optional<size_t> TextEntryInput::index_for_point(Point point) {
  return entry_.to_utf16(layout_.index_for_position(entry_, point));
}

// ---- Keys ----

namespace {

/// Copies, cuts or pastes. False for another key.
bool use_clipboard(const KeyPress& press, TextEntry& entry, App& app) {
  const Keystroke& key = press.keystroke;
  auto is_insert = [&](const Modifiers& held) {
    return key.key == "insert" && key.modifiers == held;
  };
  bool cuts = is_control_letter(key, 'X');
  if (cuts || is_control_letter(key, 'C') || is_insert({.control = true})) {
    // The key is still taken, but the clipboard stays as it was and a cut deletes nothing.
    if (entry.is_secret || entry.selection().is_empty()) return true;
    app.write_to_clipboard(ClipboardItem::from_text(std::string(entry.selected_text())));
    if (cuts) entry.insert("");
    return true;
  }
  if (!is_control_letter(key, 'V') && !is_insert({.shift = true})) return false;
  // A held key pastes once; its repeats are taken without effect.
  if (press.is_held) return true;
  if (auto text = app.read_text_from_clipboard(); text && *text) entry.insert(**text);
  return true;
}

}  // namespace

TextField::TextField(ElementId id, const TextEntry& entry) : shown_(entry) {
  interactivity_.id = std::move(id);
  cursor(CursorStyle::IBeam);
}

TextField& TextField::edits(Edit edit) {
  // Shared, because the handlers made here and in paint each keep it. They hold no pointer to the
  // field.
  edit_ = std::make_shared<const Edit>(std::move(edit));
  return tab_index(0).on_key_down([edit = edit_](const KeyPress& press, Window& window, App& app) {
    (*edit)(window, app, [&](TextEntry& entry) {
      if (entry.press_key(press) || use_clipboard(press, entry, app)) app.stop_propagation();
    });
  });
}

// ---- The way through a frame ----

LayoutId TextField::request_layout(Window& window, App& app) {
  if (!layout_) {
    layout_ = window.element_states.access<TextFieldLayout>(
        *path(), [](std::optional<TextFieldLayout> last) {
          TextFieldLayout layout = last.value_or(TextFieldLayout());
          return std::pair(layout, layout);
        });
  }
  return interactivity_.request_layout(path(), window, app, [&](const Style& style) {
    const TextStyle& text = window.current_text_style();
    font_size_ = text.font_size.in_pixels(window.rem_size());
    line_height_ = text.line_height_in_pixels(window.rem_size());
    return window.request_measured_layout(style, *this);
  });
}

Size TextField::measure(const layout::MeasureRequest& request, Window&, App&) {
  // Without a known width the field is 12 font sizes wide, 168 for a font size of 14.
  return {request.known_width.value_or(font_size_ * 12), line_height_};
}

void TextField::prepaint(const Bounds& bounds, Window& window, App&) {
  interactivity_.prepaint(bounds, {}, window, [&](Point) { place_line(bounds, window); });
}

void TextField::place_line(const Bounds& bounds, Window& window) {
  const Style& style = interactivity_.style();
  Edges padding = in_pixels(style.padding, window.rem_size(), bounds.size);
  Edges border = in_pixels(style.border_widths, window.rem_size());
  inside_ = Bounds::from_corners(
      bounds.origin + Point{padding.left + border.left, padding.top + border.top},
      bounds.far_corner() - Point{padding.right + border.right, padding.bottom + border.bottom});
  // Unless set before, it follows the focus. It has a value from here on, which the code below and
  // paint_line rely on.
  if (!shows_caret_)
    shows_caret_ = interactivity_.focus_handle && window.is_focused(*interactivity_.focus_handle);

  const TextStyle& text = window.current_text_style();
  std::vector<TextRun> runs;
  bool is_empty = shown_.text.empty();
  if (is_empty) {
    runs.push_back(text.to_run(placeholder_.size()));
    runs.back().color = colors_.placeholder;
  } else {
    TextEntry::Range selected = *shows_caret_ ? shown_.selection : TextEntry::Range();
    // Cutting at each end of both ranges makes every stretch lie wholly inside or outside of each.
    // In 10 shown bytes with 5 to 8 composed and 8 to 9 selected, the runs are 5, 3, 1 and 1 long.
    // Equal ends would give empty runs and are skipped.
    size_t ends[] = {selected.start, selected.end, shown_.marked.start, shown_.marked.end,
                     shown_.text.size()};
    std::ranges::sort(ends);
    size_t start = 0;
    for (size_t end : ends) {
      if (end == start) continue;
      TextRun& run = runs.emplace_back(text.to_run(end - start));
      auto covers = [&](TextEntry::Range range) {
        return range.start <= start && end <= range.end;
      };
      if (covers(shown_.marked)) run.underline = UnderlineStyle{.thickness = 1};
      if (covers(selected)) {
        run.color = colors_.selected_text;
        run.background_color = colors_.selection;
      }
      start = end;
    }
  }
  line_ =
      window.text_system.shape_line(is_empty ? placeholder_.view() : shown_.text, font_size_, runs);

  // The caret stays in sight, with some of the text on either side of it.
  TextFieldLayout::State& state = *layout_->state_;
  const float pixel = 1 / window.scale_factor();
  // A whole number of device pixels, at least one: at a scale of 1.25 a pixel is 0.8, and the
  // caret is one of them wide.
  const float caret_width = std::max(1.0f, std::round(1 / pixel)) * pixel;
  const float caret = is_empty ? 0 : line_.layout->x_for_index(shown_.caret);
  // Leaves space for the caret itself, so that it still fits behind the last character.
  const float room = std::max(0.0f, inside_.size.width - caret_width);
  // At most a quarter of the room, which keeps the lower bound of the clamp below from passing the
  // upper one.
  const float margin = std::min(room / 4, line_height_);
  const float most = is_empty ? 0 : std::max(0.0f, line_.layout->width - room);
  // Moves no further than it has to: with a room of 100, a margin of 20 and the caret at 150, a
  // scroll of 0 becomes 70.
  state.scroll =
      *shows_caret_ ? std::clamp(state.scroll, caret + margin - room, caret - margin) : 0;
  // Comes second, since at the ends of the text the margin has to give way: if the line is 160
  // wide, those 70 become 60, and the caret is still in sight.
  state.scroll = std::clamp(state.scroll, 0.0f, most);

  state.line = is_empty ? nullptr : line_.layout;
  state.origin = inside_.origin + Point{-state.scroll, (inside_.size.height - line_height_) / 2};
  // Rounded to a device pixel, so that the caret's edges stay sharp.
  float x = std::round((state.origin.x + caret) / pixel) * pixel;
  state.caret = {{x, state.origin.y}, {caret_width, line_height_}};
}

void TextField::paint(const Bounds& bounds, Window& window, App& app) {
  interactivity_.paint(bounds, window, app, [&] {
    paint_line(window);
    // Without an edit callback the field just shows its text.
    if (!edit_) return;
    listen_to_pointer(window);
    // The input method gets a target while the field has the focus. The entry is looked up through
    // the callback at each use, not kept.
    if (const FocusHandle& focus = *interactivity_.focus_handle; window.is_focused(focus)) {
      window.handle_input(focus,
                          TextTarget([edit = edit_, layout = *layout_](Window& window, App& app,
                                                                       const TextTarget::Use& use) {
                            (*edit)(window, app, [&](TextEntry& entry) {
                              TextEntryInput input(entry, layout);
                              use(input);
                            });
                          }));
    }
  });
}

void TextField::paint_line(Window& window) {
  const TextFieldLayout::State& state = *layout_->state_;
  // A scrolled line reaches beyond the field and would otherwise be drawn over the padding and
  // what is next to it.
  Scoped clip = window.clip_to(inside_);
  window.paint_line_background(line_, state.origin, line_height_);
  log_error_with_module(window.paint_line(line_, state.origin, line_height_));
  if (*shows_caret_) window.insert_quad(fill(state.caret, colors_.caret));
}

void TextField::listen_to_pointer(Window& window) {
  const HitboxId hitbox = interactivity_.hitbox()->id;
  auto drag_to = [edit = edit_, layout = *layout_](Point position, bool selects, Window& window,
                                                   App& app) {
    (*edit)(window, app, [&](TextEntry& entry) {
      entry.move_cursor(layout.index_for_position(entry, position), selects);
    });
  };
  window.on_element_event<ButtonPress>(hitbox, [drag_to, edit = edit_, layout = *layout_](
                                                   const ButtonPress& press, DispatchPhase phase,
                                                   HitboxId hitbox, Window& window, App& app) {
    if (phase != DispatchPhase::Bubble || press.button != MouseButton::Left ||
        !window.is_hovered(hitbox))
      return;
    // Just a single click starts a drag. After a double click, the next small move would otherwise
    // replace the selected word.
    layout.state_->selects = press.click_count == 1;
    if (press.click_count == 1) return drag_to(press.position, press.modifiers.shift, window, app);
    (*edit)(window, app, [&](TextEntry& entry) {
      if (press.click_count > 2) return entry.select_all();
      entry.select_word(layout.index_for_position(entry, press.position));
    });
  });
  window.on_element_event<PointerMove>(
      hitbox, [drag_to, layout = *layout_](const PointerMove& move, DispatchPhase phase, HitboxId,
                                           Window& window, App& app) {
        // Doesn't ask whether the field is hovered, so a drag goes on when the pointer leaves it.
        if (phase != DispatchPhase::Capture || !layout.state_->selects) return;
        // The end of a drag is noticed here, at the first move without the left button.
        layout.state_->selects = move.pressed_button == MouseButton::Left;
        if (layout.state_->selects) drag_to(move.position, true, window, app);
      });
}

}  // namespace vantor
