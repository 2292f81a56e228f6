/*
 * Makes the digests that tell calls apart, merges receipts into a JSON file, and decides which
 * receipts outlive the changes of a session. A save takes a lock, loads what is stored, merges the
 * current calls into it and replaces the file. After a gap, ReceiptCatchUp starts at the oldest
 * unstamped receipt and takes the deltas one revision at a time. It drops receipts from the
 * caller's map as it goes, and loses its cursor as soon as a delta doesn't fit.
 */
#include "corvel/backend/attention/receipts.h"

#include <algorithm>
#include <utility>

#include "base/sha256.h"
#include "base/trim.h"
#include "corvel/profile/profile_file.h"
#include "platform/os/atomic_write.h"
#include "platform/os/path.h"

namespace corvel {

using base::Result;

const json::Record& describe(json::For<AttentionIdentity>) {
  static constexpr json::Field fields[] = {
      json::optional<&AttentionIdentity::stamp>("stamp"),
      json::required<&AttentionIdentity::signature>("signature"),
      json::optional<&AttentionIdentity::program>("program"),
  };
  // Members that aren't listed are ignored, so a file that holds more than these can still be
  // read.
  static constexpr json::Record record{"struct AttentionIdentity", json::Unknown::Ignored, fields};
  return record;
}

const json::Record& describe(json::For<AttentionReceipt>) {
  static constexpr json::Field fields[] = {
      json::required<&AttentionReceipt::at>("at"),
      json::required<&AttentionReceipt::identity>("identity"),
  };
  static constexpr json::Record record{"struct AttentionReceipt", json::Unknown::Ignored, fields};
  return record;
}

// Hashing JSON text keeps the borders between values: ["a","bc"] and ["ab","c"] give different
// digests.
static std::string digest(const json::Value& value) {
  return base::sha256_hex(json::write(value));
}

std::string receipt_key(std::string_view pane_id) {
  return digest(pane_id);
}

std::optional<std::string> program_digest(const ProgramWords& words) {
  // A finished program is the same call whatever else it says, so the other words don't count.
  if (words.state == "done") return digest("done");
  if (words.state != "blocked" && words.state != "error") return {};
  // Missing words become null and keep their places, so a text given as kind can't pass for the
  // same text given as msg.
  return digest(json::Array{json::to_value(words.state), json::to_value(words.kind),
                            json::to_value(words.msg), json::to_value(words.app)});
}

// ---- The file ----

std::optional<std::string> receipts_path(std::string_view config_dir, std::string_view target_key,
                                         std::string_view instance, std::string_view instance_uuid,
                                         std::string_view boot_id) {
  if (config_dir.empty() || instance_uuid.empty() || boot_id.empty()) return {};
  // The boot id is part of the digest, so a brain that was started again gets a new file and old
  // receipts aren't applied to it.
  std::string brain = digest(json::Array{target_key, instance, instance_uuid, boot_id});
  return platform::join_path(config_dir, "needs-you-v1-" + brain + ".json");
}

Result<ReceiptMap> load_receipts(const std::string& path) {
  // Only an absent file gives an empty map. A failed probe is returned as an error.
  std::optional<platform::File> file = TRY(probe_profile_file(path));
  if (!file) return ReceiptMap{};
  return json::from_text<ReceiptMap>(TRY(read_small(*file)));
}

/// What the file holds after a save, made of what it held before.
static ReceiptMap merge_receipts(ReceiptMap stored, const std::vector<AttentionCall>& calls,
                                 uint64_t revision) {
  ReceiptMap merged;
  for (const AttentionCall& call : calls) {
    // Taking the receipt out leaves in `stored` only the panes that no call names, which the steps
    // after the loop rely on.
    auto known = stored.extract(receipt_key(call.pane_id));
    // Comes before the test for `seen`: with a save at 10, a receipt from 12 stays even if the
    // user has looked here as well.
    if (known && known.mapped().at > revision) {
      merged.insert(std::move(known));
    } else if (call.seen) {
      merged.emplace(receipt_key(call.pane_id), AttentionReceipt{revision, call.identity});
    } else if (known && known.mapped().identity == call.identity) {
      // Not seen here, but another client has stored a look at this very call. Where the identity
      // differs, the receipt is dropped.
      merged.insert(std::move(known));
    }
  }
  // These panes don't call any more as of `revision`. Only receipts from later revisions say
  // something that this save can't know.
  std::erase_if(stored, [&](const auto& entry) { return entry.second.at <= revision; });
  merged.merge(stored);
  return merged;
}

Result<> save_receipts(const std::string& path, const std::vector<AttentionCall>& calls,
                       uint64_t revision) {
  std::string_view stem = path;
  // The path must end in ".json": the five characters are cut off without a check.
  stem.remove_suffix(std::string_view(".json").size());
  // Held until the function returns, so that loading, merging and writing are one step. Otherwise
  // two clients could load the same state and the later write would lose the other's receipts.
  platform::File lock = TRY(open_lock_file(std::string(stem) + ".lock"));
  Result<ReceiptMap> stored = load_receipts(path);
  // Unreadable content is replaced as if the file were empty. An unsafe file or any other error
  // ends the save before anything is written.
  bool is_damaged = !stored && stored.error().kind == base::ErrorKind::InvalidData &&
                    stored.error() != unsafe_file();
  if (!stored && !is_damaged) return std::unexpected(std::move(stored).error());
  ReceiptMap merged = merge_receipts(stored ? *std::move(stored) : ReceiptMap{}, calls, revision);
  return platform::write_atomic(path, json::to_text(merged));
}

// ---- What happened since ----

namespace {

constexpr std::string_view identity_keys[] = {"dormant", "agent_session", "agent", "terminal_id"};

bool has_any(const json::Value& op, std::span<const std::string_view> keys) {
  return std::ranges::any_of(keys, [&](std::string_view key) { return op.find(key) != nullptr; });
}

std::optional<std::string> text_of(const json::Value& object, std::string_view key) {
  const std::string* text = object.find_string(key);
  return text ? std::optional(*text) : std::nullopt;
}

/// Can the call that the user has answered still be the same after this change?
bool receipt_survives_op(const AttentionReceipt& receipt, const json::Value& op) {
  // Reads the op's name without a check, because apply_op() has made sure of it. A mere mention of
  // an identity key ends the receipt, even with an unchanged value.
  if (*op.find_string("op") != "pane_changed" || has_any(op, identity_keys)) return false;
  const std::optional<std::string>& program = receipt.identity.program;
  if (const json::Value* agent = op.find("agent_status")) {
    // An idle agent leaves the call alone only if it came from the program's words. Without a
    // program digest, any news of the agent's status ends it.
    if (!program || !agent->string() || *agent->string() != "idle") return false;
  }
  const json::Value* status = op.find("program_status");
  // A status that isn't mentioned hasn't changed.
  if (!status) return true;
  return program && program == program_digest({text_of(*status, "state"), text_of(*status, "kind"),
                                               text_of(*status, "msg"), text_of(*status, "app")});
}

}  // namespace

void ReceiptCatchUp::start_over() {
  cursor_.reset();
  for (const auto& [key, receipt] : receipts_) {
    // Stamped receipts are told apart by their count and need no catching up. With unstamped ones
    // at 7 and 8 and a stamped one at 1, the cursor becomes 7.
    if (!receipt.identity.stamp) cursor_ = std::min(cursor_.value_or(receipt.at), receipt.at);
  }
}

void ReceiptCatchUp::give_up_oldest() {
  // Takes every unstamped receipt up to the cursor, not just the oldest. Against an empty cursor
  // the comparison is false, so nothing is dropped.
  std::erase_if(receipts_, [&](const auto& entry) {
    return !entry.second.identity.stamp && entry.second.at <= cursor_;
  });
  start_over();
}

void ReceiptCatchUp::apply(const json::Value& delta) {
  // Cleared first, so that each early return below leaves no cursor. Only a delta that was
  // understood to its end sets it again.
  std::optional<uint64_t> cursor = std::exchange(cursor_, {});
  const json::Value* rev = delta.find("rev");
  const json::Value* ops = delta.find("ops");
  if (!cursor || !rev || rev->u64() != *cursor + 1 || !ops || !ops->array()) return;
  for (const json::Value& op : *ops->array()) {
    if (!apply_op(op, *cursor + 1)) return;
  }
  cursor_ = *cursor + 1;
}

/// False when it can't be told which pane changed.
bool ReceiptCatchUp::apply_op(const json::Value& op, uint64_t revision) {
  const std::string* name = op.find_string("op");
  // An op without a name, or with one not listed below, is passed over and doesn't stop the
  // cursor.
  if (!name) return true;
  const json::Value* pane = &op;
  if (*name == "pane_added") {
    // Here the id is inside the nested pane, not in the op itself.
    pane = op.find("pane");
  } else if (*name == "pane_changed" || *name == "pane_renamed" || *name == "pane_moved") {
    constexpr std::string_view status_keys[] = {"agent_status", "program_status"};
    if (!has_any(op, identity_keys) && !has_any(op, status_keys)) return true;
  } else if (*name != "pane_removed") {
    return true;
  }
  const std::string* id = pane ? pane->find_string("pane_id") : nullptr;
  if (!id) return false;
  auto found = receipts_.find(receipt_key(*id));
  // A look at or after this revision already took the change into account: the delta for 8 leaves
  // a receipt from 8 alone.
  if (found != receipts_.end() && found->second.at < revision && !found->second.identity.stamp &&
      !receipt_survives_op(found->second, op)) {
    receipts_.erase(found);
  }
  return true;
}

}  // namespace corvel
