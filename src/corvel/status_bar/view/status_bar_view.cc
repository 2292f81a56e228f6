/*
 * Draws the status bar and sees to it that it is drawn again in time. show() keeps the facts and
 * counts a revision, by which the owner's cache can tell that something is new. render() has the
 * facts fitted into a row, with texts measured in this window, and builds chips from that row;
 * their colors, sizes and icons follow from one ChipLook for the frame. A click goes to the
 * function given at construction, and a timer covers texts that change with time alone.
 */
#include "corvel/status_bar/view/status_bar_view.h"

#include <chrono>
#include <cmath>

#include "corvel/controls/material.h"
#include "corvel/status_bar/fit_row.h"
#include "corvel/status_bar/view/status_icons.h"
#include "vantor/elements/canvas.h"
#include "vantor/elements/div.h"

namespace corvel {

using vantor::AnyElement;
using vantor::App;
using vantor::Bounds;
using vantor::Div;
using vantor::div;
using vantor::Hsla;
using vantor::Window;

static constexpr float text_size = 12;

/// Rounded up, so that a text that was measured also fits.
static float text_width(Window& window, std::string_view text) {
  // An empty text needs no layout. For others the one run has to span all bytes of the text, and
  // the size has to be the one that render() sets, or the row would be fitted to wrong widths.
  if (text.empty()) return 0;
  const vantor::TextRun run{.len = text.size()};
  return std::ceil(window.text_system.layout_line(text, text_size, {&run, 1})->width);
}

// ---- Chips ----

namespace {

/// What all chips of a frame share.
struct ChipLook {
  const Material material;
  // Refers to the facts of the bar, so a look must not be kept beyond the frame.
  const StatusFacts& facts;
  // Whether the fitted row has room for icons. Heights, corners and paddings follow it too: a chip
  // is 24 high with icons and 20 without.
  bool icons;

  float height() const { return icons ? 24 : 20; }
  float radius() const { return icons ? 6 : 5; }
  bool has_fresh_calls() const { return facts.new_needs_you != 0; }
};

// The icon and its color are captured by value, as painting comes after this function has
// returned. The width only reserves room and doesn't scale the drawing: the chevron reaches to
// about 5.75, so 7 is enough for it.
AnyElement icon(StatusIcon icon, const Hsla& color, float width = 12) {
  return vantor::canvas([icon, color](const Bounds& bounds, Window& window, App&) {
           paint_status_icon(icon, color, bounds.origin, window);
         })
      .w(width)
      .h(12)
      .flex_none();
}

// There is no default case, so that a compiler that checks switches can name a kind that was
// forgotten.
std::optional<StatusIcon> icon_of(StatusChipKind kind, const ChipLook& look) {
  switch (kind) {
    case StatusChipKind::Notice:
    case StatusChipKind::Glass: return {};
    case StatusChipKind::Directory: return StatusIcon::Folder;
    case StatusChipKind::Scrollback: return StatusIcon::Scrollback;
    case StatusChipKind::Zoom: return StatusIcon::Zoom;
    case StatusChipKind::Grid: return StatusIcon::Grid;
    case StatusChipKind::Theme:
      return look.facts.tone == headless::Tone::System  ? StatusIcon::ThemeSystem
             : look.facts.tone == headless::Tone::Black ? StatusIcon::ThemeBlack
                                                        : StatusIcon::ThemeWhite;
    case StatusChipKind::NeedsYou:
      return look.has_fresh_calls() ? StatusIcon::FreshBell : StatusIcon::Bell;
    case StatusChipKind::Agent: return StatusIcon::Agent;
    case StatusChipKind::Resume:
    case StatusChipKind::Paused: return StatusIcon::Pause;
  }
  return {};
}

struct ChipColors {
  Hsla text;
  Hsla icon;
  std::optional<Hsla> fill;
  Hsla hovered;
};

// Starts with plain colors, and the cases change only what differs. A chip without a fill has no
// ground of its own until the pointer is over it.
ChipColors colors_of(StatusChipKind kind, const ChipLook& look) {
  const Material& material = look.material;
  ChipColors colors{material.text(), material.muted_text(), {}, material.bar_fill()};
  switch (kind) {
    case StatusChipKind::Notice:
      // A notice gets the amber ground only once it has been overlooked; until then it looks like
      // plain text.
      if (!look.facts.notice || !look.facts.notice_stands_out) break;
      colors.text = material.surface();
      colors.fill = material.amber();
      break;
    case StatusChipKind::Scrollback:
    case StatusChipKind::Resume: colors.icon = material.amber(); break;
    case StatusChipKind::Agent: colors.icon = material.accent(); break;
    case StatusChipKind::Paused:
      colors.text = colors.icon = material.surface();
      colors.fill = material.amber();
      break;
    case StatusChipKind::NeedsYou:
      // Calls that the user has seen stand on a quiet card. A fresh one turns the chip amber, and
      // its hover ground is the text color, because its letters have the surface color by then.
      colors.icon = colors.text;
      colors.fill = material.card_fill();
      if (!look.has_fresh_calls()) break;
      colors.text = colors.icon = material.surface();
      colors.fill = material.amber();
      colors.hovered = material.text();
      break;
    default: break;
  }
  // In high contrast a surface under the pointer is told by its cursor alone.
  if (material.solid) colors.hovered = colors.fill.value_or(material.surface());
  return colors;
}

AnyElement badge(StatusSpanStyle style, std::string_view text, const ChipLook& look) {
  const bool is_tab = style == StatusSpanStyle::Tab;
  const BadgeColors colors = look.material.badge_rgb(is_tab ? Accent::Violet : Accent::Green);
  // A paused tab is known by the mark that status_path_segments puts before its title; both places
  // have to use the same one. In high contrast the badge keeps its usual text color.
  const bool is_paused = is_tab && text.starts_with("‖ ") && !look.material.solid;
  return div()
      .row()
      .align_items(vantor::AlignItems::Center)
      .flex_none()
      .h(look.height())
      .px(look.icons ? 5 : 6)
      .rounded(look.radius())
      .bg(vantor::color_from_rgb_hex(colors.background))
      .text_color(is_paused ? look.material.amber() : vantor::color_from_rgb_hex(colors.text))
      .child(std::string(text));
}

// Frames the connection's name, with an icon that tells this machine from another one.
AnyElement source_badge(std::string_view text, const ChipLook& look) {
  const Material& material = look.material;
  return div()
      .row()
      .align_items(vantor::AlignItems::Center)
      .flex_none()
      .gap(3)
      .h(look.height())
      .px(5)
      .rounded(look.radius())
      .bg(material.card_fill())
      .border()
      .border_color(material.divider())
      .font_weight(vantor::FontWeight::medium)
      .child(icon(look.facts.is_local ? StatusIcon::ThisMachine : StatusIcon::OtherMachine,
                  material.muted_text()))
      .child(std::string(text));
}

void add_spans(Div& box, const StatusChip& chip, const ChipLook& look) {
  // Without icons there is no room to spare: the separators keep their own blanks, as measured.
  if (!look.icons) box.gap(0);
  // Spans hold only where they end, in bytes, so each begins where the one before ended, and they
  // have to be in order. "Локально · Проект" in three spans ends at 16, 20 and 32, since a
  // Cyrillic letter takes two bytes.
  size_t start = 0;
  for (const StatusSpan& span : chip.spans) {
    std::string_view text = std::string_view(chip.text).substr(start, span.end - start);
    // The order of the questions counts. A styled span becomes a badge wherever it stands; a plain
    // one at the very start is taken for the connection; separators are known by their whole text,
    // blanks included, so they must match those of the path.
    if (span.style != StatusSpanStyle::Plain) {
      box.child(badge(span.style, text, look));
    } else if (start == 0 && look.icons) {
      box.child(source_badge(text, look));
    } else if (text == " › " && look.icons) {
      box.child(div().px(2).child(icon(StatusIcon::Chevron, look.material.muted_text(), 7)));
    } else if (text == " · " && look.icons) {
      box.child(div().px(2).text_color(look.material.muted_text()).child("·"));
    } else {
      // Without icons all plain spans end up here, separators too, and are drawn letter for
      // letter.
      box.child(std::string(text));
    }
    start = span.end;
  }
}

Div& status_chip(const StatusChip& chip, const ChipLook& look) {
  const ChipColors colors = colors_of(chip.kind, look);
  const bool is_wide = chip.kind == StatusChipKind::Notice || chip.kind == StatusChipKind::Paused;
  // The id comes from the kind, so it stays the same while the text changes from frame to frame.
  // Two chips of one kind in a bar would share it.
  Div& box = div()
                 .id({"status-chip", static_cast<uint64_t>(chip.kind)})
                 .row()
                 .align_items(vantor::AlignItems::Center)
                 .flex_none()
                 .gap(3)
                 .h(look.height())
                 .px(is_wide || !look.icons ? 6 : 5)
                 .rounded(look.radius())
                 .text_color(colors.text);
  if (colors.fill) box.bg(*colors.fill);
  // Only a chip that does something reacts to the pointer.
  if (chip.action != StatusChipAction::None)
    box.cursor(vantor::CursorStyle::PointingHand).hover(vantor::style().bg(colors.hovered));
  // Spans bring their own icons and badges, so such a chip gets no icon for its kind.
  if (!chip.spans.empty()) {
    add_spans(box, chip, look);
    return box;
  }
  std::string_view text = chip.text;
  // With an icon "↑ 6 строк" is drawn as the icon and "6 строк". Without icons nothing is looked
  // up and the arrow stays in the text.
  if (std::optional<StatusIcon> drawing = look.icons ? icon_of(chip.kind, look) : std::nullopt) {
    box.child(icon(*drawing, colors.icon));
    // The icon stands for the arrow.
    if (chip.kind == StatusChipKind::Scrollback && text.starts_with("↑ "))
      text.remove_prefix(std::string_view("↑ ").size());
  }
  return box.child(std::string(text));
}

// Lies over the row without taking part in its layout, and spans the whole width.
AnyElement strip(float top, float height, const Hsla& color) {
  return div().absolute().top(top).left(0).right(0).h(height).bg(color);
}
/// The thin light below the upper edge, amber while the tab is paused.
AnyElement edge_strip(const ChipLook& look, bool is_paused) {
  if (is_paused) return strip(1, 2, look.material.amber());
  return strip(1, 1, look.material.sheen().scale_alpha(0.25f));
}

}  // namespace

// ---- The bar ----

std::string_view glass_reason(const vantor::GlassStatus& status) {
  // The order decides which reason is told. High contrast comes before the question whether glass
  // is possible, so it is told in either case; the others are told only where it is possible. The
  // transparency setting is looked at only once the settings count as read.
  if (status.glass_on) return "";
  if (status.high_contrast) return "Без стекла: высокая контрастность";
  if (!status.is_possible) return "";
  if (!status.settings_read) return "Без стекла: настройки не прочитаны";
  return status.transparency_reduced ? "Без стекла: уменьшена прозрачность"
                                     : "Без стекла: недоступно";
}

// Compares all the facts, so a new field takes part by itself. Equal facts keep the number and
// copy nothing. It doesn't ask for a new frame: the caller has to hand the number to the cache.
uint64_t StatusBar::show(const StatusFacts& facts) {
  if (facts == facts_) return revision_;
  facts_ = facts;
  return ++revision_;
}

AnyElement StatusBar::render(Window& window, Context& cx) {
  using namespace std::chrono;
  // Whole seconds since 1970, the unit of AgentActivity::updated.
  auto now = duration_cast<seconds>(system_clock::now().time_since_epoch()).count();
  StatusRow row = fit_status_row(facts_, static_cast<uint64_t>(now),
                                 [&](std::string_view text) { return text_width(window, text); });
  // Lets go of the task of the last frame, so that the bar holds one at most, and none when this
  // row won't change by itself.
  next_change_ = {};
  // A window that is not active gets no timer, and so isn't woken for a text that moves or ages.
  if (row.changes_after && window.is_active()) {
    next_change_ =
        cx.spawn([after = *row.changes_after](vantor::WeakEntity<StatusBar> view,
                                              vantor::AsyncContext cx) -> vantor::Future<void> {
          // The task only asks for a new frame. That frame fits the row again with the time of
          // then, and sets the next timer if one is needed. The view is held weakly, so the wait
          // doesn't keep a closed bar alive.
          co_await cx.timer(after);
          (void)view.update(cx, [](StatusBar&, Context& cx) { cx.notify(); });
        });
  }

  // Can be made only after the fitting, which decides whether there are icons.
  const ChipLook look{Material::of_window(window), facts_, row.chips.icons};
  auto chip = [&](const StatusChip& what) -> Div& {
    Div& box = status_chip(what, look);
    if (what.action == StatusChipAction::None) return box;
    // The action is copied into the handler, because the chip belongs to a row that ends with this
    // function.
    return box.on_click(cx.listener(
        [action = what.action](StatusBar& self, const auto&, Window& window, Context& cx) {
          self.click_(action, window, cx.app());
        }));
  };
  // Asks the fitted row, not the facts: the strip turns amber only together with a chip that says
  // why.
  const bool is_paused = row.chips.find_kind(StatusChipKind::Paused);
  Div& bar = div()
                 .id("status-bar")
                 .size_full()
                 .relative()
                 .row()
                 .align_items(vantor::AlignItems::Center)
                 .gap(4)
                 .pt(3)
                 .pb(4)
                 .overflow_hidden()
                 .nowrap()
                 .font_family(".SystemUIFont")
                 .text_size(text_size)
                 .line_height(16)
                 .text_color(look.material.text())
                 // The terminal keeps the focus.
                 .on_mouse_down(vantor::MouseButton::Left,
                                [](const auto&, Window& window, App& app) {
                                  window.prevent_default();
                                  app.stop_propagation();
                                })
                 // One line: the border of so wide a box would be drawn in four pieces.
                 .child(strip(0, 1, look.material.divider()))
                 .child(edge_strip(look, is_paused));
  for (const StatusChip& what : row.chips.lead) bar.child(chip(what));

  // Takes all the width that is left, which pushes the lead to one edge and the other chips to the
  // opposite one. The minimum of 0 lets it become narrower than its content, which is then cut
  // off.
  Div& middle = div()
                    .row()
                    .flex_1()
                    .min_w(0)
                    .align_items(vantor::AlignItems::Center)
                    .justify_content(vantor::AlignContent::Center)
                    .gap(6)
                    .overflow_hidden();
  if (row.chips.directory_chip) middle.child(chip(*row.chips.directory_chip));
  if (row.chips.agent_chip) middle.child(chip(*row.chips.agent_chip));
  bar.child(middle);

  // At most one divider is drawn, before the first chip that is no activity; after that the flag
  // is off. It needs the activities to come first in the row.
  bool may_divide = look.icons && chips_have_both_groups(row.chips.chips);
  for (const StatusChip& what : row.chips.chips) {
    if (may_divide && !is_activity(what.kind)) {
      bar.child(div().w(1).h(14).mx(2).flex_none().bg(look.material.divider()));
      may_divide = false;
    }
    bar.child(chip(what));
  }
  return bar;
}

}  // namespace corvel
