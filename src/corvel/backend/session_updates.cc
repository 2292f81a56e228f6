/*
 * Turns what a connection reports into updates for a session's worker, on a thread of its own.
 * Events that were taken earlier go first, then the notices as they arrive, so their order is
 * kept. Events other than the session's state and deltas are dropped. The thread stops after a
 * Failed update or when an update can't be sent.
 */
#include "corvel/backend/session_updates.h"

#include <optional>
#include <utility>

#include "base/thread.h"

namespace corvel {

using headless::ConnectionNotice;

/// None for what is no business of the worker's.
static std::optional<SessionUpdate> update_from(ConnectionNotice notice) {
  if (auto* ended = std::get_if<headless::ConnectionEnded>(&notice))
    return SessionUpdate{SessionUpdate::Failed{std::move(ended->reason)}};
  auto& event = std::get<mux_proto::Event>(notice);
  if (event.kind == "session.state")
    return SessionUpdate{SessionUpdate::State{std::move(event.data)}};
  if (event.kind == "session.delta")
    return SessionUpdate{SessionUpdate::Delta{std::move(event.data)}};
  return {};
}

/// False when nothing may follow.
static bool pass_on(ConnectionNotice notice, const base::Sender<SessionUpdate>& updates) {
  std::optional<SessionUpdate> update = update_from(std::move(notice));
  if (!update) return true;
  // Must be read before the update is moved into the channel.
  bool is_last = std::holds_alternative<SessionUpdate::Failed>(update->what);
  return updates.send(std::move(*update)) == base::ChannelStatus::Done && !is_last;
}

static void relay(std::vector<mux_proto::Event> taken,
                  const base::Receiver<ConnectionNotice>& notices,
                  const base::Sender<SessionUpdate>& updates) {
  for (mux_proto::Event& event : taken) {
    if (!pass_on(std::move(event), updates)) return;
  }
  while (auto notice = notices.recv()) {
    if (!pass_on(*std::move(notice), updates)) return;
  }
  // Reached when the notices stop without a ConnectionEnded, so that the receiver still gets a
  // Failed as the last update.
  updates.send({SessionUpdate::Failed{"The mux reader stopped."}});
}

base::Result<base::Receiver<SessionUpdate>> relay_session_updates(
    std::vector<mux_proto::Event> taken, base::Receiver<ConnectionNotice> notices) {
  auto [updates, receiver] = base::channel<SessionUpdate>(base::unbounded);
  base::Thread thread = TRY(base::Thread::start(
      "corvel-mux-events",
      [taken = std::move(taken), notices = std::move(notices),
       updates = std::move(updates)]() mutable { relay(std::move(taken), notices, updates); }));
  // Nobody joins the thread; it ends by itself when the notices stop or a send finds the receiver
  // gone.
  thread.detach();
  return std::move(receiver);
}

}  // namespace corvel
