// Pictures and films, in place of a text.
#include <chrono>
#include <utility>

#include "corvel/viewer/viewer.h"
#include "vantor/platform/receive.h"

namespace corvel {

using vantor::App;

static bool is_media(const FileText& file) {
  return file.file_class() == FileClass::Image || file.file_class() == FileClass::Video;
}

void Viewer::show_media(Window& window, Context& cx) {
  const std::shared_ptr<const Document>& document = reader_.document();
  if (!document || !is_media(*document->file)) return;
  state_ = Watching();
  cx.notify();
  // show_bytes pauses the player without closing it, so coming back to the picture needs no second
  // one.
  if (media_.has_picture()) return;
  const FileText& file = *document->file;
  // In device pixels: a window of 1000 by 680 at a scale of 2 allows 2000 by 1360.
  const vantor::Size room = window.viewport_size() * window.scale_factor();
  auto player = MediaPlayer::start({.input = {file.bytes(), document->file},
                                    .size = file.size(),
                                    .is_video = file.file_class() == FileClass::Video,
                                    .max_width = static_cast<uint32_t>(room.width),
                                    .max_height = static_cast<uint32_t>(room.height)});
  if (!player) {
    state_ = Failed{"Could not start the viewer worker: " + player.error().text};
    return;
  }
  media_task_ = cx.spawn([events = std::move(player->events)](
                             vantor::WeakEntity<Viewer> view,
                             vantor::AsyncContext cx) mutable -> vantor::Future<void> {
    while (std::optional<MediaEvent> event = co_await vantor::next(events)) {
      bool waits = false;
      (void)view.update(cx, [&](Viewer& self, Context& cx) {
        self.take_media(*std::move(event), cx);
        waits = true;
      });
      // The next event waits until this frame was drawn: each frame of a film is to be seen.
      while (waits) {
        // Cleared before asking, so the loop ends if the view is gone and the callback doesn't
        // run.
        waits = false;
        (void)view.update(cx,
                          [&](Viewer& self, Context&) { waits = self.media_.awaits_drawing(); });
        if (waits) co_await cx.timer(std::chrono::milliseconds(5));
      }
    }
  });
  media_.open(*std::move(player));
}

void Viewer::close_media() {
  // The task goes first, so that no further event reaches media_ once it is closed.
  media_task_ = {};
  media_.close();
}

void Viewer::take_media(MediaEvent event, Context& cx) {
  cx.notify();
  // Access is asked about again at each event. may_read has left the problem in notice_; with no
  // picture to show, that text becomes the failure and the notice is emptied, while a picture that
  // is already there stays, stopped.
  if (!may_read(cx)) {
    media_.stop();
    if (is_watching() && !media_.has_picture()) fail(std::exchange(notice_, {}));
    return;
  }
  std::optional<std::string> problem = media_.take(std::move(event));
  // The bytes may be on screen instead, after show_bytes, and then a problem with the picture
  // doesn't replace them.
  if (problem && is_watching()) state_ = Failed{*std::move(problem)};
}

/// Shows the bytes of a picture or film.
void Viewer::show_bytes(Context& cx) {
  media_.pause();
  state_ = Reading();
  cx.notify();
}

MediaView::Owner Viewer::media_owner(Context& cx) {
  // The view is held weakly, so a call that comes after it is gone changes nothing.
  return
      [view = cx.weak()](const std::function<void(MediaView&)>& change, Window& window, App& app) {
        (void)view.update(app, [&](Viewer& self, Context& cx) {
          window.focus(self.reading_focus());
          change(self.media_);
          cx.notify();
        });
      };
}

}  // namespace corvel
