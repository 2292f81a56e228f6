/*
 * Leads one picture from the key press to its typed path. begin gives it to `typing_`, which holds
 * back later keys, and starts its steps; each step's command passes through `send`, which first
 * checks that the picture's pane is still in front. The way ends in finish, or earlier in lose
 * when it is called off. `typing_.picture()` tells throughout which picture counts, so a late
 * result of a dropped one is ignored.
 */
#include "corvel/terminal_view/picture_errand.h"

#include <utility>

#include "corvel/terminal_view/corvel.h"

namespace corvel {

static constexpr char not_pasted[] = "Снимок не вставлен";

/// All that is typed from now on comes after its path.
void PictureErrand::begin(std::shared_ptr<PicturePaste> picture, Context& cx) {
  typing_.begin_picture(picture, cx.app().now());
  auto send = [this, view = cx.weak(), app = cx.app().to_async_context(),
               picture = std::weak_ptr(picture)](FarCommand&& command) mutable {
    auto sent = view.update(app, [&](Corvel& corvel, Context& cx) {
      // Comes first because it may give the picture up, and then the command must not go out.
      check(corvel, cx);
      // Once both are gone, two null pointers would compare equal, hence the second test.
      return typing_.picture() == picture.lock() && typing_.picture() &&
             connections_.send(std::move(command)) == Connections::Sent::Yes;
    });
    // Without the view nothing was sent, and the steps are told so.
    return sent.value_or(false);
  };
  cx.spawn([this, steps = picture->run(std::move(send)), picture = std::weak_ptr(picture)](
               vantor::WeakEntity<Corvel> view,
               vantor::AsyncContext cx) mutable -> vantor::Future<void> {
      std::optional<std::string> problem = co_await steps;
      (void)view.update(cx, [&](Corvel& corvel, Context& cx) {
        if (auto finished = picture.lock()) finish(*finished, std::move(problem), corvel, cx);
      });
    }).detach();
}

bool PictureErrand::answer(const vantor::KeyPress& press, Corvel& corvel, Context& cx) {
  const bool calls_off = typing_.is_picture_late(cx.app().now()) && typing_.follows_pause() &&
                         press.keystroke.key == "escape" && !press.keystroke.modifiers.any();
  if (!calls_off) return false;
  // With keys waiting, these have to be dropped too; otherwise a notice is enough.
  if (typing_.has_queue()) {
    give_up(cx);
  } else {
    typing_.end_picture();
    corvel.flash_notice(not_pasted, cx);
  }
  return true;
}

void PictureErrand::finish(const PicturePaste& picture, std::optional<std::string> problem,
                           Corvel& corvel, Context& cx) {
  if (typing_.picture().get() != &picture) return;
  if (problem) return lose(*std::move(problem), cx);
  // The pane may have changed while the last step ran. If so, this drops the picture and its
  // queue, and nothing may be replayed.
  check(corvel, cx);
  if (!typing_.picture()) return;
  // Ended before the replay, since the keys wait as long as there is a picture.
  typing_.end_picture();
  corvel.show_typed_text(cx);
  corvel.replay_queued_input(cx);
}

void PictureErrand::check(const Corvel& corvel, Context& cx) {
  if (!typing_.picture()) return;
  const bool is_for_this_pane = corvel.is_uncovered() && !typing_.is_pending() &&
                                typing_.picture()->is_for(corvel.shown()->in_use());
  if (!is_for_this_pane) give_up(cx);
}

void PictureErrand::give_up(Context& cx) {
  if (typing_.picture()) lose(not_pasted, cx);
}

/// What was to follow it goes along: a command would lack its file.
void PictureErrand::lose(std::string why, Context& cx) {
  typing_.lose({std::move(why)});
  cx.notify();
}

}  // namespace corvel
