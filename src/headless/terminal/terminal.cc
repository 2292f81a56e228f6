/*
 * Keeps a terminal's content and guards it with a lock. Bytes pass first through a shadow, whose
 * events change the pointer stack or go to the owner, and then through the parser into the screen.
 * Feeding, flushing, resizing and swapping all end in one step that raises the change count and
 * gathers the changed rows. A snapshot is replayed into a separate core without the lock, and the
 * finished core is then swapped in.
 */
#include "headless/terminal/terminal.h"

#include <fmt/format.h>

#include <atomic>
#include <utility>

namespace headless {
namespace {

using brindle_terminal::Term;
using brindle_terminal::TermMode;

/// The parser asks for the time when a synchronized update begins: it is that of the feed.
thread_local base::Instant feed_time;

uint64_t next_id() {
  static std::atomic<uint64_t> last = 0;
  // Counts up before it returns, so the first id is 1, and 0 stays free to mark a screen copy as
  // blank.
  return ++last;
}

}  // namespace

// ---- The content ----

TerminalCore::TerminalCore(int columns, int rows, int history_lines, TerminalEvents& events)
    : events(events),
      term(columns, rows, {.history = history_lines, .kitty_keyboard = true}, events),
      parser([] { return feed_time; }),
      shadow(ondrel_vt::client_interest) {}

/// Tells the owner, if it is something for the client. Most of what the shadow finds isn't.
static void pass_on(ondrel_vt::ShadowEvent& event, TerminalEvents& events) {
  if (std::holds_alternative<ondrel_vt::Attention>(event)) events.push(ondrel_vt::Attention{});
  if (const auto* report = std::get_if<ondrel_vt::ContextReport>(&event)) events.push(*report);
  if (auto* notification = std::get_if<ondrel_vt::Notification>(&event)) {
    events.push(std::move(*notification));
  }
}

void TerminalCore::feed(std::string_view bytes, base::Instant now, Source source) {
  feed_shadow_bytes(shadow, bytes);
  for (ondrel_vt::ShadowEvent& event : shadow.output.events) {
    if (const auto* op = std::get_if<ondrel_vt::PointerOp>(&event)) {
      apply_pointer_op(pointers, *op);
    } else if (std::holds_alternative<ondrel_vt::Reset>(event)) {
      pointers.clear();
    } else if (source == Source::Output) {
      pass_on(event, events);
    }
  }
  shadow.output.events.clear();
  // Must be set before the parser runs, whose clock reads it. Being thread_local, it is untouched
  // by feeds on other threads.
  feed_time = now;
  parser.feed(term, bytes);
}

// ---- Under the lock ----

TerminalState::TerminalState(std::unique_ptr<TerminalCore> core)
    : core_(std::move(core)), id_(next_id()) {}

ondrel_vt::PointerShape TerminalState::pointer() const {
  return core_->pointers.empty() ? ondrel_vt::PointerShape::None : core_->pointers.back();
}

void TerminalState::note_change() {
  ++changes_;
  rows_.track(core_->term);
}

void TerminalState::feed_bytes(std::string_view bytes, base::Instant now) {
  core_->feed(bytes, now);
  bool asks_for_mouse = std::exchange(core_->shadow.output.mouse_enabled, false);
  // The mute ends when the program asks for the mouse again, even with the same modes, or when its
  // modes differ from those at the time of muting.
  if (asks_for_mouse || muted_mouse_ != mouse_modes()) muted_mouse_.reset();
  note_change();
}

bool TerminalState::flush_synchronized_update(base::Instant now) {
  std::optional<base::Instant> deadline = sync_deadline();
  if (!deadline || now < *deadline) return false;
  core_->parser.stop_sync(core_->term);
  note_change();
  return true;
}

bool TerminalState::resize(int columns, int rows) {
  if (!core_->term.resize(columns, rows)) return false;
  note_change();
  return true;
}

void TerminalState::swap_core(std::unique_ptr<TerminalCore>& core) {
  // The extra 1 makes the origin grow even if nothing has scrolled: when 500 lines have left the
  // first content, the next one starts at 501.
  line_base_ += core_->term.scrolled_lines() + 1;
  std::swap(core_, core);
  muted_mouse_.reset();
  // The count of scrolled lines seen so far belongs to the old content. Subtracted from a smaller
  // count of the new one, it would wrap to a huge number.
  rows_ = {};
  next_export();
  note_change();
}

TermMode TerminalState::mouse_modes() const {
  return term().mode() & (TermMode::MouseReports | TermMode::SgrMouse | TermMode::Utf8Mouse);
}

std::optional<ondrel_vt::SerializedScreen> TerminalState::serialize() const {
  return serialize_screen(core_->term, core_->parser, core_->shadow, core_->term.config().history);
}

// ---- The terminal ----

base::Result<std::unique_ptr<Terminal>> Terminal::create(int columns, int rows, int history_lines) {
  if (!Term::accepts_size(columns, rows)) {
    return base::fail(base::ErrorKind::InvalidData,
                      fmt::format("no terminal has {} columns and {} rows", columns, rows));
  }
  return std::unique_ptr<Terminal>(new Terminal(columns, rows, history_lines));
}

// The core keeps a reference to events_, which is declared before state_ and so is built first and
// destroyed last.
Terminal::Terminal(int columns, int rows, int history_lines)
    : history_lines_(history_lines),
      state_(std::make_unique<TerminalCore>(columns, rows, history_lines, events_)) {}

// The new core refers to this terminal's events, so it must not outlive the terminal.
std::unique_ptr<TerminalCore> Terminal::replay(int columns, int rows, std::string_view snapshot,
                                               base::Instant now) {
  if (!Term::accepts_size(columns, rows)) return nullptr;
  auto core = std::make_unique<TerminalCore>(columns, rows, history_lines_, events_);
  core->feed(snapshot, now, TerminalCore::Source::Snapshot);
  return core;
}

Terminal::Size Terminal::size() {
  Lock state = lock();
  return {state->term().columns(), state->term().lines()};
}

int Terminal::display_offset() {
  return lock()->term().grid().display_offset();
}

void Terminal::scroll_to_bottom() {
  Lock state = lock();
  state->term().scroll_display(-state->term().grid().display_offset());
}

bool Terminal::has_mode(TermMode mode) {
  // The lock is a temporary that is held until the whole expression is computed. One set bit of
  // those asked for is enough.
  return any(lock()->term().mode() & mode);
}

}  // namespace headless
