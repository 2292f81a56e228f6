// For calls of libX11 that wait for the input method.
#pragma once
#include <memory>

#include "platform/desktop/x11.h"

namespace platform {

/// libX11 waits without end, and the window with it. But input methods oversleep: what fcitx5 gets
/// while it asks the X server something it reads only when the next message comes. And they die.
///
/// So from a moment after this object was made until it goes, the input method gets messages that
/// mean nothing. If there is none any more, `window`, which is ours, gets an empty answer.
class Reminder {
 public:
  explicit Reminder(XWindow window = no_xid);

 private:
  std::shared_ptr<void> call_;
};

}  // namespace platform
