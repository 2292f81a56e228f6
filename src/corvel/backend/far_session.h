// The session that a worker runs over one connection: which pane the window shows, which one
// is on its way there, and what the window's commands do.
//
//   far_session.cc    panes that come and go, and news of the brain
//   dispatch.cc       the window's commands
//   paste.cc          pasted texts and images
#pragma once
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "corvel/backend/far_command.h"
#include "corvel/backend/manage.h"
#include "corvel/backend/open_session.h"
#include "corvel/backend/session_bell.h"
#include "corvel/backend/session_pane.h"
#include "corvel/backend/session_publisher.h"
#include "corvel/backend/session_text.h"
#include "corvel/backend/warm_panes.h"
#include "corvel/backend/worker_handle.h"
#include "corvel/settings/paused_tabs.h"

namespace corvel {

/// Belongs to the worker thread, but for its bell.
class FarSession {
 public:
  FarSession(OpenedSession session, base::Sender<SessionEvent> events, CancelProbe cancelled,
             std::shared_ptr<SessionBell> bell);

  // ---- What the loop asks ----

  bool is_connected() const;
  bool window_is_gone() const { return publisher_.window_is_gone(); }
  bool shows_pane() const { return attached_ != nullptr; }
  bool is_opening() const { return pending_.has_value(); }
  /// There is something to look after even when nothing happens.
  bool needs_looks() const { return (attached_ && departure_) || warm_.has_lingering(); }

  /// What the next connection to the same brain goes on with.
  struct Carried {
    /// The pane that the window shows.
    std::optional<ProjectedRow> row;
    std::optional<AttentionState> attention;
    std::shared_ptr<headless::ResendStore> resend;
  };
  Carried carry() const;

  // ---- What the loop does ----

  /// Does what the window asks, and tells it when that fails.
  void carry_out(FarCommand command);
  /// Applies what the brain has reported next. False when there was nothing.
  bool apply_session_update();
  /// Applies all of it, as far as it has come.
  void drain_session_updates();
  void look_after_panes();
  void keep_house();

  /// How a session begins: with the pane that was shown before, or with the list.
  void resume(const Carried& carried);
  /// False when there is no such pane.
  bool open_remembered(std::string_view pane_id);
  void list_sessions(std::string note);

 private:
  /// A pane that is on its way to the window, which shows it as soon as it has its first screen.
  struct PendingSwitch {
    std::unique_ptr<SessionPane> pane;
    /// The window's number for it; none where it didn't ask.
    std::optional<uint64_t> request;
    /// The pane that the user was in when they asked.
    std::optional<ActivePaneKey> origin;
    /// The user wants a pane that waits for them, and no other.
    bool only_if_waiting = false;
    /// The user waits for the pane, though the window has no number for it, and has to hear of a
    /// failure.
    bool tells_failure = false;
    /// The window takes the next TerminalOpened for this pane, so it is told of no other until
    /// then.
    bool is_new_terminal = false;
  };
  /// A switch whose pane isn't open yet.
  using SwitchTerms = PendingSwitch;

  // ---- far_session.cc ----

  bool origin_still_attached(const ActivePaneKey& origin) const;

  base::Result<> switch_to_pane(const ProjectedRow& row, SwitchTerms terms);
  /// Opens the pane. The window hears nothing of it before continue_switch().
  base::Result<> begin_switch(const ProjectedRow& row, SwitchTerms terms);
  void continue_switch();
  bool is_shown(const ProjectedRow& row) const;
  void show_again();
  /// Why the pane can't be shown any more; none while it still may be.
  std::optional<std::string> switch_failure() const;
  bool end_switch_if_settled();
  /// The pane that is on its way won't come: the window hears it if it has asked.
  void fail_switch(std::string reason);
  void install_attached_pane(PendingSwitch arrived);
  /// The window shows another pane, or is about to.
  void leave_attached_pane();
  void check_attached_pane();
  /// Shows the list in place of the pane, unless another one is on its way there. The note is empty
  /// where the user wanted it.
  void release_attached_pane(std::string note);

  void apply(SessionUpdate::State state);
  void apply(SessionUpdate::Delta delta);
  void apply(const SessionUpdate::Failed& failed);
  base::Result<> subscribe();
  void drop_connection(std::string reason);
  /// Tells the window of a change in the brain's session.
  void refresh();
  void refresh_attached_pane();
  void publish_session();
  void refresh_warm_panes();
  std::vector<std::string> panes_to_keep() const;
  void open_warm_panes(const std::vector<std::string>& wanted);

  bool is_paused(const ProjectedRow& row) const;
  void tell_paused(SessionEvent::PauseResult result, std::optional<uint64_t> request);
  std::vector<PanePlace> places() const;

  // ---- One for each command: dispatch.cc, and paste.cc for the two pastes ----

  base::Result<> dispatch(FarCommand& command);
  base::Result<> handle(FarCommand::Manage& command);
  base::Result<> handle(FarCommand::ClearPending& command);
  base::Result<> handle(FarCommand::NoServer& command);
  base::Result<> handle(FarCommand::SelectByName& command);
  base::Result<> handle(FarCommand::Attach& command);
  base::Result<> handle(FarCommand::Detach& command);
  base::Result<> handle(FarCommand::Receipt& command);
  base::Result<> handle(FarCommand::ListSessions& command);
  base::Result<> handle(FarCommand::CancelPending& command);
  base::Result<> handle(FarCommand::OpenPane& command);
  base::Result<> handle(FarCommand::Jump& command);
  base::Result<> handle(FarCommand::SwitchSession& command);
  base::Result<> handle(FarCommand::Input& command);
  base::Result<> handle(FarCommand::Report& command);
  base::Result<> handle(FarCommand::PasteText& command);
  base::Result<> handle(FarCommand::PasteImage& command);
  base::Result<> handle(FarCommand::Resize& command);
  base::Result<> handle(FarCommand::Refresh& command);
  base::Result<> handle(FarCommand::Park& command);
  base::Result<> handle(FarCommand::ActivateServer& command);
  base::Result<> handle(FarCommand::Supersede& command);
  base::Result<> handle(FarCommand::KeepWarm& command);
  base::Result<> handle(FarCommand::SetPaused& command);
  base::Result<> handle(FarCommand::ResumeOrigin& command);

  // ---- paste.cc ----

  std::expected<uint8_t, const char*> resolve_image_paste_target(
      const ImagePasteTarget& target) const;
  void upload_image(FarCommand::PasteImage::Upload& upload, const char* problem);

  // ---- dispatch.cc ----

  base::Result<> open_new_terminal();
  /// Carries out a switch that the window asked for, or tells it why not.
  void answer_switch(const ProjectedRow* row, SwitchTerms terms);
  const ProjectedRow* step_from(std::string_view pane_id, int64_t step) const;
  const ProjectedRow* next_waiting(std::string_view pane_id, bool only_new) const;

  std::unique_ptr<SessionView> view_;  // null once the connection is given up
  const base::Receiver<SessionUpdate> updates_;
  const CancelProbe cancelled_;
  const std::shared_ptr<SessionBell> bell_;
  SessionPublisher publisher_;

  std::unique_ptr<SessionPane> attached_;
  /// The pane's stream has ended, or the session has lost the pane. The other of the two is waited
  /// for until then.
  std::optional<base::Instant> departure_;
  std::optional<PendingSwitch> pending_;
  WarmPanes warm_;
  size_t warm_limit_ = 0;
  std::optional<headless::PaneSize> size_;  // of the window's terminal
  PausedRegistry paused_;
  /// The window shows the list, and not a pane.
  bool list_shown_ = false;
  /// The pane of the lost connection: the window still shows it, until this connection has brought
  /// it back.
  std::optional<ProjectedRow> returning_;

  SessionManager manager_;
  std::optional<uint64_t> last_stamp_;  // of the last ManageRequest
};

}  // namespace corvel
