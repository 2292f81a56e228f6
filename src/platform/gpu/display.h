// The connection to the screen that devices are made on: an X11 display where
// there is one, else none at all, which still draws off-screen.
#pragma once
#include <memory>
#include <optional>

#include "base/result.h"
#include "platform/gpu/driver.h"
#include "platform/gpu/gl.h"

namespace platform::gpu {

struct WindowLook {
  unsigned long visual = 0;
  int depth = 0;
  /// Blue, green, red and a fourth byte, in this order.
  bool is_bgra = false;
};

class Display {
 public:
  /// The process has one for each adapter, opened when it is first asked for.
  static base::Result<std::shared_ptr<Display>> of(Adapter adapter);

  EGLDisplay egl() const { return egl_; }
  /// None where there is no such window.
  std::optional<WindowLook> look_of(NativeWindow window) const;

 private:
  static base::Result<std::shared_ptr<Display>> open(Adapter adapter);

  EGLDisplay egl_ = EGL_NO_DISPLAY;
  void* connection_ = nullptr;  // an X11 Display; none off-screen
};

}  // namespace platform::gpu
