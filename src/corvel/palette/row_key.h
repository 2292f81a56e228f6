// Names a row in the list of sessions, whatever else changes there.
#pragma once
#include <variant>

#include "corvel/backend/active_pane_key.h"
#include "corvel/backend/manage_request.h"
#include "corvel/backend/slot_id.h"

namespace corvel {

struct RowKey {
  /// The heading of a server.
  struct Server {
    friend bool operator==(const Server&, const Server&) = default;
  };
  /// A space or a tab.
  struct Branch {
    Source source;
    RowTarget target;
    friend bool operator==(const Branch&, const Branch&) = default;
  };
  /// "Новая сессия" and "Отсоединиться".
  enum class Command { New, Detach };

  SlotId server = SlotId::None;
  std::variant<Server, Branch, PaneKey, Command> what = {};
  friend bool operator==(const RowKey&, const RowKey&) = default;

  // Null where the row is something else.

  const Branch* branch() const { return std::get_if<Branch>(&what); }
  const PaneKey* pane() const { return std::get_if<PaneKey>(&what); }
  const Command* command() const { return std::get_if<Command>(&what); }
};

}  // namespace corvel
