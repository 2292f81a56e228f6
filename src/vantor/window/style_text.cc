// Styles in words, for logs and fatal messages.
#include <fmt/format.h>

#include "vantor/values/debug_text.h"
#include "vantor/window/style_fields.h"

namespace vantor {

std::string debug_text(Length length) {
  switch (length.unit) {
    case LengthUnit::Pixels: return fmt::format("{}px", length.value);
    case LengthUnit::Rems: return fmt::format("{}rem", length.value);
    case LengthUnit::Part: return fmt::format("{}%", length.value * 100);
    case LengthUnit::Auto: break;
  }
  return "auto";
}

namespace {

// ---- Single values ----

template <class E, size_t n>
std::string name_in(const std::string_view (&names)[n], E value) {
  // The enumerator's number is the index into `names`, so each list below must name the values in
  // the order of their declaration, counted from 0: TextAlign::Center is 1 and finds "Center". A
  // value past the end, say 3 in a list of three, is printed as its number instead of being read
  // out of bounds.
  auto index = static_cast<size_t>(value);
  return index < n ? std::string(names[index]) : std::to_string(index);
}

std::string text_of(Display value) {
  return name_in({"Block", "Flex", "Grid", "None"}, value);
}
std::string text_of(Visibility value) {
  return name_in({"Visible", "Hidden"}, value);
}
std::string text_of(Overflow value) {
  return name_in({"Visible", "Clip", "Hidden", "Scroll"}, value);
}
std::string text_of(Position value) {
  return name_in({"Relative", "Absolute"}, value);
}
std::string text_of(AlignItems value) {
  return name_in({"Start", "End", "FlexStart", "FlexEnd", "Center", "Baseline", "Stretch"}, value);
}
std::string text_of(AlignContent value) {
  return name_in({"Start", "End", "FlexStart", "FlexEnd", "Center", "Stretch", "SpaceBetween",
                  "SpaceEvenly", "SpaceAround"},
                 value);
}
std::string text_of(FlexDirection value) {
  return name_in({"Row", "Column", "RowReverse", "ColumnReverse"}, value);
}
std::string text_of(FlexWrap value) {
  return name_in({"NoWrap", "Wrap", "WrapReverse"}, value);
}
std::string text_of(BorderStyle value) {
  return name_in({"Solid", "Dashed"}, value);
}
std::string text_of(FontStyle value) {
  return name_in({"Normal", "Italic", "Oblique"}, value);
}
std::string text_of(WhiteSpace value) {
  return name_in({"Normal", "Nowrap"}, value);
}
std::string text_of(TextAlign value) {
  return name_in({"Left", "Center", "Right"}, value);
}
std::string text_of(CursorStyle value) {
  return name_in({"Arrow",
                  "IBeam",
                  "Crosshair",
                  "ClosedHand",
                  "OpenHand",
                  "PointingHand",
                  "ResizeLeft",
                  "ResizeRight",
                  "ResizeLeftRight",
                  "ResizeUp",
                  "ResizeDown",
                  "ResizeUpDown",
                  "ResizeUpLeftDownRight",
                  "ResizeUpRightDownLeft",
                  "ResizeColumn",
                  "ResizeRow",
                  "IBeamCursorForVerticalLayout",
                  "OperationNotAllowed",
                  "DragLink",
                  "DragCopy",
                  "ContextualMenu",
                  "None"},
                 value);
}
std::string text_of(BackgroundKind value) {
  return name_in({"Solid", "LinearGradient", "PatternSlash", "Checkerboard"}, value);
}
std::string text_of(bool value) {
  return debug_text(value);
}
std::string text_of(float value) {
  return debug_text(value);
}
std::string text_of(size_t value) {
  return std::to_string(value);
}
// Without this overload a uint16_t would fit bool, float and size_t equally well, and the call
// would be ambiguous.
std::string text_of(uint16_t value) {
  return std::to_string(value);
}
std::string text_of(const SharedText& value) {
  return debug_text(value);
}
std::string text_of(const Length& value) {
  return debug_text(value);
}
// Widened to Length, so that the units are spelled in one place; a font size of 20 pixels gives
// "20px".
std::string text_of(const AbsoluteLength& value) {
  return debug_text(Length(value));
}
std::string text_of(const DefiniteLength& value) {
  return debug_text(Length(value));
}
std::string text_of(const Hsla& color) {
  return fmt::format("hsla({}, {}, {}, {})", color.hue, color.saturation, color.lightness,
                     color.alpha);
}
// Only a solid background shows its colour; the other kinds give just their name, so two different
// gradients read the same.
std::string text_of(const Background& background) {
  return background.kind == BackgroundKind::Solid ? text_of(background.solid)
                                                  : text_of(background.kind);
}
std::string text_of(const FontFeature& feature) {
  return fmt::format("{}={}", feature.tag, feature.value);
}
std::string text_of(const BoxShadow& shadow) {
  return DebugText("BoxShadow")
      .field("color", text_of(shadow.color))
      .field("offset", debug_text(shadow.offset))
      .field("blur_radius", text_of(shadow.blur_radius))
      .field("spread_radius", text_of(shadow.spread_radius))
      .finish();
}
std::string text_of(const GridPlacement& placement) {
  switch (placement.kind) {
    case GridPlacement::Kind::Line: return fmt::format("Line({})", placement.value);
    case GridPlacement::Kind::Span: return fmt::format("Span({})", placement.value);
    case GridPlacement::Kind::Auto: break;
  }
  return "Auto";
}
// Start and end are joined by "..", which gives "Line(2)..Span(3)" for a column and "Auto..Auto"
// where neither end is placed.
std::string text_of(const GridLocation& location) {
  return DebugText("GridLocation")
      .field("row", text_of(location.row_start) + ".." + text_of(location.row_end))
      .field("column", text_of(location.column_start) + ".." + text_of(location.column_end))
      .finish();
}

// For a colour that may be missing inside a value that is set. It has to say "None" itself, since
// `add` skips only the fields of a refinement.
std::string text_of(const std::optional<Hsla>& color) {
  return color ? "Some(" + text_of(*color) + ")" : "None";
}
std::string text_of(const UnderlineStyle& underline) {
  return DebugText("UnderlineStyle")
      .field("color", text_of(underline.color))
      .field("thickness", text_of(underline.thickness))
      .field("wavy", text_of(underline.wavy))
      .finish();
}
std::string text_of(const StrikethroughStyle& strikethrough) {
  return DebugText("StrikethroughStyle")
      .field("thickness", text_of(strikethrough.thickness))
      .field("color", text_of(strikethrough.color))
      .finish();
}
template <class T>
std::string text_of(const SharedList<T>& entries) {
  std::string text;
  // `text` is still empty at the first entry, which therefore gets no comma; a list without
  // entries gives "[]".
  for (const T& entry : entries) text += (text.empty() ? "" : ", ") + text_of(entry);
  return "[" + text + "]";
}
// Lets the generic `add` print a refinement nested in another one, by going through the public
// debug_text.
std::string text_of(const TextStyleRefinement& refinement) {
  return debug_text(refinement);
}

// ---- Fields of a refinement ----

template <class T>
void add(DebugText& text, std::string_view name, const std::optional<T>& value) {
  // Whether a value is set decides, not what it is, so a zero that was set is printed too. Unset
  // fields are only reported with skip(), which makes the finished text end in a single "..",
  // however many there were.
  if (value) {
    text.field(name, "Some(" + text_of(*value) + ")");
  } else {
    text.skip();
  }
}

/// A group of values of which each may be set.
void add_group(DebugText& text, std::string_view name, DebugText group, bool any) {
  // An entirely unset group counts as one skipped field of the outer text, rather than appearing
  // with nothing in its braces.
  if (any) {
    text.field(name, group.finish());
  } else {
    text.skip();
  }
}
template <class T>
void add(DebugText& text, std::string_view name, const PerAxis<std::optional<T>>& value) {
  DebugText group("PointRefinement");
  add(group, "x", value.x);
  add(group, "y", value.y);
  add_group(text, name, group, value.x || value.y);
}
template <class T>
void add(DebugText& text, std::string_view name, const PerSize<std::optional<T>>& value) {
  DebugText group("SizeRefinement");
  add(group, "width", value.width);
  add(group, "height", value.height);
  add_group(text, name, group, value.width || value.height);
}
template <class T>
void add(DebugText& text, std::string_view name, const PerEdge<std::optional<T>>& value) {
  DebugText group("EdgesRefinement");
  add(group, "top", value.top);
  add(group, "right", value.right);
  add(group, "bottom", value.bottom);
  add(group, "left", value.left);
  add_group(text, name, group, value.top || value.right || value.bottom || value.left);
}
template <class T>
void add(DebugText& text, std::string_view name, const PerCorner<std::optional<T>>& value) {
  DebugText group("CornersRefinement");
  add(group, "top_left", value.top_left);
  add(group, "top_right", value.top_right);
  add(group, "bottom_right", value.bottom_right);
  add(group, "bottom_left", value.bottom_left);
  add_group(text, name, group,
            value.top_left || value.top_right || value.bottom_right || value.bottom_left);
}

// `AnyStyle` can't be deduced, so callers name it. The fields come in the order in which
// for_each_field visits them, and the overload of `add` is picked while compiling; a new type of
// field needs a matching `text_of` or it doesn't build.
template <class AnyStyle, class Refinement>
std::string text_of_fields(std::string_view name, const Refinement& refinement) {
  DebugText text(name);
  // for_each_field walks a style and a refinement side by side, so it needs a style, though only
  // the refinement is read here.
  AnyStyle unused;
  for_each_field(unused, refinement, [&](std::string_view field, auto&, const auto& value) {
    add(text, field, value);
  });
  return text.finish();
}

}  // namespace

std::string debug_text(const StyleRefinement& refinement) {
  return text_of_fields<Style>("StyleRefinement", refinement);
}

std::string debug_text(const TextStyleRefinement& refinement) {
  return text_of_fields<TextStyle>("TextStyleRefinement", refinement);
}

}  // namespace vantor
