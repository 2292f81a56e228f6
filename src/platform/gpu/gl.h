// OpenGL and EGL, for the files of this folder alone.
#pragma once
#define GL_GLEXT_PROTOTYPES
#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <GL/glcorearb.h>

#include "platform/gpu/resources.h"

namespace platform::gpu {

struct PixelLayout {
  GLenum stored;
  GLenum format;  // of the bytes that go in and out
  GLenum type;
  uint32_t bytes;
};
PixelLayout layout_of(Format format);

inline GLenum target_of(Buffer::Use use) {
  return use == Buffer::Use::Records ? GL_SHADER_STORAGE_BUFFER : GL_UNIFORM_BUFFER;
}

/// Has there been an error since the last question?
inline bool gl_failed() {
  bool failed = false;
  while (glGetError() != GL_NO_ERROR) failed = true;
  return failed;
}

}  // namespace platform::gpu
