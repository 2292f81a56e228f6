// The client's mirror of one of a brain's panes: a terminal that the pane's stream feeds,
// and what its view wants to know about the pane besides.
//
//   auto wake = std::make_shared<WakeSignal>(post_to_main_thread);
//   auto pane = std::make_shared<GlassPane>(identity, 80, 24, wake);
//   open_pane(host, pane, ...);          // output arrives on the connection's threads
//   pane->start_publishing();            // from now on the view is woken
//
// A woken view looks like this:
//
//   pane->note_seen();
//   auto changes = pane->take_changes();
//   auto changed = export_screen(*pane->terminal().lock(), content);
//   wake->fire(WakeSignal::Side::View);
#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "headless/mux/glass_clock.h"
#include "headless/mux/pane_mirror.h"
#include "headless/mux/terminal_target.h"
#include "headless/terminal/terminal.h"
#include "headless/terminal/terminal_text.h"
#include "headless/terminal/wake_signal.h"

namespace headless {

struct PaneIdentity {
  TerminalBackend backend;
  std::string pane_id;
  /// Tells one attachment of the pane from the next.
  uint64_t epoch = 0;
};

/// Something that was not typed.
struct PaneInputError {
  std::string reason;
  /// How much the brain takes at once, if that was the reason; else 0.
  uint32_t limit = 0;

  std::string text() const;
};

/// What happened to a pane since its view last looked.
struct PaneChanges {
  std::vector<PaneInputError> errors;
  /// The newest text of rows that changed, the last change at the end.
  std::vector<ChangedRow> rows;
  /// How much output came.
  uint64_t bytes = 0;
  /// The whole screen was replaced.
  bool replayed = false;
  bool input_pause_changed = false;
};

/// How far the pane's stream has got. Offsets count what the pane has ever written.
struct StreamProgress {
  uint64_t received = 0;  // where the newest output began
  uint64_t applied = 0;   // up to here it is on the terminal
  uint64_t bytes = 0;     // of output, applied by this mirror
  uint32_t snapshots = 0;
  uint32_t resize_gen = 0;
  uint64_t input_typed = 0;     // number of the last input that the brain confirmed
  uint64_t input_answered = 0;  // the same, but what it caused has arrived too
  uint64_t input_offset = 0;    // bytes that the pane has ever been given to read
};

/// Fed by one stream in its life. Any thread may use it: the terminal's lock and the pane's
/// own are never held together.
class GlassPane final : public PaneMirror,
                        public GlassClock::Sleeper,
                        public std::enable_shared_from_this<GlassPane> {
 public:
  /// A size that no terminal has becomes 80 by 24.
  GlassPane(PaneIdentity identity, int columns, int rows, std::shared_ptr<WakeSignal> wake,
            GlassClock& clock = glass_clock());

  const PaneIdentity& identity() const { return identity_; }
  Terminal& terminal() const { return *terminal_; }

  // ---- State ----

  /// The stream to type into; none before the pane's first output and after its end.
  std::optional<uint32_t> attached_stream() const;
  /// True while the brain is replaced and the pane waits for the new one.
  bool is_input_paused() const { return input_paused_; }
  /// Why the pane is over; none while it isn't.
  std::optional<std::string> end_text() const;
  StreamProgress progress() const;
  uint64_t bytes_received() const { return progress().bytes; }

  /// Call it before output that was paused is asked for again, from the offset returned:
  /// what comes twice is then left out.
  uint64_t begin_resume();
  /// The pane is alive and has all that it missed.
  bool resume_reached() const;

  // ---- For the view ----

  /// Wakes the view from now on, and tells those who listen to the pane. They hear it under
  /// the terminal's lock, so a listener's waker must not use the terminal.
  void start_publishing();
  /// The view looks at the pane: it is woken at once for half a second, and later on at
  /// most four times a second.
  void note_seen() { last_seen_ = clock_.now(); }
  void clear_last_seen() { last_seen_ = base::Instant(); }
  /// None when nothing has changed since the last call.
  std::optional<PaneChanges> take_changes();
  /// Also gather the text of changed rows.
  void want_rows(bool wanted) { rows_wanted_ = wanted; }

  // ---- Called by the pane's stream ----

  void set_stream(std::weak_ptr<MuxConnection> connection, uint32_t stream) override;
  void apply_output(const mux_proto::Message& message) override;
  void set_end(const std::string& reason) override;
  void set_input_paused(bool paused) override;

  // ---- Called by the clock ----

  void wake_up() override;

 private:
  /// What feeding left behind.
  struct Fed {
    brindle_terminal::Point cursor;
    std::optional<base::Instant> sync_deadline;
    /// An update that was withheld before is on the screen now.
    bool shows_update = false;
  };
  struct State {
    std::weak_ptr<MuxConnection> connection;
    uint32_t stream = 0;
    bool attached = false;
    std::optional<std::string> end;
    bool end_published = false;

    StreamProgress progress;
    bool resuming = false;
    PaneChanges changes;

    uint32_t unreturned = 0;  // credit that isn't worth a frame yet
    uint32_t deferred = 0;    // credit that waits for typing to end

    std::optional<base::Instant> last_wake;
    bool wake_deferred = false;
    std::optional<base::Instant> last_rows;
    /// The view is woken once more when a cursor that moved has come to rest.
    std::optional<base::Instant> cursor_moved;
    std::optional<brindle_terminal::Point> rested_cursor;
  };

  /// A cursor that moved has come to rest, and rows that changed are gathered again.
  static constexpr std::chrono::microseconds rest_time{4200};

  // output_pump.cc
  void take(const mux_proto::Output& output);
  void take(const mux_proto::Snapshot& snapshot);
  void take(const mux_proto::Resized& resized);
  void take(const mux_proto::InputAck& ack);
  void take(const mux_proto::InputDropped& dropped);
  void take(const mux_proto::StreamEnd& end);
  std::string_view skip_known(const mux_proto::Output& output);
  std::optional<Fed> feed(std::string_view bytes, base::Instant now);
  static Fed look_at(const TerminalState& terminal);
  bool gather_rows(base::Instant now, bool urgent);

  void schedule(base::Instant when) { clock_.schedule(weak_from_this(), when); }
  void note_change(base::Instant now, bool urgent);
  void grant_credit(uint32_t bytes);

  // Under the terminal's lock, so that listeners hear of changes in their order.
  void publish_output(const TerminalState& terminal, std::string_view bytes, bool flushed);
  void publish_screen(const TerminalState& terminal, bool force);
  void publish_end();

  const PaneIdentity identity_;
  const std::shared_ptr<WakeSignal> wake_;
  GlassClock& clock_;
  const std::unique_ptr<Terminal> terminal_;

  std::atomic<bool> changed_ = false;
  std::atomic<bool> publishing_ = false;
  std::atomic<bool> input_paused_ = false;
  std::atomic<bool> rows_wanted_ = false;
  std::atomic<bool> screen_pending_ = false;
  std::atomic<base::Instant> last_seen_{};

  mutable std::mutex lock_;
  State state_;
};

}  // namespace headless
