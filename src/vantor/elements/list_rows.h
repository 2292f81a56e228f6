// How lists ask for their rows: only for those that are to be seen.
//
//   list(state_, cx.listener([](Names& self, const ListRows& rows, Window&, auto&) {
//     for (size_t row : rows) rows.add(div().child(self.names[row]));
//   }))
#pragma once
#include <cstddef>
#include <ranges>

#include "vantor/window/window.h"

namespace vantor {

/// The numbers of some rows. An element is added for each of them, in this order.
class ListRows {
 public:
  ListRows(size_t first, size_t end, ArenaList<AnyElement>& elements)
      : numbers_(first, end), elements_(elements) {}

  auto begin() const { return numbers_.begin(); }
  auto end() const { return numbers_.end(); }
  size_t front() const { return numbers_.front(); }
  size_t size() const { return numbers_.size(); }
  void add(const AnyElement& row) const { elements_.push_back(element_arena(), row); }

 private:
  std::ranges::iota_view<size_t, size_t> numbers_;
  ArenaList<AnyElement>& elements_;
};

using RenderRows = ArenaFunction<void(const ListRows&, Window&, App&)>;

}  // namespace vantor
