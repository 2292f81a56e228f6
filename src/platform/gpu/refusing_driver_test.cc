// A driver that refuses to go on. This program's own eglMakeCurrent stands before the
// driver's, and lets everything through until a test says otherwise.
#include <EGL/egl.h>
#include <dlfcn.h>
#include <gmock/gmock.h>

#include "platform/gpu/driver.h"

namespace {
EGLint refusal = EGL_SUCCESS;
}  // namespace

extern "C" EGLBoolean eglMakeCurrent(EGLDisplay display, EGLSurface draw, EGLSurface read,
                                     EGLContext context) {
  if (refusal != EGL_SUCCESS && context != EGL_NO_CONTEXT) return EGL_FALSE;
  static auto* const next =
      reinterpret_cast<decltype(&eglMakeCurrent)>(dlsym(RTLD_NEXT, "eglMakeCurrent"));
  return next(display, draw, read, context);
}

extern "C" EGLint eglGetError() {
  if (refusal != EGL_SUCCESS) return refusal;
  static auto* const next =
      reinterpret_cast<decltype(&eglGetError)>(dlsym(RTLD_NEXT, "eglGetError"));
  return next();
}

namespace platform::gpu {
namespace {

TEST(RefusingDriver, HasLostTheDeviceAndNotTheProgram) {
  std::shared_ptr<Device> lost = driver().create_device(Adapter::Default).value();
  std::shared_ptr<Device> other = driver().create_device(Adapter::Default).value();
  Texture its = lost->create_texture({.width = 8, .height = 8}).value();
  Texture target = other->create_texture({.width = 8, .height = 8}).value();
  lost->context().clear(its, {1, 0, 0, 1});
  other->context().clear(target, {0, 1, 0, 1});

  refusal = EGL_CONTEXT_LOST;
  lost->context().clear(its, {0, 0, 1, 1});  // the textures of both have the same numbers
  EXPECT_FALSE(lost->create_texture({.width = 8, .height = 8}));
  refusal = EGL_SUCCESS;
  EXPECT_FALSE(lost->removed_reason());
  EXPECT_TRUE(other->removed_reason());
  std::array<uint8_t, 4> pixel;
  other->context().read(target, {0, 0, 1, 1}, Format::Rgba8, pixel.data());
  EXPECT_THAT(pixel, testing::ElementsAre(0, 255, 0, 255));
}

}  // namespace
}  // namespace platform::gpu
