// Tells the window of a session as a whole, and only what it doesn't know yet.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "corvel/backend/session_event.h"
#include "corvel/backend/session_pane.h"
#include "corvel/backend/session_view.h"

namespace corvel {

/// Belongs to the worker thread. `view` is null where there is no connection any more.
class SessionPublisher {
 public:
  SessionPublisher(std::string target_key, base::Sender<SessionEvent> events);

  const EventSender& events() const { return events_; }
  /// Waits at most a second for room; what finds none is dropped. True when it was sent.
  bool send(SessionEvent event);
  bool window_is_gone() const { return window_is_gone_; }

  enum class When { Changed, Always };
  /// The list of sessions, which takes the place of a terminal.
  void publish_projection(const SessionView* view, std::string note, When when);
  /// The same for a window that shows something else, but wants to know of every change.
  void publish_snapshot(const SessionView& view);
  /// The panes to jump to, for a request of the window.
  void store_rows(std::vector<ProjectedRow> rows, uint64_t request);
  /// How many panes call for the user, for the pane that is shown.
  void publish_meta(const SessionView& view, const ActivePaneKey& shown);

  /// What the window wants to hear of until it says otherwise.
  struct Wanted {
    bool snapshots = false;
    std::optional<uint64_t> jump_list;
  };
  Wanted wanted;

 private:
  struct Listing {
    std::vector<ProjectedRow> rows;
    std::shared_ptr<const ProjectedSession> session;
    bool operator==(const Listing& other) const;
  };
  static Listing list(const SessionView* view);

  const std::string target_key_;
  const EventSender events_;
  bool window_is_gone_ = false;

  // What the window knows.
  std::optional<Listing> listed_;
  std::optional<Listing> snapshot_;
  std::vector<ProjectedRow> jump_rows_;
  std::optional<SessionEvent::PaneMetaChanged> meta_;
};

}  // namespace corvel
