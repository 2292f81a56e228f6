// The program's entries in the taskbar: commands, and folders used lately.
#pragma once
#include <string>
#include <vector>

#include "base/result.h"
#include "vantor/platform/menu.h"

namespace vantor {

struct DockMenuItem {
  std::string name;
  std::string description;
  UiAction action;
};

/// The entry for an item of a menu. Fails for an item that is no command.
base::Result<DockMenuItem> dock_menu_item(const MenuItem& item);

using RecentEntry = std::vector<std::string>;  // the paths of one place

/// Returns the entries that the user has removed since the last time. Those are
/// left out.
base::Result<std::vector<RecentEntry>> update_jump_list(const std::vector<DockMenuItem>& dock_menu,
                                                        const std::vector<RecentEntry>& recent);

}  // namespace vantor
