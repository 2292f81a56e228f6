// The top-level windows that are open. The thread that follows the screen's
// refresh reads it; nobody holds its lock while calling a window.
#pragma once
#include <algorithm>
#include <mutex>
#include <shared_mutex>
#include <vector>

#include "platform/desktop/types.h"

namespace vantor {

using platform::HWND;

class WindowList {
 public:
  void add(HWND window) {
    std::lock_guard held(lock_);
    windows_.push_back(window);
  }
  /// Answers whether none is left.
  bool remove(HWND window) {
    std::lock_guard held(lock_);
    std::erase(windows_, window);
    return windows_.empty();
  }
  bool contains(HWND window) const {
    std::shared_lock held(lock_);
    return std::ranges::find(windows_, window) != windows_.end();
  }
  std::vector<HWND> all() const {
    std::shared_lock held(lock_);
    return windows_;
  }

 private:
  mutable std::shared_mutex lock_;
  std::vector<HWND> windows_;
};

}  // namespace vantor
