// What a pane does with the messages of its stream.
#include <algorithm>
#include <utility>

#include "headless/mux/pane_listeners.h"
#include "headless/terminal/glass_pane.h"

namespace headless {

// The compiler picks the take overload that fits the message's type. A type without one is passed
// over silently, so a new kind of message has no effect until it gets its own take.
void GlassPane::apply_output(const mux_proto::Message& message) {
  std::visit(
      [this](const auto& known) {
        if constexpr (requires { take(known); }) take(known);
      },
      message);
}

// ---- Output ----

/// Nobody waits longer for the terminal than it takes to read so much.
static constexpr size_t longest_chunk = 16 << 10;
static constexpr uint32_t least_credit = 64 << 10;

GlassPane::Fed GlassPane::look_at(const TerminalState& terminal) {
  return {terminal.term().grid().cursor.point, terminal.sync_deadline()};
}

// Locks the terminal anew for each chunk: 40 KiB go in as 16, 16 and 8, and other threads get
// their turn in between. Returns how the terminal stood after the last chunk, or nothing for empty
// input.
std::optional<GlassPane::Fed> GlassPane::feed(std::string_view bytes, base::Instant now) {
  std::optional<Fed> fed;
  std::optional<base::Instant> withheld;  // before these bytes
  while (!bytes.empty()) {
    std::string_view chunk = bytes.substr(0, longest_chunk);
    bytes.remove_prefix(chunk.size());
    Terminal::Lock terminal = terminal_->lock();
    if (!fed) withheld = terminal->sync_deadline();
    terminal->feed_bytes(chunk, now);
    bool flushed = terminal->flush_synchronized_update(now);
    publish_output(*terminal, chunk, flushed);
    fed = look_at(*terminal);
  }
  // An update that was open before these bytes has been shown if its deadline is gone or another
  // has taken its place.
  if (fed) fed->shows_update = withheld && withheld != fed->sync_deadline;
  return fed;
}

/// After a pause the brain repeats what was on its way when the pause began.
std::string_view GlassPane::skip_known(const mux_proto::Output& output) {
  std::lock_guard lock(lock_);
  const uint64_t applied = state_.progress.applied;
  if (output.offset + output.bytes.size() >= applied) state_.resuming = false;
  uint64_t known = applied - std::min(applied, output.offset);
  // With 100 bytes applied, an output of 50 bytes at offset 80 has 20 known ones, and the last 30
  // are returned. One of 10 bytes at 80 is wholly known: the cut is held to its size, since substr
  // throws beyond the end.
  return output.bytes.substr(std::min<uint64_t>(known, output.bytes.size()));
}

void GlassPane::take(const mux_proto::Output& output) {
  const base::Instant now = clock_.now();
  const bool urgent = output.flags != 0;
  const std::string_view bytes = skip_known(output);
  const std::optional<Fed> fed = feed(bytes, now);
  if (!bytes.empty()) gather_rows(now, urgent);

  uint32_t credit = 0;
  bool cursor_moves = false;
  {
    std::lock_guard lock(lock_);
    state_.attached = true;
    StreamProgress& progress = state_.progress;
    progress.received = std::max(progress.received, output.offset);
    // This is the end of the output. A repeated one must not set it back, or skip_known would let
    // the same bytes through twice.
    progress.applied = std::max(progress.applied, output.offset + output.bytes.size());
    progress.bytes += bytes.size();
    progress.input_answered = std::max(progress.input_answered, output.input_ack);
    state_.changes.bytes += bytes.size();

    if (urgent) {
      state_.cursor_moved.reset();
    } else if (fed && !state_.cursor_moved && fed->cursor != state_.rested_cursor) {
      state_.cursor_moved = now;
      cursor_moves = true;
    }
    // All that was sent counts, also what was skipped.
    state_.unreturned += static_cast<uint32_t>(output.bytes.size());
    // Outputs of 40 KiB and 30 KiB add up to 70 KiB: all of it is returned at once, and the count
    // starts again at 0.
    if (state_.unreturned >= least_credit) credit = std::exchange(state_.unreturned, 0);
  }
  // The view comes first: somebody may wait for the echo of a key.
  const bool withholds = fed && fed->sync_deadline;
  // feed flushes only when bytes arrive, so a program that falls silent within an update needs a
  // wake-up at the deadline.
  if (withholds) schedule(*fed->sync_deadline);
  // A program may begin its next update at once, and the view must not wait for a gap.
  if (!withholds || fed->shows_update) note_change(now, false);
  if (credit > 0) grant_credit(credit);
  if (cursor_moves) schedule(now + rest_time);
}

/// Adds the text of the rows that changed, unless that was done just before. Returns
/// whether there was any.
bool GlassPane::gather_rows(base::Instant now, bool urgent) {
  constexpr size_t most_rows = 256;
  if (!rows_wanted_) return false;
  {
    std::unique_lock lock(lock_);
    std::optional<base::Instant> last = state_.last_rows;
    // Putting it off loses nothing: the changed rows stay marked in the terminal until a later
    // call takes them.
    if (!urgent && last && now < *last + rest_time) {
      lock.unlock();
      schedule(*last + rest_time);
      return false;
    }
  }
  std::vector<ChangedRow> changed = take_changed_rows(*terminal_->lock());
  if (changed.empty()) return false;
  std::lock_guard lock(lock_);
  state_.last_rows = now;
  std::vector<ChangedRow>& rows = state_.changes.rows;
  for (ChangedRow& row : changed) {
    // Newer text replaces the older of the same row and goes to the end, so the cut below drops
    // the rows that changed longest ago.
    std::erase_if(rows, [&](const ChangedRow& old) { return old.row == row.row; });
    rows.push_back(std::move(row));
  }
  if (rows.size() > most_rows) rows.erase(rows.begin(), rows.end() - most_rows);
  return true;
}

// ---- Everything else ----

void GlassPane::take(const mux_proto::Snapshot& snapshot) {
  const base::Instant now = clock_.now();
  // Built before the terminal is locked, so that painters needn't wait for a long replay. After
  // the swap, core holds the old content, which is destroyed when the method returns, with both
  // locks released.
  std::unique_ptr<TerminalCore> core =
      terminal_->replay(snapshot.cols, snapshot.rows, snapshot.bytes, now);
  const bool applied = core != nullptr;
  if (applied) {
    Terminal::Lock terminal = terminal_->lock();
    terminal->swap_core(core);
    if (publishing_) {
      pane_listeners().publish_screen(identity_.backend, identity_.pane_id, identity_.epoch,
                                      terminal->changes(), snapshot.cols, snapshot.rows,
                                      snapshot.bytes);
    }
    screen_pending_ = false;
  }
  {
    std::lock_guard lock(lock_);
    state_.attached = true;
    state_.progress.received = snapshot.offset;
    ++state_.progress.snapshots;
    if (applied) {
      state_.progress.applied = snapshot.offset;
      state_.resuming = false;
      state_.changes.replayed = true;
    }
    state_.changes.rows.clear();
    state_.cursor_moved.reset();
    // Without a rested position any cursor differs, so the next output that brings bytes and isn't
    // urgent counts as a move.
    state_.rested_cursor.reset();
  }
  note_change(now, applied);
}

void GlassPane::take(const mux_proto::Resized& resized) {
  {
    Terminal::Lock terminal = terminal_->lock();
    if (terminal->resize(resized.cols, resized.rows) && publishing_) {
      pane_listeners().publish_size(identity_.backend, identity_.pane_id, identity_.epoch,
                                    terminal->changes(), resized.cols, resized.rows);
    }
  }
  {
    std::lock_guard lock(lock_);
    // Noted even if the terminal kept its size; an older generation never sets it back.
    state_.progress.resize_gen = std::max(state_.progress.resize_gen, resized.gen);
  }
  note_change(clock_.now(), false);
}

void GlassPane::take(const mux_proto::InputAck& ack) {
  {
    std::lock_guard lock(lock_);
    StreamProgress& progress = state_.progress;
    progress.input_typed = std::max(progress.input_typed, ack.input_seq);
    progress.input_offset = std::max(progress.input_offset, ack.in_offset_after);
  }
  note_change(clock_.now(), false);
}

void GlassPane::take(const mux_proto::InputDropped& dropped) {
  constexpr size_t most_errors = 16;  // a person is shown the first one
  {
    std::lock_guard lock(lock_);
    std::vector<PaneInputError>& errors = state_.changes.errors;
    // Once full, the list keeps the oldest errors and lets later ones go.
    if (errors.size() < most_errors) errors.push_back({dropped.text, dropped.limit});
  }
  note_change(clock_.now(), false);
}

void GlassPane::take(const mux_proto::StreamEnd& end) {
  set_end(end.text);
}

}  // namespace headless
