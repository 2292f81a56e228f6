// What the pointer does over the terminal: selecting, copying, scrolling, and opening links and
// files.
#include <chrono>
#include <utility>

#include "corvel/terminal_view/corvel.h"

namespace corvel {

// ---- What it does ----

bool Corvel::can_select() const {
  // Input that is pending belongs to another pane or a later moment, and text still being composed
  // stands over the screen, so neither may be mixed with a selection.
  return is_uncovered() && !typing_.is_pending() && composition_.is_empty();
}

// A press that may not select also lets go of an earlier one, so that no drag goes on from before.
void Corvel::on_press(const vantor::ButtonPress& press, Window& window, Context& cx) {
  if (!can_select()) return pointer_.let_go();
  drop_.reset(*this, cx);
  window.focus(focus_);
  pointer_.press(press);
  cx.notify();
}

// Dragged files come first and use up the move. Otherwise a held button extends the selection, and
// a free pointer marks what is under it; a frame is asked for when either reports a change.
void Corvel::on_move(const vantor::PointerMove& move, Window& window, Context& cx) {
  if (drop_.drag(*this, window, cx)) return;
  const bool is_held = pointer_.button().has_value();
  // Both are asked because they can differ: a button pressed outside the terminal is down in the
  // event but unknown to `pointer_`.
  if (!is_held && !move.pressed_button) check_paths(cx);
  if (is_held ? pointer_.drag(move) : mark_item_under_pointer(window)) cx.notify();
}

void Corvel::on_release(const vantor::ButtonRelease& release, Window& window, Context& cx) {
  // Releases arrive from the whole window. With the left button held, letting go of the right one
  // changes nothing, and with none held the empty value equals no button.
  if (pointer_.button() != release.button) return;
  if (!can_type_into_pane()) return pointer_.let_go();
  carry_out(pointer_.release(release), window, cx);
  if (!shown_.screen().selection) claim_size();  // another size would end the selection
  cx.notify();
}

// While input is pending the wheel does nothing, as its effect may be a report to a program that
// the user is about to leave.
void Corvel::on_wheel(const vantor::WheelScroll& wheel, Window& window, Context& cx) {
  if (can_type_into_pane() && !typing_.is_pending())
    carry_out(pointer_.turn_wheel(wheel), window, cx);
}

/// Also called for each frame: under a pointer that rests, links come and go with what is printed,
/// and with what lies in front.
bool Corvel::mark_item_under_pointer(const Window& window) {
  // Without a position `hover` has nothing to mark, which is how a mark goes away when something
  // covers the terminal or the focus leaves.
  const bool is_over = window.is_hovered() && has_focus(window) && can_select();
  return pointer_.hover(is_over ? std::optional(window.mouse_position()) : std::nullopt);
}

// ---- What that leads to ----

void Corvel::carry_out(PointerEffect effect, Window& window, Context& cx) {
  // Carries out what `pointer_` decided. An effect that matches none of these kinds does nothing.
  if (auto* copy = std::get_if<CopyText>(&effect)) {
    cx.app().write_to_clipboard(vantor::ClipboardItem::from_text(std::move(copy->text)));
  } else if (auto* item = std::get_if<OpenItem>(&effect)) {
    open(std::move(*item), window, cx);
  } else if (auto* click = std::get_if<SendReport>(&effect)) {
    tell_program(std::move(click->bytes));
  } else if (std::holds_alternative<ShowHistory>(effect)) {
    // The terminal has been scrolled, and the screen that is drawn must be taken from it anew.
    sync_screen_from_terminal(ShownPane::Look::Always, cx);
  } else if (auto* problem = std::get_if<TellProblem>(&effect)) {
    show_error(std::move(problem->text), cx);
  }
}

void Corvel::open(OpenItem pressed, Window& window, Context& cx) {
  dictation_.drop(*this, window, cx);
  Opening opening = pointer_.items().open(pressed, shown_);
  if (auto* link = std::get_if<OpenUrl>(&opening)) {
    cx.app().open_url(link->url);
  } else if (auto* question = std::get_if<AskAboutLink>(&opening)) {
    ask_about_link(std::move(pressed), std::move(*question), window, cx);
  } else if (auto* file = std::get_if<OpenFile>(&opening)) {
    // The label is filled in now and not in the deferred call, by which time another connection
    // may be current.
    file->server = connections_.current().label;
    cx.app().defer([viewer = pointer_.items().viewer(), file = std::move(*file)](vantor::App& app) {
      viewer(file, app);
    });
  } else if (auto* problem = std::get_if<TellProblem>(&opening)) {
    show_error(std::move(problem->text), cx);
  }
}

/// Underlines the words that name files, once the pane's brain has said which do.
void Corvel::check_paths(Context& cx) {
  // Called for moves with no button down, and again by itself after each batch that `finish`
  // accepts. The chain ends when there is no further batch.
  if (!can_select()) return;
  std::optional<PathBatch> batch = pointer_.items().next_batch(shown_);
  if (pointer_.items().underline(shown_)) cx.notify();
  if (!batch) return;
  cx.spawn([batch = *std::move(batch)](vantor::WeakEntity<Corvel> view,
                                       vantor::AsyncContext cx) -> vantor::Future<void> {
      // The wait lets a screen that is still changing settle. If the batch's token has expired by
      // then, the files aren't looked up at all.
      co_await cx.timer(std::chrono::milliseconds(75));
      if (batch.token.expired()) co_return;
      // The lookup runs in the background, so the window isn't held up. It gets its own copy of
      // the batch, because `finish` needs the batch afterwards.
      FoundPaths found =
          co_await cx.background().spawn([batch] { return check_screen_paths(batch); });
      (void)view.update(cx, [&](Corvel& self, Context& cx) {
        // Going round again underlines what was just found and fetches the next batch.
        if (self.pointer_.items().finish(batch, std::move(found))) self.check_paths(cx);
      });
    }).detach();
}

// ---- What keys do there ----

void Corvel::copy_selection(const vantor::KeyPress&, Window&, Context& cx) {
  // With nothing selected the clipboard keeps what it had.
  if (auto text = pointer_.selected_text())
    cx.app().write_to_clipboard(vantor::ClipboardItem::from_text(*std::move(text)));
}

// What is typed goes to a pane that is awake and seen at its end: a paused tab is resumed first,
// then the view leaves the history.
void Corvel::show_typed_text(Context& cx) {
  typing_.note_text();
  resume_before_input(cx);
  scroll_to_live_end(cx);
}

void Corvel::scroll_to_live_end(Context& cx) {
  if (!shown_ || shown_.is_at_live_bottom()) return;
  // This moves the terminal only; what is drawn changes with the sync that follows.
  shown_->terminal().scroll_to_bottom();
  sync_screen_from_terminal(ShownPane::Look::Always, cx);
}

}  // namespace corvel
