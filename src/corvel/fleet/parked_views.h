// Which terminal views a window keeps while its user is on a machine behind a server: the view of
// the server waits until they come back, or have settled on the machine.
//
//   if (auto left = views.open_place(machine)) left->leave_terminal();
//   ...
//   if (auto left = views.go_back(machine)) { left->leave_terminal(); views.current()...; }
#pragma once
#include <optional>
#include <utility>

namespace corvel {

/// `View` is a handle that can be compared. Main thread only.
template <class View>
class ParkedViews {
 public:
  explicit ParkedViews(View base) : current_(std::move(base)) {}

  const View& current() const { return current_; }
  const std::optional<View>& parked() const { return parked_; }

  /// The view of a machine takes the window. Gives the view of the machine before, which nobody
  /// comes back to.
  std::optional<View> open_place(View place) {
    View before = std::exchange(current_, std::move(place));
    if (parked_) return before;
    parked_ = std::move(before);
    return std::nullopt;
  }

  /// Back from this machine. Gives its view; none where the window shows another one by now.
  std::optional<View> go_back(const View& place) {
    if (!parked_ || current_ != place) return std::nullopt;
    View before = std::exchange(current_, *std::move(parked_));
    parked_.reset();
    return before;
  }

  /// The user stays on this machine. Gives the view that waited; none as above.
  std::optional<View> stay(const View& place) {
    if (current_ != place) return std::nullopt;
    return std::exchange(parked_, std::nullopt);
  }

 private:
  View current_;
  std::optional<View> parked_;
};

}  // namespace corvel
