/*
 * Keeps the list in memory: one constant-initialized object is in force from the start, and
 * commit() overwrites its vectors.
 */
#include "platform/desktop/jump_list.h"

namespace platform {

constinit JumpList the_list;
std::atomic<JumpList*> JumpList::in_force = &the_list;

base::Result<> JumpList::commit(std::vector<JumpListCategory> categories,
                                std::vector<ShellLink> tasks) {
  categories_ = std::move(categories);
  tasks_ = std::move(tasks);
  return {};
}

}  // namespace platform
