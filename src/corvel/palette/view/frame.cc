/*
 * Holds what the pages of the palette share: the measures taken from the window, the controls with
 * their focus ring, and the cleaning of texts that come from outside. ShellMetrics is worked out
 * first, and the controls read it through the frame to choose their sizes and what to leave out.
 * Controls keep no state; they look up the focus in the palette when built and pass presses on as
 * actions through the frame. Names, titles and details are cut to a length before their control
 * characters are dealt with.
 */
#include "corvel/palette/view/frame.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/control_chars.h"
#include "base/utf8.h"

namespace corvel {

using vantor::Div;
using vantor::div;
using vantor::style;

// The steps build on each other: the navigation decides what counts as short, that decides the
// gap, and both decide the content. A window of 1000 by 600 without insets gets a navigation of
// 184, isn't short, has a gap of 22 and leaves 1000 - 184 - 44 - 20 = 752 for the content.
ShellMetrics::ShellMetrics(vantor::Size window, float scale, const SheetInsets& insets)
    : insets(insets),
      height(std::max(window.height - insets.top - insets.bottom, 0.0f)),
      hairline(1 / scale) {
  const float width = std::max(window.width - 2 * insets.side, 0.0f);
  // Below 510 there is no navigation at the side. From there it is 132 wide until 22 percent of
  // the width exceeds that, at 600, and it stops growing at 184, near 836.
  navigation = width < 510 ? 0 : std::clamp(0.22f * width, 132.0f, 184.0f);
  // The list of sessions has less room where the pages are named above it.
  is_short = height < (navigation == 0 ? 400 : 275);
  gap = is_short ? 8 : width < 800 ? 14 : 22;
  // Kept from going below zero, as a tiny window may have less room than the gaps take.
  content = std::max(width - navigation - 2 * gap - 20, 0.0f);
  is_narrow = content < 410;
  is_tile = width < 336;  // the client asks for 360 with the frame
}

// ---- What can have the focus ----

static Div& ring(const PaletteFrame& frame, bool has_focus) {
  // The border is there with or without focus and only changes its color, so nothing moves when
  // the focus does.
  return div().border(2).border_color(has_focus ? frame.material.accent() : vantor::transparent);
}

Div& focus_frame(const PaletteFrame& frame, const Control& control) {
  // The settings of headless servers have a focus of their own.
  const bool has_keys = frame.palette->page() != Page::Headless;
  return ring(frame, has_keys && frame.palette->has_focus(control));
}

Div& control_button(const FrameRef& frame, vantor::ElementId id, const Control& control) {
  return focus_frame(*frame, control)
      .id(std::move(id))
      .flex()
      .center()
      .rounded(7)
      .cursor(vantor::CursorStyle::PointingHand)
      .on_click([frame, control](const auto& click, vantor::Window& window, vantor::App& app) {
        // Comes before the check for a double click, so that a click ignored here doesn't reach an
        // element underneath either.
        app.stop_propagation();
        // The second click of a double click would run the action once more.
        if (click.click_count() > 1) return;
        // The focus moves first, and only then is the palette asked what the control does, so the
        // answer can depend on the new focus. A control without an action is just focused.
        frame->on_action({PaletteAction::Focus{control}}, window, app);
        if (auto action = frame->palette->action_of(control))
          frame->on_action(*std::move(action), window, app);
      });
}

Div& option_chip(const FrameRef& frame, vantor::ElementId id, const Control& control,
                 PaletteAction action, std::string_view label, bool is_selected) {
  const Material& material = frame->material;
  Div& inner = div()
                   .size_full()
                   .flex()
                   .center()
                   .rounded(4)
                   .nowrap()
                   .line_height(18)
                   .bg(is_selected ? material.selected_fill() : material.card())
                   .text_color(is_selected ? material.selected_text() : material.text());
  // A selected chip keeps its fill under the pointer; only the others answer to it, and only where
  // the material isn't solid.
  if (is_selected) {
    inner.font_weight(vantor::FontWeight::semibold);
  } else if (!material.solid) {
    inner.hover(style().bg(material.wash_fill()));
  }
  Div& chip = focus_frame(*frame, control);
  // Where it keeps the width of its text, the next ones go on in another line.
  if (!frame->metrics.is_tile) chip.min_w(0);
  return chip.id(std::move(id))
      .flex_1()
      .p(1)
      .rounded(7)
      .cursor(vantor::CursorStyle::PointingHand)
      .on_click(presses(frame, std::move(action)))
      .child(inner.child(is_selected ? fmt::format("✓ {}", label) : std::string(label)));
}

// ---- Creating something ----

static Accent accent_of(Creates what) {
  return what == Creates::Space ? Accent::Green : Accent::Violet;
}
static std::string_view name_of(Creates what) {
  return what == Creates::Space ? "Space" : "Tab";
}

Div& create_button(const FrameRef& frame, vantor::ElementId id, const CreateButton& button) {
  const Material& material = frame->material;
  const Accent accent = accent_of(button.what);
  const BadgeColors badge = material.badge_rgb(accent);
  vantor::Hsla ink = vantor::color_from_rgb_hex(badge.text);
  vantor::Hsla fill = vantor::color_from_rgb_hex(badge.background);
  vantor::Hsla border = material.accent_text(accent);
  // Later choices override earlier ones: a faint button replaces the colors of the badge, and a
  // missing action replaces both, so a disabled button looks the same whether faint or not.
  if (button.is_faint) {
    const ChipColors chip = material.accent_chip_colors(accent);
    ink = vantor::color_from_rgb_hex(chip.text);
    fill = chip.fill;
    border = chip.border;
  }
  if (!button.action) {
    ink = material.muted_text();
    fill = material.wash_fill();
    border = material.divider();
  }
  Div& body = div()
                  .row()
                  .h(vantor::part(1))
                  .align_items(vantor::AlignItems::Center)
                  .gap(3)
                  .px(6)
                  .rounded(5)
                  .border()
                  .border_color(border)
                  .bg(fill)
                  .text_color(ink)
                  .text_size(12)
                  .line_height(15)
                  .font_weight(vantor::FontWeight::medium)
                  .nowrap()
                  .child(glyph(Glyph::Plus, ink))
                  .child(glyph(button.what == Creates::Space ? Glyph::Layers : Glyph::Folder, ink));
  // A label that was given is shown even in a tile. Without one, the name of the kind is used,
  // except in a tile, where only the two glyphs remain.
  if (!button.label.empty()) {
    body.child(std::string(button.label));
  } else if (!frame->metrics.is_tile) {
    body.child(std::string(name_of(button.what)));
  }
  // A button without an action shows no ring, even if the focus is said to be on it.
  Div& box = ring(*frame, button.action && button.has_focus)
                 .id(std::move(id))
                 .flex()
                 .center()
                 .flex_none()
                 .h(30)
                 .min_w(30)
                 .p(1)
                 .rounded(7);
  // Still drawn, in muted colors, but with no pointer, hover or click handler.
  if (!button.action) return box.child(body);
  if (!material.solid) {
    const AccentColors hovered = material.accent_colors(accent);
    body.hover(style().bg(hovered.tint).border_color(hovered.text));
  }
  return box.cursor(vantor::CursorStyle::PointingHand)
      .on_click(presses(frame, *button.action))
      .child(body);
}

Div& kind_badge(const Material& material, Creates what, bool is_paused) {
  const BadgeColors colors = material.badge_rgb(accent_of(what));
  vantor::Hsla ink = vantor::color_from_rgb_hex(colors.text);
  vantor::Hsla border = material.accent_text(accent_of(what));
  // A solid material keeps its usual colors for a paused badge, so there the bars before the name
  // are the only sign.
  if (is_paused && !material.solid) {
    ink = border = material.amber();
    // Set after the color was given to both, so only the border is faint and the text keeps its
    // full strength.
    border.alpha = 0.36f;
  }
  return div()
      .flex_none()
      .px(4)
      .rounded(4)
      .border()
      .border_color(border)
      .bg(vantor::color_from_rgb_hex(colors.background))
      .text_color(ink)
      .text_size(11)
      .line_height(15)
      .child(fmt::format("{}{}", is_paused ? "‖ " : "", name_of(what)));
}

// ---- Texts ----

Div& line(std::string text, float size, float height, const vantor::Hsla& color) {
  return div().min_w(0).truncate().text_size(size).line_height(height).text_color(color).child(
      std::move(text));
}

/// Programs set titles of any length; no window shows more than this.
static std::string_view cut(std::string_view text, bool& is_cut) {
  // The limit counts bytes, not characters. The result is a view into the text, which therefore
  // has to outlive it. The flag comes from comparing sizes, so a text that fits is never marked as
  // cut.
  constexpr size_t longest = 1024;
  std::string_view start = base::cut_utf8(text, longest);
  is_cut = start.size() < text.size();
  return start;
}

// The cut comes before the escaping, so the limit applies to the raw name and the escaped one may
// be longer. The ellipsis is added last and isn't counted.
std::string shown_name(std::string_view name) {
  bool is_cut = false;
  std::string shown = base::escape_control_chars(cut(name, is_cut));
  return is_cut ? shown + "…" : shown;
}

std::string shown_title(std::string_view title) {
  bool is_cut = false;
  std::string_view start = cut(title, is_cut);
  // Only the first line is shown, and leaving out the rest counts as a cut: "build\nstep" becomes
  // "build…". A title that begins with a line break shows the ellipsis alone.
  const size_t end = start.find_first_of("\r\n");
  if (end != std::string_view::npos) {
    start = start.substr(0, end);
    is_cut = true;
  }
  std::string shown = base::sanitize_control_chars(start);
  return is_cut ? shown + "…" : shown;
}

// Unlike a title, a detail isn't ended by its first line break; the whole text up to the limit is
// sanitized.
std::string shown_detail(std::string_view detail) {
  bool is_cut = false;
  std::string shown = base::sanitize_control_chars(cut(detail, is_cut));
  return is_cut ? shown + "…" : shown;
}

float text_width(vantor::Window& window, std::string_view text, float size, float weight) {
  if (text.empty()) return 0;
  // A single run has to span all bytes of the text, so its length is the size of the text and not
  // its number of characters. An empty text has returned before, with no layout made.
  vantor::TextRun run{.len = text.size()};
  run.font.family = ".SystemUIFont";
  run.font.weight = weight;
  return window.text_system.layout_line(text, size, {&run, 1})->width;
}

}  // namespace corvel
