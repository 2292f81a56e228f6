// Opening a file, and giving it another form.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

#include "corvel/viewer/viewer.h"
#include "vantor/platform/receive.h"

namespace corvel {

using vantor::App;
using vantor::AsyncContext;
using vantor::Future;
using vantor::WeakEntity;

Viewer::Viewer(Context& cx, Window& window, Start start)
    : host_(std::move(start.host)),
      brain_(std::move(start.brain)),
      focus_(cx.app().new_focus_handle()),
      field_focus_(cx.app().new_focus_handle()),
      details_focus_(cx.app().new_focus_handle()),
      location_(std::move(start.location)),
      fragment_(std::move(start.fragment)) {
  window.focus(focus_);
  // Room for one message is enough: each just asks for a redraw, and one that is waiting covers
  // later news.
  auto [sender, receiver] = base::channel<std::monostate>(1);
  new_colors_ = std::move(sender);
  follow_colors(std::move(receiver), cx);
  viewport_ = window.viewport_size();
  // Comes last, as it needs viewport_ for the layout and new_colors_ for the highlighting.
  load(window, cx);
}

bool Viewer::shows(const BrainHandle& brain, const ViewerLocation& location) const {
  return brain_ == brain && location_.file_key() == location.file_key();
}

// A window that failed takes the whole new location and tries again; otherwise only a line moves
// the text, and without one the reader's place is kept. With a prompt open the window is just
// activated.
void Viewer::open_again(ViewerLocation location, Window& window, Context& cx) {
  if (!may_read(cx)) return;
  window.activate();
  if (is_prompt_open_) return;
  window.focus(reading_focus());
  if (std::holds_alternative<Failed>(state_)) {
    location_ = std::move(location);
    load(window, cx);
  } else if (location.line) {
    go_to_line(location.line, location.column, window, cx);
  }
}

// ---- The file ----

bool Viewer::may_read(Context& cx) {
  // More than a test: on a problem it also sets the notice, and a file that is still opening
  // becomes a failure, since there is no document to leave on screen. The text is copied to
  // notice_ before it is moved away.
  std::optional<std::string> problem = file_access_problem(*brain_->connection);
  if (!problem) return true;
  notice_ = *problem;
  if (is_watching()) is_toolbar_expanded_ = true;
  if (std::holds_alternative<Opening>(state_)) fail(*std::move(problem));
  cx.notify();
  return false;
}

void Viewer::fail(std::string text) {
  load_task_ = {};
  load_.reset();
  saved_.reset();
  fragment_.reset();
  close_media();
  reader_.close();
  surface_ = {};
  state_ = Failed{std::move(text)};
}

// saved_ and fragment_ are left alone, because step_history and follow_link set them just before
// calling this and finish_load uses them. The Opening state also tells finish_load that there is
// no text on screen whose place should be kept.
void Viewer::load(Window& window, Context& cx) {
  if (!may_read(cx)) return;
  change_task_ = {};
  search_task_ = {};
  notice_.clear();
  close_media();
  state_ = Opening();
  ask_for_line();
  fetch(window, cx);
}

void Viewer::reload(Window& window, Context& cx) {
  // load_ is set while a file is being read, so a second request in that time is ignored.
  if (load_ || !may_read(cx)) return;
  if (!is_reading()) return load(window, cx);
  notice_ = "Чтение…";
  fetch(window, cx);
}

void Viewer::fetch(Window& window, Context& cx) {
  window.set_title(location_.title());
  cx.notify();

  // A saved place wins, so that going back opens the file in the mode it was left in.
  std::optional<ViewMode> mode = saved_ ? saved_->mode : shown_mode();
  auto started = FileLoad::start(
      brain_->connection, {.file = {location_.cwd, location_.path, location_.may_lack_ending},
                           .mode = mode,
                           .has_line = location_.line.has_value(),
                           .layout = wanted_layout(ViewMode::Code),
                           .preview_layout = wanted_layout(ViewMode::Preview),
                           .highlighting = highlighting()});
  if (!started) return fail("Could not start the viewer worker: " + started.error().text);
  load_ = *std::move(started);
  load_task_ = cx.spawn([result = std::move(load_->result), window = window.id](
                            WeakEntity<Viewer> view, AsyncContext cx) mutable -> Future<void> {
    std::optional<LoadedDocument> loaded = co_await vantor::next(result);
    if (!loaded) co_return;
    (void)view.update(cx, window, [&](Viewer& self, Window& window, Context& cx) {
      self.finish_load(*std::move(loaded), window, cx);
    });
  });
}

/// Has the reader look for the line of the location. May come before the document does.
bool Viewer::ask_for_line() {
  reader_.forget_line();
  return !location_.line || reader_.go_to({*location_.line, location_.column});
}

void Viewer::finish_load(LoadedDocument loaded, Window& window, Context& cx) {
  cx.notify();
  load_.reset();
  // If the file was opening, may_read has already called fail(). If it was being reloaded, the old
  // text stays on screen with the notice, and the saved place is dropped so that it can't act on a
  // later load.
  if (!may_read(cx)) return saved_.reset();
  notice_.clear();
  if (!loaded) return fail(std::move(loaded).error());
  location_.path = (*loaded)->file->path();
  location_.may_lack_ending = false;
  window.set_title(location_.title());

  // While a file is loaded anew its text is still there, and somebody may have read on in it.
  const std::optional<ViewMode> mode = is_reading() ? reader_.mode() : std::nullopt;
  // here() reads the scroll and mode of the old text, so this has to come before reader_.open. A
  // place already saved by step_history wins, and a reader still on its way to a line is not
  // pulled back to the old offset.
  if (mode && !saved_ && !reader_.is_scrolling()) saved_ = here();

  state_ = Reading();
  reader_.open(*std::move(loaded));
  close_media();  // it has the bytes of before
  if ((saved_ ? saved_->mode : mode) != ViewMode::Hex) show_media(window, cx);
  // The offset of the former text would otherwise stay, so the new one starts at the top and then
  // goes to the saved place, if there is one.
  scroll_to({}, cx);
  return_to_saved(cx);
  if (mode && is_reading() && std::ranges::count(modes(), *mode) > 0) change_document(*mode, cx);
  if (auto fragment = std::exchange(fragment_, std::nullopt)) go_to_fragment(*fragment, window, cx);
  search(reader_.restart_search(), {}, cx);
}

void Viewer::return_to_saved(Context& cx) {
  const std::optional<HistoryEntry> saved = std::exchange(saved_, std::nullopt);
  if (!saved) return;
  reader_.take_scroll();
  scroll_to(saved->scroll, cx);
}

// ---- Its form ----

DocumentLayout Viewer::wanted_layout(ViewMode mode) const {
  auto columns_beside = [&](float margin) {
    // At width 1000 and font size 14, the margin of 112 gives 888 / 8.96 = 99.1, so 99 columns,
    // and the preview's margin of 96 gives 904 / 8.96 = 100.9, so 100. A window narrower than the
    // margin gives a negative number, which must be raised to 1 before the cast to an unsigned
    // type.
    const float columns = std::floor((viewport_.width - margin) / (font_size_ * 0.64f));
    return static_cast<size_t>(std::max(1.0f, columns));
  };
  DocumentLayout layout;
  if (wraps(mode)) layout.wrap_columns = columns_beside(112);
  if (mode == ViewMode::Preview) layout.preview = {columns_beside(96), folds_};
  return layout;
}

// viewport_ is replaced first because wanted_layout reads it. A resize too small to change the
// column count gives an equal layout, so no new document is made for it.
void Viewer::keep_layout(const Window& window, Context& cx) {
  const vantor::Size before = std::exchange(viewport_, window.viewport_size());
  // The line that was asked for stays in the middle, unless somebody has moved on.
  const std::optional<Reader::Target>& target = reader_.target();
  if (is_reading() && viewport_ != before && target && surface_.is_centred(target->row))
    surface_.scroll_to({.row = target->row, .to_middle = true});
  if (is_reading() && reader_.layout() != wanted_layout(*reader_.mode()))
    change_document(*reader_.mode(), cx);
}

void Viewer::change_document(ViewMode mode, Context& cx) {
  auto change = reader_.change_document(mode, wanted_layout(mode), highlighting());
  cx.notify();
  if (!change) {
    // Here there is nothing new to make. A change that is under way is left to finish; otherwise
    // the old task is dropped.
    if (!reader_.is_preparing()) change_task_ = {};
    return;
  }
  change_task_ = cx.spawn(
      [change = *std::move(change)](WeakEntity<Viewer> view, AsyncContext cx) -> Future<void> {
        auto document = co_await cx.background().spawn([change] { return change.make(); });
        (void)view.update(cx, [&](Viewer& self, Context& cx) {
          const std::optional<Reader::Target>& target = self.reader_.target();
          // Read before finish(), while the surface still tells what was on screen. If finish()
          // returns false the view is left as it is, and a saved place goes on waiting.
          Reader::View shown{.top_row = self.surface_.top_row(),
                             .has_target_centred = target && self.surface_.is_centred(target->row)};
          if (!self.reader_.finish(change, std::move(document), shown)) return;
          // In another mode the columns are others: its rows are shown from their start.
          if (change.from->mode != change.mode)
            self.scroll_to({0, self.surface_.scroll().offset().y}, cx);
          self.return_to_saved(cx);
          cx.notify();
          // In a dump, other things are found than in a text.
          if (!self.reader_.search().query.text.empty() && !self.reader_.search().is_running &&
              self.reader_.search().matches->ranges.empty())
            self.search(self.reader_.restart_search(), {}, cx);
        });
      });
}

// ---- Colours that come later ----

Highlighting Viewer::highlighting() const {
  return {host_.choose_highlighter, [news = new_colors_] { news.try_send(std::monostate()); }};
}

void Viewer::follow_colors(base::Receiver<std::monostate> news, Context& cx) {
  cx.spawn([news = std::move(news)](WeakEntity<Viewer> view,
                                    AsyncContext cx) mutable -> Future<void> {
      // The loop ends when the channel closes, and the task also ends when the view is gone, as
      // update() then fails.
      while (co_await vantor::next(news)) {
        if (!view.update(cx, [](Viewer&, Context& cx) { cx.notify(); })) co_return;
      }
    }).detach();
}

// ---- Searching ----

void Viewer::search(std::optional<SearchJob> job, vantor::Duration delay, Context& cx) {
  search_task_ = {};
  cx.notify();
  if (!job) return;
  search_task_ = cx.spawn(
      [job = *std::move(job), delay](WeakEntity<Viewer> view, AsyncContext cx) -> Future<void> {
        // The wait comes before the work: a new search within it replaces search_task_, so three
        // letters typed less than 45 ms apart run one search, not three.
        co_await cx.timer(delay);
        SearchOutcome found =
            co_await cx.background().spawn([job](std::stop_token stop) { return job.run(stop); });
        (void)view.update(cx, [&](Viewer& self, Context& cx) {
          self.reader_.finish_search(job, std::move(found));
          cx.notify();
        });
      });
}

void Viewer::query_changed(Context& cx) {
  notice_.clear();
  const bool is_dump = reader_.document() && reader_.document()->mode == ViewMode::Hex;
  // Who types fast searches once.
  search(reader_.start_search({query_.text(), matches_case_, is_dump && searches_hex_}),
         std::chrono::milliseconds(45), cx);
}

}  // namespace corvel
