// What the user has seen of the panes that called for them ("NEEDS YOU"), so that the same
// call isn't shown again after a reconnect or a restart: one small file per run of a brain,
// `needs-you-v1-DIGEST.json` in the configuration folder.
//
// A receipt answers one call, which it knows by its identity. Where the brain counts a
// pane's calls, the count tells them apart. Where it doesn't, two calls may look the same,
// and a receipt is only good as long as we know of every change since it was made.
#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"
#include "base/result.h"

namespace corvel {

struct AttentionIdentity {
  /// The brain's count of the pane's calls, where it keeps one.
  std::optional<uint64_t> stamp;
  /// Digests of the pane's agent, and of what its program said.
  std::string signature;
  std::optional<std::string> program;
  friend bool operator==(const AttentionIdentity&, const AttentionIdentity&) = default;
};

struct AttentionReceipt {
  /// The session's revision when the user saw the pane.
  uint64_t at = 0;
  AttentionIdentity identity;
  friend bool operator==(const AttentionReceipt&, const AttentionReceipt&) = default;
};

/// The key is the pane's receipt_key().
using ReceiptMap = std::map<std::string, AttentionReceipt>;

const json::Record& describe(json::For<AttentionIdentity>);
const json::Record& describe(json::For<AttentionReceipt>);

std::string receipt_key(std::string_view pane_id);

/// What a program says of itself, as far as it is known.
struct ProgramWords {
  std::optional<std::string> state;
  std::optional<std::string> kind;
  std::optional<std::string> msg;
  std::optional<std::string> app;
};
/// None unless the program is blocked, failed or done.
std::optional<std::string> program_digest(const ProgramWords& words);

// ---- The file ----

/// The file for this run of this brain. None without a folder, or for a brain that doesn't name
/// itself.
std::optional<std::string> receipts_path(std::string_view config_dir, std::string_view target_key,
                                         std::string_view instance, std::string_view instance_uuid,
                                         std::string_view boot_id);
/// Empty when there is no file; "invalid data" when it makes no sense.
base::Result<ReceiptMap> load_receipts(const std::string& path);

/// A pane that calls for the user now, or did until they looked.
struct AttentionCall {
  std::string pane_id;
  AttentionIdentity identity;
  bool seen = false;
};
/// Other clients save there too: what they know of later revisions stays.
base::Result<> save_receipts(const std::string& path, const std::vector<AttentionCall>& calls,
                             uint64_t revision);

// ---- What happened since ----

/// Goes through the changes since the oldest receipt without a stamp, and drops the
/// receipts that a change has made worthless.
class ReceiptCatchUp {
 public:
  explicit ReceiptCatchUp(ReceiptMap& receipts) : receipts_(receipts) { start_over(); }

  /// Up to here every change is known. None: no receipt needs it, or a change was missed.
  std::optional<uint64_t> cursor() const { return cursor_; }
  /// Takes one "session.delta".
  void apply(const json::Value& delta);
  /// The brain no longer has the changes after the cursor: drops the receipts that need them.
  void give_up_oldest();

 private:
  void start_over();
  bool apply_op(const json::Value& op, uint64_t revision);

  ReceiptMap& receipts_;
  std::optional<uint64_t> cursor_;
};

}  // namespace corvel
