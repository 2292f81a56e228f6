// What a box asks for: the values of CSS that the layout knows, by their CSS
// names and with CSS's meaning. Sizes include padding and border.
#pragma once
#include <cstdint>
#include <optional>

#include "vantor/layout/geometry.h"

namespace vantor::layout {

enum class Display : uint8_t { Block, Flex, Grid, None };
enum class Position : uint8_t { Relative, Absolute };
enum class Overflow : uint8_t { Visible, Clip, Hidden, Scroll };
enum class FlexDirection : uint8_t { Row, Column, RowReverse, ColumnReverse };
constexpr bool is_column(FlexDirection direction) {
  return direction == FlexDirection::Column || direction == FlexDirection::ColumnReverse;
}
constexpr bool is_reversed(FlexDirection direction) {
  return direction == FlexDirection::RowReverse || direction == FlexDirection::ColumnReverse;
}
enum class FlexWrap : uint8_t { NoWrap, Wrap, WrapReverse };
enum class AlignItems : uint8_t { Start, End, FlexStart, FlexEnd, Center, Baseline, Stretch };
enum class AlignContent : uint8_t {
  Start,
  End,
  FlexStart,
  FlexEnd,
  Center,
  Stretch,
  SpaceBetween,
  SpaceEvenly,
  SpaceAround,
};

struct Length {
  enum class Kind : uint8_t { Auto, Pixels, Fraction };
  float value = 0;
  Kind kind = Kind::Auto;

  static constexpr Length pixels(float value) { return {value, Kind::Pixels}; }
  /// A share of the size of the box around: 0.5 is 50 %.
  static constexpr Length fraction(float value) { return {value, Kind::Fraction}; }
};

/// One length for each side of a box.
struct Lengths {
  Length top, right, bottom, left;

  static constexpr Lengths all(Length length) { return {length, length, length, length}; }
};

/// Where a grid item starts or ends. Lines count from 1; from the end of the
/// grid's own tracks they count from -1.
struct GridPlacement {
  enum class Kind : uint8_t { Auto, Line, Span };
  Kind kind = Kind::Auto;
  int value = 0;

  static constexpr GridPlacement line(int number) { return {Kind::Line, number}; }
  static constexpr GridPlacement span(int tracks) { return {Kind::Span, tracks}; }

  bool operator==(const GridPlacement&) const = default;
};

struct GridLocation {
  GridPlacement row_start, row_end, column_start, column_end;

  bool operator==(const GridLocation&) const = default;
};

struct Style {
  Display display = Display::Block;
  Position position = Position::Relative;
  Overflow overflow_x = Overflow::Visible, overflow_y = Overflow::Visible;
  /// Taken from the content beside it wherever an axis scrolls.
  float scrollbar_width = 0;

  Length width, height;
  Length min_width, min_height;
  Length max_width, max_height;
  /// Width divided by height.
  std::optional<float> aspect_ratio;

  Lengths inset;
  Lengths margin = Lengths::all(Length::pixels(0));
  Lengths padding = Lengths::all(Length::pixels(0));
  Edges border;

  std::optional<AlignItems> align_items, align_self;
  std::optional<AlignContent> align_content, justify_content;
  Length row_gap = Length::pixels(0), column_gap = Length::pixels(0);

  FlexDirection flex_direction = FlexDirection::Row;
  FlexWrap flex_wrap = FlexWrap::NoWrap;
  Length flex_basis;
  float flex_grow = 0;
  float flex_shrink = 1;

  /// That many tracks of equal size share the grid's room; 0 means none. Items
  /// beyond them get tracks as large as their content.
  uint16_t grid_columns = 0, grid_rows = 0;
  GridLocation grid_location;
};

}  // namespace vantor::layout
