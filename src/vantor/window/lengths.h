// Lengths of styles. A plain number counts logical pixels:
//
//   12        pixels
//   rems(2)   times the size of the window's base font
//   part(0.5) of the size of the box around
//
// Each kind turns into the next wider one by itself.
#pragma once
#include <cstdint>
#include <string>

#include "vantor/values/geometry.h"

namespace vantor {

enum class LengthUnit : uint8_t { Pixels, Rems, Part, Auto };

struct AbsoluteLength {
  float value = 0;
  LengthUnit unit = LengthUnit::Pixels;

  constexpr AbsoluteLength(float pixels = 0) : value(pixels) {}
  constexpr AbsoluteLength(float value, LengthUnit unit) : value(value), unit(unit) {}
  constexpr float in_pixels(float rem_size) const {
    return unit == LengthUnit::Rems ? value * rem_size : value;
  }
  friend constexpr bool operator==(AbsoluteLength, AbsoluteLength) = default;
};

constexpr AbsoluteLength rems(float count) {
  return {count, LengthUnit::Rems};
}

struct DefiniteLength {
  float value = 0;
  LengthUnit unit = LengthUnit::Pixels;

  constexpr DefiniteLength(float pixels = 0) : value(pixels) {}
  constexpr DefiniteLength(float value, LengthUnit unit) : value(value), unit(unit) {}
  constexpr DefiniteLength(AbsoluteLength length) : value(length.value), unit(length.unit) {}
  constexpr float in_pixels(float rem_size, float whole) const {
    return unit == LengthUnit::Part ? value * whole
                                    : AbsoluteLength(value, unit).in_pixels(rem_size);
  }
  friend constexpr bool operator==(DefiniteLength, DefiniteLength) = default;
};

constexpr DefiniteLength part(float share) {
  return {share, LengthUnit::Part};
}

struct Length {
  float value = 0;
  LengthUnit unit = LengthUnit::Auto;

  constexpr Length() = default;
  constexpr Length(float pixels) : value(pixels), unit(LengthUnit::Pixels) {}
  constexpr Length(AbsoluteLength length) : value(length.value), unit(length.unit) {}
  constexpr Length(DefiniteLength length) : value(length.value), unit(length.unit) {}
  friend constexpr bool operator==(Length, Length) = default;
};

inline constexpr Length auto_length;

// One value for each part of a box.

template <class T>
struct PerAxis {
  T x{}, y{};
  friend constexpr bool operator==(const PerAxis&, const PerAxis&) = default;
};

template <class T>
struct PerSize {
  T width{}, height{};
  friend constexpr bool operator==(const PerSize&, const PerSize&) = default;
};

template <class T>
struct PerEdge {
  T top{}, right{}, bottom{}, left{};

  static constexpr PerEdge all(const T& value) { return {value, value, value, value}; }
  friend constexpr bool operator==(const PerEdge&, const PerEdge&) = default;
};

template <class T>
struct PerCorner {
  T top_left{}, top_right{}, bottom_right{}, bottom_left{};

  static constexpr PerCorner all(const T& value) { return {value, value, value, value}; }
  friend constexpr bool operator==(const PerCorner&, const PerCorner&) = default;
};

constexpr Edges in_pixels(const PerEdge<AbsoluteLength>& edges, float rem_size) {
  return {edges.top.in_pixels(rem_size), edges.right.in_pixels(rem_size),
          edges.bottom.in_pixels(rem_size), edges.left.in_pixels(rem_size)};
}
/// Parts are those of the height above and below, and of the width at the sides.
constexpr Edges in_pixels(const PerEdge<DefiniteLength>& edges, float rem_size, Size whole) {
  return {edges.top.in_pixels(rem_size, whole.height), edges.right.in_pixels(rem_size, whole.width),
          edges.bottom.in_pixels(rem_size, whole.height),
          edges.left.in_pixels(rem_size, whole.width)};
}

/// "8px", "1.5rem", "50%" or "auto".
std::string debug_text(Length length);

}  // namespace vantor
