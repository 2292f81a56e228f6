#include "platform/gpu/swap_chain.h"

#include <array>
#include <span>

#include "platform/gpu/display.h"
#include "platform/gpu/gl.h"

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

base::Result<std::unique_ptr<SwapChain>> SwapChain::create(std::shared_ptr<Device> device,
                                                           const SwapChainDesc& desc) {
  device->context().bind();
  std::unique_ptr<SwapChain> chain(new SwapChain(std::move(device), desc));
  if (desc.window) TRY(chain->open_surface());
  TRY(chain->resize(desc.width, desc.height));
  return chain;
}

base::Result<> SwapChain::open_surface() {
  Display& display = *device_->display_;
  std::optional<WindowLook> look = display.look_of(desc_.window);
  if (!look) return base::fail(base::ErrorKind::NotFound, "there is no such window");
  if (desc_.alpha_mode == AlphaMode::Premultiplied && look->depth != 32)
    return base::fail(base::ErrorKind::Other, "the window has no room for transparency");
  if (EGLConfig config = config_for(display.egl(), *look))
    surface_ = eglCreatePlatformWindowSurface(display.egl(), config, &desc_.window, nullptr);
  if (surface_) return {};
  return base::fail(base::ErrorKind::Other, "the driver can't draw into the window", eglGetError());
}

SwapChain::~SwapChain() {
  if (last_frame_) {
    device_->context().bind();
    glDeleteSync(static_cast<GLsync>(last_frame_));
  }
  if (surface_) {
    device_->context().release();  // a surface that is current would live on
    eglDestroySurface(device_->display_->egl(), surface_);
  }
}

base::Result<> SwapChain::resize(uint32_t width, uint32_t height) {
  back_buffer_ = {};
  back_buffer_ = TRY(device_->create_texture({width, height, Format::Bgra8}));
  desc_.width = width;
  desc_.height = height;
  return {};
}

base::Result<> SwapChain::present() {
  TRY(device_->removed_reason());
  Context& context = device_->context();
  context.bind();
  if (surface_) TRY(copy_to_window());
  if (desc_.waitable) {
    if (last_frame_) glDeleteSync(static_cast<GLsync>(last_frame_));
    last_frame_ = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
  }
  context.flush();
  if (glGetGraphicsResetStatus() != GL_NO_ERROR) device_->lost_ = true;
  return device_->removed_reason();
}

base::Result<> SwapChain::copy_to_window() {
  Context& context = device_->context();
  EGLDisplay display = device_->display_->egl();
  if (eglGetCurrentSurface(EGL_DRAW) != surface_) {
    context.make_current(surface_);
    eglSwapInterval(display, 0);
  }
  // While a window is being resized, its surface can be larger or smaller than
  // the picture: keep the top left corners together.
  auto width = static_cast<GLint>(desc_.width);
  auto height = static_cast<GLint>(desc_.height);
  EGLint surface_height = height;
  eglQuerySurface(display, surface_, EGL_HEIGHT, &surface_height);

  glBindFramebuffer(GL_READ_FRAMEBUFFER, context.framebuffer(&back_buffer_, nullptr));
  glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
  // A context that was first current without a surface draws nothing here otherwise.
  glDrawBuffer(GL_BACK);
  // The top row comes first in our textures and last in a window.
  glBlitFramebuffer(0, 0, width, height, 0, surface_height, width, surface_height - height,
                    GL_COLOR_BUFFER_BIT, GL_NEAREST);
  if (desc_.alpha_mode == AlphaMode::Ignore) {
    constexpr float opaque[] = {0, 0, 0, 1};
    glColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_TRUE);
    glClearBufferfv(GL_COLOR, 0, opaque);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
  }
  if (eglSwapBuffers(display, surface_)) return {};
  EGLint error = eglGetError();
  if (error == EGL_CONTEXT_LOST) device_->lost_ = true;
  return base::fail(base::ErrorKind::Other, "the window took no picture", error);
}

bool SwapChain::wait_for_frame(std::chrono::milliseconds at_most) {
  if (!last_frame_) return true;
  device_->context().bind();
  auto fence = static_cast<GLsync>(last_frame_);
  std::chrono::nanoseconds time = at_most;
  if (glClientWaitSync(fence, GL_SYNC_FLUSH_COMMANDS_BIT, static_cast<GLuint64>(time.count())) ==
      GL_TIMEOUT_EXPIRED) {
    return false;
  }
  glDeleteSync(fence);
  last_frame_ = nullptr;
  return true;
}

}  // namespace platform::gpu
