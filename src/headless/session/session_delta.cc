// How a delta changes the held objects, and the snapshot with them.
#include <algorithm>
#include <unordered_map>

#include "headless/session/session_state.h"

namespace headless {
namespace {

enum class Change { Add, Merge, Remove };
enum class Kind { Space, Tab, Pane };

// A row splits an operation's name into what is done and to which list, so that apply_op() needs
// no branch per name.
struct Op {
  std::string_view name;
  Change change;
  Kind kind;
};

/// Other names change nothing here: "pane_exited" and "focus_requested", for instance.
constexpr Op ops[] = {
    {"tab_added", Change::Add, Kind::Tab},
    {"pane_added", Change::Add, Kind::Pane},
    {"workspace_added", Change::Add, Kind::Space},
    {"tab_moved", Change::Merge, Kind::Tab},
    {"tab_changed", Change::Merge, Kind::Tab},
    {"tab_renamed", Change::Merge, Kind::Tab},
    {"pane_moved", Change::Merge, Kind::Pane},
    {"pane_changed", Change::Merge, Kind::Pane},
    {"pane_renamed", Change::Merge, Kind::Pane},
    {"workspace_moved", Change::Merge, Kind::Space},
    {"workspace_changed", Change::Merge, Kind::Space},
    {"workspace_renamed", Change::Merge, Kind::Space},
    {"tab_removed", Change::Remove, Kind::Tab},
    {"pane_removed", Change::Remove, Kind::Pane},
    {"workspace_removed", Change::Remove, Kind::Space},
};

bool has_id(const json::Value& object, std::string_view key, std::string_view id) {
  const std::string* own = object.find_string(key);
  return own && *own == id;
}

// Searches the raw objects, not the records, so that an object which doesn't read as a record can
// still be changed.
template <class List>
auto find_id(List& list, std::string_view key, std::string_view id) {
  return std::ranges::find_if(list, [&](const auto& held) { return has_id(held.raw, key, id); });
}

/// The same members, in whatever order.
bool same_members(const json::Value& a, const json::Value& b) {
  // Both values must be objects, as object() is dereferenced unchecked. The sizes are compared
  // because the loop looks up the members of `a` alone and wouldn't notice an extra one in `b`.
  return a.object()->size() == b.object()->size() &&
         std::ranges::all_of(*a.object(), [&](const json::Member& member) {
           const json::Value* other = b.find(member.key);
           return other && *other == member.value;
         });
}

/// Puts an object in place of the one with the same id, or at the end.
template <class List>
bool add(List& list, std::string_view key, const json::Value* object) {
  const std::string* id = object ? object->find_string(key) : nullptr;
  if (!id) return false;
  auto held = find_id(list, key, *id);
  if (held == list.end()) {
    // A new entry starts with its change flags set, so reread_changed() will read it.
    list.emplace_back().raw = *object;
    return true;
  }
  if (same_members(held->raw, *object)) return false;
  const json::Value* before = held->raw.find("telemetry");
  const json::Value* after = object->find("telemetry");
  // Two present members compare by value; otherwise the pointers compare, which differ unless both
  // are null. `before` points into the held object, so this has to happen before that is
  // overwritten.
  held->telemetry_changed |= before && after ? *before != *after : before != after;
  // Members that the new object lacks are gone afterwards, unlike in merge().
  held->raw = *object;
  held->changed = true;
  return true;
}

/// Writes the members of the operation into the object with its id.
template <class List>
bool merge(List& list, std::string_view key, const json::Value& op) {
  const std::string* id = op.find_string(key);
  auto held = id ? find_id(list, key, *id) : list.end();
  if (held == list.end()) return false;
  bool changed = false;
  for (const json::Member& member : *op.object()) {
    // This member names the operation and doesn't belong to the object. The id needs no such
    // exception, since it equals the held one.
    if (member.key == "op") continue;
    const json::Value* present = held->raw.find(member.key);
    if (present && *present == member.value) continue;
    held->raw.set(member.key, member.value);
    held->telemetry_changed |= member.key == "telemetry";
    changed = true;
  }
  held->changed |= changed;
  return changed;
}

/// Removes everything in the lists that carries the id: a tab goes with its panes.
template <class... Lists>
bool remove(const json::Value& op, std::string_view key, Lists&... lists) {
  const std::string* id = op.find_string(key);
  auto is_gone = [&](const auto& held) { return has_id(held.raw, key, *id); };
  // The null check comes first because `is_gone` dereferences the id. Adding the counts, rather
  // than joining them with ||, makes sure that all lists are swept.
  return id && (std::erase_if(lists, is_gone) + ...) > 0;
}

/// Spaces named in `order` come first, in that order; the others stay behind them.
template <class List>
bool reorder(List& spaces, const json::Value* order) {
  std::unordered_map<std::string_view, size_t> ranks;
  if (order && order->array()) {
    for (const json::Value& id : *order->array()) {
      // A repeated id keeps its first rank. For ["w9",4,"w2"] w9 gets 0 and w2 gets 1; a held w1
      // then ranks 2, the size of the map, and lands behind w2.
      if (id.string()) ranks.emplace(*id.string(), ranks.size());
    }
  }
  auto rank = [&](const auto& space) {
    const std::string* id = space.raw.find_string("workspace_id");
    auto found = id ? ranks.find(*id) : ranks.end();
    return found == ranks.end() ? ranks.size() : found->second;
  };
  // Without a usable order all ranks are 0, which counts as sorted, so nothing changes.
  if (std::ranges::is_sorted(spaces, {}, rank)) return false;
  std::ranges::stable_sort(spaces, {}, rank);
  return true;
}

}  // namespace

bool SessionState::apply_op(const json::Value& op) {
  const std::string* name = op.find_string("op");
  if (!name) return false;
  if (*name == "workspaces_reordered") return reorder(spaces_, op.find("order"));
  auto known = std::ranges::find(ops, *name, &Op::name);
  if (known == std::end(ops)) return false;

  bool removes = known->change == Change::Remove;
  // An added object comes nested under `member`, while a merge takes its members from the
  // operation itself.
  auto apply = [&](auto& list, std::string_view key, std::string_view member) {
    return known->change == Change::Add ? add(list, key, op.find(member)) : merge(list, key, op);
  };
  switch (known->kind) {
    case Kind::Space:
      return removes ? remove(op, "workspace_id", spaces_, tabs_, panes_)
                     : apply(spaces_, "workspace_id", "workspace");
    case Kind::Tab:
      return removes ? remove(op, "tab_id", tabs_, panes_) : apply(tabs_, "tab_id", "tab");
    case Kind::Pane:
      return removes ? remove(op, "pane_id", panes_) : apply(panes_, "pane_id", "pane");
  }
  return false;
}

std::expected<bool, DeltaError> SessionState::apply_delta(const json::Value& delta,
                                                          base::Instant now) {
  if (!delta.object()) return std::unexpected("a delta is an object");
  const json::Value* revision = delta.find("rev");
  auto next = revision ? revision->u64() : std::nullopt;
  if (!next) return std::unexpected("a delta without a rev");
  if (*next <= revision_) return false;
  // The check above leaves `*next` larger than the held revision, so the subtraction can't wrap,
  // whereas revision_ + 1 could at the maximum. On a gap the objects and the revision stay as they
  // are.
  if (*next - revision_ > 1) {
    expire_telemetry(now);
    return std::unexpected(RevisionGap{revision_, *next});
  }
  bool changed = false;
  const json::Value* list = delta.find("ops");
  if (list && list->array()) {
    // With |= an operation runs even after an earlier one has changed something.
    for (const json::Value& op : *list->array()) changed |= apply_op(op);
  }
  revision_ = *next;
  // Runs once after all operations, so an object hit by several is read once. It runs without any
  // change too, since waiting telemetry gets another try there.
  reread_changed(now);
  return changed;
}

std::expected<bool, DeltaError> apply_delta_to_snapshot(
    SessionState& state, const json::Value& delta, std::shared_ptr<const DecodedSnapshot>& snapshot,
    base::Instant now) {
  auto changed = state.apply_delta(delta, now);
  // On an error or without a change the caller keeps the same snapshot object.
  if (changed && *changed) snapshot = decode_session_states(state);
  return changed;
}

}  // namespace headless
