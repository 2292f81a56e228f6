// Where dropped files go: the folder of the Space whose pane is in use.
#pragma once
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/value.h"
#include "corvel/backend/pane_in_use.h"
#include "corvel/file_drop/drop_source.h"
#include "corvel/file_drop/quote_paths.h"

namespace corvel {

/// All of it must stay the same from the first move over the terminal until the paths are typed.
struct SpaceDropTarget {
  PaneInUse pane;
  std::string tab;
  std::string space;

  // What the user reads.
  std::string space_name;
  std::string folder;
  std::string server;

  friend bool operator==(const SpaceDropTarget&, const SpaceDropTarget&) = default;
};

/// None where the Space has no folder, or the pane's programs are on another machine than its
/// brain.
std::optional<SpaceDropTarget> find_drop_target(const PaneInUse& pane, std::string_view server);

/// The target as the brain knows it, and how paths are typed there.
struct DropDestination {
  json::Value target;
  std::string folder;
  DropSystem system = DropSystem::Linux;
  PathReader reader = PathReader::Posix;
  bool has_agent = false;

  /// Where a file with this name will be.
  std::string path_of(std::string_view name) const;
};
/// The error is a text for the user.
std::expected<DropDestination, std::string> drop_target(const PaneInUse& pane);

/// "Панель или Space изменились. Вставка отменена"
extern const char drop_target_changed[];

}  // namespace corvel
