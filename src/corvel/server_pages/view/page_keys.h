// What keys do on a page, whatever stands there.
#pragma once
#include <algorithm>
#include <cstdint>
#include <vector>

#include "vantor/elements/list.h"
#include "vantor/elements/scroll_handle.h"
#include "vantor/values/input_event.h"

namespace corvel {

enum class PageKey : uint8_t {
  Other,
  Next,  // control
  Previous,
  Press,  // the one that has the focus
  Leave,
  LineUp,
  LineDown,
  PageUp,
  PageDown,
  Held,  // it has done its work already
};

/// What has the keys.
enum class KeyPlace : uint8_t {
  Controls,
  Field,
  Text,  // controls, and above them something to read, which the arrows scroll
};
PageKey page_key(const vantor::KeyPress& press, KeyPlace place);

// False for a key that doesn't scroll.
bool scroll_by_key(PageKey key, vantor::ScrollHandle scroll);
bool scroll_by_key(PageKey key, vantor::ListState list);

/// Scrolls until all of the row can be seen.
void reveal_row(vantor::ListState list, size_t row);

/// The control before or behind `focused`, around both ends. The order has at least one.
template <class Control>
Control step_focus(const std::vector<Control>& order, const Control& focused, bool backward) {
  auto place = std::ranges::find(order, focused);
  size_t at = place == order.end() ? 0 : static_cast<size_t>(place - order.begin());
  return order[(at + (backward ? order.size() - 1 : 1)) % order.size()];
}

}  // namespace corvel
