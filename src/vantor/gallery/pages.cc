/*
 * Makes the pages that keep no state: a call builds a fresh tree of elements and returns it, so it
 * can be repeated at any render. Small helpers supply the boxes, captions and sample text. What
 * styles alone can't show is painted by canvas callbacks, which run later, with the bounds that
 * layout gave them.
 */
#include "vantor/gallery/pages.h"

#include <cmath>

#include "vantor/elements/canvas.h"
#include "vantor/elements/caption_glyph.h"
#include "vantor/elements/div.h"
#include "vantor/gallery/colors.h"

namespace vantor::gallery {
namespace {

Div& box(float size) {
  return div().size(size).flex_none().rounded(4);
}

constexpr const char* prose =
    "The quick brown fox jumps over the lazy dog, and then it does so once more, because one "
    "line is hardly ever enough to see how a text is wrapped.";

/// A few cycles of a sine curve.
void paint_wave(const Bounds& bounds, Window& window) {
  PathBuilder wave = PathBuilder::new_stroke(2);
  // A point every 4 units. One cycle takes 2π · 12, about 75, so a width of 300 shows four.
  for (float x = 0; x <= bounds.size.width; x += 4) {
    // 1 + sin runs from 0 to 2, so half the height times that stays within the bounds: at height
    // 40 the wave starts at 20 and moves between 0 and 40.
    Point point = bounds.origin + Point{x, (1 + std::sin(x / 12)) * bounds.size.height / 2};
    x == 0 ? wave.move_to(point) : wave.line_to(point);
  }
  // If no path can be built, nothing is painted.
  if (base::Result<Path> path = wave.build()) window.paint_path(std::move(*path), accent);
}

}  // namespace

AnyElement heading(SharedText text) {
  return div().mt(12).text_color(soft).text_size(12).child(std::move(text));
}

AnyElement boxes_page() {
  static const BoxShadows shadows = {
      {.color = black.scale_alpha(0.6f), .offset = {0, 4}, .blur_radius = 12}};
  Div& alignments = div().column().gap(4);
  for (AlignContent align : {AlignContent::Start, AlignContent::Center, AlignContent::SpaceBetween,
                             AlignContent::SpaceEvenly}) {
    // The three boxes take 60 of 300 and leave 240: Start puts it all behind them, Center 120 on
    // either side, SpaceBetween 120 in both gaps, SpaceEvenly 60 in four places.
    alignments.child(div()
                         .row()
                         .w(300)
                         .justify_content(align)
                         .bg(raised)
                         .child(box(20).bg(accent))
                         .child(box(20).bg(warm))
                         .child(box(20).bg(accent)));
  }
  // In the first row the fixed box and two gaps take 60 + 12, and the rest is shared 1 to 2: a row
  // of 672 gives 200 and 400. The basis of 0 keeps the content's own width out of that sum.
  return div()
      .column()
      .gap(6)
      .child(heading("Growing and shrinking"))
      .child(div()
                 .row()
                 .gap(6)
                 .h(30)
                 .child(div().flex_1().bg(accent))
                 .child(div().flex_grow(2).flex_basis(0).bg(warm))
                 .child(div().w(60).flex_none().bg(raised)))
      .child(heading("Alignment"))
      .child(alignments)
      .child(heading("Borders, corners, shadows, gradients"))
      .child(div()
                 .row()
                 .gap(16)
                 .child(box(60).border(2).border_color(accent))
                 .child(box(60).border(2).border_dashed().border_color(warm).rounded(30))
                 .child(box(60).bg(raised).shadow(shadows))
                 .child(box(60).bg(Background::linear_gradient(135, {accent, 0}, {warm, 1})))
                 .child(box(60).bg(accent).opacity(0.4f)));
}

AnyElement grid_page() {
  Div& cells = div().grid(4).gap(6).w(400);
  for (int i = 0; i < 10; ++i) {
    Div& cell = div().p(8).bg(raised).rounded(3).child(std::to_string(i));
    // Cells 0 to 2 leave one column free in the first row. This one needs two, so it opens the
    // second row.
    if (i == 3) cell.bg(accent).grid_location({.column_start = GridPlacement::span(2)});
    cells.child(cell);
  }
  return div().column().gap(6).child(heading("Four columns, one cell over two")).child(cells);
}

AnyElement text_page() {
  auto frame = [](SharedText name, Div& content) -> AnyElement {
    return div()
        .column()
        .gap(4)
        .child(heading(std::move(name)))
        .child(content.w(260).p(6).bg(raised));
  };
  auto paragraph = [] { return SharedText(std::string(prose)); };
  // A highlight takes a start and an end, the end not included: 0 to 4 is "bold", 5 to 11
  // "italic". New wording needs new numbers.
  return div()
      .row()
      .flex_wrap()
      .gap(16)
      .child(frame("Wrapped", div().child(paragraph())))
      .child(frame("In the middle", div().text_align(TextAlign::Center).child(paragraph())))
      .child(frame("Cut short", div().truncate().child(paragraph())))
      .child(frame("Two lines at most", div().line_clamp(2).text_overflow("…").child(paragraph())))
      .child(frame(
          "Styles",
          div().child(text("bold italic underlined wavy struck marked")
                          .highlight(0, 4, {.font_weight = FontWeight::bold})
                          .highlight(5, 11, {.font_style = FontStyle::Italic})
                          .highlight(12, 22, {.underline = UnderlineStyle{.thickness = 1}})
                          .highlight(23, 27, {.underline = UnderlineStyle{warm, 1, true}})
                          .highlight(28, 34, {.strikethrough = StrikethroughStyle{.thickness = 1}})
                          .highlight(35, 41, {.color = page, .background_color = warm}))))
      .child(frame("Other scripts", div().child("Привет · 你好 · 👋 · Ελλάδα")));
}

AnyElement painting_page() {
  // Made once and kept, so the callback below can use it at later frames without a capture.
  static const auto image = [] {
    AtlasPicture picture{{32, 32}, {}};
    // Row by row, four bytes a pixel, 4,096 in all. The highest step, 31 * 8 = 248, still fits a
    // byte.
    for (uint8_t y = 0; y < 32; ++y) {
      for (uint8_t x = 0; x < 32; ++x)
        picture.bytes.insert(picture.bytes.end(), {uint8_t(x * 8), uint8_t(y * 8), 128, 255});
    }
    return RenderImage::create({std::move(picture)});
  }();
  // Drawn to the canvas's bounds, which are set to 96 below, so the picture of 32 is shown three
  // times as large.
  auto& picture = canvas([](const Bounds& bounds, Window& window, App&) {
    (void)window.paint_image(bounds, *image, {.corner_radii = Corners::all(8)});
  });
  Div& glyphs = div().row().gap(8);
  for (CaptionGlyph glyph : {CaptionGlyph::Menu, CaptionGlyph::Minimize, CaptionGlyph::Maximize,
                             CaptionGlyph::Restore, CaptionGlyph::Close})
    glyphs.child(caption_glyph(glyph, ink));
  return div()
      .column()
      .gap(6)
      .child(heading("A path"))
      .child(canvas([](const Bounds& bounds, Window& window, App&) { paint_wave(bounds, window); })
                 .w(300)
                 .h(40))
      .child(heading("An image"))
      .child(picture.size(96))
      .child(heading("The signs of a title bar"))
      .child(glyphs);
}

}  // namespace vantor::gallery
