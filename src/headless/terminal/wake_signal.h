// Wakes whoever shows a pane: once after the pane has changed, and not again until they
// have looked. A pane that prints without end so wakes its view as often as it can draw.
#pragma once
#include <functional>
#include <mutex>
#include <optional>
#include <utility>

namespace headless {

/// Shared by the pane and its view; any thread may use it.
class WakeSignal {
 public:
  /// Called without a lock. Returns false when it could wake nobody: it is then called
  /// again at the next change.
  using Waker = std::function<bool()>;
  explicit WakeSignal(Waker waker) : waker_(std::move(waker)) {}

  enum class Side { Pane, View };
  /// The pane has changed, or the view has looked. The second of the two wakes.
  void fire(Side side);

 private:
  const Waker waker_;
  std::mutex lock_;
  std::optional<Side> fired_;  // and waits for the other side
};

}  // namespace headless
