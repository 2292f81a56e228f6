#include <array>
#include <span>

#include "platform/gpu/gl.h"
#include "platform/gpu/surface.h"

namespace platform::gpu {
namespace {

/// The EGL configuration for a window. The software driver lists none for
/// windows with transparency, yet draws into them with any that has alpha.
EGLConfig config_for(EGLDisplay display, const WindowLook& look) {
  const EGLint wanted[] = {EGL_SURFACE_TYPE, EGL_WINDOW_BIT, EGL_RENDERABLE_TYPE,
                           EGL_OPENGL_BIT,   EGL_ALPHA_SIZE, look.depth == 32 ? 8 : 0,
                           EGL_NONE};
  std::array<EGLConfig, 256> configs;
  EGLint count = 0;
  eglChooseConfig(display, wanted, configs.data(), static_cast<EGLint>(configs.size()), &count);
  EGLConfig similar = nullptr;
  for (EGLConfig config : std::span(configs).first(static_cast<size_t>(count))) {
    auto value = [&](EGLint name) {
      EGLint found = 0;
      eglGetConfigAttrib(display, config, name, &found);
      return found;
    };
    if (value(EGL_SAMPLES) || value(EGL_DEPTH_SIZE)) continue;
    if (static_cast<unsigned long>(value(EGL_NATIVE_VISUAL_ID)) == look.visual) return config;
    if (!similar) similar = config;
  }
  return similar;
}

}  // namespace

class DriverSurface : public Surface {
 public:
  DriverSurface(std::shared_ptr<Device> device, EGLDisplay display, EGLSurface surface)
      : device_(std::move(device)), display_(display), surface_(surface) {}

  ~DriverSurface() override {
    device_->context().bind();
    if (last_frame_) glDeleteSync(last_frame_);
    device_->context().release();  // a surface that is current would live on
    eglDestroySurface(display_, surface_);
  }

  base::Result<> show(const Texture& picture, AlphaMode alpha_mode) override;
  bool wait_until_shown(std::chrono::milliseconds at_most) override;

 private:
  std::shared_ptr<Device> device_;
  EGLDisplay display_;
  EGLSurface surface_;
  GLsync last_frame_ = nullptr;
};

base::Result<> DriverSurface::show(const Texture& picture, AlphaMode alpha_mode) {
  Context& context = device_->context();
  if (eglGetCurrentSurface(EGL_DRAW) != surface_) {
    if (!context.make_current(surface_))
      return base::fail(base::ErrorKind::Other, "the driver can't draw into the window any more");
    eglSwapInterval(display_, 0);
  }
  // While a window is being resized, its surface can be larger or smaller than
  // the picture: keep the top left corners together.
  auto width = static_cast<GLint>(picture.width());
  auto height = static_cast<GLint>(picture.height());
  EGLint surface_height = height;
  eglQuerySurface(display_, surface_, EGL_HEIGHT, &surface_height);

  glBindFramebuffer(GL_READ_FRAMEBUFFER, context.framebuffer(&picture, nullptr));
  glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
  // A context that was first current without a surface draws nothing here otherwise.
  glDrawBuffer(GL_BACK);
  // The top row comes first in our textures and last in a window.
  glBlitFramebuffer(0, 0, width, height, 0, surface_height, width, surface_height - height,
                    GL_COLOR_BUFFER_BIT, GL_NEAREST);
  if (alpha_mode == AlphaMode::Ignore) {
    constexpr float opaque[] = {0, 0, 0, 1};
    glColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_TRUE);
    glClearBufferfv(GL_COLOR, 0, opaque);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
  }
  if (!eglSwapBuffers(display_, surface_))
    return base::fail(base::ErrorKind::Other, "the window took no picture", eglGetError());
  if (last_frame_) glDeleteSync(last_frame_);
  last_frame_ = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
  return {};
}

bool DriverSurface::wait_until_shown(std::chrono::milliseconds at_most) {
  if (!last_frame_) return true;
  device_->context().bind();
  std::chrono::nanoseconds time = at_most;
  if (glClientWaitSync(last_frame_, GL_SYNC_FLUSH_COMMANDS_BIT,
                       static_cast<GLuint64>(time.count())) == GL_TIMEOUT_EXPIRED) {
    return false;
  }
  glDeleteSync(last_frame_);
  last_frame_ = nullptr;
  return true;
}

base::Result<std::unique_ptr<Surface>> open_driver_surface(std::shared_ptr<Device> device,
                                                           NativeWindow window,
                                                           const WindowLook& look) {
  EGLDisplay display = device->display().egl();
  EGLConfig config = config_for(display, look);
  EGLSurface surface =
      config ? eglCreatePlatformWindowSurface(display, config, &window, nullptr) : nullptr;
  if (surface) return std::make_unique<DriverSurface>(std::move(device), display, surface);
  return base::fail(base::ErrorKind::Other, "the driver can't draw into the window", eglGetError());
}

}  // namespace platform::gpu
