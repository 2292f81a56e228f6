/*
 * Compares two snapshots by the ids of their objects, not by their places in the lists. For
 * workspaces, then tabs, then panes, it first names what is gone, and then goes through the new
 * list for what was added or has changed.
 */
#include "peers/brain/delta.h"

#include <fmt/format.h>

#include <string>
#include <string_view>

namespace brain {
namespace {

struct Kind {
  std::string_view list;
  std::string_view name;
  std::string_view id;
};
constexpr Kind kinds[] = {{"workspaces", "workspace", "workspace_id"},
                          {"tabs", "tab", "tab_id"},
                          {"panes", "pane", "pane_id"}};

// A list that is missing counts as empty, so all objects in the other snapshot's list come out as
// added or removed. The result refers into the snapshot, which has to outlive it.
const json::Array& list_in(const json::Value& snapshot, const Kind& kind) {
  static const json::Array none;
  const json::Value* list = snapshot.find(kind.list);
  return list && list->array() ? *list->array() : none;
}

const json::Value* find_in(const json::Array& list, const Kind& kind, const std::string& id) {
  for (const json::Value& object : list) {
    if (*object.find_string(kind.id) == id) return &object;
  }
  return nullptr;
}

json::Value operation(const Kind& kind, std::string_view what) {
  return json::Object{{"op", fmt::format("{}_{}", kind.name, what)}};
}

/// All objects of a kind have the same members.
json::Value change(const Kind& kind, const json::Value& before, const json::Value& after) {
  json::Value op = operation(kind, "changed");
  for (const json::Member& member : *after.object()) {
    // The id goes along even though it is equal, as it tells which object is meant. If only
    // `title` differs in a pane, the operation has `op`, `pane_id` and `title`.
    if (member.key == kind.id || *before.find(member.key) != member.value) {
      op.set(member.key, member.value);
    }
  }
  return op;
}

}  // namespace

json::Array session_ops(const json::Value& before, const json::Value& after) {
  json::Array ops;
  for (const Kind& kind : kinds) {
    const json::Array& old_list = list_in(before, kind);
    const json::Array& new_list = list_in(after, kind);
    for (const json::Value& object : old_list) {
      const std::string& id = *object.find_string(kind.id);
      if (find_in(new_list, kind, id)) continue;
      ops.push_back(operation(kind, "removed"));
      ops.back().set(kind.id, id);
    }
    for (const json::Value& object : new_list) {
      const json::Value* old = find_in(old_list, kind, *object.find_string(kind.id));
      if (!old) {
        ops.push_back(operation(kind, "added"));
        // The whole object goes under the name of its kind, as in `{"op": "tab_added", "tab":
        // {...}}`; a removal has just the id.
        ops.back().set(kind.name, object);
      } else if (*old != object) {
        ops.push_back(change(kind, *old, object));
      }
    }
  }
  return ops;
}

}  // namespace brain
