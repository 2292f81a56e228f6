// Application menus: trees of names and commands.
#pragma once
#include <string>
#include <variant>
#include <vector>

#include "vantor/values/action.h"
#include "vantor/values/shared_text.h"

namespace vantor {

struct MenuItem;

struct Menu {
  SharedText name;
  std::vector<MenuItem> items;
};

struct MenuItem {
  struct Separator {};
  /// A menu that the system fills.
  struct SystemMenu {
    SharedText name;
  };
  struct Action {
    SharedText name;
    UiAction action;
    bool is_checked = false;
    bool is_disabled = false;
  };

  std::variant<Separator, Menu, SystemMenu, Action> kind;
};

}  // namespace vantor
