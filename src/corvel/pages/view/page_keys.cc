/*
 * Gives each key press a meaning that depends on where it lands, and scrolls by those meanings
 * that stand for a distance. In Text, up and down scroll by a line, while elsewhere they lead to
 * the previous or next item. Other meanings make scroll_by_key() return false and leave the offset
 * alone.
 */
#include "corvel/pages/view/page_keys.h"

#include <string_view>

namespace corvel {

PageKey page_key(const vantor::KeyPress& press, KeyPlace place) {
  const std::string_view key = press.keystroke.key;
  const vantor::Modifiers& modifiers = press.keystroke.modifiers;
  const bool is_enter = key == "enter" || key == "return";
  const bool may_have_shift = key == "tab" || (is_enter && place == KeyPlace::Field);
  // Shift is copied into the expected value where it is allowed, so Shift+Tab passes, but Ctrl+Tab
  // or Shift+Escape gives Other.
  if (modifiers != vantor::Modifiers{.shift = may_have_shift && modifiers.shift})
    return PageKey::Other;

  if (key == "tab") return modifiers.shift ? PageKey::Previous : PageKey::Next;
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

bool scroll_by_key(PageKey key, vantor::ScrollHandle scroll) {
  constexpr float line = 32;
  const float page = scroll.bounds().size.height;
  float distance = 0;
  switch (key) {
    case PageKey::LineUp: distance = line; break;
    case PageKey::LineDown: distance = -line; break;
    case PageKey::PageUp: distance = page; break;
    case PageKey::PageDown: distance = -page; break;
    default: return false;
  }
  // Offsets fall below zero on the way down: LineDown takes -100 to -132, and the clamp stops it
  // at the end.
  vantor::Point offset = scroll.offset() + vantor::Point{0, distance};
  scroll.set_offset(vantor::clamp_scroll(offset, scroll.max_offset()));
  return true;
}

}  // namespace corvel
