// Panes that are kept open though nobody sees them, so that a switch to one of them shows it
// at once.
#pragma once
#include <cstddef>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/channel.h"
#include "corvel/backend/session_pane.h"

namespace corvel {

/// Belongs to the worker thread. A pane that leaves is closed.
class WarmPanes {
 public:
  static constexpr size_t most = 4;

  /// Keeps a pane, as the newest, in place of an older object for the same one.
  void push(std::unique_ptr<SessionPane> pane);
  /// Keeps a pane for a moment only: a window that shows another one now may still be looking at
  /// it.
  void linger(std::unique_ptr<SessionPane> pane, base::Instant until);
  /// Hands a pane back. Null where it isn't here, or has ended.
  std::unique_ptr<SessionPane> take(std::string_view pane_id);
  /// Is the pane there? It is then kept for good.
  bool keep(std::string_view pane_id);

  /// Closes the oldest ones above a number, those that are wanted last.
  void evict(size_t limit, std::span<const std::string> wanted);
  /// Closes the panes that have ended, and those that aren't good.
  void drop_unless(const std::function<bool(SessionPane&)>& is_good);
  void clear() { entries_.clear(); }

  /// Looks after the output of all, and closes what has lingered.
  void keep_house(base::Instant now);
  bool has_lingering() const;

 private:
  struct WarmPane {
    std::unique_ptr<SessionPane> pane;
    std::optional<base::Instant> until;
  };
  std::deque<WarmPane>::iterator find(std::string_view pane_id);

  std::deque<WarmPane> entries_;  // oldest first
};

}  // namespace corvel
