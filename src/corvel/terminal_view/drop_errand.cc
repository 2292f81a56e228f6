/*
 * Shows where dragged files would go, copies them into the folder of the terminal's space, and
 * reports how that ended. A drag updates the aim in FileDrop; a drop turns the aim into a numbered
 * copy, whose news a coroutine passes to tell(). The number ties news and timers to the copy or
 * text they belong to. A copy can also end through check() or reset(), and since its paths are
 * then missing from the user's line, these paths lead to lose_input_in() unless the line is given
 * up.
 */
#include "corvel/terminal_view/drop_errand.h"

#include <chrono>
#include <utility>

#include "corvel/terminal_view/corvel.h"
#include "vantor/platform/receive.h"
#include "vantor/window/active_drag.h"

namespace corvel {

using vantor::ExternalPaths;

// Told for the ends that the copy doesn't report itself: its news stop without a last one, the
// connection is lost, or the user does something else.
constexpr char broken_off[] = "Копирование прервано";

// Null both when nothing is dragged and when the thing dragged is not files.
static const ExternalPaths* dragged_files(const vantor::App& app) {
  return app.active_drag ? app.active_drag->value_as<ExternalPaths>() : nullptr;
}

/// None while something lies in front of the terminal, or typed text has to wait.
std::optional<SpaceDropTarget> DropErrand::target(const Corvel& corvel) const {
  if (!corvel.is_uncovered() || corvel.typing().must_queue()) return {};
  return find_drop_target(corvel.shown()->in_use(), connections_.current().label);
}

DropAim DropErrand::aim(const ExternalPaths& files, const Corvel& corvel,
                        const Window& window) const {
  const vantor::Point place = window.mouse_position();
  // The corner badge lies over the cells, so a place under it doesn't count as one although it
  // converts to a cell.
  const bool is_over_cell =
      pixel_to_cell(corvel.metrics(), place) && !shelf_.corner_badge().covers(place, window);
  return {target(corvel), files.paths.size(), is_over_cell};
}

// ---- The drag ----

bool DropErrand::drag(const Corvel& corvel, const Window& window, Context& cx) {
  const ExternalPaths* files = dragged_files(cx);
  if (!files) return false;
  // Stored first, so that the selection is dropped whatever move() answers. A redraw is asked for
  // only if one of the two changed something, because the pointer moves often.
  const bool had_selection = pointer_.discard_selection();
  if (drop_.move(aim(*files, corvel, window)) || had_selection) cx.notify();
  return true;
}

void DropErrand::drop(const ExternalPaths& files, Corvel& corvel, const Window& window,
                      Context& cx) {
  pointer_.discard_selection();
  cx.notify();
  // The aim is taken afresh at the drop, since the terminal may have changed after the last move.
  // A refusal here is a passing notice; a copy that can't start leaves a text in the hint instead,
  // which expires.
  auto target = drop_.take(aim(files, corvel, window));
  if (!target) return corvel.flash_notice(std::move(target.error()), cx);
  auto copy = start_space_drop(*target, files.paths);
  if (!copy) return expire_text(drop_.show(std::move(copy.error())), cx);
  // The target is moved only now, after start_space_drop() has read it. FileDrop gets
  // `keeps_going` and the coroutine gets the news, both under the same number.
  const uint64_t number = drop_.begin_copy(*std::move(target), std::move(copy->keeps_going));
  follow_copy(number, std::move(copy->news), cx);
}

// ---- The copy ----

void DropErrand::follow_copy(uint64_t copy, base::Receiver<DropNews> news, Context& cx) {
  // `this` is used only inside view.update(), which does nothing once the view is gone. The errand
  // is a part of that view, so it is alive whenever the inner function runs.
  cx.spawn([this, copy, news = std::move(news)](vantor::WeakEntity<Corvel> view,
                                                vantor::AsyncContext cx) -> vantor::Future<void> {
      bool goes_on = true;
      while (goes_on) {
        std::optional<DropNews> next = co_await vantor::next(news);
        // A channel that closes without a last message becomes a last message itself, so the copy
        // can't stay on the screen forever.
        const DropNews told = next ? *std::move(next) : DropNews{broken_off, true};
        auto is_wanted = view.update(
            cx, [&](Corvel& corvel, Context& cx) { return tell(copy, told, corvel, cx); });
        // Stops after the last news, when tell() wants no more, and when the view no longer
        // exists.
        goes_on = is_wanted.value_or(false) && !told.is_last;
      }
    }).detach();
}

bool DropErrand::tell(uint64_t copy, const DropNews& news, Corvel& corvel, Context& cx) {
  // Comes first, because the connection or the pane may have changed since the news was sent. The
  // pane is then read before drop_.tell(), as the last news ends the copy and its target with it.
  check(corvel, cx);
  const std::optional<PaneKey> pane = copies_to();
  if (!drop_.tell(copy, news)) return false;
  cx.notify();
  if (!news.is_last) return true;
  expire_text(copy, cx);
  // Either the paths stand in the line and the user may type on, or the line lacks them and counts
  // as having lost input.
  news.has_typed ? corvel.show_typed_text(cx) : corvel.lose_input_in(*pane, news.text, cx);
  return true;
}

void DropErrand::expire_text(uint64_t number, Context& cx) {
  cx.spawn([this, number](vantor::WeakEntity<Corvel> view,
                          vantor::AsyncContext cx) -> vantor::Future<void> {
      // The number lets a timer for an earlier text be told from one for the text shown now. With
      // texts at 0 and 20 seconds, the first timer fires at 30 and asks to expire only the first.
      co_await cx.timer(std::chrono::seconds(30));
      (void)view.update(cx, [&](Corvel&, Context& cx) {
        if (drop_.expire(number)) cx.notify();
      });
    }).detach();
}

// ---- What ends it ----

std::optional<PaneKey> DropErrand::copies_to() const {
  const SpaceDropTarget* copy = drop_.copy_target();
  return copy ? std::optional(copy->pane.key.pane) : std::nullopt;
}

bool DropErrand::has_lost_connection() const {
  const SpaceDropTarget* copy = drop_.copy_target();
  if (!copy) return false;
  const headless::MuxConnection& connection = *copy->pane.brain->connection;
  // An upgrading connection counts as lost even while it is still open.
  return !connection.is_open() || connection.is_upgrading();
}

void DropErrand::check(Corvel& corvel, Context& cx) {
  if (drop_.is_idle()) return;
  // Remembered before anything changes, because the target is gone once the copy ends. The
  // comparison at the end thus notices an end in either branch, while a drag or a mere text never
  // reports lost input.
  const std::optional<PaneKey> pane = copies_to();
  if (has_lost_connection()) {
    expire_text(drop_.show(broken_off), cx);  // the user waits for the files
    cx.notify();
  } else if (drop_.check(dragged_files(cx) != nullptr, target(corvel))) {
    cx.notify();
  }
  if (pane && !copies_to()) corvel.lose_input_in(*pane, broken_off, cx);
}

void DropErrand::reset(Corvel& corvel, Context& cx, bool goes_on) {
  // Has to be asked before drop_.reset(), which forgets the target.
  if (const std::optional<PaneKey> pane = copies_to()) {
    corvel.flash_notice(broken_off, cx);  // for whoever goes to another terminal
    if (goes_on) corvel.lose_input_in(*pane, broken_off, cx);
  }
  if (drop_.reset()) cx.notify();
}

bool DropErrand::answer(const vantor::KeyPress& press, Corvel& corvel, Context& cx) {
  // Settled before reset(), which may leave nothing to answer. With a copy under way, "x" ends it
  // and returns false, so the key is handled further; Escape returns true. With nothing under way,
  // Escape returns false too and belongs to the terminal.
  const bool is_answer = press.keystroke.key == "escape" && !drop_.is_idle();
  reset(corvel, cx, !is_answer && !clears_line(press.keystroke));
  return is_answer;
}

// ---- What is seen ----

/// Also while the terminal is cut off: whoever waits for it reads what became of their files.
std::optional<DropHint> DropErrand::hint(const Corvel& corvel, const Window& window) const {
  // Asks for focus within the window but not whether the window is active: during a drag the file
  // manager is usually in front, and the hint must show all the same.
  const bool is_seen = !corvel.front() && !shelf_.is_shown() && corvel.composed_text().empty() &&
                       corvel.has_focus(window);
  return is_seen ? drop_.hint() : std::nullopt;
}

}  // namespace corvel
