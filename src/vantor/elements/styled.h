// The steps by which elements are styled, each one field or a few that belong
// together. Plain numbers are logical pixels; lengths.h has the others.
//
//   div().column().gap(8).p(12).bg(page).rounded(6).hover(style().bg(lit))
//
// The names are those of CSS, the frequent ones cut short: w, h, m, p and their edges.
#pragma once
#include <utility>

#include "vantor/window/style.h"

namespace vantor {

// Self is the class that derives from this one and must offer base_style(), a reference to the
// style it keeps. Every step writes straight into that style and returns Self, so a chain keeps
// the methods of the concrete element. When two steps write the same field, the later one wins.
template <class Self>
class Styled {
 public:
  // ---- What it is ----

  Self& flex() { return set(own().display, Display::Flex); }
  /// Children beside each other.
  Self& row() { return flex().set(own().flex_direction, FlexDirection::Row); }
  /// Children below each other.
  Self& column() { return flex().set(own().flex_direction, FlexDirection::Column); }
  // Sets the direction alone. Unlike row() and column() it doesn't turn on flex, so it needs
  // flex() beside it.
  Self& flex_direction(FlexDirection direction) { return set(own().flex_direction, direction); }
  // Changes the display alone; a direction set earlier stays in the style and counts again after
  // flex().
  Self& block() { return set(own().display, Display::Block); }
  /// Takes no room and shows nothing.
  Self& hidden() { return set(own().display, Display::None); }
  /// Takes its room, but shows nothing.
  Self& invisible() { return set(own().visibility, Visibility::Hidden); }
  // Turns on the grid and sets its columns in one step; rows are left to grid_rows.
  Self& grid(uint16_t columns) {
    return set(own().display, Display::Grid).set(own().grid_cols, columns);
  }
  // Leaves the display alone, so it needs grid() as well.
  Self& grid_rows(uint16_t rows) { return set(own().grid_rows, rows); }
  Self& grid_location(const GridLocation& location) { return set(own().grid_location, location); }

  // ---- Size ----

  Self& w(Length width) { return set(own().size.width, width); }
  Self& h(Length height) { return set(own().size.height, height); }
  // One length for both sides: size(20) gives a square of 20 by 20. A later w() or h() still
  // changes one side.
  Self& size(Length both) { return w(both).h(both); }
  /// As large as the place allows.
  Self& size_full() { return size(part(1)); }
  Self& min_w(Length width) { return set(own().min_size.width, width); }
  Self& min_h(Length height) { return set(own().min_size.height, height); }
  // As in CSS, a minimum that is larger than the maximum wins over it.
  Self& max_w(Length width) { return set(own().max_size.width, width); }
  Self& max_h(Length height) { return set(own().max_size.height, height); }
  /// Width divided by height.
  Self& aspect_ratio(float ratio) { return set(own().aspect_ratio, ratio); }

  // ---- Among its siblings ----

  Self& flex_grow(float share = 1) { return set(own().flex_grow, share); }
  Self& flex_shrink(float share) { return set(own().flex_shrink, share); }
  // Keeps the element at its own size, whether its siblings leave room over or too little.
  Self& flex_none() { return flex_grow(0).flex_shrink(0); }
  // The size from which growing and shrinking start. flex_1 puts 0 here: two such siblings in 300
  // pixels get 150 each, as long as no minimum stands against it.
  Self& flex_basis(Length length) { return set(own().flex_basis, length); }
  /// A share of the room, whatever its content would like.
  Self& flex_1() { return flex_grow().flex_shrink(1).flex_basis(0); }
  Self& align_self(AlignItems align) { return set(own().align_self, align); }

  // Takes the element out of the flow, so its siblings are laid out as if it weren't there. The
  // insets then say where it lies.
  Self& absolute() { return set(own().position, Position::Absolute); }
  Self& relative() { return set(own().position, Position::Relative); }
  Self& top(Length distance) { return set(own().inset.top, distance); }
  Self& right(Length distance) { return set(own().inset.right, distance); }
  Self& bottom(Length distance) { return set(own().inset.bottom, distance); }
  Self& left(Length distance) { return set(own().inset.left, distance); }
  // Together with absolute(), inset(0) stretches an element without a size of its own over its
  // whole container.
  Self& inset(Length distance) {
    return top(distance).right(distance).bottom(distance).left(distance);
  }

  Self& mt(Length margin) { return set(own().margin.top, margin); }
  Self& mr(Length margin) { return set(own().margin.right, margin); }
  Self& mb(Length margin) { return set(own().margin.bottom, margin); }
  Self& ml(Length margin) { return set(own().margin.left, margin); }
  Self& mx(Length margin) { return ml(margin).mr(margin); }
  Self& my(Length margin) { return mt(margin).mb(margin); }
  // Writes all four edges, so exceptions come after it: m(8).mt(0) has no margin at the top, while
  // mt(0).m(8) has 8 there.
  Self& m(Length margin) { return mx(margin).my(margin); }

  // ---- Inside of it ----

  Self& pt(DefiniteLength padding) { return set(own().padding.top, padding); }
  Self& pr(DefiniteLength padding) { return set(own().padding.right, padding); }
  Self& pb(DefiniteLength padding) { return set(own().padding.bottom, padding); }
  Self& pl(DefiniteLength padding) { return set(own().padding.left, padding); }
  Self& px(DefiniteLength padding) { return pl(padding).pr(padding); }
  Self& py(DefiniteLength padding) { return pt(padding).pb(padding); }
  // Writes all four edges too: p(12).pt(4) leaves 4 at the top and 12 elsewhere, the other order
  // 12 everywhere.
  Self& p(DefiniteLength padding) { return px(padding).py(padding); }
  // Kept as the width of the gap: the room between columns, as gap_y is the room between rows.
  Self& gap_x(DefiniteLength gap) { return set(own().gap.width, gap); }
  Self& gap_y(DefiniteLength gap) { return set(own().gap.height, gap); }
  Self& gap(DefiniteLength gap) { return gap_x(gap).gap_y(gap); }

  // Works across the direction of the children: vertically in a row, horizontally in a column.
  // justify_content works along it.
  Self& align_items(AlignItems align) { return set(own().align_items, align); }
  Self& align_content(AlignContent align) { return set(own().align_content, align); }
  Self& justify_content(AlignContent align) { return set(own().justify_content, align); }
  /// Everything in the middle.
  Self& center() { return align_items(AlignItems::Center).justify_content(AlignContent::Center); }
  // Called without an argument it turns wrapping on; another value must be passed to turn it off
  // again.
  Self& flex_wrap(FlexWrap wrap = FlexWrap::Wrap) { return set(own().flex_wrap, wrap); }

  Self& overflow_x(Overflow overflow) { return set(own().overflow.x, overflow); }
  Self& overflow_y(Overflow overflow) { return set(own().overflow.y, overflow); }
  Self& overflow_hidden() { return overflow_x(Overflow::Hidden).overflow_y(Overflow::Hidden); }
  Self& scrollbar_width(AbsoluteLength width) { return set(own().scrollbar_width, width); }
  Self& allow_concurrent_scroll() { return set(own().allow_concurrent_scroll, true); }
  // Like allow_concurrent_scroll, this can only switch its flag on; no step here takes it back.
  Self& restrict_scroll_to_axis() { return set(own().restrict_scroll_to_axis, true); }

  // ---- How it looks ----

  Self& bg(const Background& background) { return set(own().background, background); }
  Self& border_t(AbsoluteLength width) { return set(own().border_widths.top, width); }
  Self& border_r(AbsoluteLength width) { return set(own().border_widths.right, width); }
  Self& border_b(AbsoluteLength width) { return set(own().border_widths.bottom, width); }
  Self& border_l(AbsoluteLength width) { return set(own().border_widths.left, width); }
  // Sets the widths alone, 1 pixel unless told otherwise; color and dashes have their own steps.
  // border().border_b(0) leaves the bottom open.
  Self& border(AbsoluteLength width = 1) {
    return border_t(width).border_r(width).border_b(width).border_l(width);
  }
  Self& border_color(const Hsla& color) { return set(own().border_color, color); }
  Self& border_dashed() { return set(own().border_style, BorderStyle::Dashed); }
  Self& rounded(AbsoluteLength radius) {
    own().corner_radii = {radius, radius, radius, radius};
    return self();
  }
  // The braces fill the corners by position, clockwise from the top left, so this order must match
  // the one in the style. All four are written, which drops what an earlier rounded() set.
  Self& rounded(const PerCorner<AbsoluteLength>& radii) {
    own().corner_radii = {radii.top_left, radii.top_right, radii.bottom_right, radii.bottom_left};
    return self();
  }
  // Replaces the shadows set before; a second call doesn't add to them.
  Self& shadow(BoxShadows shadows) { return set(own().box_shadow, std::move(shadows)); }
  Self& opacity(float opacity) { return set(own().opacity, opacity); }
  Self& cursor(CursorStyle cursor) { return set(own().mouse_cursor, cursor); }

  // ---- Text in it ----

  Self& text_color(const Hsla& color) { return set(own_text().color, color); }
  Self& font_family(SharedText family) { return set(own_text().font_family, std::move(family)); }
  Self& font_features(FontFeatures features) {
    return set(own_text().font_features, std::move(features));
  }
  Self& font_fallbacks(FontFallbacks families) {
    return set(own_text().font_fallbacks, std::move(families));
  }
  Self& text_size(AbsoluteLength size) { return set(own_text().font_size, size); }
  /// Parts are those of the text size.
  Self& line_height(DefiniteLength height) { return set(own_text().line_height, height); }
  Self& font_weight(float weight) { return set(own_text().font_weight, weight); }
  Self& italic() { return set(own_text().font_style, FontStyle::Italic); }
  Self& text_bg(const Hsla& color) { return set(own_text().background_color, color); }
  // The thickness of 1 belongs to the default argument as a whole. A caller who passes a style,
  // even just for its color, has to give the thickness too. The same holds for strikethrough.
  Self& underline(const UnderlineStyle& style = {.thickness = 1}) {
    return set(own_text().underline, style);
  }
  Self& strikethrough(const StrikethroughStyle& style = {.thickness = 1}) {
    return set(own_text().strikethrough, style);
  }
  Self& text_align(TextAlign align) { return set(own_text().text_align, align); }
  /// One line for each line of the text.
  Self& nowrap() { return set(own_text().white_space, WhiteSpace::Nowrap); }
  /// A text that is too long ends with `ending`.
  Self& text_overflow(SharedText ending) {
    return set(own_text().text_overflow, std::move(ending));
  }
  /// One line, as much of it as there is room for.
  Self& truncate() { return overflow_hidden().nowrap().text_overflow("…"); }
  Self& line_clamp(size_t lines) { return set(own_text().line_clamp, lines); }

 private:
  // Valid only because Self derives from Styled<Self>; with another class as the argument the cast
  // would be undefined behavior.
  Self& self() { return static_cast<Self&>(*this); }
  // Looked up in Self at compile time, without a virtual call. It must be a reference to the
  // stored style, since a copy would lose every step.
  StyleRefinement& own() { return self().base_style(); }
  TextStyleRefinement& own_text() { return own().text_style(); }
  // Field and value have separate types, so a field can take anything that is assignable to it.
  // Forwarding lets the steps that pass std::move hand over strings and lists without a copy.
  template <class Field, class Value>
  Self& set(Field& field, Value&& value) {
    field = std::forward<Value>(value);
    return self();
  }
};

/// A style by itself: for conditions, and for cached views.
class StyleSteps : public Styled<StyleSteps> {
 public:
  StyleRefinement& base_style() { return style_; }
  // Lets a chain be passed where a StyleRefinement is expected, as in hover(style().bg(lit)). The
  // reference points into this object, so one taken from a temporary ends with the full
  // expression.
  operator const StyleRefinement&() const { return style_; }

 private:
  StyleRefinement style_;
};
// Starts with no step taken, so the result holds just what the chain after it sets.
inline StyleSteps style() {
  return {};
}

}  // namespace vantor
