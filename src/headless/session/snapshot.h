// What one brain runs, as windows and workers see it.
#pragma once
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "headless/session/pane_info.h"
#include "headless/session/space_info.h"

namespace headless {

/// Never changes once it is built. A later snapshot shares the records that
/// stayed the same, so a new one costs little more than what changed.
struct DecodedSnapshot {
  std::string label;
  std::vector<std::shared_ptr<const WorkspaceInfo>> spaces;
  std::vector<std::shared_ptr<const TabInfo>> tabs;
  std::vector<std::shared_ptr<const PaneInfo>> panes;
};

/// The latest snapshot of a connection. The worker that owns the connection
/// stores it; any thread may take it.
class SessionMirror {
 public:
  void store(std::shared_ptr<const DecodedSnapshot> snapshot) {
    std::lock_guard lock(lock_);
    snapshot_.swap(snapshot);  // the old one goes after the lock
  }
  /// Null before the first one.
  std::shared_ptr<const DecodedSnapshot> snapshot() const {
    std::lock_guard lock(lock_);
    return snapshot_;
  }

 private:
  mutable std::mutex lock_;
  std::shared_ptr<const DecodedSnapshot> snapshot_;
};

}  // namespace headless
