#include "platform/gpu/display.h"

// Included last, because its macros are ordinary words.
#include <X11/Xlib.h>

#include <array>
#include <cstdlib>
#include <mutex>

#include "base/log.h"

namespace platform::gpu {
namespace {

// The driver looks at this variable whenever a display is opened. It lies in
// the environment from the start because its value can then be changed in
// place, which is safe while other threads read the environment; setenv isn't.
char software_switch[] = "LIBGL_ALWAYS_SOFTWARE=0";
constexpr size_t switch_value = sizeof software_switch - 2;
[[maybe_unused]] const int switch_is_in_place =
    std::getenv("LIBGL_ALWAYS_SOFTWARE") ? 0 : putenv(software_switch);

XErrorHandler handler_before = nullptr;
std::array<::Display*, 2> our_connections{};

/// Without it, a window that its owner closes under our hands would end the process.
int log_x_error(::Display* connection, XErrorEvent* error) {
  if (connection != our_connections[0] && connection != our_connections[1])
    return handler_before ? handler_before(connection, error) : 0;
  base::log(base::LogLevel::Info, "platform::gpu", "X11 refused request {}: error {}",
            error->request_code, error->error_code);
  return 0;
}

::Display* connect(Adapter adapter) {
  XInitThreads();
  ::Display* connection = XOpenDisplay(nullptr);
  if (!connection) return nullptr;
  if (!our_connections[0] && !our_connections[1]) handler_before = XSetErrorHandler(log_x_error);
  our_connections[static_cast<size_t>(adapter)] = connection;
  return connection;
}

}  // namespace

base::Result<std::shared_ptr<Display>> Display::of(Adapter adapter) {
  static std::mutex lock;
  static std::array<std::shared_ptr<Display>, 2> opened;
  std::lock_guard held(lock);
  std::shared_ptr<Display>& display = opened[static_cast<size_t>(adapter)];
  if (!display) display = TRY(open(adapter));
  return display;
}

base::Result<std::shared_ptr<Display>> Display::open(Adapter adapter) {
  auto display = std::make_shared<Display>();
  ::Display* connection = connect(adapter);
  display->connection_ = connection;
  display->egl_ = connection ? eglGetPlatformDisplay(EGL_PLATFORM_X11_KHR, connection, nullptr)
                             : eglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA,
                                                     EGL_DEFAULT_DISPLAY, nullptr);
  if (adapter == Adapter::Software) software_switch[switch_value] = '1';
  bool ready = display->egl_ && eglInitialize(display->egl_, nullptr, nullptr);
  software_switch[switch_value] = '0';
  if (!ready) {
    return base::fail(base::ErrorKind::Other, "the graphics driver did not start", eglGetError());
  }
  return display;
}

std::optional<WindowLook> Display::look_of(NativeWindow window) const {
  XWindowAttributes attributes;
  if (!connection_ ||
      !XGetWindowAttributes(static_cast<::Display*>(connection_), window, &attributes))
    return std::nullopt;
  auto* connection = static_cast<::Display*>(connection_);
  bool is_bgra = attributes.depth >= 24 && attributes.visual->red_mask == 0xFF0000 &&
                 attributes.visual->blue_mask == 0xFF && ImageByteOrder(connection) == LSBFirst;
  return WindowLook{XVisualIDFromVisual(attributes.visual), attributes.depth, is_bgra};
}

}  // namespace platform::gpu
