// The list of tasks and recent folders that a taskbar shows for the program. No
// desktop on X11 has such a list: what is entered is kept, and nothing is ever
// reported as removed.
#pragma once
#include <atomic>
#include <string>
#include <vector>

#include "base/result.h"

namespace platform {

/// Starts the program with these arguments.
struct ShellLink {
  std::string path;
  std::string arguments;
  std::string description;
  std::string title;
  std::string icon;  // may be empty
  friend bool operator==(const ShellLink&, const ShellLink&) = default;
};

struct JumpListCategory {
  std::string name;
  std::vector<ShellLink> links;
};

class JumpList {
 public:
  static std::atomic<JumpList*> in_force;

  constexpr JumpList() = default;
  virtual ~JumpList() = default;

  /// The links that the user took out since the last commit.
  virtual base::Result<std::vector<ShellLink>> removed() { return {}; }
  /// Replaces the whole list.
  virtual base::Result<> commit(std::vector<JumpListCategory> categories,
                                std::vector<ShellLink> tasks);

  const std::vector<JumpListCategory>& categories() const { return categories_; }
  const std::vector<ShellLink>& tasks() const { return tasks_; }

 private:
  std::vector<JumpListCategory> categories_;
  std::vector<ShellLink> tasks_;
};

inline JumpList& jump_list() {
  return *JumpList::in_force;
}

}  // namespace platform
