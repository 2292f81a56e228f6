// The terminal's caret: where it stands, and how it glides there from where it stood.
#pragma once
#include <optional>

#include "corvel/screen/cell_metrics.h"
#include "corvel/screen/screen_colors.h"
#include "headless/terminal/screen_content.h"
#include "vantor/platform/dispatcher.h"

namespace corvel {

/// What is painted of it in one frame.
struct Caret {
  vantor::Bounds bounds;
  Rgb color;
  /// It isn't there yet: another frame is needed.
  bool is_moving = false;
  friend bool operator==(const Caret&, const Caret&) = default;
};

/// Remembers from frame to frame where the caret is.
class CaretMotion {
 public:
  /// None where no caret is to be seen; the next one then appears without moving.
  std::optional<Caret> caret_geometry(const headless::ScreenCursor& cursor,
                                      const CellMetrics& metrics, Rgb default_color,
                                      vantor::Instant now, bool is_smooth);
  /// The next caret stands where it belongs at once.
  void stop() { *this = {}; }

 private:
  bool is_on_the_way(vantor::Instant now) const;
  vantor::Point position(vantor::Instant now) const;

  std::optional<CellMetrics> metrics_;
  vantor::Point from_;
  vantor::Point target_;
  vantor::Instant start_;
};

}  // namespace corvel
