/*
 * Keeps one entry for each pane that calls for the user, and whether that call is still open.
 * update() rebuilds the entries from a snapshot: an unchanged call keeps its state, a changed one
 * starts anew, and one that is missing goes. Calls are closed by acknowledge(), by stored
 * receipts, or by taking over what an earlier state knew. All of these rest on the identity of a
 * call, so receipts and take_over() belong after update().
 */
#include "corvel/backend/attention/attention_state.h"

#include <optional>

#include "base/sha256.h"
#include "headless/session/snapshot.h"

namespace corvel {

using headless::AgentStatus;
using headless::PaneInfo;
using headless::ProgramState;

namespace {

// The most urgent reason wins, whether it comes from the program or the agent: a program that is
// done beside an agent that is blocked gives Blocked.
std::optional<AttentionCode> attention_code(const PaneInfo& pane) {
  std::optional<ProgramState> program;
  if (pane.program_status) program = pane.program_status->state;
  if (program == ProgramState::Error) return AttentionCode::Error;
  if (program == ProgramState::Blocked || pane.agent_status == AgentStatus::Blocked)
    return AttentionCode::Blocked;
  if (program == ProgramState::Done || pane.agent_status == AgentStatus::Done)
    return AttentionCode::Done;
  return {};
}

/// Changes with the agent that runs in the pane, and with the reason for the call.
std::string attention_signature(const PaneInfo& pane, AttentionCode code) {
  json::Value session;
  if (const auto& agent = pane.agent_session)
    session = json::Array{agent->source, agent->agent, agent->kind, agent->value};
  return base::sha256_hex(json::write(json::Array{pane.terminal_id, static_cast<int>(code),
                                                  json::to_value(pane.agent), std::move(session)}));
}

std::optional<std::string> digest(const std::optional<headless::ProgramStatus>& status) {
  if (!status || status->state == ProgramState::Other) return {};
  json::Value state = json::to_value(status->state);
  return program_digest({*state.string(), status->kind, status->msg, status->app});
}

AttentionIdentity identify(const PaneInfo& pane, AttentionCode code, uint64_t revision) {
  AttentionIdentity identity{.signature = attention_signature(pane, code),
                             .program = digest(pane.program_status)};
  // A stamp counts only from 1 up to the snapshot's own revision. At revision 7 a pane that claims
  // 9 gets none, and its call is known by signature and program alone.
  if (pane.attention_rev && *pane.attention_rev >= 1 && *pane.attention_rev <= revision)
    identity.stamp = pane.attention_rev;
  return identity;
}

}  // namespace

void AttentionState::update(std::string_view instance_uuid, uint64_t revision,
                            const headless::DecodedSnapshot& snapshot) {
  // Entries of another instance say nothing about this one's panes.
  if (instance_uuid_ != instance_uuid) {
    entries_.clear();
    instance_uuid_ = instance_uuid;
  }
  revision_ = revision;
  ++generation_;
  for (const auto& pane : snapshot.panes) {
    std::optional<AttentionCode> code = attention_code(*pane);
    if (pane->dormant || !code) continue;
    AttentionIdentity identity = identify(*pane, *code, revision);
    AttentionEntry& entry = entries_[pane->pane_id];
    // A seen_generation of 0 marks an entry that operator[] has just made. A new identity replaces
    // the whole entry, and an acknowledgement of the old call goes with it.
    if (entry.seen_generation == 0 || entry.identity != identity) {
      entry = {.identity = std::move(identity), .code = *code, .open_generation = generation_};
    }
    entry.seen_generation = generation_;
  }
  // What this round didn't touch is dropped: the pane is gone, dormant, or no longer calls.
  std::erase_if(entries_,
                [&](const auto& entry) { return entry.second.seen_generation != generation_; });
}

void AttentionState::forget_uncounted() {
  // Without a stamp a repeated call can't be told from the first. The next update() makes these
  // entries afresh if their panes still call.
  std::erase_if(entries_, [](const auto& entry) { return !entry.second.identity.stamp; });
}

void AttentionState::apply_receipts(const ReceiptMap& receipts, bool caught_up) {
  for (auto& [pane_id, entry] : entries_) {
    auto found = receipts.find(receipt_key(pane_id));
    if (found == receipts.end()) continue;
    const AttentionReceipt& receipt = found->second;
    // Without a stamp an equal identity may belong to a later call. A receipt from revision 5
    // therefore doesn't close a call at revision 8, unless the caller says that it has caught up.
    bool is_certain = receipt.identity.stamp || receipt.at == revision_ || caught_up;
    if (receipt.at <= revision_ && receipt.identity == entry.identity && is_certain)
      entry.open = false;
  }
}

void AttentionState::take_over(const AttentionState& before) {
  if (before.instance_uuid_ != instance_uuid_) return;
  for (auto& [pane_id, entry] : entries_) {
    const AttentionEntry* known = before.find(pane_id);
    // Only closing is carried over; a call that was open before changes nothing here.
    if (known && !known->open && known->identity == entry.identity) entry.open = false;
  }
}

bool AttentionState::acknowledge(std::string_view pane_id, uint64_t open_generation) {
  auto found = entries_.find(pane_id);
  if (found == entries_.end()) return false;
  AttentionEntry& entry = found->second;
  // The caller names the call that it saw. If that opened at generation 3 and another replaced it
  // at 4, acknowledging 3 leaves the new one open.
  if (!entry.open || entry.open_generation != open_generation) return false;
  entry.open = false;
  return true;
}

const AttentionEntry* AttentionState::find(std::string_view pane_id) const {
  auto found = entries_.find(pane_id);
  return found == entries_.end() ? nullptr : &found->second;
}

std::vector<AttentionCall> AttentionState::calls() const {
  std::vector<AttentionCall> calls;
  for (const auto& [pane_id, entry] : entries_)
    calls.push_back({pane_id, entry.identity, !entry.open});
  return calls;
}

AttentionState::Counts AttentionState::count() const {
  Counts counts;
  for (const auto& [pane_id, entry] : entries_) {
    // Each bool adds 0 or 1.
    counts.waiting += entry.needs_you();
    counts.waiting_new += entry.open;
  }
  return counts;
}

}  // namespace corvel
