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
      flash_notice(std::move(text.error()), cx);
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
  if (!is_uncovered() || request_.is_pending())
    return flash_notice("Для вставки нужна активная подтверждённая панель", cx);
  auto picture = PicturePaste::begin(shown_->in_use(), clipboard_number, cx.app().platform);
  if (!picture) return flash_notice(std::move(picture.error()), cx);
  take_input(PastedPicture{*std::move(picture)}, cx);
}

/// All that is typed from now on comes after its path.
void Corvel::insert_picture(std::shared_ptr<PicturePaste> picture, Context& cx) {
  request_.begin_picture(picture);
  auto send = [view = cx.weak(), app = cx.app().to_async_context(),
               picture = std::weak_ptr(picture)](FarCommand&& command) mutable {
    auto sent = view.update(app, [&](Corvel& self, Context&) {
      self.check_picture();
      return self.request_.picture() == picture.lock() && self.request_.picture() &&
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
  if (request_.picture().get() != &picture) return;
  if (problem) {
    give_up_picture();
    return flash_notice(*std::move(problem), cx);
  }
  check_picture();
  if (!request_.picture()) return;
  request_.end_picture();
  resume_before_input(cx);
  scroll_to_live_end(cx);
  replay_queued_input(cx);
}

void Corvel::check_picture() {
  if (!request_.picture()) return;
  const bool is_for_this_pane =
      is_uncovered() && !request_.is_pending() && request_.picture()->is_for(shown_->in_use());
  if (!is_for_this_pane) give_up_picture();
}

void Corvel::give_up_picture() {
  if (!request_.picture()) return;
  const bool is_cut_off = shown_ && !shown_->brain->connection->failure();
  is_cut_off ? request_.lose_picture() : (void)request_.give_up_picture();
}

}  // namespace corvel
