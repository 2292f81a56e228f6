// Opening what stands on the screen: links in the browser, files in the viewer.
#include <chrono>
#include <utility>

#include "corvel/terminal_view/corvel.h"

namespace corvel {

/// What is printed, and what lies in front, may take an item away from under the pointer.
bool Corvel::mark_item_under_pointer(const Window& window) {
  const bool is_dragged = gesture_ && gesture_->moved;
  const bool is_over =
      window.is_hovered() && window.is_focused(focus_) && can_select() && !is_dragged;
  return shown_.screen().hover(is_over ? pixel_to_cell(metrics_, window.mouse_position())
                                       : std::nullopt);
}

void Corvel::open(OpenItem pressed, Window& window, Context& cx) {
  drop_dictation(window, cx);
  Opening opening = items_.open(pressed, shown_);
  if (auto* link = std::get_if<OpenUrl>(&opening)) {
    cx.app().open_url(link->url);
  } else if (auto* question = std::get_if<AskAboutLink>(&opening)) {
    ask_about_link(std::move(pressed), std::move(*question), window, cx);
  } else if (auto* file = std::get_if<OpenFile>(&opening)) {
    file->server = connections_.current().label;
    cx.app().defer([viewer = items_.viewer(), file = std::move(*file)](vantor::App& app) {
      viewer(file, app);
    });
  } else if (auto* problem = std::get_if<TellProblem>(&opening)) {
    show_error(std::move(problem->text), cx);
  }
}

/// Underlines the words that name files, once the pane's brain has said which do.
void Corvel::check_paths(Context& cx) {
  if (!can_select()) return;
  std::optional<PathBatch> batch = items_.next_batch(shown_);
  if (items_.underline(shown_)) cx.notify();
  if (!batch) return;
  cx.spawn([batch = *std::move(batch)](vantor::WeakEntity<Corvel> view,
                                       vantor::AsyncContext cx) -> vantor::Future<void> {
      co_await cx.timer(std::chrono::milliseconds(75));
      if (batch.token.expired()) co_return;
      FoundPaths found =
          co_await cx.background().spawn([batch] { return check_screen_paths(batch); });
      (void)view.update(cx, [&](Corvel& self, Context& cx) {
        if (self.items_.finish(batch, std::move(found))) self.check_paths(cx);
      });
    }).detach();
}

}  // namespace corvel
