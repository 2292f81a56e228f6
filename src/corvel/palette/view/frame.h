// What all parts of the palette's view share while one frame is made: the palette, the colours, the
// room, and the look of what can have the focus.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "corvel/controls/material.h"
#include "corvel/dictation/voice_page.h"
#include "corvel/palette/palette.h"
#include "corvel/palette/view/glyphs.h"
#include "corvel/palette/view/view_memory.h"
#include "vantor/elements/div.h"

namespace corvel {

/// How the window's room is divided, in logical pixels.
struct ShellMetrics {
  ShellMetrics(vantor::Size window, float scale, const SheetInsets& insets);

  SheetInsets insets;
  float height;
  /// The width of the list of pages beside the page; 0 where it stands above.
  float navigation;
  bool is_short;
  /// Between the parts, and at the sides.
  float gap;
  /// The width of a page's content.
  float content;
  bool is_narrow;
  /// Narrower than the client asks a window to be, as tiling window managers make it. What stands
  /// beside each other elsewhere goes on in the next line there, or has a shorter label.
  bool is_tile;
  /// The width of a line that is as thin as can be.
  float hairline;

  bool is_compact() const { return is_narrow || is_short; }
};

/// Shared, because rows are made while the frame is drawn.
struct PaletteFrame {
  std::shared_ptr<Palette> palette;
  PaletteViewMemory memory;
  std::shared_ptr<const VoicePage> voice;
  std::function<vantor::AnyElement()> headless;
  std::string composition;
  std::function<void(PaletteAction, vantor::Window&, vantor::App&)> on_action;
  Material material;
  ShellMetrics metrics;
  Palette::Surroundings around;
};
using FrameRef = std::shared_ptr<const PaletteFrame>;

/// A listener for clicks. The second click of two does nothing.
inline auto presses(FrameRef frame, PaletteAction action) {
  return [frame = std::move(frame), action = std::move(action)](
             const vantor::ClickEvent& click, vantor::Window& window, vantor::App& app) {
    app.stop_propagation();
    if (click.click_count() < 2) frame->on_action(action, window, app);
  };
}

/// One of two literals.
inline vantor::SharedText either(bool condition, vantor::SharedText yes, vantor::SharedText no) {
  return condition ? std::move(yes) : std::move(no);
}

// ---- What can have the focus ----

/// A box with a ring around it while the control has the focus.
vantor::Div& focus_frame(const PaletteFrame& frame, const Control& control);
/// It takes the focus, and does what the control is for. Its label is for the caller to add.
vantor::Div& control_button(const FrameRef& frame, vantor::ElementId id, const Control& control);
/// One of several choices, of which one is made. The action says what it chooses.
vantor::Div& option_chip(const FrameRef& frame, vantor::ElementId id, const Control& control,
                         PaletteAction action, std::string_view label, bool is_selected);
template <class Choice>
vantor::Div& option_chip(const FrameRef& frame, vantor::ElementId id, const Choice& choice,
                         std::string_view label, bool is_selected) {
  return option_chip(frame, std::move(id), choice, PaletteAction{choice}, label, is_selected);
}

/// What a button to create something is about.
enum class Creates : uint8_t { Space, Tab };
struct CreateButton {
  Creates what = Creates::Space;
  /// Without one it says what is created; in a tile the glyphs alone do.
  std::string_view label = {};
  /// The button is dim without an action.
  std::optional<PaletteAction> action;
  bool has_focus = false;
  /// It stands back behind others of its kind.
  bool is_faint = false;
};
vantor::Div& create_button(const FrameRef& frame, vantor::ElementId id, const CreateButton& button);
/// "Space" and "Tab" beside the names of those.
vantor::Div& kind_badge(const Material& material, Creates what, bool is_paused);

// ---- Texts ----

/// A line that gets shorter where it has to.
vantor::Div& line(std::string text, float size, float height, const vantor::Hsla& color);
/// What others have named, for a single line: with its control characters to be seen, and no longer
/// than any window is wide.
std::string shown_name(std::string_view name);
/// The first line of a title that a program has set, as `shown_name` shows it.
std::string shown_title(std::string_view title);
/// Several facts beside each other, as `shown_name` shows them: a line break in one hides none of
/// the others.
std::string shown_detail(std::string_view detail);
float text_width(vantor::Window& window, std::string_view text, float size, float weight);

}  // namespace corvel
