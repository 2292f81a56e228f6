// Files that are dragged over the terminal, and their copy.
#include <chrono>
#include <utility>

#include "corvel/terminal_view/corvel.h"
#include "vantor/platform/receive.h"
#include "vantor/window/active_drag.h"

namespace corvel {

using vantor::ExternalPaths;

// Null when nothing is dragged or the drag carries something other than files. The pointer is
// borrowed from the active drag, so use it at once and don't keep it.
static const ExternalPaths* dragged_files(const vantor::App& app) {
  return app.active_drag ? app.active_drag->value_as<ExternalPaths>() : nullptr;
}

/// None while something else has the user's attention.
std::optional<SpaceDropTarget> Corvel::drop_target() const {
  if (!is_uncovered() || typing_.must_queue()) return {};
  return find_drop_target(shown_->in_use(), connections_.current().label);
}

DropAim Corvel::aim_drop(const ExternalPaths& files, const Window& window) const {
  const vantor::Point place = window.mouse_position();
  // The corner badge lies over the cells, so a place on it doesn't count even where a cell is
  // found beneath.
  const bool is_over_cell =
      pixel_to_cell(metrics_, place) && !shelf_.corner_badge().covers(place, window);
  return {drop_target(), files.paths.size(), is_over_cell};
}

// ---- The drag ----

bool Corvel::drag_files(const Window& window, Context& cx) {
  const ExternalPaths* files = dragged_files(cx);
  if (!files) return false;
  // Done before the condition below, where || would skip it whenever the move alone had changed
  // something.
  const bool had_selection = discard_selection();
  if (drop_.move(aim_drop(*files, window)) || had_selection) cx.notify();
  return true;
}

// Redraws up front, since each of the early returns below changes what is seen. The aim is taken
// anew at the place of the drop, not from the last move.
void Corvel::drop_files(const ExternalPaths& files, Window& window, Context& cx) {
  discard_selection();
  cx.notify();
  auto target = drop_.take(aim_drop(files, window));
  if (!target) return flash_notice(std::move(target.error()), cx);
  auto copy = start_space_drop(*target, files.paths);
  // Unlike a refused target, a copy that fails to start leaves its text with the drop, under a
  // number by which it later expires.
  if (!copy) return expire_drop_text(drop_.show(std::move(copy.error())), cx);
  // The target is moved away here, so start_space_drop() must have read it before.
  const uint64_t number = drop_.begin_copy(*std::move(target), std::move(copy->keeps_going));
  follow_copy(number, std::move(copy->news), cx);
}

// ---- The copy ----

void Corvel::follow_copy(uint64_t copy, base::Receiver<DropNews> news, Context& cx) {
  cx.spawn([copy, news = std::move(news)](vantor::WeakEntity<Corvel> view,
                                          vantor::AsyncContext cx) -> vantor::Future<void> {
      bool goes_on = true;
      while (goes_on) {
        std::optional<DropNews> next = co_await vantor::next(news);
        // If the news ends without a last item, this one takes its place, so the user learns of it
        // and the loop stops.
        const DropNews told = next ? *std::move(next) : DropNews{"Копирование прервано", true};
        auto is_wanted =
            view.update(cx, [&](Corvel& self, Context& cx) { return self.tell(copy, told, cx); });
        // Ends after the last news, when the view is gone, or when tell() finds that this copy is
        // no longer followed.
        goes_on = is_wanted.value_or(false) && !told.is_last;
      }
    }).detach();
}

bool Corvel::tell(uint64_t copy, const DropNews& news, Context& cx) {
  // Brings the drop up to date first, so the news meets its present state.
  check_drop(cx);
  if (!drop_.tell(copy, news)) return false;
  if (news.is_last) expire_drop_text(copy, cx);
  cx.notify();
  return true;
}

// The number ties the timer to one text. If copy 1 ends and copy 2 begins ten seconds later, the
// timer of copy 1 still asks only about number 1.
void Corvel::expire_drop_text(uint64_t number, Context& cx) {
  cx.spawn([number](vantor::WeakEntity<Corvel> view,
                    vantor::AsyncContext cx) -> vantor::Future<void> {
      co_await cx.timer(std::chrono::seconds(30));
      (void)view.update(cx, [&](Corvel& self, Context& cx) {
        if (self.drop_.expire(number)) cx.notify();
      });
    }).detach();
}

// ---- What ends it ----

void Corvel::check_drop(Context& cx) {
  if (drop_.is_idle()) return;
  if (drop_.check(dragged_files(cx) != nullptr, drop_target())) cx.notify();
}

/// Only what the user does here: they may work elsewhere during a long copy.
void Corvel::reset_transient_overlays(Context& cx) {
  if (drop_.reset()) cx.notify();
}

bool Corvel::answer_drop(const vantor::KeyPress& press, Context& cx) {
  // Must be read before the reset, which may leave the drop idle. Any key resets the overlays, but
  // only an Escape that met a drop is used up.
  const bool is_answer = press.keystroke.key == "escape" && !drop_.is_idle();
  reset_transient_overlays(cx);
  return is_answer;
}

// ---- What is seen ----

std::optional<DropHint> Corvel::drop_hint(const Window& window) const {
  // Only hides the hint; the drop keeps its state.
  return can_select() && !typing_.must_queue() && window.is_focused(focus_) ? drop_.hint()
                                                                            : std::nullopt;
}

}  // namespace corvel
