// A pane that a worker has open: the one that a window shows, one that is on its way there,
// or one that is kept at hand.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "base/channel.h"
#include "base/result.h"
#include "corvel/backend/active_pane_key.h"
#include "corvel/backend/connected_brain.h"
#include "corvel/backend/projected_session.h"
#include "corvel/backend/session_bell.h"
#include "corvel/backend/session_event.h"
#include "headless/mux/pane_link.h"
#include "headless/terminal/glass_pane.h"
#include "headless/terminal/wake_signal.h"

namespace corvel {

enum class OpenFor { Showing, Keeping };

/// Shared, so that the channel closes with the session and not with the last glass pane.
using EventSender = std::shared_ptr<const base::Sender<SessionEvent>>;

/// Belongs to the worker thread. The pane's stream is closed when the object goes; the window
/// may keep the glass pane, which has then ended.
class SessionPane {
 public:
  /// Tells the bell of the pane's first screen and of its end, and tells the window of every
  /// change while the pane is shown. `size` is what the window last had; none if it never told.
  static base::Result<std::unique_ptr<SessionPane>> open(
      const BrainHandle& brain, const ProjectedRow& row,
      const std::optional<headless::PaneSize>& size, OpenFor purpose,
      std::shared_ptr<SessionBell> bell, const EventSender& events);
  ~SessionPane();

  const std::string& pane_id() const { return key_.pane.pane_id; }
  const ActivePaneKey& key() const { return key_; }
  headless::GlassPane& glass() const { return *glass_; }
  headless::PaneStream& stream() const { return *link_->stream(); }
  headless::PaneLink& link() const { return *link_; }

  /// Has the pane shown its first screen? Before it nobody can type.
  bool is_attached() const { return glass_->attached_stream().has_value(); }
  std::optional<std::string> end_text() const { return glass_->end_text(); }

  /// A window shows the pane: it hears of changes, and output that was paused goes on. Keys of
  /// an earlier attachment are worth nothing any more.
  void show();
  /// Nobody looks at the pane any more.
  void hide();
  /// Claims a size for the pane.
  base::Result<> resize(const headless::PaneSize& size) { return link_->send_resize(size); }
  /// Pauses the output of a hidden pane that has sent much since somebody looked.
  void save_traffic();

  SessionEvent::TerminalOpened opened(std::optional<uint64_t> request) const;

  /// What the window shows of the pane besides its screen.
  ProjectedRow row;

 private:
  struct Outlet;
  class RingingMirror;

  SessionPane(BrainHandle brain, ProjectedRow row, const EventSender& events);

  const BrainHandle brain_;
  ActivePaneKey key_;
  const std::shared_ptr<Outlet> outlet_;
  const std::shared_ptr<headless::WakeSignal> wake_;
  std::shared_ptr<headless::GlassPane> glass_;
  std::shared_ptr<headless::PaneLink> link_;
  uint64_t bytes_when_hidden_ = 0;
  bool is_paused_ = false;
};

}  // namespace corvel
