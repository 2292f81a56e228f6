// A list of rows that are all as high as one of them. However long it is, it costs no
// more than the rows on screen.
//
//   uniform_list("lines", lines_.size(), cx.listener(...)).track_scroll(scroll_).flex_1()
//
// list_rows.h says how rows are made. For rows of different heights see list.h.
#pragma once
#include <cstddef>
#include <memory>
#include <optional>
#include <utility>

#include "vantor/elements/interactive.h"
#include "vantor/elements/list_rows.h"

namespace vantor {

enum class ScrollStrategy : uint8_t { Top, Center, Bottom };

/// Steers a uniform list. The view keeps it; copies share the state.
class UniformListScrollHandle {
 public:
  /// Scrolls to the row in the next frame.
  void scroll_to_item(size_t index, ScrollStrategy strategy) {
    state_->request = {index, 0, strategy, true};
  }
  /// Leaves it where it is if the row can be seen, with `rows_above` rows above it.
  void reveal_item(size_t index, ScrollStrategy strategy, size_t rows_above = 0) {
    state_->request = {index, rows_above, strategy, false};
  }

  /// The offset, and what can be seen of the content.
  const ScrollHandle& base() const { return state_->base; }
  /// Rows begin at the lower end.
  void set_flipped(bool flipped) { state_->flipped = flipped; }
  /// The room for rows in the last frame, and the size of all rows. None before the first frame.
  struct ItemSize {
    Size item;
    Size contents;
  };
  std::optional<ItemSize> last_item_size() const { return state_->last_item_size; }

 private:
  friend class UniformList;

  struct Request {
    size_t index;
    size_t rows_above;
    ScrollStrategy strategy;
    bool strict;
  };
  struct State {
    ScrollHandle base;
    bool flipped = false;
    std::optional<Request> request;
    std::optional<ItemSize> last_item_size;
  };
  std::shared_ptr<State> state_ = std::make_shared<State>();
};

/// What a decoration, such as lines for the indentation, is drawn for.
struct UniformListDecoration {
  /// The rows that can be seen.
  size_t first;
  size_t end;
  Bounds bounds;
  Point scroll_offset;
  float item_height;
  size_t item_count;
};

class UniformList final : public Element, public Interactive<UniformList>, private MeasuredContent {
 public:
  UniformList(ElementId id, size_t count, RenderRows render) : count_(count), render_(render) {
    interactivity_.id = std::move(id);
    overflow_y(Overflow::Scroll);
  }

  UniformList& track_scroll(const UniformListScrollHandle& handle) {
    handle_ = handle;
    return Interactive::track_scroll(handle.base());
  }
  /// The row that is measured for all; the first one otherwise.
  UniformList& measure_item(size_t index) {
    measured_item_ = index;
    return *this;
  }
  /// Rows may be wider than the list.
  UniformList& scroll_horizontally() {
    scrolls_horizontally_ = true;
    return overflow_x(Overflow::Scroll);
  }
  /// An element over the rows: f(const UniformListDecoration&, Window&, App&).
  template <class F>
  UniformList& decoration(F f) {
    decorations_.push_back(element_arena(), {element_arena(), std::move(f)});
    return *this;
  }

 protected:
  const ElementId* element_id() const override { return interactivity_.element_id(); }
  LayoutId request_layout(Window& window, App& app) override;
  void prepaint(const Bounds& bounds, Window& window, App& app) override;
  void paint(const Bounds& bounds, Window& window, App& app) override;

 private:
  Size measure(const layout::MeasureRequest& request, Window& window, App& app) override;
  Size measure_one(std::optional<float> width, Window& window, App& app);
  void carry_out_request(const Edges& padding, float height, Point& offset);
  void place_rows(const Bounds& inside, const Edges& padding, Point offset, Window& window,
                  App& app);

  const size_t count_;
  const RenderRows render_;
  std::optional<UniformListScrollHandle> handle_;
  size_t measured_item_ = 0;
  bool scrolls_horizontally_ = false;
  ArenaList<ArenaFunction<AnyElement(const UniformListDecoration&, Window&, App&)>> decorations_;

  Size item_size_;
  /// What is painted: the rows and then the decorations.
  ArenaList<AnyElement> content_;
};

/// `render(const ListRows&, Window&, App&)` makes the rows.
template <class F>
UniformList& uniform_list(ElementId id, size_t count, F render) {
  return make_element<UniformList>(std::move(id), count,
                                   RenderRows(element_arena(), std::move(render)));
}

}  // namespace vantor
