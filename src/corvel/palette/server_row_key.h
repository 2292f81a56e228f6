// Names a row in the list of several servers.
#pragma once
#include <string>

#include "corvel/backend/slot_id.h"

namespace corvel {

/// A server; or a pane, or a space or a tab of it.
struct ServerRowKey {
  SlotId server = SlotId::None;
  std::string space = {};
  std::string tab = {};
  std::string pane = {};
  friend bool operator==(const ServerRowKey&, const ServerRowKey&) = default;
};

}  // namespace corvel
