/*
 * Maps a key press to what it means on a page, given what has the keys, and carries out the
 * meanings that scroll. OpenPage asks page_key first and passes on to scroll_by_key what it
 * doesn't handle itself.
 */
#include "corvel/server_pages/view/page_keys.h"

#include <string_view>

namespace corvel {

PageKey page_key(const vantor::KeyPress& press, KeyPlace place) {
  const std::string_view key = press.keystroke.key;
  const vantor::Modifiers& modifiers = press.keystroke.modifiers;
  const bool is_enter = key == "enter" || key == "return";
  const bool may_have_shift = key == "tab" || (is_enter && place == KeyPlace::Field);
  // All modifiers must match, so Ctrl+Tab is Other. Shift is let through only with Tab, where it
  // turns the direction, and with Enter in a field, where it changes nothing.
  if (modifiers != vantor::Modifiers{.shift = may_have_shift && modifiers.shift})
    return PageKey::Other;

  if (key == "tab") return modifiers.shift ? PageKey::Previous : PageKey::Next;
  // In a field, space falls through to Other, so that it can be typed.
  if (is_enter || (key == "space" && place != KeyPlace::Field))
    return press.is_held ? PageKey::Held : PageKey::Press;
  if (key == "escape") return press.is_held ? PageKey::Held : PageKey::Leave;
  if (key == "up") return place == KeyPlace::Text ? PageKey::LineUp : PageKey::Previous;
  if (key == "down") return place == KeyPlace::Text ? PageKey::LineDown : PageKey::Next;
  if (key == "left") return PageKey::Previous;
  if (key == "right") return PageKey::Next;
  if (key == "pageup") return PageKey::PageUp;
  if (key == "pagedown") return PageKey::PageDown;
  return PageKey::Other;
}

/// Up for a positive distance, 0 for a key that doesn't scroll.
static float scroll_distance(PageKey key, float page) {
  constexpr float line = 32;
  switch (key) {
    case PageKey::LineUp: return line;
    case PageKey::LineDown: return -line;
    case PageKey::PageUp: return page;
    case PageKey::PageDown: return -page;
    default: return 0;
  }
}

bool scroll_by_key(PageKey key, vantor::ScrollHandle scroll) {
  const float distance = scroll_distance(key, scroll.bounds().size.height);
  vantor::Point offset = scroll.offset() + vantor::Point{0, distance};
  scroll.set_offset(vantor::clamp_scroll(offset, scroll.max_offset()));
  return distance != 0;
}

bool scroll_by_key(PageKey key, vantor::ListState list) {
  const float distance = scroll_distance(key, list.viewport_bounds().size.height);
  const vantor::ListOffset top = list.logical_scroll_top();
  // A list's offset grows downwards, against the sign of the distance: LineDown is -32 and so adds
  // 32.
  if (distance != 0) list.scroll_to({top.item_ix, top.offset_in_item - distance});
  return distance != 0;
}

void reveal_row(vantor::ListState list, size_t row) {
  const vantor::Bounds window = list.viewport_bounds();
  const std::optional<vantor::Bounds> place = list.bounds_for_item(row);
  // A row without known bounds, or one that starts above the window, is put at its top. One that
  // ends below moves the list just by the hidden part: with bottoms at 430 and 400, by 30.
  if (!place || place->top() < window.top()) return list.scroll_to({row, 0});
  const float hidden = place->bottom() - window.bottom();
  if (hidden <= 0) return;
  const vantor::ListOffset top = list.logical_scroll_top();
  list.scroll_to({top.item_ix, top.offset_in_item + hidden});
}

}  // namespace corvel
