// Where a container is scrolled to, for a view that reads or steers it. The view
// keeps the handle and hands it to the container in every frame:
//
//   div().overflow_y(Overflow::Scroll).track_scroll(scroll_)
//
// The offset is 0 at the start and below 0 further on. What a handle tells is true
// for the last frame; what it is asked for happens in the next one.
#pragma once
#include <algorithm>
#include <cstddef>
#include <memory>
#include <optional>
#include <vector>

#include "vantor/window/style.h"

namespace vantor {

/// An offset that shows no more than there is.
inline Point clamp_scroll(Point offset, Size most) {
  return {std::clamp(offset.x, -most.width, 0.0f), std::clamp(offset.y, -most.height, 0.0f)};
}

/// Copies share the state. Main thread only.
class ScrollHandle {
 public:
  Point offset() const { return state_->offset; }
  void set_offset(Point offset) { state_->offset = offset; }
  /// How far the content can be scrolled.
  Size max_offset() const { return state_->max_offset; }
  Bounds bounds() const { return state_->bounds; }
  /// The place of a child; none where there is no such child.
  std::optional<Bounds> bounds_for_item(size_t index) const;

  /// Scrolls until all of the child can be seen. Waits for a child that isn't there yet.
  void scroll_to_item(size_t index) { state_->request = {{index, false}}; }
  void scroll_to_top_of_item(size_t index) { state_->request = {{index, true}}; }
  void scroll_to_bottom() { state_->to_bottom = true; }

  // The children at the upper and the lower edge of what can be seen.
  size_t top_item() const { return item_at(state_->bounds.top() - offset().y); }
  size_t bottom_item() const { return item_at(state_->bounds.bottom() - offset().y); }

 private:
  friend class Interactivity;

  struct Request {
    size_t index;
    bool to_top;
  };
  struct State {
    Point offset;
    Bounds bounds;
    Size max_offset;
    std::vector<Bounds> children;
    PerAxis<Overflow> overflow;
    std::optional<Request> request;
    bool to_bottom = false;
  };

  size_t item_at(float line) const;
  void carry_out_request();

  std::shared_ptr<State> state_ = std::make_shared<State>();
};

/// A place inside of scrolled content that code can find again.
struct ScrollAnchor {
  explicit ScrollAnchor(ScrollHandle handle) : handle(std::move(handle)) {}

  ScrollHandle handle;
  /// The place of the element that has the anchor, as if nothing were scrolled.
  std::shared_ptr<Bounds> bounds = std::make_shared<Bounds>();
};

}  // namespace vantor
