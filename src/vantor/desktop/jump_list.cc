#include "vantor/desktop/jump_list.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "platform/desktop/jump_list.h"
#include "platform/os/path.h"
#include "platform/os/program.h"

namespace vantor {
namespace {

std::string quoted(const RecentEntry& paths) {
  std::string arguments;
  for (const std::string& path : paths)
    arguments += (arguments.empty() ? "\"" : " \"") + path + "\"";
  return arguments;
}

/// The paths that `quoted` wrote.
RecentEntry unquoted(std::string_view arguments) {
  RecentEntry paths;
  while (true) {
    size_t begin = arguments.find('"');
    size_t end = begin == arguments.npos ? begin : arguments.find('"', begin + 1);
    if (end == arguments.npos) return paths;
    paths.emplace_back(arguments.substr(begin + 1, end - begin - 1));
    arguments.remove_prefix(end + 1);
  }
}

std::string title_of(const RecentEntry& paths) {
  std::vector<std::string_view> names;
  for (const std::string& path : paths)
    names.push_back(platform::file_name(path).value_or(std::string_view(path)));
  return fmt::format("{}", fmt::join(names, ", "));
}

}  // namespace

base::Result<DockMenuItem> dock_menu_item(const MenuItem& item) {
  const auto* action = std::get_if<MenuItem::Action>(&item.kind);
  if (!action) {
    return base::fail(base::ErrorKind::Other,
                      "Only `MenuItem::Action` is supported for dock menu on Windows.");
  }
  std::string name = action->name.into_string();
  std::string description = name == "New Window" ? "Opens a new window" : name;
  return DockMenuItem{std::move(name), std::move(description), action->action};
}

base::Result<std::vector<RecentEntry>> update_jump_list(const std::vector<DockMenuItem>& dock_menu,
                                                        const std::vector<RecentEntry>& recent) {
  std::string program = TRY(platform::program_path());
  std::vector<RecentEntry> removed;
  for (const platform::ShellLink& link : TRY(platform::jump_list().removed()))
    removed.push_back(unquoted(link.arguments));

  std::vector<platform::JumpListCategory> categories;
  if (!recent.empty()) {
    std::vector<platform::ShellLink> links;
    for (const RecentEntry& paths : recent) {
      if (std::ranges::find(removed, paths) != removed.end()) continue;
      links.push_back({program, quoted(paths), fmt::format("{}", fmt::join(paths, "\n")),
                       title_of(paths), "explorer.exe"});
    }
    categories.push_back({"Recent Folders", std::move(links)});
  }
  std::vector<platform::ShellLink> tasks;
  for (const DockMenuItem& item : dock_menu) {
    tasks.push_back(
        {program, fmt::format("--dock-action {}", tasks.size()), item.description, item.name, ""});
  }
  TRY(platform::jump_list().commit(std::move(categories), std::move(tasks)));
  return removed;
}

}  // namespace vantor
