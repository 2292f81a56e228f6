#include "corvel/backend/session_pane.h"

#include <atomic>
#include <utility>

#include "headless/mux/open_pane.h"

namespace corvel {

using headless::GlassPane;
using headless::PaneSize;

/// Grows with every attachment of a pane to a window, in the whole process.
static uint64_t next_attachment() {
  static std::atomic<uint64_t> last = 0;
  return ++last;
}

/// What a pane may still send after it was hidden.
constexpr uint64_t most_unseen_bytes = 512 << 10;

/// Where the pane's changes are told.
struct SessionPane::Outlet {
  std::atomic<bool> shown = false;
  /// A hidden pane rings once it has sent so many bytes, counted from the start of its stream.
  std::atomic<uint64_t> longest_unseen = most_unseen_bytes;
  const std::weak_ptr<const base::Sender<SessionEvent>> events;

  /// What the wake signal does after a change. A hidden pane's change counts as told: whoever shows
  /// the pane looks at it first.
  bool tell() const {
    EventSender window = shown ? events.lock() : nullptr;
    if (window) window->try_send({SessionEvent::TerminalChanged{}});
    return true;
  }
  /// Whether it is time to pause a hidden pane's output. True once, until much more has come.
  bool is_wasteful(const GlassPane& glass) {
    if (shown) return false;
    const uint64_t bytes = glass.bytes_received();
    if (bytes < longest_unseen) return false;
    longest_unseen = bytes + most_unseen_bytes;
    return true;
  }
};

/// Feeds a glass pane, and rings when the pane becomes usable, when it ends, and when it sends
/// much that nobody sees.
class SessionPane::RingingMirror : public headless::PaneMirror {
 public:
  RingingMirror(std::shared_ptr<GlassPane> glass, std::shared_ptr<SessionBell> bell,
                std::shared_ptr<Outlet> outlet)
      : glass_(std::move(glass)), bell_(std::move(bell)), outlet_(std::move(outlet)) {}

  void set_stream(std::weak_ptr<headless::MuxConnection> connection, uint32_t stream) override {
    glass_->set_stream(std::move(connection), stream);
  }
  void apply_output(const mux_proto::Message& message) override {
    glass_->apply_output(message);
    bool has_screen = std::holds_alternative<mux_proto::Output>(message) ||
                      std::holds_alternative<mux_proto::Snapshot>(message);
    bool is_end = std::holds_alternative<mux_proto::StreamEnd>(message);
    if (is_end || (has_screen && !std::exchange(had_screen_, true)) ||
        outlet_->is_wasteful(*glass_))
      bell_->ring_for_panes();
  }
  void set_end(const std::string& reason) override {
    glass_->set_end(reason);
    bell_->ring_for_panes();
  }
  void set_input_paused(bool paused) override { glass_->set_input_paused(paused); }

 private:
  const std::shared_ptr<GlassPane> glass_;
  const std::shared_ptr<SessionBell> bell_;
  const std::shared_ptr<Outlet> outlet_;
  bool had_screen_ = false;
};

namespace {

headless::OpenSize how_to_size(const std::optional<PaneSize>& size, OpenFor purpose) {
  if (!size) return headless::OpenSize::ClaimNext;
  return purpose == OpenFor::Showing ? headless::OpenSize::Claim : headless::OpenSize::Remember;
}

}  // namespace

SessionPane::SessionPane(BrainHandle brain, ProjectedRow row, const EventSender& events)
    : row(std::move(row)),
      brain_(std::move(brain)),
      key_{next_attachment(), {brain_->key, this->row.instance_uuid, this->row.pane_id}},
      outlet_(new Outlet{.events = events}),
      wake_(std::make_shared<headless::WakeSignal>([outlet = outlet_] { return outlet->tell(); })) {
}

base::Result<std::unique_ptr<SessionPane>> SessionPane::open(
    const BrainHandle& brain, const ProjectedRow& row, const std::optional<PaneSize>& size,
    OpenFor purpose, std::shared_ptr<SessionBell> bell, const EventSender& events) {
  std::unique_ptr<SessionPane> pane(new SessionPane(brain, row, events));
  const PaneSize used = size.value_or(PaneSize{});
  pane->glass_ = std::make_shared<GlassPane>(
      headless::PaneIdentity{{brain->target}, row.pane_id, pane->key_.epoch}, used.cols, used.rows,
      pane->wake_);
  auto mirror = std::make_shared<RingingMirror>(pane->glass_, std::move(bell), pane->outlet_);
  headless::OpenedPane opened =
      TRY(headless::open_pane({brain->connection, brain->panes, brain->resend}, std::move(mirror),
                              row.pane_id, used, pane->key_.epoch, how_to_size(size, purpose)));
  pane->link_ = std::move(opened.link);
  return pane;
}

SessionPane::~SessionPane() {
  outlet_->shown = false;
  if (link_) stream().close();
}

void SessionPane::show() {
  key_.epoch = next_attachment();
  outlet_->shown = true;
  glass_->start_publishing();
  // A connection that takes nothing any more is about to be noticed.
  if (std::exchange(is_paused_, false)) (void)link_->send_value(glass_->begin_resume());
}

void SessionPane::hide() {
  if (!outlet_->shown.exchange(false)) return;
  glass_->clear_last_seen();
  bytes_when_hidden_ = glass_->bytes_received();
  outlet_->longest_unseen = bytes_when_hidden_ + most_unseen_bytes;
}

void SessionPane::save_traffic() {
  glass_->take_changes();
  if (is_paused_ || !is_attached()) return;
  if (glass_->bytes_received() - bytes_when_hidden_ < most_unseen_bytes) return;
  is_paused_ = link_->send_flow_ack().has_value();
}

SessionEvent::TerminalOpened SessionPane::opened(std::optional<uint64_t> request) const {
  return {request, row, key_.epoch, glass_, wake_, brain_};
}

}  // namespace corvel
