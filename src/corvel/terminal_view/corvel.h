// The terminal view of the main window: it shows one pane of a brain, and somebody works in it.
//
// The view joins parts that own their state, each with its own header:
//
//   connections.h        the workers that lead to brains, and the way of commands to them
//   shown_pane.h         the pane that is shown, and its screen
//   terminal_memory.h    the terminal that the next start comes back to
//   open_request.h       what is typed while another pane is on its way
//   openable_items.h     links and files on the screen
//   layer.h              what lies in front of the terminal, and has keys, text and pointer
//
// How they play together:
//
//   corvel_connection.cc   what workers and their sessions tell
//   corvel_pane.cc         showing a pane, and messages in its place
//   corvel_resume.cc       coming back to a terminal
//   corvel_input.cc        keys, text and pastes on their way to the pane
//   corvel_paste.cc        what the clipboard holds, on its way there
//   corvel_drop.cc         files that are dragged over it
//   corvel_pointer.cc      selecting, copying and scrolling
//   corvel_links.cc        opening links and files
//   corvel_jump.cc         finding a pane by typing
//   corvel_questions.cc    asking the user
//   corvel_render.cc       what is seen
//
// Main thread only.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/backend/resume_binding.h"
#include "corvel/backend/session_event.h"
#include "corvel/backend/worker_event.h"
#include "corvel/backend/worker_handle.h"
#include "corvel/file_drop/file_drop.h"
#include "corvel/profile/profile_state.h"
#include "corvel/screen/bench_recorder.h"
#include "corvel/screen/cell_metrics.h"
#include "corvel/screen/key_match.h"
#include "corvel/screen/selection.h"
#include "corvel/screen/wheel.h"
#include "corvel/terminal_view/composition.h"
#include "corvel/terminal_view/connections.h"
#include "corvel/terminal_view/jump_layer.h"
#include "corvel/terminal_view/message_layer.h"
#include "corvel/terminal_view/notices.h"
#include "corvel/terminal_view/open_request.h"
#include "corvel/terminal_view/openable_items.h"
#include "corvel/terminal_view/shown_pane.h"
#include "corvel/terminal_view/terminal_memory.h"
#include "vantor/window/text_target.h"
#include "vantor/window/window.h"

namespace vantor {
class Div;
struct PromptRequest;
}  // namespace vantor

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
    /// Without one, paths on the screen are plain text.
    FileViewer open_file = {};
  };
  Corvel(Context& cx, Window& window, Start start);

  vantor::AnyElement render(Window& window, Context& cx);

  // ---- For the layers and other parts ----

  const ShownPane& shown() const { return shown_; }
  const CellMetrics& metrics() const { return metrics_; }
  /// The topmost layer; null where the terminal is in front.
  Layer* front() const;
  /// Whether what is typed reaches a program now.
  bool can_use_terminal() const;
  /// Whether what is typed is kept for a pane that is on its way.
  bool awaits_pane() const { return request_.is_pending(); }

  /// What the user does, in its order: it waits for a pane that is about to be shown.
  void take_input(InputItem item, Context& cx);
  /// Asks the session. False when nobody is there to carry it out, which the user is told. The
  /// command is then left as it was.
  bool send(FarCommand&& command, Context& cx);

  /// A short text for two seconds.
  void flash_notice(std::string text, Context& cx);
  /// Takes the place of the terminal, and ends what was under way there.
  void show_message(std::string text, Context& cx);
  /// Also says that something typed may be lost, if it would be.
  std::string with_lost_input(std::string text) const;
  void open_new_terminal(Window& window, Context& cx);
  bool can_go_back() const;
  void go_back_to_terminal(Window& window, Context& cx);
  void cancel_connection(Window& window, Context& cx);

  /// Takes the place of the one that is shown, once it is there.
  void open_pane(std::string pane_id, Context& cx);
  /// No tab can be paused yet.
  bool is_paused(const JumpEntry&) const { return false; }
  /// What an input method is still composing.
  const std::string& composed_text() const { return composition_.text(); }
  /// The text that this key pastes, which may be none at all. Nothing for every other key.
  std::optional<std::string> take_paste(const vantor::KeyPress& press, Context& cx);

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
  // ---- What a worker tells until its session runs ----

  void open_connection(PaneSlot& slot, Window& window, Context& cx);
  void follow_worker(PaneSlot& slot, WorkerHandle worker, Window& window, Context& cx);
  /// Hands each event to an operation, for as long as the slot has its worker.
  template <class Event>
  vantor::TaskHandle<void> relay_events(const PaneSlot& slot, base::Receiver<Event> events,
                                        void (Corvel::*take)(PaneSlot&, Event, Window&, Context&),
                                        Window& window, Context& cx);

  void on_worker_event(PaneSlot& slot, WorkerEvent event, Window& window, Context& cx);
  void apply(PaneSlot& slot, WorkerEvent::Status status, Window& window, Context& cx);
  void apply(PaneSlot& slot, WorkerEvent::Attached attached, Window& window, Context& cx);
  void apply(PaneSlot& slot, WorkerEvent::Failed failed, Window& window, Context& cx);
  std::vector<InputItem> typed_too_late(const base::Receiver<FarCommand>& commands) const;

  // ---- What a running session tells ----

  void on_event(PaneSlot& slot, SessionEvent event, Window& window, Context& cx);

  void apply(SessionEvent::TerminalOpened& opened, Window& window, Context& cx);
  void apply(SessionEvent::TerminalChanged& changed, Window& window, Context& cx);
  void apply(SessionEvent::PaneMetaChanged& changed, Window& window, Context& cx);
  void apply(SessionEvent::PaneFailed& failed, Window& window, Context& cx);
  void apply(SessionEvent::FocusNextWaiting& none, Window& window, Context& cx);
  void apply(SessionEvent::FocusWaitingPane& settled, Window& window, Context& cx);
  void apply(SessionEvent::ShowError& error, Window& window, Context& cx);
  /// The list itself has no place yet.
  void apply(SessionEvent::SessionsListed& listed, Window& window, Context& cx);
  void apply(SessionEvent::JumpListChanged& changed, Window& window, Context& cx);
  void apply(SessionEvent::PermissionRequested& asked, Window& window, Context& cx);

  // Answers to what this view doesn't ask for yet. Whoever asks takes the line away.

  // Pausing a tab.
  void apply(SessionEvent::PauseToggled&, Window&, Context&) {}
  // All sessions, for whoever sends FarCommand::Refresh.
  void apply(SessionEvent::SessionSnapshot&, Window&, Context&) {}
  // Changing the session's tree.
  void apply(SessionEvent::TreeFormDone&, Window&, Context&) {}

  // ---- The pane that is shown ----

  bool accepts(const ActivePane& pane, std::optional<uint64_t> request) const;
  void attach_to_pane(ActivePane pane, Window& window, Context& cx);
  void stay_in_pane(std::optional<uint64_t> request, Context& cx);
  void sync_screen_from_terminal(ShownPane::Look when, Context& cx);
  void claim_size();
  void close_layers();
  /// In place of the terminal. What waits for a pane goes on waiting.
  void put_message(std::string text, Context& cx);
  void leave_connection(std::string text, Context& cx);

  // ---- Coming back to a terminal ----

  void begin_resume(RememberedTerminal remembered, Window& window, Context& cx);
  void fail_resume(Context& cx);
  /// The connection broke, and the terminal may run on without it.
  bool can_reconnect() const;
  void reconnect(Window& window, Context& cx);
  void remember_painted_terminal(Context& cx);

  // ---- Input ----

  void on_key_down(const vantor::KeyPress& press, Window& window, Context& cx);
  void on_key_up(const vantor::KeyRelease& release, Window& window, Context& cx);
  /// Empty for a key that types text.
  std::string bytes_for(const PressedKey& key) const;
  bool handle_shortcut(const vantor::KeyPress& press, Window& window, Context& cx);
  void switch_pane(const vantor::KeyPress& press, Window& window, Context& cx);
  void go_to_waiting_pane(const vantor::KeyPress& press, Window& window, Context& cx);
  void zoom(const vantor::KeyPress& press, Window& window, Context& cx);
  void copy_selection(const vantor::KeyPress& press, Window& window, Context& cx);
  void find_pane(const vantor::KeyPress& press, Window& window, Context& cx);
  bool paste_from_clipboard(const vantor::KeyPress& press, Context& cx);
  void paste_picture(uint32_t clipboard_number, Context& cx);
  void insert_picture(std::shared_ptr<PicturePaste> picture, Context& cx);
  /// With a text for the user where its path wasn't typed.
  void finish_picture(const PicturePaste& picture, std::optional<std::string> problem, Context& cx);
  /// Ends one that is meant for another pane than the one in front of the user.
  void check_picture();
  void give_up_picture();
  void carry_out(InputItem item, Context& cx);
  void replay_queued_input(Context& cx);
  void type_into_pane(std::string bytes, Context& cx);
  void keep_for_return(InputItem item, Context& cx);
  void activation_changed(Window& window, Context& cx);

  // ---- The pointer ----

  void on_press(const vantor::ButtonPress& press, Window& window, Context& cx);
  void on_move(const vantor::PointerMove& move, Window& window, Context& cx);
  void on_release(const vantor::ButtonRelease& release, Window& window, Context& cx);
  void on_wheel(const vantor::WheelScroll& wheel, Window& window, Context& cx);
  /// With the gesture that makes it. Returns whether there was anything.
  bool discard_selection();
  void scroll_to_live_end(Context& cx);
  /// Whether the pointer may act on the screen.
  bool can_select() const;

  // ---- Files that are dragged over the terminal ----

  std::optional<SpaceDropTarget> drop_target() const;
  DropAim aim_drop(const vantor::ExternalPaths& files, vantor::Point place) const;
  /// False where something else moves.
  bool drag_files(vantor::Point place, Context& cx);
  void drop_files(const vantor::ExternalPaths& files, Window& window, Context& cx);
  void follow_copy(uint64_t copy, base::Receiver<DropNews> news, Context& cx);
  /// False where nobody wants more news of this copy.
  bool tell(uint64_t copy, const DropNews& news, Context& cx);
  void expire_drop_text(uint64_t number, Context& cx);
  void check_drop(Context& cx);
  void reset_transient_overlays(Context& cx);
  /// Whether the key was meant for a drag or a copy. Every key ends them.
  bool answer_drop(const vantor::KeyPress& press, Context& cx);
  std::optional<DropHint> drop_hint(const Window& window) const;

  // ---- Links and files on the screen ----

  /// Returns whether it's another one than before.
  bool mark_item_under_pointer(const Window& window);
  void open(OpenItem pressed, Window& window, Context& cx);
  void check_paths(Context& cx);

  // ---- The list of panes ----

  void open_jump_list(Context& cx);
  /// Those of the brain whose pane is shown.
  std::set<std::string> favorite_panes() const;

  // ---- Questions ----

  /// Not called where the view ends before there is an answer.
  using Answered = std::move_only_function<void(bool is_yes, Corvel&, Context&)>;
  void ask(vantor::PromptRequest question, Answered answered, Window& window, Context& cx);
  void ask_about_link(OpenItem pressed, AskAboutLink question, Window& window, Context& cx);

  // ---- Rendering ----

  vantor::AnyElement render_notice(Window& window) const;

  void name_window(Window& window);
  void size_grid(Window& window, Context& cx);
  void render_terminal(vantor::Div& root, Window& window, Context& cx);
  void listen_to_pointer(vantor::Div& root, Context& cx);
  vantor::AnyElement render_screen(Window& window, Context& cx) const;
  vantor::AnyElement render_composition(const Window& window) const;
  /// None where no caret is seen.
  std::optional<vantor::Bounds> caret_cell() const;
  /// The user sees what the pane's program says now.
  bool is_looked_at(const Window& window) const;
  /// After a frame that showed the pane.
  void note_painted(bool answers_call, Context& cx);

  const std::optional<std::string> config_dir_;
  const vantor::FocusHandle focus_;
  vantor::Subscription activation_;
  vantor::Subscription appearance_;

  Connections connections_;
  ShownPane shown_;
  TerminalMemory memory_;
  vantor::TaskHandle<void> resume_deadline_;
  /// A message that waits for an answer from the disk.
  vantor::TaskHandle<void> exit_saved_;

  // Layers.
  MessageLayer message_;
  JumpLayer jump_{connections_};
  /// All of them, the topmost first.
  const std::vector<Layer*> layers_{
      &message_,
      &jump_,
  };
  bool is_permission_asked_ = false;

  // Input.
  Composition composition_;
  PasteLatch paste_latch_;
  OpenRequest request_;
  std::optional<SelectionGesture> gesture_;
  OpenableItems items_;
  FileDrop drop_;
  WheelRemainder wheel_;

  Notices notices_;
  CellMetrics metrics_;
  /// The terminal that the window's title names, and where it is.
  struct Title {
    std::string source;
    std::string pane;
  };
  Title title_;

  /// Null outside of the test stand.
  const std::unique_ptr<BenchRecorder> recorder_;
};

}  // namespace corvel
