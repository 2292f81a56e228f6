// Which keys do what, and the pointer in the text.
#include <algorithm>
#include <cmath>
#include <utility>

#include "corvel/screen/key_match.h"
#include "corvel/viewer/viewer.h"

namespace corvel {

using vantor::KeyPress;
using vantor::Modifiers;
using Kind = ViewerCommand::Kind;

/// A Russian layout names the same key by its own letter.
static std::string_view latin_key(std::string_view key) {
  static constexpr std::pair<std::string_view, std::string_view> letters[] = {
      {"ф", "a"}, {"с", "c"}, {"ч", "x"}, {"м", "v"}, {"а", "f"}, {"п", "g"},
      {"к", "r"}, {"я", "z"}, {"ц", "w"}, {"л", "k"}, {"ь", "m"}, {"ы", "s"},
      {"д", "l"}, {"и", "b"}, {"б", ","}, {"ю", "."}, {"х", "["}, {"ъ", "]"}};
  auto letter =
      std::ranges::find(letters, key, &std::pair<std::string_view, std::string_view>::first);
  // A key with no entry comes back as it was, so Latin letters, digits and names such as "f7" pass
  // through. The view points either at the static table or at the caller's string, so it must not
  // outlive the keystroke.
  return letter == std::end(letters) ? key : letter->second;
}

// ---- Keys ----

static constexpr Modifiers control{.control = true};
static constexpr Modifiers shift{.shift = true};
static constexpr Modifiers alt{.alt = true};
static constexpr Modifiers control_shift{.control = true, .shift = true};

// held is compared for equality, so a shortcut needs exactly these modifiers: Control+Shift+F does
// not match the entry for Control+F. That is why larger text has separate entries with and without
// Shift.
struct Shortcut {
  std::string_view key;
  Modifiers held;
  Kind kind;
  /// Goes on while the key is held.
  bool repeats = false;
};
static constexpr Shortcut shortcuts[] = {
    {"+", control, Kind::LargerText, true},
    {"+", control_shift, Kind::LargerText, true},
    {"=", control, Kind::LargerText, true},
    {"=", control_shift, Kind::LargerText, true},
    {"-", control, Kind::SmallerText, true},
    {"0", control, Kind::UsualText},
    {"a", control, Kind::SelectAll},
    {"c", control, Kind::CopySelection},
    {"insert", control, Kind::CopySelection},
    {"c", control_shift, Kind::CopyPath},
    {"f", control, Kind::OpenSearch},
    {"g", control, Kind::OpenLine},
    {"r", control, Kind::Reload},
    {"z", alt, Kind::ToggleWrap},
    {"enter", alt, Kind::ToggleFold},
    {"left", alt, Kind::Back},
    {"right", alt, Kind::Forward},
    {"f7", {}, Kind::OpenSearch},
    {"f7", shift, Kind::NextMatch, true},
    {"f7", alt, Kind::PreviousMatch, true},
    {"f3", {}, Kind::NextMatch, true},
    {"f3", shift, Kind::PreviousMatch, true},
};

/// What belongs to the reader, though a field has the keyboard.
void Viewer::on_key_before_fields(const KeyPress& press, Window& window, Context& cx) {
  const std::string_view key = latin_key(press.keystroke.key);
  auto take = [&] {
    cx.app().stop_propagation();
    window.prevent_default();
  };
  if (is_comma_key(press.keystroke)) {
    if (!press.is_held && host_.open_settings) cx.app().defer(host_.open_settings);
    return take();
  }
  if (shelf_.handle_key(press, window)) return take();
  if (field_ == Field::None || press.keystroke.modifiers != control) return;
  const vantor::TextEntry& entry = field_ == Field::Search ? query_ : line_;
  // With "abc" in the search field and nothing selected, Control+C copies from the document; with
  // "b" selected the key is left to the field. Control+A goes to the document only while the field
  // is empty.
  const bool copies_text = (key == "c" || key == "insert") && entry.selection().is_empty();
  const bool selects_text = key == "a" && entry.text().empty();
  if (!copies_text && !selects_text) return;
  if (!press.is_held) run(copies_text ? Kind::CopySelection : Kind::SelectAll, window, cx);
  take();
}

// The first branch that knows the key takes it, so their order matters. press_scroll_key is not
// told the modifiers: Alt+Left has to be found among the shortcuts first, or it would scroll
// sideways.
void Viewer::on_key_down(const KeyPress& press, Window& window, Context& cx) {
  const std::string_view key = latin_key(press.keystroke.key);
  const Modifiers& held = press.keystroke.modifiers;
  auto take = [&] {
    cx.app().stop_propagation();
    window.prevent_default();
  };

  // Alt is not looked at, so while a field is open Alt+Enter submits it and does not reach
  // ToggleFold.
  if (field_ != Field::None && (key == "enter" || key == "return")) {
    const bool goes_back = field_ == Field::Search && held.shift;
    run(goes_back ? Kind::PreviousMatch : Kind::SubmitField, window, cx);
    return take();
  }
  if (is_watching() && media_.press_key(key, held, press.is_held)) {
    cx.notify();
    return take();
  }
  const Shortcut* shortcut = std::ranges::find_if(
      shortcuts, [&](const Shortcut& each) { return each.key == key && each.held == held; });
  if (shortcut != std::end(shortcuts)) {
    // A held key whose shortcut doesn't repeat is still taken, so it can't fall through to the
    // branches below.
    if (!press.is_held || shortcut->repeats) run(shortcut->kind, window, cx);
    return take();
  }
  if (held == control && key.size() == 1 && key[0] >= '1' && key[0] <= '5') {
    const std::vector<ViewMode> all = modes();
    // Control+3 gives '3' - '1' = 2, the third of modes(). If there are just two modes nothing
    // runs, but the key is still taken.
    const auto index = static_cast<size_t>(key[0] - '1');
    if (!press.is_held && index < all.size()) run(ViewerCommand(all[index]), window, cx);
    return take();
  }
  if (held == alt && key == "c" && field_ == Field::Search) {
    if (!press.is_held) run(Kind::ToggleCase, window, cx);
    return take();
  }
  if (press_window_key(press, key, window, cx) || press_scroll_key(key, cx)) take();
}

bool Viewer::press_window_key(const KeyPress& press, std::string_view key, Window& window,
                              Context& cx) {
  const Modifiers& held = press.keystroke.modifiers;
  auto close = [&] {
    if (!press.is_held) window.removed = true;
    return true;
  };
  // Escape undoes one thing per press: the open field, then the expanded toolbar, then the window
  // itself. Repeats are swallowed, so holding the key does not run through them. With a modifier
  // held it still closes the field or the toolbar, but not the window.
  if (key == "escape") {
    if (press.is_held) return true;
    if (field_ != Field::None) return run(Kind::CloseField, window, cx), true;
    if (is_toolbar_expanded_) return run(Kind::ExpandToolbar, window, cx), true;
    return held.any() ? false : close();
  }
  if (key == "f10" || (key == "w" && held == control)) return close();
  if (key == "k" && held == control_shift) {
    if (press.is_held) return true;
    if (!shelf_.dismiss()) shelf_.show();
    window.focus(reading_focus());
    cx.notify();
    return true;
  }
  const bool has_details = window.is_focused(details_focus_);
  if (key == "tab" && (held == Modifiers() || held == shift)) {
    window.focus(has_details ? reading_focus() : details_focus_);
    cx.notify();
    return true;
  }
  return false;
}

// Scroll offsets run from 0 at the start down to minus the maximum at the end, so moving towards
// the start adds and moving towards the end subtracts. Returns false for a key it doesn't use, and
// when there is no text or no height to scroll by.
bool Viewer::press_scroll_key(std::string_view key, Context& cx) {
  const vantor::ScrollHandle& scroll = surface_.scroll();
  const float height = scroll.bounds().size.height;
  if (!is_reading() || height <= 0) return false;
  const float line = ReaderSurface::row_height(font_size_);
  // A page is a whole number of rows: with a height of 505 and rows of 20 it is floor(25.25) * 20
  // = 500. In a window lower than one row it is still one row, so the key keeps moving the text.
  const float page = std::max(std::floor(height / line), 1.0f) * line;
  constexpr float sideways = 96;
  vantor::Point offset = scroll.offset();
  if (key == "up") {
    offset.y += line;
  } else if (key == "down") {
    offset.y -= line;
  } else if (key == "pageup") {
    offset.y += page;
  } else if (key == "pagedown" || (key == "space" && field_ == Field::None)) {
    offset.y -= page;
  } else if (key == "home") {
    offset.y = 0;
  } else if (key == "end") {
    offset.y = -scroll.max_offset().height;
  } else if (key == "left") {
    offset.x += sideways;
  } else if (key == "right") {
    offset.x -= sideways;
  } else {
    return false;
  }
  // The steps above may pass either end: Up at the top makes y positive, for example.
  scroll_to(vantor::clamp_scroll(offset, scroll.max_offset()), cx);
  return true;
}

void Viewer::scroll_to(vantor::Point offset, Context& cx) {
  vantor::ScrollHandle scroll = surface_.scroll();
  scroll.set_offset(offset);
  cx.notify();
}

// ---- The pointer ----

void Viewer::on_press(const vantor::ButtonPress& press, Window& window, Context& cx) {
  window.prevent_default();
  window.focus(reading_focus());
  if (!is_reading() || is_prompt_open_) return;
  // A double click on a link isn't meant for what it leads to.
  if (press.click_count <= 1) clicked_ = reader_.document();
  // clicked_ holds its document weakly: once that document is gone, lock() gives null, which
  // differs from the one shown, and the press is dropped.
  if (clicked_.lock() != reader_.document()) return;
  notice_.clear();
  reader_.selection.press(*reader_.document(), surface_.hit_at(press.position), press.click_count,
                          press.modifiers.shift);
  cx.notify();
}

void Viewer::on_move(const vantor::PointerMove& move, Window&, Context& cx) {
  // A move without the left button means the press is over even if no release was seen here;
  // ending it stops the selection from following the pointer.
  if (!is_reading() || is_prompt_open_ || move.pressed_button != vantor::MouseButton::Left)
    return reader_.selection.end_press();
  if (reader_.selection.drag(*reader_.document(), surface_.hit_at(move.position))) cx.notify();
}

void Viewer::on_release(const vantor::ButtonRelease& release, Window& window, Context& cx) {
  if (release.button != vantor::MouseButton::Left) return;
  if (!is_reading() || is_prompt_open_) return reader_.selection.end_press();
  const Document& document = *reader_.document();
  const std::optional<Hit> hit = surface_.hit_at(release.position);
  // Nothing returns without a redraw, while the other two outcomes reach notify(). A fold at the
  // character wins over a link there. Click has to come with a hit that has a character, as both
  // lookups dereference it.
  switch (reader_.selection.release(document, hit)) {
    case ReaderSelection::Released::Nothing: return;
    case ReaderSelection::Released::Selection: copy_selection(true, cx); break;
    case ReaderSelection::Released::Click:
      if (auto fold = document.fold_at(*hit->character)) {
        toggle_fold(*fold, cx);
      } else if (auto link = document.link_at(*hit->character)) {
        follow_link(*link, release.modifiers, window, cx);
      }
      break;
  }
  cx.notify();
}

}  // namespace corvel
