// Whether the user can have seen what is on the screen. Something that comes by itself may take the
// place of a page just when Enter is pressed: that was meant for the page before.
//
//   seen_.renew(window);              // something has come
//   if (!seen_.is_seen()) return;     // before Enter presses it
#pragma once
#include <memory>

#include "vantor/window/window.h"

namespace corvel {

class SeenMark {
 public:
  /// The window's next frame shows it.
  void renew(vantor::Window& window) {
    is_seen_ = std::make_shared<bool>(false);
    window.on_next_frame([mark = is_seen_](vantor::Window&, vantor::App&) { *mark = true; });
  }
  bool is_seen() const { return *is_seen_; }

 private:
  std::shared_ptr<bool> is_seen_ = std::make_shared<bool>(true);
};

}  // namespace corvel
