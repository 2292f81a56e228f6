/*
 * Collects what happens to a pane and decides when its view hears of it. Changes gather in the
 * state under the pane's lock, note_change() then wakes the view at once or puts the wake off, and
 * take_changes() hands the changes over and starts afresh. What is put off (a wake, credit, a
 * cursor's rest, an update with a deadline) is scheduled on the clock, which calls wake_up() to
 * look at it again. Before start_publishing() changes are recorded, but they wake nobody.
 */
#include "headless/terminal/glass_pane.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>
#include <utility>

#include "headless/mux/connection.h"
#include "headless/mux/pane_listeners.h"

namespace headless {

using std::chrono::milliseconds;

std::string PaneInputError::text() const {
  if (limit == 0) return reason;
  return fmt::format("the mux refused an input over its limit of {} bytes", limit);
}

static std::unique_ptr<Terminal> create_terminal(int columns, int rows) {
  if (auto terminal = Terminal::create(columns, rows)) return std::move(*terminal);
  // The fallback has no fallback of its own: value() counts on 80 by 24 being a size that create()
  // takes.
  return Terminal::create(80, 24).value();
}

GlassPane::GlassPane(PaneIdentity identity, int columns, int rows, std::shared_ptr<WakeSignal> wake,
                     GlassClock& clock)
    : identity_(std::move(identity)),
      wake_(std::move(wake)),
      clock_(clock),
      terminal_(create_terminal(columns, rows)) {}

// ---- State ----

std::optional<uint32_t> GlassPane::attached_stream() const {
  std::lock_guard lock(lock_);
  if (!state_.attached || state_.end) return {};
  return state_.stream;
}

std::optional<std::string> GlassPane::end_text() const {
  std::lock_guard lock(lock_);
  return state_.end;
}

StreamProgress GlassPane::progress() const {
  std::lock_guard lock(lock_);
  return state_.progress;
}

uint64_t GlassPane::begin_resume() {
  std::lock_guard lock(lock_);
  state_.resuming = true;
  return state_.progress.applied;
}

bool GlassPane::resume_reached() const {
  std::lock_guard lock(lock_);
  return !state_.end && !state_.resuming;
}

void GlassPane::set_stream(std::weak_ptr<MuxConnection> connection, uint32_t stream) {
  std::lock_guard lock(lock_);
  state_.connection = std::move(connection);
  state_.stream = stream;
}

void GlassPane::set_end(const std::string& reason) {
  {
    // The first reason stays, later ones are dropped. The lock ends with this block because
    // publish_end() and note_change() take it themselves, and a std::mutex can't be locked twice
    // by one thread.
    std::lock_guard lock(lock_);
    if (state_.end) return;
    state_.end = reason;
  }
  publish_end();
  note_change(clock_.now(), true);
}

void GlassPane::set_input_paused(bool paused) {
  if (input_paused_.exchange(paused) == paused) return;
  {
    std::lock_guard lock(lock_);
    state_.changes.input_pause_changed = true;
  }
  note_change(clock_.now(), false);
}

// ---- The view ----

std::optional<PaneChanges> GlassPane::take_changes() {
  // The flag is cleared before the changes are taken. A change that comes in between sets it
  // again, so the next call may return an empty set, but nothing is left behind unannounced.
  if (!changed_.exchange(false)) return {};
  std::lock_guard lock(lock_);
  return std::exchange(state_.changes, {});
}

/// A view that looks is woken at every change, any other now and then.
void GlassPane::note_change(base::Instant now, bool urgent) {
  constexpr milliseconds looking_time{500};
  constexpr milliseconds shortest_pause{250};
  // Set before publishing_ is read, while start_publishing() sets publishing_ before it reads this
  // flag. Whichever comes second sees the other, so a change made just then still fires.
  changed_ = true;
  if (!publishing_) return;
  base::Instant last_seen = last_seen_;
  if (last_seen == base::Instant() || now - last_seen > looking_time) {
    std::unique_lock lock(lock_);
    // With the last wake at 0 ms, a change at 100 ms is put off to 250 ms, and one at 250 ms or
    // later fires at once. Wakes of a view that is looking don't count as the last wake.
    if (!urgent && state_.last_wake && now < *state_.last_wake + shortest_pause) {
      state_.wake_deferred = true;
      base::Instant next_wake = *state_.last_wake + shortest_pause;
      lock.unlock();
      return schedule(next_wake);
    }
    state_.last_wake = now;
  }
  wake_->fire(WakeSignal::Side::Pane);
}

void GlassPane::start_publishing() {
  publishing_ = true;
  if (pane_listeners().has_listener(identity_.backend, identity_.pane_id)) {
    publish_screen(*terminal_->lock(), true);
  }
  publish_end();
  if (changed_) wake_->fire(WakeSignal::Side::Pane);
}

// ---- Listeners ----

void GlassPane::publish_output(const TerminalState& terminal, std::string_view bytes,
                               bool flushed) {
  if (!publishing_) return;
  pane_listeners().publish_output(identity_.backend, identity_.pane_id, identity_.epoch,
                                  terminal.changes(), bytes, flushed);
  publish_screen(terminal, false);
}

/// Withheld output can't be written out: the screen then follows with a later change.
void GlassPane::publish_screen(const TerminalState& terminal, bool force) {
  if (!force && !screen_pending_) return;
  std::optional<ondrel_vt::SerializedScreen> screen = terminal.serialize();
  // Remembered until a screen could be written, so that the next publish_output() tries again even
  // without force.
  screen_pending_ = !screen;
  if (!screen) return;
  pane_listeners().publish_screen(identity_.backend, identity_.pane_id, identity_.epoch,
                                  terminal.changes(),
                                  static_cast<uint16_t>(terminal.term().columns()),
                                  static_cast<uint16_t>(terminal.term().lines()), screen->bytes);
}

void GlassPane::publish_end() {
  {
    std::lock_guard lock(lock_);
    // The order of the tests matters: end_published is only set once there is an end and
    // publishing has begun. An end that comes earlier is thus left for start_publishing() to tell.
    if (!publishing_ || !state_.end || std::exchange(state_.end_published, true)) return;
  }
  pane_listeners().publish_ended(identity_.backend, identity_.pane_id, identity_.epoch);
}

// ---- Credit ----

/// While somebody types into another pane of the connection, this one's output can wait.
void GlassPane::grant_credit(uint32_t bytes) {
  constexpr milliseconds typing_time{250};
  std::unique_lock lock(lock_);
  std::shared_ptr<MuxConnection> connection = state_.connection.lock();
  if (!connection) return;
  const uint32_t stream = state_.stream;
  const MuxConnection::LastInput input = connection->last_input();
  if (input.stream != 0 && input.stream != stream && clock_.now() < input.written + typing_time) {
    constexpr uint32_t most = std::numeric_limits<uint32_t>::max();
    // The sum stops at the largest uint32_t instead of wrapping round to a small credit.
    state_.deferred += std::min(bytes, most - state_.deferred);
    lock.unlock();
    return schedule(input.written + typing_time);
  }
  lock.unlock();
  connection->queue_credit(stream, bytes);
}

// ---- Deferred work ----

void GlassPane::wake_up() {
  const base::Instant now = clock_.now();
  bool wakes_view = false;
  Fed fed;
  {
    Terminal::Lock terminal = terminal_->lock();
    if (terminal->flush_synchronized_update(now)) {
      publish_output(*terminal, {}, true);
      wakes_view = true;
    }
    fed = look_at(*terminal);
  }
  // The clock keeps one time for each pane: what isn't due yet asks for its own again.
  if (fed.sync_deadline) schedule(*fed.sync_deadline);
  uint32_t credit = 0;
  {
    std::lock_guard lock(lock_);
    if (state_.cursor_moved && now >= *state_.cursor_moved + rest_time) {
      state_.cursor_moved.reset();
      state_.rested_cursor = fed.cursor;
      wakes_view = true;
    } else if (state_.cursor_moved) {
      schedule(*state_.cursor_moved + rest_time);
    }
    // A view that took the changes in the meantime has cleared changed_, and needs no late wake.
    if (std::exchange(state_.wake_deferred, false) && changed_) wakes_view = true;
    // Taken out whole. If somebody is still typing elsewhere, grant_credit() below puts it back
    // and schedules the next try.
    credit = std::exchange(state_.deferred, 0);
  }
  if (gather_rows(now, false)) wakes_view = true;
  if (wakes_view) note_change(now, false);
  if (credit > 0) grant_credit(credit);
}

}  // namespace headless
