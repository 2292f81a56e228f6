// The client's own picture of a terminal. One thread feeds it with a pane's output;
// others paint it, scroll it and ask for its modes:
//
//   auto terminal = TRY(Terminal::create(80, 24));
//   terminal->lock()->feed_bytes("hello", clock.now());
//   if (terminal->bracketed_paste_mode()) ...
//
// It only mirrors: what programs ask of a terminal is answered by the brain's.
#pragma once
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>

#include "base/channel.h"  // base::Instant
#include "base/result.h"
#include "brindle_terminal/term.h"
#include "headless/terminal/fair_lock.h"
#include "headless/terminal/row_tracking.h"
#include "headless/terminal/terminal_events.h"
#include "ondrel_vt/pointer_shape.h"
#include "ondrel_vt/serialize_screen.h"
#include "ondrel_vt/shadow.h"
#include "parvex/processor.h"

namespace headless {

/// All that output has made of a terminal. Needs no lock until a terminal has it.
struct TerminalCore {
  /// The size must be one that `Term` accepts.
  TerminalCore(int columns, int rows, int history_lines, TerminalEvents& events);

  /// What a snapshot repeats is no news: of its notices only the pointer's count.
  enum class Source : uint8_t { Output, Snapshot };
  void feed(std::string_view bytes, base::Instant now, Source source = Source::Output);

  TerminalEvents& events;
  brindle_terminal::Term term;
  parvex::Processor parser;
  ondrel_vt::Shadow shadow;
  ondrel_vt::PointerStack pointers;
};

/// What a terminal's lock guards.
class TerminalState {
 public:
  explicit TerminalState(std::unique_ptr<TerminalCore> core);

  brindle_terminal::Term& term() { return core_->term; }
  const brindle_terminal::Term& term() const { return core_->term; }
  /// The mouse pointer that the program wants.
  ondrel_vt::PointerShape pointer() const;

  // ---- Changes ----

  /// A few kilobytes at a time, so that nobody waits long for the lock.
  void feed_bytes(std::string_view bytes, base::Instant now);
  /// Until when output is withheld, so that no half-drawn screen is seen; none while it isn't.
  std::optional<base::Instant> sync_deadline() const { return core_->parser.sync_deadline(); }
  /// Shows what is withheld, once the deadline has passed. Was there anything?
  bool flush_synchronized_update(base::Instant now);
  /// Changes nothing and returns false for a size that no terminal has.
  bool resize(int columns, int rows);
  /// Swaps the whole content: `core` gets the old one, to be destroyed without the lock.
  void swap_core(std::unique_ptr<TerminalCore>& core);

  /// The program gets no mouse reports until it asks for them anew.
  void mute_mouse() { muted_mouse_ = mouse_modes(); }
  bool is_mouse_muted() const { return muted_mouse_.has_value(); }

  // ---- Reading ----

  /// Different for each terminal of the process, and never 0.
  uint64_t id() const { return id_; }
  /// Counts the changes of any kind.
  uint64_t changes() const { return changes_; }
  /// Lines that left the top of the screen, ever: together with a line's place on the
  /// screen it tells lines apart, also across a change of the whole content.
  uint64_t line_origin() const { return line_base_ + term().scrolled_lines(); }
  /// An escape stream that draws the screen and its history on another terminal. None
  /// while output is withheld.
  std::optional<ondrel_vt::SerializedScreen> serialize() const;

  // For the exports.
  RowTracking& rows() { return rows_; }
  uint64_t last_export() const { return last_export_; }
  uint64_t next_export() { return ++last_export_; }

 private:
  brindle_terminal::TermMode mouse_modes() const;
  void note_change();

  std::unique_ptr<TerminalCore> core_;
  RowTracking rows_;
  const uint64_t id_;
  uint64_t changes_ = 0;
  uint64_t line_base_ = 0;
  uint64_t last_export_ = 0;
  std::optional<brindle_terminal::TermMode> muted_mouse_;
};

/// Any thread may use it. Whoever holds its lock must not call anything here.
class Terminal {
 public:
  /// What the client keeps of a pane's history.
  static constexpr int glass_history = 1000;

  /// Fails for a size that no terminal has.
  static base::Result<std::unique_ptr<Terminal>> create(int columns, int rows,
                                                        int history_lines = glass_history);

  class Lock {
   public:
    TerminalState* operator->() const { return &state_; }
    TerminalState& operator*() const { return state_; }

   private:
    friend class Terminal;
    Lock(FairLock& lock, TerminalState& state) : held_(lock), state_(state) {}

    std::unique_lock<FairLock> held_;
    TerminalState& state_;
  };
  /// Waits for its turn: at most for the one who has it and those who waited before.
  Lock lock() { return {lock_, state_}; }

  /// Makes the content that a snapshot describes; null for a size that no terminal has.
  std::unique_ptr<TerminalCore> replay(int columns, int rows, std::string_view snapshot,
                                       base::Instant now);

  TerminalEvents& events() { return events_; }

  struct Size {
    int columns = 0;
    int rows = 0;
    friend bool operator==(const Size&, const Size&) = default;
  };
  Size size();
  /// How many lines the view is scrolled back into the history.
  int display_offset();
  void scroll_to_bottom();
  bool bracketed_paste_mode() { return has_mode(brindle_terminal::TermMode::BracketedPaste); }
  bool app_cursor_mode() { return has_mode(brindle_terminal::TermMode::CursorKeys); }

 private:
  Terminal(int columns, int rows, int history_lines);
  bool has_mode(brindle_terminal::TermMode mode);

  const int history_lines_;
  TerminalEvents events_;
  FairLock lock_;
  TerminalState state_;
};

}  // namespace headless
