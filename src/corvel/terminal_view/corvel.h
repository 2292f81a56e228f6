// The terminal view of the main window: it shows one pane of a brain, and somebody works in it.
//
//   corvel_connection.cc   the workers that lead to brains, and what they tell
//   corvel_pane.cc         which pane is shown, and keeping up with its screen
//   corvel_input.cc        keys, text and pastes on their way to the pane
//   corvel_pointer.cc      selecting, copying and scrolling
//   corvel_resume.cc       the terminal that the next start comes back to
//   corvel_render.cc       what is seen
//
// Main thread only. Where there is nothing to show, or something went wrong, a message takes the
// whole view, and Enter opens a new terminal.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "corvel/backend/resume_binding.h"
#include "corvel/backend/session_event.h"
#include "corvel/backend/worker_event.h"
#include "corvel/backend/worker_handle.h"
#include "corvel/profile/profile_state.h"
#include "corvel/screen/bench_recorder.h"
#include "corvel/screen/cell_metrics.h"
#include "corvel/screen/key_match.h"
#include "corvel/screen/screen_view_state.h"
#include "corvel/screen/selection.h"
#include "corvel/screen/wheel.h"
#include "corvel/terminal_view/active_pane.h"
#include "corvel/terminal_view/open_request.h"
#include "corvel/terminal_view/pane_slots.h"
#include "corvel/terminal_view/screen_history.h"
#include "vantor/window/text_target.h"
#include "vantor/window/window.h"

namespace vantor {
class Div;
}

namespace corvel {

/// A terminal to come back to, and the worker that is on its way there already.
struct RememberedTerminal {
  ResumeBinding binding;
  WorkerHandle worker;
};

class Corvel {
 public:
  using Window = vantor::Window;
  using Context = vantor::EntityContext<Corvel>;

  struct Start {
    /// None where nothing can be kept.
    std::optional<std::string> config_dir;
    /// Null where this client may not keep what clients share.
    std::shared_ptr<ProfileState> profile;
    /// Without one the user is asked.
    std::optional<RememberedTerminal> remembered;
  };
  Corvel(Context& cx, Window& window, Start start);

  vantor::AnyElement render(Window& window, Context& cx);

  // ---- Typed text (vantor/window/text_target.h) ----

  std::optional<vantor::Utf16Selection> selection(Window& window, Context& cx);
  std::optional<vantor::Utf16Range> composition(Window& window, Context& cx);
  std::optional<std::string> text_for_range(vantor::Utf16Range range, Window& window, Context& cx);
  void insert_text(std::optional<vantor::Utf16Range> range, std::string_view text, Window& window,
                   Context& cx);
  void set_composition(std::optional<vantor::Utf16Range> range, std::string_view text,
                       std::optional<vantor::Utf16Range> selected, Window& window, Context& cx);
  void clear_composition(Window& window, Context& cx);
  std::optional<vantor::Bounds> composition_bounds(vantor::Utf16Range range,
                                                   const vantor::Bounds& element, Window& window,
                                                   Context& cx);
  std::optional<size_t> index_for_point(vantor::Point, Window&, Context&) { return {}; }

 private:
  // ---- Connections ----

  void open_pool_connection(PaneSlot& slot, Window& window, Context& cx);
  void follow_worker(PaneSlot& slot, WorkerHandle worker, Window& window, Context& cx);
  template <class Event>
  using Handler = void (Corvel::*)(PaneSlot&, Event, Window&, Context&);
  /// Hands each event to the view, for as long as the slot has its worker.
  template <class Event>
  vantor::TaskHandle<void> relay_events(PaneSlot& slot, base::Receiver<Event> events,
                                        Handler<Event> handler, Window& window, Context& cx);

  void apply_worker_event(PaneSlot& slot, WorkerEvent event, Window& window, Context& cx);
  void apply(PaneSlot& slot, WorkerEvent::Status status, Window& window, Context& cx);
  void apply(PaneSlot& slot, WorkerEvent::Attached attached, Window& window, Context& cx);
  void apply(PaneSlot& slot, WorkerEvent::Failed failed, Window& window, Context& cx);

  void on_event(PaneSlot& slot, SessionEvent event, Window& window, Context& cx);
  void apply(SessionEvent::TerminalOpened& opened, Window& window, Context& cx);
  void apply(SessionEvent::TerminalChanged&, Window& window, Context& cx);
  void apply(SessionEvent::PaneMetaChanged& changed, Window& window, Context& cx);
  void apply(SessionEvent::SessionsListed& listed, Window& window, Context& cx);
  void apply(SessionEvent::PaneFailed& failed, Window& window, Context& cx);
  void apply(SessionEvent::FocusNextWaiting& none, Window& window, Context& cx);
  void apply(SessionEvent::FocusWaitingPane& settled, Window& window, Context& cx);
  void stay_in_pane(std::optional<uint64_t> request, Context& cx);
  void apply(SessionEvent::ShowError& error, Window& window, Context& cx);
  /// Answers to what this view doesn't ask for.
  template <class Other>
  void apply(Other&, Window&, Context&) {}

  PaneSlot& current_slot() const { return *slots_.find(current_slot_); }
  /// False when nobody is there to carry it out.
  bool offer_command(FarCommand command);
  /// The same, and the user is told.
  bool send_pane_command(FarCommand command, Context& cx);

  // ---- The pane that is shown ----

  bool accepts(const ActivePane& pane, std::optional<uint64_t> request) const;
  void attach_to_pane(ActivePane pane, Window& window, Context& cx);
  void set_pane_title(Window& window);
  enum class Sync { IfChanged, Always };
  void sync_screen_from_terminal(Sync when, Context& cx);
  void tell_pane_that_it_was_seen();
  void claim_size();
  bool shows_terminal() const { return active_ && !notice_; }
  bool can_use_terminal() const;

  // ---- Messages ----

  /// Takes the place of the terminal.
  void show_notice(std::string text, Context& cx);
  void go_back_to_terminal(Window& window, Context& cx);
  void open_new_terminal(Window& window, Context& cx);
  void cancel_connection(Window& window, Context& cx);
  void leave_connection(std::string text, Context& cx);

  // ---- Input ----

  void on_key_down(const vantor::KeyPress& press, Window& window, Context& cx);
  void on_key_up(const vantor::KeyRelease& release, Window& window, Context& cx);
  void on_message_key(const vantor::KeyPress& press, Window& window, Context& cx);
  /// Empty for a key that types text.
  std::string bytes_for(const PressedKey& key) const;
  bool handle_shortcut(const vantor::KeyPress& press, Window& window, Context& cx);
  bool paste_from_clipboard(const vantor::KeyPress& press, Context& cx);
  /// What the user does, in its order: it waits for a pane that is about to be shown.
  void take_input(InputItem item, Context& cx);
  void carry_out(InputItem item, Context& cx);
  void replay_queued_input(Context& cx);
  void on_text_input(std::string bytes, Context& cx);
  void activation_changed(Window& window, Context& cx);

  // ---- The pointer ----

  void on_press(const vantor::ButtonPress& press, Window& window, Context& cx);
  void on_move(const vantor::PointerMove& move, Window& window, Context& cx);
  void on_release(const vantor::ButtonRelease& release, Window& window, Context& cx);
  void on_wheel(const vantor::WheelScroll& wheel, Window& window, Context& cx);
  void copy_selection_shortcut(Context& cx);
  /// With the gesture that makes it. Returns whether there was anything.
  bool discard_selection();

  // ---- The remembered terminal ----

  void begin_resume(RememberedTerminal remembered, Window& window, Context& cx);
  void fail_resume(Context& cx);
  bool can_reconnect() const;
  void reconnect(Window& window, Context& cx);
  bool has_to_remember() const;
  void remember_active_terminal(Context& cx);
  /// What the next start opens. True when there is nowhere to save it.
  bool save_last_active(const headless::LastActive& what);

  // ---- Rendering ----

  void size_grid(Window& window, Context& cx);
  vantor::AnyElement render_terminal(Window& window, Context& cx);
  void listen_to_pointer(vantor::Div& root, Context& cx);
  vantor::AnyElement render_screen(Context& cx) const;
  vantor::AnyElement render_composition(const Window& window) const;
  /// None where no caret is seen.
  std::optional<vantor::Bounds> caret_cell() const;
  vantor::AnyElement render_waiting(std::string_view text, Window& window, Context& cx);
  vantor::AnyElement render_notice(Window& window, Context& cx);
  /// After a frame that showed the pane.
  void note_painted(Context& cx);
  bool has_to_note_painted() const;

  const std::optional<std::string> config_dir_;
  const std::shared_ptr<ProfileState> profile_;
  const vantor::FocusHandle focus_;
  vantor::Subscription activation_;
  vantor::Subscription appearance_;

  PaneSlots slots_;
  SlotId current_slot_ = SlotId::None;

  std::optional<ActivePane> active_;
  std::shared_ptr<ScreenViewState> view_ = std::make_shared<ScreenViewState>();
  ScreenHistory history_;
  /// The pane's changes are in the next frame: it need not tell of more before that.
  bool seen_by_next_frame_ = false;

  std::optional<std::string> notice_;
  OpenRequest open_request_;

  CellMetrics metrics_;
  /// As the connection's worker knows it.
  std::optional<headless::PaneSize> sent_size_;

  // Input.
  std::string composition_;
  PasteLatch paste_latch_;
  /// Has answered a message and is still held: what it repeats is for nobody.
  std::string answered_with_;
  /// When a key was last pressed that was meant for a terminal.
  vantor::Instant typed_at_;
  std::optional<SelectionGesture> gesture_;
  WheelRemainder wheel_;

  /// Null outside of the test stand.
  const std::unique_ptr<BenchRecorder> recorder_;

  // The remembered terminal.
  std::optional<ResumeBinding> pending_resume_;
  vantor::TaskHandle<void> resume_deadline_;
  struct Remembered {
    ActivePaneKey pane;
    ResumeBinding terminal;
  };
  std::optional<Remembered> remembered_;
};

}  // namespace corvel
