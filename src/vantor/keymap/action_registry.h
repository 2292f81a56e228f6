// All commands by name, for key bindings and menus that name them in text.
// Each module has a function that announces its own:
//
//   void register_actions(ActionRegistry& registry) {
//     registry.add<ZoomIn>({.documentation = "Makes the text larger."});
//   }
#pragma once
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/json/value.h"
#include "base/result.h"
#include "vantor/values/action.h"

namespace vantor {

/// Unbinds a keystroke where it is the binding that would have been taken.
struct NoAction {
  static constexpr std::string_view action_name = "kelm::NoAction";
};
inline bool is_no_action(const UiAction& action) {
  return action.is<NoAction>();
}

struct ActionNotes {
  /// Older names of the command.
  std::vector<std::string> deprecated_aliases = {};
  std::optional<std::string> deprecation_message = {};
  std::optional<std::string> documentation = {};
  /// Describes the data that the command takes.
  std::function<json::Value()> schema = {};
};

class ActionRegistry {
 public:
  /// Makes the command from its data; null where it has none.
  using Builder = std::function<base::Result<UiAction>(const json::Value& data)>;

  /// Knows `NoAction` from the start.
  ActionRegistry();

  /// A command with data has `static base::Result<A> from_json(const json::Value&)`.
  /// A name that is taken stops the process.
  template <ActionType A>
  void add(ActionNotes notes = {}) {
    add(
        A::action_name, type_id<A>,
        [](const json::Value& data) -> base::Result<UiAction> {
          if constexpr (std::is_empty_v<A>) {
            (void)data;
            return UiAction(A{});
          } else {
            return UiAction(TRY(A::from_json(data)));
          }
        },
        std::move(notes));
  }

  /// Makes a command by its name, or by an older one.
  base::Result<UiAction> build(std::string_view name, const json::Value& data = {}) const;
  /// None when the command was never announced.
  std::optional<std::string_view> name_of(TypeId type) const;

  /// The names of all commands as they were announced, each behind its older names.
  std::span<const std::string> all_names() const { return all_names_; }
  /// The name in force for an older one.
  std::optional<std::string_view> deprecated_alias(std::string_view name) const;
  std::optional<std::string_view> deprecation_message(std::string_view name) const;
  std::optional<std::string_view> documentation(std::string_view name) const;
  std::optional<json::Value> schema(std::string_view name) const;

 private:
  struct Entry {
    std::string name;
    Builder build;
    ActionNotes notes;
  };

  void add(std::string_view name, TypeId type, Builder build, ActionNotes notes);
  const Entry* find(std::string_view name) const;

  std::vector<Entry> entries_;
  std::unordered_map<std::string, size_t> by_name_;  // places in `entries_`, older names too
  std::unordered_map<TypeId, size_t> by_type_;
  std::vector<std::string> all_names_;
};

}  // namespace vantor
