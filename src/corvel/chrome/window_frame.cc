/*
 * Builds a window's frame in layers: the fill of the bands at the back, then the content, the thin
 * lines and the bar, and last the title panel or the corner badge. window_frame lets the shelf
 * follow the window first and then reads from it what is to be shown. The two overlays are painted
 * later than they are built, so their lambdas keep copies of what they need.
 * adjust_main_window_options prepares the options of a window, with the caption state that the bar
 * and the shelf work with.
 */
#include "corvel/chrome/window_frame.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "vantor/elements/canvas.h"
#include "vantor/elements/caption_glyph.h"

namespace corvel {

using vantor::App;
using vantor::Bounds;
using vantor::CaptionGlyph;
using vantor::CaptionHit;
using vantor::div;
using vantor::Div;
using vantor::Hsla;
using vantor::SharedText;
using vantor::Window;
using Phase = vantor::OnDemandCaption::Phase;

void adjust_main_window_options(vantor::WindowOptions& options, const App& app) {
  options.kind = vantor::WindowKind::Normal;
  options.decorations = vantor::WindowDecorations::Server;
  options.background = vantor::WindowBackground::MicaAlt;
  // Made before the title bar is set up, whose transparency depends on the high contrast noted
  // here.
  options.caption_state = std::make_shared<vantor::CaptionState>(app.platform->high_contrast());
  // A title bar that the caller has asked for is kept, apart from its transparency.
  if (!options.titlebar) options.titlebar.emplace();
  options.titlebar->appears_transparent = !options.caption_state->high_contrast.on;
}

namespace {

/// An element that only paints `paint(bounds, window)`, all over the window.
template <class Paint>
auto& overlay(Paint paint) {
  return vantor::canvas([paint = std::move(paint)](const Bounds& bounds, Window& window, App&) {
           paint(bounds, window);
         })
      .absolute()
      .inset(0);
}

// ---- Thin lines ----

/// Light on the upper edge of the glass, near its left corner.
void paint_top_sheen(const Material& material, const Bounds& bounds, Window& window) {
  if (material.solid) return;
  const float scale = window.scale_factor();
  // About a quarter of the width, in whole device pixels: 600 at a scale of 1.5 gives 216 of them,
  // a length of 144.
  const float pixels = std::floor(bounds.size.width * scale * 0.24f);
  const float length = pixels / scale;
  // A line that would be a single pixel, or would reach the right edge from its start at 9, is
  // left out.
  if (pixels <= 1 || 9 + length >= bounds.size.width) return;
  // One device pixel down, so that it lies just below the outline's upper line.
  vantor::Point start = bounds.origin + vantor::Point{9, 1 / scale};
  window.insert_quad(vantor::fill({start, {length, 1 / scale}}, material.sheen()));
}

/// Lines that fade where the keys go to another window.
Hsla line_color(const Material& material, const Window& window) {
  return window.is_active() ? material.muted_text() : material.divider_strong();
}

/// Four thin lines: a box as large as the window would cost the graphics device all its pixels.
void paint_window_outline(const Material& material, const Bounds& bounds, Window& window) {
  const Hsla color = line_color(material, window);
  const float pixel = 1 / window.scale_factor();
  const auto [width, height] = bounds.size;
  // The lower and the right line start one device pixel before the far edge, to stay inside the
  // bounds.
  for (const Bounds& line : {Bounds{bounds.origin, {width, pixel}},
                             Bounds{{bounds.left(), bounds.bottom() - pixel}, {width, pixel}},
                             Bounds{bounds.origin, {pixel, height}},
                             Bounds{{bounds.right() - pixel, bounds.top()}, {pixel, height}}})
    window.insert_quad(vantor::fill(line, color));
}

/// The bar in the middle of the upper edge, by which the window is moved.
void paint_indicator(const Material& material, const Bounds& window_bounds, Window& window) {
  if (!window.caption_state) return;
  // The caption state gets a larger area than the bar that is seen. In a window 600 wide it goes
  // from x 240 to 360 and down to y 8, while the bar, at a scale of 1, covers x 282 to 318 and y 3
  // to 6.
  const vantor::Size size{std::min(window_bounds.size.width, 120.0f), 8};
  const Bounds bounds{{window_bounds.center().x - size.width / 2, window_bounds.top()}, size};
  // Shelf::follow passed empty bounds at the start of the frame, so this has to be repeated
  // whenever the bar is painted.
  window.caption_state->hover(bounds);
  const float scale = window.scale_factor();
  const float width = std::min(size.width, 36.0f);
  const float thickness = snap(3, scale);
  window.insert_quad({.bounds = {{snap(bounds.center().x - width / 2, scale),
                                  bounds.bottom() - snap(2, scale) - thickness},
                                 {width, thickness}},
                      .corner_radii = vantor::Corners::all(thickness / 2),
                      .background = line_color(material, window)});
}

// ---- The title panel ----

struct Button {
  Phase phase;
  vantor::ElementId id;
  CaptionHit hit;
  CaptionGlyph glyph;
  SharedText label;
};

// From left to right, which is also the order in which Tab goes through them.
std::array<Button, 3> buttons(bool is_maximized) {
  return {{{Phase::Minimize, "window-minimize", CaptionHit::Minimize, CaptionGlyph::Minimize,
            "Свернуть"},
           {Phase::MaximizeOrRestore, "window-max-restore", CaptionHit::MaximizeOrRestore,
            is_maximized ? CaptionGlyph::Restore : CaptionGlyph::Maximize,
            is_maximized ? SharedText("Восстановить") : SharedText("Развернуть")},
           {Phase::Close, "window-close", CaptionHit::Close, CaptionGlyph::Close, "Закрыть окно"}}};
}

/// The title panel. The system finds its parts by their `window_control`, moves the window and
/// carries out what is clicked.
Div& render_panel(const Shelf& shelf, SharedText title, const Material& material,
                  const Window& window) {
  const Phase phase = shelf.caption().phase;
  const ShelfZone zone = shelf.zone(window);
  // The border is there in either case and merely changes its colour, so choosing a part doesn't
  // shift what is in it.
  auto ring = [&](bool is_focused) { return is_focused ? material.accent() : material.surface(); };

  auto& controls = div().row().flex_none().h(vantor::part(1));
  for (Button& button : buttons(window.is_maximized())) {
    const bool is_highlighted = phase == button.phase;
    // The label takes the place of the title, so this loop has to run before the grip is built.
    if (is_highlighted) title = button.label;
    Div& box = div()
                   .id(button.id)
                   .flex()
                   .center()
                   .flex_none()
                   .w(44)
                   .h(vantor::part(1))
                   .rounded(4)
                   .border(2)
                   .border_color(ring(is_highlighted))
                   .window_control(button.hit)
                   .child(vantor::caption_glyph(
                       button.glyph, is_highlighted ? material.selected_text() : material.text()));
    if (is_highlighted) box.bg(material.selected_fill());
    if (!material.solid) box.hover(vantor::style().bg(material.selected_fill()));
    controls.child(box);
  }

  // The grip takes what three buttons of 44 leave: 376 - 132 = 244 in a panel of full width. The
  // minimum width of 0 lets it shrink below the length of its title, which is truncated instead of
  // pushing the buttons aside.
  Div& grip = div()
                  .id("window-grip")
                  .row()
                  .flex_1()
                  .min_w(0)
                  .h(vantor::part(1))
                  .align_items(vantor::AlignItems::Center)
                  .px(7)
                  .gap(6)
                  .rounded(4)
                  .border(2)
                  .border_color(ring(phase == Phase::Shown))
                  .overflow_hidden()
                  .window_control(CaptionHit::DragArea)
                  .child(div().flex_none().child(
                      vantor::caption_glyph(CaptionGlyph::Menu, material.muted_text())))
                  .child(div().min_w(0).truncate().child(std::move(title)));
  // Shelf::listen_to_pointer uses the same zone to tell clicks beside the panel, so the panel must
  // not be placed by other numbers.
  return div()
      .absolute()
      .left(zone.panel.left())
      .top(zone.panel.top())
      .w(zone.panel.size.width)
      .h(zone.panel.size.height)
      .row()
      .overflow_hidden()
      .occlude()
      .cursor(vantor::CursorStyle::Arrow)
      .rounded(8)
      .bg(material.surface())
      .text_color(material.text())
      .font_family(".SystemUIFont")
      .text_size(13)
      .line_height(18)
      .child(grip)
      .child(controls);
}

}  // namespace

// ---- All together ----

Div& window_frame(Shelf& shelf, const FrameOptions& options, const vantor::AnyElement& content,
                  Window& window) {
  const Material material = Material::of_window(window);
  // Has to come before the mode and is_shown() are read below, because it can change the one and
  // hide the panel.
  shelf.follow(material, window, window.current_view());

  auto glass = [material, insets = shelf.insets(window), tint = options.tint](const Bounds& bounds,
                                                                              Window& window) {
    paint_glass_fill(bounds, insets, material, tint, window);
  };
  const bool draws_caption = shelf.caption().mode == vantor::CaptionMode::Drawn;
  // This decides about the corner badge, too, which isn't shown without the bar.
  const bool has_indicator = shelf.is_tall() && draws_caption && !shelf.is_shown();
  // With a caption state the platform is asked whether its border is visible. Without one, a
  // border is assumed unless the caption is drawn here.
  const bool has_border =
      window.caption_state ? window.platform_window->frame_border_visible() : !draws_caption;
  // One element for all of it, because it is part of every frame.
  auto edges = [=](const Bounds& bounds, Window& window) {
    // The lambda holds a copy of the shelf that shares its state, so a click changes what the next
    // frame shows. The listeners are registered even where no line is painted.
    shelf.listen_to_pointer(window);
    window.scene().push_layer();
    if (has_indicator) paint_indicator(material, bounds, window);
    paint_top_sheen(material, bounds, window);
    if (!has_border) paint_window_outline(material, bounds, window);
    window.scene().pop_layer();
  };
  // The order of the children matters: if the edges came before the content, it would cover the
  // bar and the lines.
  Div& frame = div()
                   .size_full()
                   .relative()
                   .overflow_hidden()
                   .child(overlay(glass))
                   .child(content)
                   .child(overlay(edges));
  if (shelf.is_shown()) frame.child(render_panel(shelf, options.title, material, window));
  // A covered window loses the badge but keeps the bar.
  if (has_indicator && !options.is_covered) {
    frame.child(shelf.corner_badge().render(material, window));
  } else {
    shelf.corner_badge().hide();
  }
  return frame;
}

}  // namespace corvel
