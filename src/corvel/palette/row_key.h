// Names a row of the session list, whatever else changes there.
#pragma once
#include <variant>

#include "corvel/backend/active_pane_key.h"
#include "corvel/backend/manage_request.h"

namespace corvel {

struct RowKey {
  /// Of a brain that told of no more than its panes.
  struct Pane {
    PaneKey pane;
    friend bool operator==(const Pane&, const Pane&) = default;
  };
  /// A space or a tab.
  struct Branch {
    Source source;
    RowTarget target;
    friend bool operator==(const Branch&, const Branch&) = default;
  };
  /// A pane in its tab.
  struct Leaf {
    Source source;
    RowTarget tab;
    PaneKey pane;
    friend bool operator==(const Leaf&, const Leaf&) = default;
  };
  /// "Новая сессия" and "Отсоединиться".
  enum class Command { New, Detach };

  std::variant<Pane, Branch, Leaf, Command> what;
  friend bool operator==(const RowKey&, const RowKey&) = default;

  // Null where the row is something else.

  const Branch* branch() const { return std::get_if<Branch>(&what); }
  const PaneKey* pane() const {
    if (const auto* leaf = std::get_if<Leaf>(&what)) return &leaf->pane;
    const auto* pane = std::get_if<Pane>(&what);
    return pane ? &pane->pane : nullptr;
  }
};

}  // namespace corvel
