// A list of rows of any height. Only those on screen are made, and a few around them
// measured; the place in the list is a row, so it stays where it is when rows above
// change. The view keeps a `ListState`:
//
//   list(state_, cx.listener([](Log& self, const ListRows& rows, Window&, auto&) {
//     for (size_t row : rows) rows.add(div().child(self.lines[row]));
//   })).flex_1()
//
// For rows that are all alike uniform_list.h does less work.
#pragma once
#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "vantor/elements/list_rows.h"
#include "vantor/elements/row_sizes.h"
#include "vantor/elements/styled.h"

namespace vantor {

/// The row at the upper edge, and how much of it lies above.
struct ListOffset {
  size_t item_ix = 0;
  float offset_in_item = 0;
  friend bool operator==(const ListOffset&, const ListOffset&) = default;
};
std::string debug_text(const ListOffset& offset);

/// Where a list stands that nobody has scrolled. One that begins at the bottom stays there
/// when rows come.
enum class ListAlignment : uint8_t { Top, Bottom };

/// Copies share the state. It must not be changed while the list makes its rows.
class ListState {
 public:
  /// Rows are measured up to `overdraw` pixels beyond either edge.
  ListState(size_t item_count, ListAlignment alignment, float overdraw);

  size_t item_count() const { return data_->rows.count(); }
  /// All rows are new.
  void reset(size_t item_count);
  /// `count` new rows are in the place of those from `start` to `end`.
  void splice(size_t start, size_t end, size_t count);
  /// While the focus is in the row, it is there even off the screen.
  void set_focus_handle(size_t row, const FocusHandle& handle);
  void clear_focus_handles() { change().focus_handles.clear(); }
  /// Measures every row once, so that `bounds_for_item` knows them all.
  void measure_all() { data_->measures_all = true; }

  /// Once the wheel has turned, the offset may lie outside of the row until the next frame.
  ListOffset logical_scroll_top() const;
  void scroll_to(ListOffset offset);

  // As of the last frame.
  Bounds viewport_bounds() const { return data_->bounds.value_or(Bounds()); }
  /// None for a row above the upper edge, and for one that was never measured.
  std::optional<Bounds> bounds_for_item(size_t row) const;

 private:
  friend class List;

  struct Item {
    size_t row;
    AnyElement element;
    Size size;
  };
  struct Data {
    const ListAlignment alignment;
    const float overdraw;
    RowSizes rows;
    std::vector<std::pair<size_t, FocusHandle>> focus_handles;
    /// None while the list stands where its alignment wants it.
    std::optional<ListOffset> scroll_top;
    /// Since a reset nothing was laid out.
    bool was_reset = false;
    bool measures_all = false;
    bool all_measured = false;
    bool is_making_rows = false;

    // What the last frame has found.
    std::optional<Bounds> bounds;
    Edges padding;
    ListOffset drawn_top;
    /// Where the list stands when it is scrolled down all the way, if it was.
    std::optional<ListOffset> end;
    std::vector<Item> items;
    // The sizes of the rows that were looked at. Those of rows further up are collected apart, from
    // the lowest to the highest.
    std::vector<Size> sizes;
    std::vector<Size> sizes_above;
  };

  explicit ListState(std::shared_ptr<Data> data) : data_(std::move(data)) {}
  Data& change() const;
  /// Scrolls up for a positive distance. False when the list can't be scrolled that way.
  bool scroll_by(float distance) const;

  std::shared_ptr<Data> data_;
};

class List final : public Element, public Styled<List>, private MeasuredContent {
 public:
  List(const ListState& state, RenderRows render)
      : state_(state.data_),
        // The rows of two lists in one view are told apart.
        id_("list", reinterpret_cast<uintptr_t>(state_.get())),
        render_(render) {}

  /// As large as its rows, if there is room, instead of as its style says.
  List& sized_by_content() {
    sized_by_content_ = true;
    return *this;
  }
  StyleRefinement& base_style() { return refinement_; }

 protected:
  const ElementId* element_id() const override { return &id_; }
  LayoutId request_layout(Window& window, App& app) override;
  void prepaint(const Bounds& bounds, Window& window, App& app) override;
  void paint(const Bounds& bounds, Window& window, App& app) override;

 private:
  using Item = ListState::Item;

  Size measure(const layout::MeasureRequest& request, Window& window, App& app) override;
  /// Makes a row and lays it out.
  Item make_row(size_t row, std::optional<float> width, Window& window, App& app);
  void measure_all(float width, Window& window, App& app);
  /// Makes the rows that are to be seen, and measures those around them.
  void lay_out_rows(float width, float height, Window& window, App& app);
  void add_focused_row(float width, Window& window, App& app);
  /// Gives where to scroll instead if one of the rows asks for it.
  std::optional<ListOffset> place_rows(const Bounds& bounds, bool may_scroll, Window& window,
                                       App& app);
  void listen_to_wheel(Window& window);

  const std::shared_ptr<ListState::Data> state_;
  const ElementId id_;
  const RenderRows render_;
  bool sized_by_content_ = false;
  StyleRefinement refinement_;
  Style style_;
  Size content_size_;
  std::optional<Hitbox> hitbox_;
};

/// `render(const ListRows&, Window&, App&)` makes the rows.
template <class F>
List& list(const ListState& state, F render) {
  return make_element<List>(state, RenderRows(element_arena(), std::move(render)));
}

}  // namespace vantor
