// Which panes of a brain need the user, why, and which of them the user has seen.
//
//   state.update(uuid, revision, snapshot);     // after every change of the session
//   state.acknowledge(pane_id, stamp);          // the user has looked
#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "corvel/backend/attention/receipts.h"

namespace headless {
struct DecodedSnapshot;
}

namespace corvel {

enum class AttentionCode { Blocked, Error, Done };

struct AttentionEntry {
  AttentionIdentity identity;
  AttentionCode code = AttentionCode::Blocked;
  /// Nobody has looked yet.
  bool open = true;
  /// The update that opened it: what an acknowledgement must name.
  uint64_t open_generation = 0;
  uint64_t seen_generation = 0;

  /// A pane that has only finished needs nobody any more once it was seen.
  bool needs_you() const { return open || code != AttentionCode::Done; }
};

/// Belongs to the worker thread of its connection.
class AttentionState {
 public:
  /// `instance_uuid` names the session. Where that is another one, all that was known is forgotten.
  void update(std::string_view instance_uuid, uint64_t revision,
              const headless::DecodedSnapshot& snapshot);
  /// To be called after changes were missed: calls that the brain doesn't count may be new ones by
  /// then, and are taken for such.
  void forget_uncounted();

  /// Marks the calls that the user has seen, by the receipts of earlier looks. `caught_up`: every
  /// change since the oldest receipt is known.
  void apply_receipts(const ReceiptMap& receipts, bool caught_up);
  /// The same, by what was known when the connection before this one was lost.
  void take_over(const AttentionState& before);
  /// The user has looked at the pane. False where it doesn't call for them, or has called again
  /// since.
  bool acknowledge(std::string_view pane_id, uint64_t open_generation);

  /// Null for a pane that needs nobody.
  const AttentionEntry* find(std::string_view pane_id) const;
  bool empty() const { return entries_.empty(); }
  std::vector<AttentionCall> calls() const;
  struct Counts {
    uint64_t waiting = 0;
    /// Of those, the ones that nobody has looked at.
    uint64_t waiting_new = 0;
  };
  Counts count() const;
  uint64_t revision() const { return revision_; }

 private:
  struct Hash : std::hash<std::string_view> {
    using is_transparent = void;
  };

  std::string instance_uuid_;
  uint64_t revision_ = 0;
  uint64_t generation_ = 0;
  std::unordered_map<std::string, AttentionEntry, Hash, std::equal_to<>> entries_;
};

}  // namespace corvel
