/*
 * Keeps each announced command at one place in `entries_`, to which its name, its older names and
 * its type all lead. `add` fills these tables together, and what is asked by name goes through
 * `find`, so an older name serves as well as the current one. Text views handed out point into
 * `entries_` and are good only until the next `add`.
 */
#include "vantor/keymap/action_registry.h"

#include "base/fatal.h"

namespace vantor {

ActionRegistry::ActionRegistry() {
  add<NoAction>({.documentation =
                     "Action with special handling which unbinds the keybinding this is "
                     "associated with,\nif it is the highest precedence match."});
}

void ActionRegistry::add(std::string_view name, TypeId type, Builder build, ActionNotes notes) {
  // The entry lands here once it is pushed at the end, so nothing else may go into `entries_` in
  // between.
  size_t place = entries_.size();
  if (!by_name_.emplace(name, place).second) {
    base::fatal(
        "Action with name `{}` already registered (might be registered in "
        "`#[action(deprecated_aliases = [...])]`.",
        name);
  }
  for (const std::string& alias : notes.deprecated_aliases) {
    if (!by_name_.emplace(alias, place).second) {
      base::fatal(
          "Action with name `{0}` already registered. `{0}` is specified in "
          "`#[action(deprecated_aliases = [...])]` for action `{1}`.",
          alias, name);
    }
    all_names_.push_back(alias);
  }
  by_type_[type] = place;
  all_names_.emplace_back(name);
  entries_.push_back({std::string(name), std::move(build), std::move(notes)});
}

const ActionRegistry::Entry* ActionRegistry::find(std::string_view name) const {
  auto found = by_name_.find(std::string(name));
  return found == by_name_.end() ? nullptr : &entries_[found->second];
}

base::Result<UiAction> ActionRegistry::build(std::string_view name, const json::Value& data) const {
  const Entry* entry = find(name);
  if (!entry) return base::fail(base::ErrorKind::NotFound, "no action `" + std::string(name) + "`");
  return entry->build(data);
}

std::optional<std::string_view> ActionRegistry::name_of(TypeId type) const {
  auto found = by_type_.find(type);
  if (found == by_type_.end()) return std::nullopt;
  return entries_[found->second].name;
}

// An older name finds an entry whose `name` differs from the one asked for. A current name gives
// none, just as an unknown one does.
std::optional<std::string_view> ActionRegistry::deprecated_alias(std::string_view name) const {
  const Entry* entry = find(name);
  if (!entry || entry->name == name) return std::nullopt;
  return entry->name;
}

std::optional<std::string_view> ActionRegistry::deprecation_message(std::string_view name) const {
  const Entry* entry = find(name);
  if (!entry) return std::nullopt;
  return entry->notes.deprecation_message;
}

std::optional<std::string_view> ActionRegistry::documentation(std::string_view name) const {
  const Entry* entry = find(name);
  if (!entry) return std::nullopt;
  return entry->notes.documentation;
}

std::optional<json::Value> ActionRegistry::schema(std::string_view name) const {
  const Entry* entry = find(name);
  // A command without a schema gives none like an unknown name, since calling an empty
  // `std::function` throws.
  if (!entry || !entry->notes.schema) return std::nullopt;
  return entry->notes.schema();
}

}  // namespace vantor
