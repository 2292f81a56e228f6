/*
 * Turns a transport into an opened session: greet_brain() makes the connection, and
 * open_local_session() checks the instance, subscribes and starts the relay of updates. Notices
 * pile up in one channel from the greeting on. If the view has calls that want attention, CatchUp
 * first reads from that channel to replay what the user's stored receipts lack; what it takes out
 * but doesn't use is handed to the relay along with the channel, so no event is lost between the
 * two.
 */
#include "corvel/backend/open_session.h"

#include <fmt/format.h>

#include <atomic>
#include <chrono>
#include <optional>
#include <utility>
#include <variant>

#include "headless/mux/local_mux.h"
#include "headless/session/session_state.h"

namespace corvel {

using base::Instant;
using base::Result;
using headless::ConnectionNotice;
using headless::MuxConnection;
using headless::SessionState;

Result<GreetedBrain> greet_brain(std::shared_ptr<headless::MuxTransport> transport,
                                 std::string instance) {
  // Unbounded, because nobody reads the notices until the session is being opened, and events may
  // come before that.
  auto [sender, notices] = base::channel<ConnectionNotice>(base::unbounded);
  auto connected = MuxConnection::connect(
      std::move(transport), mux_proto::ClientHello::create(std::move(instance)), std::move(sender));
  if (connected) return GreetedBrain{*std::move(connected), std::move(notices)};
  // A version error means that a brain did answer, only with another protocol, so it is told apart
  // from having no connection.
  const bool is_brain = std::holds_alternative<mux_proto::HelloVersionError>(connected.error());
  return base::fail(is_brain ? base::ErrorKind::InvalidData : base::ErrorKind::NotConnected,
                    headless::hello_failure_text(connected.error()));
}

namespace {

Result<> check_instance(const GreetedBrain& brain, const std::optional<std::string>& wanted) {
  if (!wanted) return {};
  // Without a wanted name any instance will do. An empty name asks for the one that
  // mux_instance_name() gives, and a failure to get it fails the check.
  std::string requested = wanted->empty() ? TRY(headless::mux_instance_name()) : *wanted;
  if (brain.instance() == requested) return {};
  return base::fail(base::ErrorKind::Other,
                    fmt::format("The requested mux instance is {}, but the target answered as {}.",
                                requested, brain.instance()));
}

BrainHandle describe_brain(const GreetedBrain& brain, const SessionRequest& request) {
  // Shared by all connections of the process, and atomic so that two made at once get different
  // epochs. The first is 1.
  static std::atomic<uint64_t> last_epoch = 0;
  return std::make_shared<const ConnectedBrain>(ConnectedBrain{
      .target = request.target,
      .key = headless::target_key(request.target),
      .epoch = ++last_epoch,
      .connection = brain.connection,
      .panes = std::make_shared<headless::PaneRegistry>(),
      .resend = request.resend ? request.resend : std::make_shared<headless::ResendStore>(),
      .session = std::make_shared<headless::SessionMirror>(),
  });
}

/// Goes through what happened between the user's last looks and the state that was just
/// subscribed to. Events that came meanwhile and aren't older than that state are kept.
class CatchUp {
 public:
  CatchUp(const ConnectedBrain& brain, const base::Receiver<ConnectionNotice>& notices,
          uint64_t revision, ReceiptMap& receipts)
      : brain_(brain), notices_(notices), revision_(revision), receipts_(receipts) {}

  Result<> run() {
    while (is_behind() && brain_.connection->clock().now() < deadline_) {
      auto reply = brain_.connection->request_text_error(
          "session.subscribe", json::Object{{"since", *receipts_.cursor()}}, timeout);
      // A failed request doesn't stop the session from opening: the catch-up just ends early, and
      // is_complete() tells whether the cursor got there.
      if (!reply) return {};
      const std::string* uuid = reply->find_string("instance_uuid");
      if (!uuid || *uuid != brain_.instance_uuid()) return std::unexpected(foreign_session());
      // A snapshot instead of changes means that the cursor can't be followed from where it is.
      // The oldest receipts are given up and the loop asks again from the cursor that is then
      // left.
      if (reply->find("snapshot")) {
        receipts_.give_up_oldest();
      } else {
        if (tells_changes(*reply)) receive_changes();
        return {};
      }
    }
    return {};
  }

  bool is_complete() const { return receipts_.cursor() == revision_; }
  std::vector<mux_proto::Event> take_kept() { return std::move(kept_); }

 private:
  static constexpr std::chrono::seconds timeout{10};

  bool is_behind() const { return receipts_.cursor() && *receipts_.cursor() < revision_; }

  bool tells_changes(const json::Value& reply) const {
    const json::Value* since = reply.find("since");
    const json::Value* rev = reply.find("rev");
    // Changes are worth waiting for only if they start at our cursor and reach at least the
    // subscribed revision; otherwise there would be a gap.
    return since && since->u64() == receipts_.cursor() && rev && rev->u64() >= revision_;
  }

  void receive_changes() {
    while (is_behind()) {
      auto notice = notices_.recv_until(deadline_);
      auto* event = notice ? std::get_if<mux_proto::Event>(&*notice) : nullptr;
      if (!event) return;  // too late, or the connection has ended, which its owner notices
      const json::Value* rev = event->data.find("rev");
      // With the cursor at 5 and the view at revision 8, the deltas 6 to 8 are replayed into the
      // receipts. Delta 9 is news to the view too and is kept, like events of other kinds and
      // deltas without a readable revision.
      bool is_old = event->kind == "session.delta" && rev && rev->u64() && *rev->u64() <= revision_;
      if (is_old) {
        receipts_.apply(event->data);
      } else {
        kept_.push_back(std::move(*event));
      }
    }
  }

  const ConnectedBrain& brain_;
  const base::Receiver<ConnectionNotice>& notices_;
  const uint64_t revision_;
  // One deadline for the whole catch-up, not for each event. It is set from brain_, which
  // therefore has to be declared above it.
  const Instant deadline_ = brain_.connection->clock().now() + timeout;
  ReceiptCatchUp receipts_;
  std::vector<mux_proto::Event> kept_;
};

/// Closes the calls that the user has seen before. Gives the events that came meanwhile.
Result<std::vector<mux_proto::Event>> apply_receipts(
    SessionView& view, const base::Receiver<ConnectionNotice>& notices) {
  std::optional<std::string> path = view.receipts_path();
  if (!path) return {};
  // Receipts that can't be loaded count as none, so a bad file doesn't keep the session from
  // opening.
  ReceiptMap receipts = load_receipts(*path).value_or(ReceiptMap{});
  CatchUp catch_up(*view.brain(), notices, view.revision(), receipts);
  TRY(catch_up.run());
  view.apply_receipts(receipts, catch_up.is_complete());
  return catch_up.take_kept();
}

Result<OpenedSession> open(GreetedBrain& greeted, const SessionRequest& request) {
  TRY(check_instance(greeted, request.instance));
  BrainHandle brain = describe_brain(greeted, request);
  auto view = std::make_unique<SessionView>(brain, TRY(subscribe_session_snapshot(*brain)),
                                            request.config_dir);
  std::vector<mux_proto::Event> came_meanwhile;
  // Reading the receipts has to come before the relay, which takes the channel over for good.
  if (!view->attention().empty()) came_meanwhile = TRY(apply_receipts(*view, greeted.notices));
  auto updates = relay_session_updates(std::move(came_meanwhile), std::move(greeted.notices));
  if (!updates)
    return base::fail(updates.error().kind, "Could not watch the mux: " + updates.error().text);
  return OpenedSession{std::move(view), *std::move(updates)};
}

}  // namespace

Result<OpenedSession> open_local_session(GreetedBrain brain, const SessionRequest& request) {
  Result<OpenedSession> opened = open(brain, request);
  // Opening moves only the notices out of the brain, so its connection can still be shut down here
  // after a failure at any step.
  if (!opened) brain.connection->shut_down();
  return opened;
}

}  // namespace corvel
