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

  /// The newest, in place of one of the same pane.
  void push(std::unique_ptr<SessionPane> pane);
  /// Only until then: a window that shows another pane now may still be looking at this one.
  void linger(std::unique_ptr<SessionPane> pane, base::Instant until);
  /// Null when there is none that lives.
  std::unique_ptr<SessionPane> take(std::string_view pane_id);
  /// Is the pane there? It is then kept for good.
  bool keep(std::string_view pane_id);

  /// Closes the oldest ones above a number, those that are wanted last.
  void evict(size_t limit, std::span<const std::string> wanted);
  /// Closes those that have ended, and those that nothing is known of any more.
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
