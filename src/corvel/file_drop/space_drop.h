// Copies dropped files to the machine of a pane, over the pane's connection, and types their paths
// there. A thread of its own does the work.
//
//   auto copy = start_space_drop(target, paths);          // an error is a text for the user
//   while (auto news = co_await next(copy->news)) ...     // until one is the last
//   *copy->keeps_going = false;                           // ends it early, and nothing is left
#pragma once
#include <atomic>
#include <expected>
#include <memory>
#include <string>
#include <vector>

#include "base/channel.h"
#include "corvel/file_drop/drop_target.h"

namespace corvel {

/// A line for the user.
struct DropNews {
  std::string text;
  bool is_last = false;
  /// The last one: the paths stand in the terminal.
  bool has_typed = false;
};

struct RunningDrop {
  std::shared_ptr<std::atomic<bool>> keeps_going;
  base::Receiver<DropNews> news;
};

std::expected<RunningDrop, std::string> start_space_drop(const SpaceDropTarget& target,
                                                         std::vector<std::string> paths);

}  // namespace corvel
