/*
 * Gathers the facts that the status bar shows and decides when the bar has to be drawn again. Each
 * frame reads them afresh from the connections, the shown pane, the typing and the machines, and
 * hands them to the bar's cached view. Only the count of pauses is kept up to date outside the
 * frame. Notices and late work start timers that ask for another frame, since nothing else might
 * cause one when their time is up.
 */
#include "corvel/terminal_view/status_news.h"

#include <fmt/format.h>

#include <chrono>
#include <utility>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/servers/source.h"
#include "corvel/terminal_view/corvel.h"
#include "vantor/elements/div.h"
#include "vantor/window/cached_view.h"

namespace corvel {

// The bar's callback holds the view weakly: the view's side owns the bar, and a strong handle
// would keep both alive in a ring.
StatusNews::StatusNews(const Connections& connections, const ShownPane& shown, const Pauses& pauses,
                       const MachinesBehind& machines, const Typing& typing, Click click,
                       Context& cx)
    : connections_(connections),
      shown_(shown),
      pauses_(pauses),
      machines_(machines),
      typing_(typing),
      bar_(cx.app().create_entity<StatusBar>(
          [view = cx.weak(), click](StatusChipAction action, Window& window, vantor::App& app) {
            (void)view.update(
                app, [&](Corvel& self, Context& cx) { (self.*click)(action, window, cx); });
          })) {}

// ---- Short notices ----

void StatusNews::flash(std::string text, Context& cx) {
  // Each notice has its own timer, which isn't stopped when another is flashed. The number tells
  // which notice the timer is for, and a frame is asked for only if `end` says that it ended
  // something.
  const uint64_t number = notices_.flash(std::move(text));
  cx.notify();
  cx.spawn([this, number](vantor::WeakEntity<Corvel> view,
                          vantor::AsyncContext cx) -> vantor::Future<void> {
      co_await cx.timer(std::chrono::seconds(2));
      (void)view.update(cx, [&](Corvel&, Context& cx) {
        if (notices_.end(number)) cx.notify();
      });
    }).detach();
}

// `this` is used only inside the view's update, so this object has to live as long as the view
// does.
void StatusNews::expect_late(Context& cx) {
  cx.spawn([this](vantor::WeakEntity<Corvel> view,
                  vantor::AsyncContext cx) -> vantor::Future<void> {
      co_await cx.timer(Typing::usual_time);
      (void)view.update(cx, [&](Corvel&, Context& cx) {
        // What has arrived by now leaves the text empty, and then no frame is spent on it.
        if (!late_text(cx.app().now()).empty()) cx.notify();
      });
    }).detach();
}

std::string StatusNews::late_text(vantor::Instant now) const {
  if (auto terminal = typing_.late_terminal(now))
    return fmt::format("Открытие терминала{}…", *terminal);
  return typing_.is_picture_late(now) ? "Вставка снимка…" : "";
}

// ---- Numbers ----

void StatusNews::count_pauses(Context& cx) {
  // `gather` leaves this fact alone, so this has to be called whenever the pauses may have
  // changed.
  const uint64_t count = pauses_.count(connections_.slots());
  if (std::exchange(facts_.paused_tabs, count) != count) cx.notify();
}

void StatusNews::count_lines(Context& cx) {
  // The handle of the running timer is the brake: while it waits, further calls return at once. A
  // hundred lines within 250 ms lead to one frame, which reads the scrollback as it is then and so
  // misses none of them.
  const bool is_waiting = line_count_ && !line_count_.is_finished();
  if (is_waiting || static_cast<uint64_t>(shown_.screen().scrollback()) == facts_.scrollback)
    return;
  line_count_ = cx.spawn(
      [](vantor::WeakEntity<Corvel> view, vantor::AsyncContext cx) -> vantor::Future<void> {
        co_await cx.timer(std::chrono::milliseconds(250));
        (void)view.update(cx, [](Corvel&, Context& cx) { cx.notify(); });
      });
}

// ---- In each frame ----

/// Drawn again only when it says something else.
vantor::AnyElement StatusNews::render(const SheetInsets& insets, const CellMetrics& metrics,
                                      bool is_covered, Window& window, Context& cx) {
  // The facts must be complete before the bar compares them. What `show` returns becomes the
  // revision of the cached view, which decides whether its last drawing can be used again.
  gather(metrics, is_covered, window, cx);
  static const auto fill = std::make_shared<const vantor::StyleRefinement>(
      vantor::StyleRefinement(vantor::style().size_full()));
  vantor::AnyView bar = vantor::cached(bar_, fill);
  bar.cache_revision = bar_.update(cx, [&](StatusBar& bar, auto&) { return bar.show(facts_); });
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

void StatusNews::gather(const CellMetrics& metrics, bool is_covered, const Window& window,
                        Context& cx) {
  const PaneSlot& slot = connections_.current();
  facts_.source_caption = slot.label;
  set(facts_.given_name, slot.is_named ? std::string_view(slot.label) : "");
  facts_.is_local = is_local(slot.source);
  // Counted over all slots, not just the current one.
  const PaneMeta calls = connections_.slots().count_calls();
  facts_.needs_you = calls.waiting;
  facts_.new_needs_you = calls.waiting_new;

  if (shown_) {
    const ProjectedRow& pane = shown_->row;
    facts_.session = pane.space_label;
    facts_.title = pane.tab_label;
    facts_.subtitle = pane.title;
    facts_.directory = pane.directory;
  } else {
    // Title, subtitle and directory keep what the pane before had; they mean something only while
    // there is a session.
    facts_.session.reset();
  }
  facts_.tab_paused = shown_ && pauses_.is_paused(slot, shown_->row);
  facts_.scrollback = shown_ ? static_cast<uint64_t>(shown_.screen().scrollback()) : 0;
  facts_.agent = machines_.activity();
  facts_.palette_open = is_covered;
  // Comes after `palette_open` is set, because a notice doesn't stand out while the terminal is
  // covered.
  gather_notice(cx.app().now());

  facts_.font_size = appearance_font_size(cx);
  facts_.tone = appearance_tone(cx);
  facts_.grid_cols = metrics.cols;
  facts_.grid_rows = metrics.rows;
  facts_.width = window.viewport_size().width;
  set(facts_.glass_reason, glass_reason(window.glass_status()));
}

// Chooses one text out of several. What typing has to say goes before a flashed notice, and the
// search for a lost connection fills the place only when there is neither of them and nothing is
// late.
void StatusNews::gather_notice(vantor::Instant now) {
  // Where the terminal's connection is lost, its worker tells how the search for it goes.
  const auto* lost = std::get_if<SlotState::Connecting>(&connections_.current().state);
  const std::string_view search = shown_ && lost ? std::string_view(lost->status) : "";
  facts_.notice = typing_.notice(search);
  facts_.notice_stands_out = typing_.notice_stands_out() && !facts_.palette_open;
  if (!facts_.notice) facts_.notice = notices_.shown();
  // A terminal that is on its way is told of first, and lost input after it: whoever reads only of
  // the loss believes to be back in the old terminal.
  facts_.notice_end.clear();
  const std::string late = late_text(now);
  // The late text takes the front, and the notice that it pushes away moves to the end: "Вставка
  // снимка…" is followed by " · Esc — отменить · " and the old notice. That one has to be appended
  // before it is overwritten.
  if (!late.empty()) {
    facts_.notice_end = " · Esc — отменить";
    if (facts_.notice) facts_.notice_end += " · " + *facts_.notice;
    facts_.notice = late;
  }
  if (!facts_.notice && !search.empty()) facts_.notice = search;
}

}  // namespace corvel
