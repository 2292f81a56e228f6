// Going to other places and files, and back.
#include <fmt/format.h>

#include <utility>

#include "base/console.h"
#include "corvel/appearance/appearance_menu.h"
#include "corvel/viewer/link.h"
#include "corvel/viewer/viewer.h"
#include "vantor/elements/prompt.h"
#include "vantor/platform/receive.h"
#include "vantor/window/open_window.h"

namespace corvel {

using vantor::App;

// ---- Windows ----

void open_viewer(const Viewer::Start& start, App& app) {
  if (file_access_problem(*start.brain->connection)) return;
  for (const vantor::AnyWindowHandle& window : app.window_handles()) {
    if (window.root_type != vantor::type_id<Viewer>) continue;
    // The result is empty when the window could not be updated, so that is tested before the
    // answer inside; the search then goes on to the next window.
    auto is_shown = app.update_root<Viewer>(
        window.id, [&](Viewer& viewer, vantor::Window& window, Viewer::Context& cx) {
          bool is_same = viewer.shows(start.brain, start.location);
          if (is_same) viewer.open_again(start.location, window, cx);
          return is_same;
        });
    if (is_shown && *is_shown) return;
  }
  open_viewer_window(start, app);
}

// Makes a new window even if the file is already shown in one. The access check is repeated
// because follow_link comes here without going through open_viewer.
void open_viewer_window(const Viewer::Start& start, App& app) {
  if (file_access_problem(*start.brain->connection)) return;
  vantor::WindowOptions options{
      .bounds = vantor::WindowBounds{.bounds = app.centered_window_bounds({}, {1000, 680})},
      .titlebar = vantor::TitlebarOptions{.title = start.location.title()},
      .appearance = window_appearance_from_settings(app),
      .app_id = "ondrel-corvel",
      .min_size = vantor::Size{360, 220}};
  adjust_main_window_options(options, app);
  auto opened = vantor::open_window(app, options, [&](vantor::Window& window, App& app) {
    return app.create_entity<Viewer>(window, start);
  });
  if (!opened)
    base::write_to_console(
        fmt::format("Corvel could not open a viewer window: {}\n", opened.error().text));
}

// ---- Places in the document ----

void Viewer::go_to_line(std::optional<uint64_t> line, std::optional<uint64_t> column,
                        Window& window, Context& cx) {
  close_field(window);
  notice_.clear();
  // A fragment or saved place still waiting for a load to finish would move the text away from the
  // line asked for now, so both are dropped.
  fragment_.reset();
  saved_.reset();
  search_task_ = {};
  reader_.start_search({});
  location_.set_line(line, column);
  window.set_title(location_.title());
  cx.notify();
  const bool is_there = ask_for_line();
  if (!is_reading()) return;
  // The mode counts that the document will soon be shown in.
  const ViewMode mode = *reader_.mode();
  const bool has_no_lines = mode == ViewMode::Hex || mode == ViewMode::Preview;
  // A dump or a preview has no lines to go to, so Code is shown instead where modes() begins with
  // it. Otherwise the notice comes only if the line was not found and no document is being
  // prepared that might still have it.
  if (has_no_lines && modes().front() == ViewMode::Code) {
    change_document(ViewMode::Code, cx);
  } else if (!is_there && !reader_.is_preparing()) {
    notice_ = fmt::format("Строка {} недоступна", *location_.line);
  }
}

// The answer tells follow_link whether to add to the history. A fragment that names a line counts
// as found even when that line can't be reached; go_to_line gives its own notice.
bool Viewer::go_to_fragment(std::string_view fragment, Window& window, Context& cx) {
  if (std::optional<uint64_t> line = line_of_fragment(fragment)) {
    go_to_line(line, std::nullopt, window, cx);
    return true;
  }
  cx.notify();
  std::optional<size_t> row;
  if (is_reading()) row = reader_.document()->row_of_anchor(fragment);
  if (row) {
    reader_.go_to_row(*row);
  } else {
    notice_ = fmt::format("Не найдено: #{}", fragment);
  }
  return row.has_value();
}

// ---- Links ----

void Viewer::follow_link(std::string_view text, const vantor::Modifiers& held, Window& window,
                         Context& cx) {
  if (is_prompt_open_) return;
  LinkTarget target = read_link(text);
  if (auto* web = std::get_if<WebLink>(&target))
    return ask_about_link(std::move(web->url), window, cx);
  cx.notify();
  auto* link = std::get_if<FileLink>(&target);
  if (!link) {
    notice_ = "Недопустимая ссылка";
    return;
  }
  const bool opens_window = held.control || held.shift || held.platform;
  // A fragment in the same window touches no other file, so it needs no access check.
  if ((opens_window || !link->path.empty()) && !may_read(cx)) return;
  ViewerLocation there = link->path.empty() ? location_ : linked_file(location_, link->path);
  if (opens_window) {
    cx.app().defer([start = Start{host_, brain_, std::move(there), std::move(link->fragment)}](
                       App& app) { open_viewer_window(start, app); });
    return;
  }

  // Taken before anything moves, or Back would return to the new place. For a fragment it is added
  // to the history only once the fragment was found.
  HistoryEntry before = here();
  notice_.clear();
  if (link->path.empty()) {
    if (go_to_fragment(*link->fragment, window, cx)) history_.leave(std::move(before));
    return;
  }
  history_.leave(std::move(before));
  close_field(window);
  location_ = std::move(there);
  folds_.reset();
  fragment_ = std::move(link->fragment);
  load(window, cx);
}

void Viewer::ask_about_link(std::string url, Window& window, Context& cx) {
  is_prompt_open_ = true;
  auto answer = vantor::open_prompt(window, cx.app(), vantor::PromptLevel::Info,
                                    "Открыть ссылку в браузере?", url, {"Отмена", "Открыть"});
  cx.spawn([answer = std::move(answer), url = std::move(url), document = reader_.document()](
               vantor::WeakEntity<Viewer> view, vantor::AsyncContext cx) -> vantor::Future<void> {
      // Answers count from 0, so 1 is the second button, "Открыть". A prompt that ends without an
      // answer isn't equal to 1 and counts as no.
      const bool is_yes = co_await vantor::next(answer) == 1;
      (void)view.update(cx, [&](Viewer& self, Context& cx) {
        self.is_prompt_open_ = false;
        // The document is compared so that a link from a text that has since been replaced is not
        // opened.
        if (is_yes && self.reader_.document() == document) cx.app().open_url(url);
      });
    }).detach();
}

// ---- Back and forth ----

HistoryEntry Viewer::here() const {
  return {location_, surface_.scroll().offset(), shown_mode(), folds_};
}

void Viewer::step_history(bool back, Window& window, Context& cx) {
  if (!history_.can_go(back) || !may_read(cx)) return;
  HistoryEntry there = *history_.go(back, here());
  // Must be worked out before location_ is overwritten below, as has_same_folds must be before
  // folds_. If the same file is shown in the same mode, it needs no new load; otherwise load()
  // goes by the mode and place in saved_.
  const bool is_shown = is_reading() && there.mode == reader_.document()->mode &&
                        there.location.file_key() == location_.file_key();
  close_field(window);
  location_ = there.location;
  const bool has_same_folds = there.folds == folds_;
  folds_ = there.folds;
  saved_ = std::move(there);
  if (!is_shown) return load(window, cx);
  ask_for_line();
  window.set_title(location_.title());
  if (!has_same_folds) change_document(*reader_.mode(), cx);
  // Differing folds need a new document, so the scroll waits: change_document puts it back through
  // return_to_saved when the new one is in place.
  if (!reader_.is_preparing()) return_to_saved(cx);
}

}  // namespace corvel
