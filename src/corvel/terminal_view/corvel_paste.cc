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
      take_input(PastedText{**std::move(text)}, cx);
      return true;
    }
  }
  paste_picture(clipboard_number, cx);
  return true;
}

void Corvel::paste_picture(uint32_t clipboard_number, Context& cx) {
  if (!is_uncovered() || typing_.is_pending())
    return lose_input("Для вставки нужна активная подтверждённая панель", cx);
  auto picture = PicturePaste::begin(shown_->in_use(), clipboard_number, cx.app().platform);
  if (!picture) return lose_input(std::move(picture.error()), cx);
  take_input(PastedPicture{*std::move(picture)}, cx);
}

/// All that is typed from now on comes after its path.
void Corvel::insert_picture(std::shared_ptr<PicturePaste> picture, Context& cx) {
  typing_.begin_picture(picture);
  auto send = [view = cx.weak(), app = cx.app().to_async_context(),
               picture = std::weak_ptr(picture)](FarCommand&& command) mutable {
    auto sent = view.update(app, [&](Corvel& self, Context& cx) {
      self.check_picture(cx);
      return self.typing_.picture() == picture.lock() && self.typing_.picture() &&
             self.connections_.send(std::move(command)) == Connections::Sent::Yes;
    });
    return sent.value_or(false);
  };
  cx.spawn([steps = picture->run(std::move(send)), picture = std::weak_ptr(picture)](
               vantor::WeakEntity<Corvel> view,
               vantor::AsyncContext cx) mutable -> vantor::Future<void> {
      std::optional<std::string> problem = co_await steps;
      (void)view.update(cx, [&](Corvel& self, Context& cx) {
        if (auto finished = picture.lock()) self.finish_picture(*finished, std::move(problem), cx);
      });
    }).detach();
}

void Corvel::finish_picture(const PicturePaste& picture, std::optional<std::string> problem,
                            Context& cx) {
  if (typing_.picture().get() != &picture) return;
  if (problem) return lose_input(*std::move(problem), cx);
  check_picture(cx);
  if (!typing_.picture()) return;
  typing_.end_picture();
  resume_before_input(cx);
  scroll_to_live_end(cx);
  replay_queued_input(cx);
}

void Corvel::check_picture(Context& cx) {
  if (!typing_.picture()) return;
  const bool is_for_this_pane =
      is_uncovered() && !typing_.is_pending() && typing_.picture()->is_for(shown_->in_use());
  if (!is_for_this_pane) give_up_picture(cx);
}

/// What was to follow it goes along: a command would lack its file.
void Corvel::give_up_picture(Context& cx) {
  if (typing_.picture()) lose_input("Снимок не вставлен", cx);
}

}  // namespace corvel
