/*
 * Keeps two terminals: the awaited one, which is being restored, and the last one painted.
 * Painting turns the first into the second, and `way_back` compares the last one with the state of
 * its slot. Disk work goes through the profile's writer as tasks that carry their own copies, so
 * the main thread doesn't wait for it.
 */
#include "corvel/terminal_view/terminal_memory.h"

#include <utility>

#include "corvel/profile/warn.h"
#include "corvel/servers/remembered_terminal.h"

namespace corvel {

bool TerminalMemory::is_awaited(const ConnectedBrain& brain) const {
  return awaited_ && matches_live_session(*awaited_, brain);
}

bool TerminalMemory::is_awaited(const ActivePane& pane) const {
  // The first check also makes sure that `awaited_` isn't empty.
  return is_awaited(*pane.brain) && awaited_->pane == pane.row.pane_id;
}

bool TerminalMemory::has_to_hear_of(const ActivePaneKey& pane) const {
  return awaited_ || !last_ || last_->pane != pane;
}

// A refused pane changes nothing: the awaited terminal stays awaited, and `last_` and the disk
// keep what they had. An accepted one that was awaited isn't saved here. The save copies the
// binding, so it has to come before the move.
bool TerminalMemory::note_painted(Shown shown, const std::vector<headless::PoolEntry>& pool) {
  if (!awaited_) {
    save(shown.terminal);
  } else if (!matches_entry(*awaited_, shown.terminal, pool)) {
    return false;
  }
  awaited_.reset();
  last_ = std::move(shown);
  return true;
}

WayBack TerminalMemory::way_back(const PaneSlots& slots, const ShownPane& shown) const {
  if (shown.is_live()) return WayBack::Here;
  const PaneSlot* slot = last_ ? slots.find(last_->terminal.source) : nullptr;
  // A distribution of WSL isn't started only for that.
  if (!slot || std::holds_alternative<headless::WslMux>(last_->terminal.source))
    return WayBack::None;
  if (const SlotState::Connected* session = slot->connected()) {
    const mux_proto::ServerHello& brain = session->brain->connection->server_hello();
    // A restarted server may keep its uuid but has another boot id, and the pane went with the old
    // one.
    const bool is_same =
        brain.instance_uuid == last_->terminal.uuid && brain.boot_id == last_->terminal.boot;
    return is_same && shown.is_cut_off() ? WayBack::OpenPane : WayBack::None;
  }
  if (shown.is_cut_off()) return shown.comes_back_with(*slot) ? WayBack::Wait : WayBack::Restore;
  return std::holds_alternative<SlotState::Failed>(slot->state) ? WayBack::Restore : WayBack::None;
}

void TerminalMemory::forget() {
  awaited_.reset();
  last_.reset();
}

void TerminalMemory::forget_ended(const ConnectedBrain& brain, const std::string& pane) {
  const mux_proto::ServerHello& hello = brain.connection->server_hello();
  // Owns its strings, as it runs once more on the writer, when the connection may be gone.
  auto is_it = [uuid = hello.instance_uuid, boot = hello.boot_id,
                pane](const ResumeBinding& known) {
    return known.uuid == uuid && known.boot == boot && known.pane == pane;
  };
  if (last_ && is_it(last_->terminal)) last_.reset();
  if (profile_)
    profile_->writer.write(
        [store = &profile_->last_active, is_it] { forget_terminal(*store, is_it); });
}

static bool has_saved(const StateStore& store, const headless::LastActive& what) {
  auto saved = store.load<headless::LastActive>();
  return saved && *saved && (*saved)->value == what;
}

base::Receiver<bool> TerminalMemory::save(headless::LastActive what) {
  auto [answer, is_saved] = base::channel<bool>(1);
  if (!profile_) {
    answer.send(true);  // nothing is kept here, so nothing has failed
    return std::move(is_saved);
  }
  // The number is taken on the calling thread, in the order of the calls. If p1, p2 and p3 are
  // shown before the writer gets to them, tasks 1 and 2 see that 3 is the newest and answer true
  // without writing. The disk is also spared when it holds the same value already.
  profile_->writer.write([answer = std::move(answer), what = std::move(what), newest = newest_,
                          number = ++*newest_, store = &profile_->last_active] {
    bool is_done = *newest != number || has_saved(*store, what);
    if (!is_done) {
      store->claim_or_warn();
      is_done = store->save_checked(what).has_value();
      if (!is_done) warn("could not remember the active terminal");
    }
    answer.send(bool(is_done));
  });
  return std::move(is_saved);
}

}  // namespace corvel
