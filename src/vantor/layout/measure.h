// The layout's question to whoever knows the content of a leaf: how large does
// this text, list or picture want to be?
#pragma once
#include <cstdint>
#include <optional>

#include "vantor/layout/geometry.h"

namespace vantor::layout {

/// The room along one axis: so many pixels, or as little or as much as the
/// content asks for.
struct Available {
  enum class Kind : uint8_t { Pixels, MinContent, MaxContent };
  Kind kind = Kind::MaxContent;
  float pixels = 0;

  static constexpr Available exactly(float pixels) { return {Kind::Pixels, pixels}; }
  static constexpr Available min_content() { return {Kind::MinContent, 0}; }
  static constexpr Available max_content() { return {Kind::MaxContent, 0}; }

  bool operator==(const Available&) const = default;
};

struct AvailableSpace {
  Available width, height;

  bool operator==(const AvailableSpace&) const = default;
};

/// A question about the size of a leaf's content, without padding and border.
struct MeasureRequest {
  /// The width that the content gets, when that is settled; the answer's width
  /// doesn't matter then.
  std::optional<float> known_width;
  AvailableSpace available;
};

/// Answers are remembered, and one holds for more than its own question:
/// content that left room answers the same wherever it fits, and more width
/// than it asked for doesn't change its height.
class Measurer {
 public:
  virtual ~Measurer() = default;

  /// `content` is what the leaf was added with.
  virtual Size measure(void* content, const MeasureRequest& request) = 0;
};

}  // namespace vantor::layout
