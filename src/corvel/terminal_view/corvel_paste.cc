// What the clipboard holds, on its way to the pane.
#include <utility>

#include "corvel/picture_paste/read_clipboard.h"
#include "corvel/terminal_view/corvel.h"

namespace corvel {

bool Corvel::paste_from_clipboard(const vantor::KeyPress& press, Context& cx) {
  PasteMatch match = paste_latch_.match_paste(press);
  if (match == PasteMatch::NoMatch) return false;
  if (match == PasteMatch::Held) return true;
  vantor::Platform& platform = *cx.app().platform;
  const uint32_t clipboard_number = platform.clipboard_sequence();
  if (match == PasteMatch::Paste) {
    auto text = read_clipboard_text(platform, clipboard_number);
    if (!text) {
      lose_input(std::move(text.error()), cx);
      return true;
    }
    if (*text) {
      const bool has_breaks = (*text)->find_first_of("\r\n") != std::string::npos;
      const bool enters_lines = has_breaks && shown_ && !shown_->terminal().bracketed_paste_mode();
      take_input(PastedText{**std::move(text), enters_lines}, cx);
      return true;
    }
  }
  // Whoever presses Alt+V without one may mean the program: in Emacs it turns a page. Nothing is
  // missing then from what they type next.
  if (match == PasteMatch::PasteAlternate && !platform.has_picture_on_clipboard()) {
    flash_notice(no_picture, cx);
  } else {
    paste_picture(clipboard_number, cx);
  }
  return true;
}

void Corvel::paste_picture(uint32_t clipboard_number, Context& cx) {
  if (!is_uncovered() || typing_.is_pending())
    return lose_input("Для вставки нужна активная подтверждённая панель", cx);
  auto picture = PicturePaste::begin(shown_->in_use(), clipboard_number, cx.app().platform);
  if (!picture) return lose_input(std::move(picture.error()), cx);
  take_input(PastedPicture{*std::move(picture)}, cx);
}

}  // namespace corvel
