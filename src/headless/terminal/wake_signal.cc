/*
 * Remembers the side that fired first; repeats by it change nothing, and the other side's call
 * clears it and runs the waker.
 */
#include "headless/terminal/wake_signal.h"

namespace headless {

void WakeSignal::fire(Side side) {
  {
    std::lock_guard lock(lock_);
    if (!fired_ || fired_ == side) {
      fired_ = side;
      return;
    }
    fired_.reset();
  }
  if (waker_()) return;
  std::lock_guard lock(lock_);
  fired_ = Side::View;
}

}  // namespace headless
