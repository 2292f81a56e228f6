// The terminal view of the main window. It shows one pane, a terminal that runs in a brain (a
// multiplexer server), and the user works in it.
//
// The view joins parts that own their state, each with its own header:
//
//   connections.h        the workers that lead to brains, and the way of commands to them
//   shown_pane.h         the pane that is shown, its screen, and what has become of it
//   terminal_memory.h    the terminal that the next start comes back to, and the way back now
//   next_terminal.h      which terminal comes next, and asking for it
//   typing/typing.h      whom the keys are for, and what waits for a pane that is on its way
//   terminal_pointer.h   selecting, scrolling, and links and files on the screen
//   pauses.h             the tabs that the user has paused
//   machines_behind.h    the machines that the server leads to
//   palette_layer.h      all sessions, and how the client looks
//   palette_news.h       what the palette is told of the window
//   status_news.h        what the status bar is told of it
//   layer.h              what lies in front of the terminal, and has keys, text and pointer
//   aim.h                which row of a list a click was for, while rows come and go
//   errand.h             what is under way for the terminal, and ends when something else is there:
//                        pictures, dictation, files that are dragged over it
//
// How they play together:
//
//   corvel_connection.cc   what workers and their sessions tell
//   corvel_pane.cc         showing a pane, and messages in its place
//   corvel_resume.cc       coming back to a terminal
//   corvel_input.cc        keys, text and pastes on their way to the pane
//   corvel_paste.cc        what the clipboard holds, on its way there
//   corvel_pointer.cc      what the pointer does there, and leads to
//   corvel_jump.cc         finding a pane by typing
//   corvel_palette.cc      the session palette
//   corvel_servers.cc      several connections
//   corvel_questions.cc    asking the user
//   corvel_pause.cc        pausing tabs
//   corvel_status.cc       what the chips of the status bar do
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
#include "corvel/chrome/window_frame.h"
#include "corvel/connect/restore_worker.h"
#include "corvel/profile/profile_state.h"
#include "corvel/screen/bench_recorder.h"
#include "corvel/screen/cell_metrics.h"
#include "corvel/screen/key_match.h"
#include "corvel/servers/server_choice.h"
#include "corvel/settings/followed_settings.h"
#include "corvel/terminal_view/composition.h"
#include "corvel/terminal_view/connections.h"
#include "corvel/terminal_view/dictation_errand.h"
#include "corvel/terminal_view/drop_errand.h"
#include "corvel/terminal_view/jump_layer.h"
#include "corvel/terminal_view/machines_behind.h"
#include "corvel/terminal_view/message_layer.h"
#include "corvel/terminal_view/next_terminal.h"
#include "corvel/terminal_view/palette_layer.h"
#include "corvel/terminal_view/palette_news.h"
#include "corvel/terminal_view/pauses.h"
#include "corvel/terminal_view/picture_errand.h"
#include "corvel/terminal_view/shown_pane.h"
#include "corvel/terminal_view/status_news.h"
#include "corvel/terminal_view/terminal_memory.h"
#include "corvel/terminal_view/terminal_pointer.h"
#include "corvel/typing/typing.h"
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
    /// The folder with the client's settings; none where nothing can be kept.
    std::optional<std::string> config_dir;
    /// Keeps what the next start has to know, such as the terminal to open. Null where that is
    /// impossible.
    std::shared_ptr<ProfileState> profile;
    std::optional<RememberedTerminal> remembered;
    /// Shows files. Without it, paths on the screen are plain text.
    FileViewer open_file = {};
    OpenWorker open_worker = corvel::open_worker;
    /// Starts the worker that brings back a terminal whose connection broke.
    RestoreWorker restore_worker = spawn_restore_worker;
    /// Where dictation turns speech into text.
    SpeechService speech = {};
    /// Carries out what the settings ask of headless servers, which the user owns.
    HeadlessJobs headless = {};
    /// The server to open where no terminal is remembered.
    ServerChoice server = headless::PoolEntry{headless::LocalMux(), {}};
    /// The user goes back to the list of servers. The text says why, where that has to be said.
    base::Sender<std::string> leave;
    /// Set where the user goes on from a server to a machine behind it: this view is for that
    /// machine.
    std::optional<MachineVisit> visit = {};
    /// Asks the window for another view: of a machine behind the server, or the one before. Where
    /// this is missing, no machines are offered.
    base::Sender<ViewStep> steps = {};
  };
  Corvel(Context& cx, Window& window, Start start);

  vantor::AnyElement render(Window& window, Context& cx);

  // ---- For the layers and other parts ----

  const ShownPane& shown() const { return shown_; }
  const CellMetrics& metrics() const { return metrics_; }
  /// The topmost layer; null where the terminal is in front.
  Layer* front() const;
  /// Whether what is typed reaches a program now.
  bool can_type_into_pane() const;
  /// Whether a picture or files can be put into the terminal: nothing lies over it, not even the
  /// title panel.
  bool is_uncovered() const { return can_type_into_pane() && !shelf_.is_shown(); }
  /// Whether the pointer may act on the screen.
  bool can_select() const;
  bool has_focus(const Window& window) const { return window.is_focused(focus_); }
  /// The program has got a text without a key, such as a dictated phrase or the path of a picture.
  /// If its tab was paused, it's resumed, and the newest lines are shown.
  void show_typed_text(Context& cx);
  /// Carries out what was typed while the terminal, or a picture for it, was on its way.
  void replay_queued_input(Context& cx);
  const Typing& typing() const { return typing_; }

  /// Sends a command to the current connection's worker. False where nobody takes it: the user is
  /// told, here or soon by the worker, and the command is left as it was.
  bool send(FarCommand&& command, Context& cx);

  /// Whether the user has paused the tab of this pane, which is one of the current connection.
  bool is_paused(const ProjectedRow& pane) const;
  /// What the user has chosen for sessions, such as favourite panes.
  const SessionSettings& session_settings() const { return settings_.now(); }
  /// Tells the user something in the status bar, for two seconds.
  void flash_notice(std::string text, Context& cx) { status_.flash(std::move(text), cx); }
  /// Something typed won't arrive, and the user reads why.
  void lose_input(std::string why, Context& cx);
  /// The same for any pane: the user reads so once they are there.
  void lose_input_in(const PaneKey& pane, std::string why, Context& cx);

  /// Something can't be done. The palette opens with the reason and with where else to go, and a
  /// terminal that was on its way is given up. Where the connection to a server is `lost`, the text
  /// stays until that is back.
  void show_error(std::string text, Context& cx, Typing::By list = Typing::By::List,
                  SlotId lost = SlotId::None);
  void open_new_terminal(Window& window, Context& cx);
  bool can_go_back() const { return way_back() != WayBack::None; }
  void go_back_to_terminal(Window& window, Context& cx);
  void cancel_connection(Window& window, Context& cx);
  /// The user is back from a machine, behind whose view this one has waited.
  void come_back(std::string notice, Window& window, Context& cx);

  /// What the user calls servers.
  void set_names(ConnectionNames names, Context& cx);

  /// The user has chosen this pane in a list. It takes the place of the one that is shown, once it
  /// is there.
  void go_to_pane(ServerPane pane, Window& window, Context& cx);
  bool is_paused(const JumpEntry& entry) const;
  /// Opens the palette with the sessions.
  void open_palette(Window& window, Context& cx);
  /// Opens the palette with the page that was shown last.
  void open_settings(Window& window, Context& cx);
  // What the palette asks of terminals.
  void apply(PaletteEffect::Send& effect, Window& window, Context& cx);
  void apply(PaletteEffect::OpenPane& effect, Window& window, Context& cx);
  void apply(PaletteEffect::Command& command, Window& window, Context& cx);
  /// The user has added a machine to the pool, whose servers the client connects to by itself, or
  /// has taken one out.
  void follow_pool(Window& window, Context& cx);
  PaletteLayer& palette() { return palette_; }
  /// The user has clicked on what lies in front of the terminal, so they have looked at it. Where
  /// it has only just come, they may have meant the terminal, or only the window.
  void note_click(vantor::Instant now) {
    if (!typing_.is_unread(now)) typing_.turn();
  }
  MachinesBehind& machines() { return machines_; }
  /// What an input method is still composing.
  const std::string& composed_text() const { return composition_.text(); }
  /// The text that this key pastes into a list, empty where there is none. Nothing for a key that
  /// doesn't paste.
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

  void open_server(ServerChoice server, Window& window, Context& cx);
  void open_connection(PaneSlot& slot, Window& window, Context& cx);
  void follow_worker(PaneSlot& slot, WorkerHandle worker, Window& window, Context& cx);
  /// Calls `take` with each event of the slot's worker, until the slot lets go of that worker.
  template <class Event>
  vantor::TaskHandle<void> relay_events(const PaneSlot& slot, base::Receiver<Event> events,
                                        void (Corvel::*take)(PaneSlot&, Event, Window&, Context&),
                                        Window& window, Context& cx);

  void on_worker_event(PaneSlot& slot, WorkerEvent event, Window& window, Context& cx);
  void apply(PaneSlot& slot, WorkerEvent::Status status, Window& window, Context& cx);
  void apply(PaneSlot& slot, WorkerEvent::Attached attached, Window& window, Context& cx);
  void apply(PaneSlot& slot, WorkerEvent::Failed failed, Window& window, Context& cx);
  bool comes_back_upgraded(Window& window, Context& cx);
  void give_up_choice(std::string why, Context& cx);
  /// Once for each loss, where the user looks.
  void tell_lost_input(Context& cx);
  /// What the slot's broken connection never carried out waits for its pane, or is lost. With
  /// `was_shown` the shown terminal was one of that connection.
  void take_back_typed(const PaneSlot& slot, bool was_shown,
                       const base::Receiver<FarCommand>& commands, Context& cx);

  // ---- What a running session tells ----

  void on_event(PaneSlot& slot, SessionEvent event, Window& window, Context& cx);

  void apply(SessionEvent::TerminalOpened& opened, Window& window, Context& cx);
  void apply(SessionEvent::TerminalChanged& changed, Window& window, Context& cx);
  void apply(SessionEvent::PaneMetaChanged& changed, Window& window, Context& cx);
  void apply(SessionEvent::PaneFailed& failed, Window& window, Context& cx);
  void apply(SessionEvent::FocusNextWaiting& none, Window& window, Context& cx);
  void apply(SessionEvent::FocusWaitingPane& settled, Window& window, Context& cx);
  void apply(SessionEvent::ShowError& error, Window& window, Context& cx);
  void apply(SessionEvent::SessionsListed& listed, Window& window, Context& cx);
  void apply(SessionEvent::TreeFormDone& done, Window& window, Context& cx);
  // on_event() has handled these by then, whichever connection they came from.
  void apply(SessionEvent::SessionSnapshot&, Window&, Context&) {}
  void apply(SessionEvent::PauseToggled&, Window&, Context&) {}
  void apply(SessionEvent::JumpListChanged& changed, Window& window, Context& cx);
  void apply(SessionEvent::PermissionRequested& asked, Window& window, Context& cx);

  // ---- The pane that is shown ----

  bool accepts(const ActivePane& pane, std::optional<uint64_t> request) const;
  void attach_to_pane(ActivePane pane, Window& window, Context& cx);
  /// The user has asked for a pane that waits for them, and reads why they stay where they are.
  void give_up_search(uint64_t request, std::string notice, Window& window, Context& cx);
  void sync_screen_from_terminal(ShownPane::Look when, Context& cx);
  void claim_size();
  void close_layers();
  SeenRows rows_in_front() const { return front() ? front()->rows() : SeenRows(); }
  /// Shows a message in place of the terminal, whose server is gone. What was typed for the
  /// terminal goes on waiting.
  void put_message(std::string text, Context& cx);
  /// Opens the palette unasked. Whoever types gets no key into it before a pause.
  void open_palette_by_itself(Typing::By list, Window& window, Context& cx);
  void open_list_of_server(Window& window, Context& cx);
  void forget_terminal();
  void leave_connection(std::string text);
  void leave_for_servers(Context& cx);

  // ---- Coming back to a terminal ----

  /// `list_instead` is what the list of sessions is to the user, should that take its place.
  void begin_resume(RememberedTerminal remembered, Typing::By list_instead, Window& window,
                    Context& cx);
  void fail_resume(Context& cx);
  WayBack way_back() const;
  /// The shown terminal is lost, and the user may go back there: what they type waits for that.
  bool may_return() const;
  void reconnect(Typing::By list_instead, Window& window, Context& cx);
  void remember_painted_terminal(Context& cx);

  // ---- Input ----

  void on_key_down(const vantor::KeyPress& press, Window& window, Context& cx);
  void on_key_up(const vantor::KeyRelease& release, Window& window, Context& cx);
  /// Whether the key goes to the terminal, even if a list or a message covers it.
  bool is_for_terminal(const vantor::KeyPress& press) const;
  /// What is typed into the terminal, in its order: it may have to wait.
  void take_input(InputItem item, Context& cx);
  /// The same for a step to another terminal.
  void take_step(InputItem step, Context& cx);
  bool call_off_late_terminal(const vantor::KeyPress& press, Window& window, Context& cx);
  bool leave_lost_terminal(const InputItem& step, Context& cx);
  void type_into_list(const InputItem& item, Context& cx);
  /// Empty for a key that types text.
  std::string bytes_for(const PressedKey& key) const;
  /// What a key does in every terminal; null where it is the program's.
  struct Shortcut;
  static const Shortcut* find_shortcut(const vantor::Keystroke& keystroke);
  bool handle_shortcut(const vantor::KeyPress& press, Window& window, Context& cx);
  void switch_pane(const vantor::KeyPress& press, Window& window, Context& cx);
  void go_to_waiting_pane(const vantor::KeyPress& press, Window& window, Context& cx);
  void zoom(const vantor::KeyPress& press, Window& window, Context& cx);
  void copy_selection(const vantor::KeyPress& press, Window& window, Context& cx);
  void find_pane(const vantor::KeyPress& press, Window& window, Context& cx);
  bool paste_from_clipboard(const vantor::KeyPress& press, Context& cx);
  void paste_picture(uint32_t clipboard_number, Context& cx);
  void carry_out(InputItem item, Context& cx);
  void type_into_pane(std::string bytes, Context& cx);
  void keep_for_return(InputItem item, Context& cx);
  void tell_program(std::string report);
  /// Tells `typing_` what the user has before their eyes.
  void note_sight(const Window& window, Context& cx);
  void activation_changed(Window& window, Context& cx);

  // ---- Pauses, and the brain's session as a whole ----

  void follow_session(const PaneSlot& slot);
  void toggle_pause(const vantor::KeyPress& press, Window& window, Context& cx);
  /// Whoever types in a paused tab wants it back.
  void resume_before_input(Context& cx);
  void resume_all_tabs(Context& cx);
  void apply(PaneSlot& slot, SessionEvent::PauseToggled& toggled, Context& cx);
  /// Pauses the tab, or resumes it, where several servers are open: each of their workers knows
  /// only its own tabs.
  void pause_over_servers(Context& cx);
  /// Pauses or panes have changed: the palette and the status bar tell of it.
  void note_pauses(Context& cx);

  // ---- The pointer ----

  void on_press(const vantor::ButtonPress& press, Window& window, Context& cx);
  void on_move(const vantor::PointerMove& move, Window& window, Context& cx);
  void on_release(const vantor::ButtonRelease& release, Window& window, Context& cx);
  void on_wheel(const vantor::WheelScroll& wheel, Window& window, Context& cx);
  /// Returns whether the pointer is over another item than before.
  bool mark_item_under_pointer(const Window& window);
  void carry_out(PointerEffect effect, Window& window, Context& cx);
  void open(OpenItem pressed, Window& window, Context& cx);
  void check_paths(Context& cx);
  void scroll_to_live_end(Context& cx);

  // ---- The list of panes ----

  void open_jump_list(Context& cx);
  /// The user's favourites among the panes of the shown pane's brain.
  std::set<std::string> favorite_panes() const;

  // ---- The session palette ----

  void open_settings(const vantor::KeyPress& press, Window& window, Context& cx);
  void open_palette_with(Page page, Window& window, Context& cx);
  void put_palette(Page page, Window& window, Context& cx);
  void bring_palette_back(Context& cx);
  void leave_palette(Window& window, Context& cx);
  /// The connection is gone. With `is_new` it was there until now, and its rows leave the list.
  void tell_palette_of_loss(const PaneSlot& slot, std::string_view why, bool is_new, Context& cx);

  void detach(PaneSlot& server, Window& window, Context& cx);

  // ---- Several connections ----

  void connect(PaneSlot& slot, Window& window, Context& cx);
  /// Connects the servers of the pool and the current one. On a visit to a machine only that one:
  /// the view that waits still has the others.
  void connect_all(Window& window, Context& cx);
  void connect_again(Window& window, Context& cx);
  void connect_pool_once(Window& window, Context& cx);
  void list_again(PaneSlot& slot, Window& window, Context& cx);
  bool look_for_brain(PaneSlot& slot, Window& window, Context& cx);
  void apply(PaneSlot& slot, SessionEvent::SessionSnapshot& snapshot, Context& cx);
  void note_sessions(PaneSlot& slot, std::vector<ProjectedRow> panes,
                     std::shared_ptr<const ProjectedSession> session, std::string_view note,
                     Context& cx);
  void note_reach(Context& cx);
  bool is_wanted_here(const PaneSlot& slot, const SessionEvent& event) const;
  void choose_pane(ServerPane pane, Context& cx);
  void open_pane_of(ServerPane pane, Context& cx);
  /// As NextTerminal::begin().
  uint64_t begin_choice(const std::optional<ServerPane>& pane, Context& cx);

  // ---- Questions ----

  /// Not called where the view ends before there is an answer.
  using Answered = std::move_only_function<void(bool is_yes, Corvel&, Context&)>;
  void ask(vantor::PromptRequest question, Answered answered, Window& window, Context& cx);
  void ask_about_link(OpenItem pressed, AskAboutLink question, Window& window, Context& cx);

  // ---- The status bar ----

  void on_status_click(StatusChipAction action, Window& window, Context& cx);
  /// On to a pane that waits for the user.
  void answer_calls(Context& cx);

  // ---- Rendering ----

  /// Ends errands whose terminal is no longer in front, such as a picture on its way there.
  void check_errands(const Window& window, Context& cx);
  void follow_settings(Window& window, Context& cx);
  void name_window(Window& window);
  FrameOptions frame_options(const Window& window) const;
  void size_grid(Window& window, Context& cx);
  void render_terminal(vantor::Div& root, Window& window, Context& cx);
  void listen_to_pointer(vantor::Div& root, Context& cx);
  void drop_late_presses(vantor::Div& root, Context& cx);
  vantor::AnyElement render_screen(Window& window, Context& cx) const;
  vantor::AnyElement render_composition(const Window& window) const;
  /// None where no caret is seen.
  std::optional<vantor::Bounds> caret_cell() const;
  /// The user sees what the pane's program says now.
  bool is_looked_at(const Window& window) const;
  /// After a frame that showed the pane. With `answers_call` the pane had called for the user, who
  /// sees it now.
  void note_painted(bool answers_call, Window& window, Context& cx);

  const vantor::WindowId window_;
  const std::optional<std::string> config_dir_;
  const vantor::FocusHandle focus_;
  vantor::Subscription activation_;

  Connections connections_;
  ShownPane shown_{connections_};
  TerminalMemory memory_;
  const RestoreWorker restore_worker_;
  vantor::TaskHandle<void> resume_deadline_;
  Typing::By list_instead_ = Typing::By::UnexpectedList;
  const base::Sender<std::string> leave_;
  bool is_pool_connected_ = false;

  FollowedSettings settings_;
  vantor::TaskHandle<void> settings_changes_;
  Pauses pauses_;
  /// The number of the command that asked for the last pause.
  std::optional<uint64_t> pause_request_;

  // The window's frame.
  Shelf shelf_{true};

  // Layers.
  MessageLayer message_;
  JumpLayer jump_{connections_};
  PaletteLayer palette_;
  /// All of them, the topmost first.
  const std::vector<Layer*> layers_{
      &jump_,
      &message_,
      &palette_,
  };
  bool is_permission_asked_ = false;
  /// At the rows of the list in front of the terminal.
  Aim aim_;

  MachinesBehind machines_;
  const PaletteNews palette_news_{palette_, connections_, shown_, pauses_, machines_, settings_};

  // Input.
  Composition composition_;
  PasteLatch paste_latch_;
  Typing typing_;
  NextTerminal next_{connections_, shown_, pauses_, typing_};
  /// The last key may type a text, which comes next, in insert_text().
  bool text_follows_ = false;
  TerminalPointer pointer_;
  const vantor::Subscription voice_settings_;
  StatusNews status_;

  // What is under way for the terminal.
  PictureErrand picture_{connections_, typing_};
  DictationErrand dictation_;
  DropErrand drop_{connections_, shelf_, pointer_};
  /// All of it. The picture comes first: while one is on its way, the others end.
  const std::vector<Errand*> errands_{
      &picture_,
      &dictation_,
      &drop_,
  };

  CellMetrics metrics_;
  /// The terminal that the window's title names, and where it is. None after somebody else has
  /// given the window another one.
  struct Title {
    bool is_settings = false;
    std::string source;
    std::string pane;
  };
  std::optional<Title> title_ = Title();

  /// Null outside of the test stand.
  const std::unique_ptr<BenchRecorder> recorder_;
};

}  // namespace corvel
