/*
 * Keeps what a list knows from one frame to the next: its number of rows, the sizes measured so
 * far, its place and the rows with a focus handle. A place is a row and an offset into it, so a
 * change above it only renumbers the row. Changes go through change(), which allows none while the
 * rows are being made. Where scroll_top is empty, scrolling and bounds start from drawn_top
 * instead.
 */
#include <algorithm>

#include "base/fatal.h"
#include "vantor/elements/list.h"
#include "vantor/values/debug_text.h"

namespace vantor {

std::string debug_text(const ListOffset& offset) {
  return DebugText("ListOffset")
      .field("item_ix", std::to_string(offset.item_ix))
      .field("offset_in_item", debug_text(offset.offset_in_item))
      .finish();
}

ListState::ListState(size_t item_count, ListAlignment alignment, float overdraw)
    : data_(std::make_shared<Data>(Data{.alignment = alignment, .overdraw = overdraw})) {
  data_->rows.splice(0, 0, item_count);
}

ListState::Data& ListState::change() const {
  if (data_->is_making_rows) base::fatal("a list was changed while it made its rows");
  return *data_;
}

void ListState::reset(size_t item_count) {
  Data& data = change();
  data.was_reset = true;
  data.all_measured = false;
  data.scroll_top.reset();
  splice(0, this->item_count(), item_count);
}

void ListState::splice(size_t start, size_t end, size_t count) {
  Data& data = change();
  if (item_count() == 0) data.scroll_top.reset();  // there was no row to stand at
  data.end.reset();
  data.rows.splice(start, end, count);
  // Entries of removed rows go first, by their old numbers. After splice(2, 4, 0) row 4 is called
  // 2 and would be taken for a removed one.
  std::erase_if(data.focus_handles,
                [&](const auto& entry) { return entry.first >= start && entry.first < end; });
  // Rows behind the removed range shift by what came and went: with splice(2, 4, 3) row 5 becomes
  // 5 - 4 + 2 + 3 = 6.
  auto move = [&](size_t& row) {
    if (row >= end) row = row - end + start + count;
  };
  for (auto& [row, handle] : data.focus_handles) move(row);
  auto move_top = [&](ListOffset& top) {
    if (top.item_ix >= start && top.item_ix < end) {
      top = {start, 0};
    } else {
      move(top.item_ix);
    }
  };
  move_top(data.drawn_top);
  if (data.scroll_top) move_top(*data.scroll_top);
}

void ListState::set_focus_handle(size_t row, const FocusHandle& handle) {
  Data& data = change();
  std::erase_if(data.focus_handles, [&](const auto& entry) { return entry.first == row; });
  data.focus_handles.emplace_back(row, handle);
}

ListOffset ListState::logical_scroll_top() const {
  size_t start = data_->alignment == ListAlignment::Bottom ? item_count() : 0;
  return data_->scroll_top.value_or(ListOffset{start, 0});
}

void ListState::scroll_to(ListOffset offset) {
  size_t count = item_count();
  change().scroll_top = offset.item_ix < count ? offset : ListOffset{count, 0};
}

// A positive distance goes towards the start. The offset may leave its row: -25 from {0, 0} gives
// {0, 25}, even if row 0 is only 20 high.
bool ListState::scroll_by(float distance) const {
  Data& data = change();
  if (data.was_reset || !data.bounds) return false;  // nothing is known of the rows
  ListOffset top = data.scroll_top.value_or(data.drawn_top);
  bool at_start = top.item_ix == 0 && top.offset_in_item <= 0;
  if (distance == 0 || (distance > 0 ? at_start : top == data.end)) return false;
  // The next frame looks which row that is: those on the way may not have been measured.
  data.scroll_top = {top.item_ix, top.offset_in_item - distance};
  return true;
}

std::optional<Bounds> ListState::bounds_for_item(size_t row) const {
  const Data& data = *data_;
  ListOffset top = data.scroll_top.value_or(data.drawn_top);
  std::optional<Size> size = data.rows.size(row);
  if (row < top.item_ix || !size) return std::nullopt;
  Bounds bounds = viewport_bounds();
  // With the top at {1, 5} and row 1 being 30 high, row 2 begins 30 - 5 = 25 below the upper edge.
  auto below =
      static_cast<float>(data.rows.height_before(row) - data.rows.height_before(top.item_ix));
  return Bounds{{bounds.left(), bounds.top() + below - top.offset_in_item},
                {bounds.size.width, size->height}};
}

}  // namespace vantor
