// The status bar: what it tells, and what its chips do.
#include <fmt/format.h>

#include <chrono>
#include <utility>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/servers/source.h"
#include "corvel/terminal_view/corvel.h"
#include "vantor/elements/div.h"
#include "vantor/window/cached_view.h"

namespace corvel {

vantor::Entity<StatusBar> Corvel::make_status_bar(Context& cx) {
  return cx.app().create_entity<StatusBar>(
      [view = cx.weak()](StatusChipAction action, Window& window, vantor::App& app) {
        (void)view.update(
            app, [&](Corvel& self, Context& cx) { self.on_status_click(action, window, cx); });
      });
}

// ---- What it tells ----

/// Drawn again only when it says something else.
vantor::AnyElement Corvel::render_status_bar(Window& window, Context& cx) {
  gather_status(window, cx);
  static const auto fill = std::make_shared<const vantor::StyleRefinement>(
      vantor::StyleRefinement(vantor::style().size_full()));
  vantor::AnyView bar = vantor::cached(status_bar_, fill);
  bar.cache_revision =
      status_bar_.update(cx, [&](StatusBar& bar, auto&) { return bar.show(status_); });
  const SheetInsets insets = shelf_.insets(window);
  return vantor::div()
      .absolute()
      .left(insets.side)
      .right(insets.side)
      .bottom(0)
      .h(insets.bottom)
      .child(bar);
}

/// An empty text becomes none. The string's memory is used again.
static void set(std::optional<std::string>& text, std::string_view now) {
  if (now.empty()) return text.reset();
  if (!text) text.emplace();
  *text = now;
}

void Corvel::gather_status(const Window& window, Context& cx) {
  const PaneSlot& slot = connections_.current();
  status_.source_caption = slot.label;
  set(status_.given_name, slot.is_named ? std::string_view(slot.label) : "");
  status_.is_local = is_local(slot.source);
  const PaneMeta calls = connections_.slots().count_calls();
  status_.needs_you = calls.waiting;
  status_.new_needs_you = calls.waiting_new;

  if (shown_) {
    const ProjectedRow& pane = shown_->row;
    status_.session = pane.space_label;
    status_.title = pane.tab_label;
    status_.subtitle = pane.title;
    status_.directory = pane.directory;
  } else {
    status_.session.reset();
  }
  status_.tab_paused = shown_ && is_paused(shown_->row);
  status_.scrollback = shown_ ? static_cast<uint64_t>(shown_.screen().scrollback()) : 0;
  status_.agent = machines_.activity();
  status_.palette_open = front() && front()->fills_window();
  // Where the terminal's connection is lost, its worker tells how the search for it goes.
  const auto* lost = std::get_if<SlotState::Connecting>(&connections_.current().state);
  const std::string_view search = shown_ && lost ? std::string_view(lost->status) : "";
  const std::string late = late_text(cx.app().now());
  status_.notice = typing_.notice(search);
  status_.notice_stands_out = typing_.notice_stands_out() && !status_.palette_open;
  if (!status_.notice) status_.notice = notices_.shown();
  // A terminal that is on its way is told of first, and lost input after it: whoever reads only of
  // the loss believes to be back in the old terminal.
  status_.notice_end.clear();
  if (!late.empty()) {
    status_.notice_end = " · Esc — отменить";
    if (status_.notice) status_.notice_end += " · " + *status_.notice;
    status_.notice = late;
  }
  if (!status_.notice && !search.empty()) status_.notice = search;

  status_.font_size = appearance_font_size(cx);
  status_.tone = appearance_tone(cx);
  status_.grid_cols = metrics_.cols;
  status_.grid_rows = metrics_.rows;
  status_.width = window.viewport_size().width;
  set(status_.glass_reason, glass_reason(window.glass_status()));
}

/// Says what the user has waited for too long; empty where nothing is late.
std::string Corvel::late_text(vantor::Instant now) const {
  if (auto terminal = typing_.late_terminal(now))
    return fmt::format("Открытие терминала{}…", *terminal);
  return typing_.is_picture_late(now) ? "Вставка снимка…" : "";
}

void Corvel::flash_notice(std::string text, Context& cx) {
  const uint64_t number = notices_.flash(std::move(text));
  cx.notify();
  cx.spawn([number](vantor::WeakEntity<Corvel> view,
                    vantor::AsyncContext cx) -> vantor::Future<void> {
      co_await cx.timer(std::chrono::seconds(2));
      (void)view.update(cx, [&](Corvel& self, Context& cx) {
        if (self.notices_.end(number)) cx.notify();
      });
    }).detach();
}

// ---- What its chips do ----

static Tone next(Tone tone) {
  return tone == Tone::System ? Tone::Black : tone == Tone::Black ? Tone::White : Tone::System;
}

void Corvel::on_status_click(StatusChipAction action, Window& window, Context& cx) {
  using enum StatusChipAction;
  switch (action) {
    case ScrollToBottom: return scroll_to_live_end(cx);
    case ResetFontSize: return appearance_set_font_size(ZoomStep::Reset, cx);
    case NextTheme: return appearance_set_tone(next(appearance_tone(cx)), cx);
    case NeedsYou: return answer_calls(cx);
    case ResumeAll: return resume_all_tabs(cx);
    case OpenSettings: return open_palette(window, cx);
    case None: return;
  }
}

void Corvel::answer_calls(Context& cx) {
  const PaneMeta calls = connections_.slots().count_calls();
  if (calls.waiting == 0 || !shown_ || front() || typing_.awaits_another()) return;
  using enum FarCommand::JumpTo;
  typing_.turn();  // whoever clicks has looked
  take_step(PaneStep{calls.waiting_new > 0 ? NewlyWaiting : Waiting}, cx);
}

}  // namespace corvel
