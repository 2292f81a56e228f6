/*
 * Tells which driver and card stand behind the current GL context. The description and version
 * come from GL's strings, the rest from EGL's device extensions and the kernel's record of the
 * card. A question about the card that gets no answer leaves its field at the default.
 */
#include "platform/gpu/identity.h"

#include <charconv>
#include <fstream>
#include <string_view>

#include "platform/gpu/gl.h"

namespace platform::gpu {
namespace {

/// "4.5 (Core Profile) Mesa 22.3.6" is 22.3.6.0 in four parts of 16 bits.
uint64_t driver_version(std::string_view gl_version) {
  // The version is the word that holds the last digit, so the OpenGL number in front is passed
  // over. Without a space before it the answer is 0.
  size_t gap = gl_version.find_last_of(' ', gl_version.find_last_of("0123456789"));
  if (gap == std::string_view::npos) return 0;
  const char* at = gl_version.data() + gap + 1;
  const char* end = gl_version.data() + gl_version.size();
  uint64_t version = 0;
  // "22.3.6" becomes 22 << 48 | 3 << 32 | 6 << 16. A part that is no number, or is above 65535,
  // ends the loop, and the parts before it are kept.
  for (int shift = 48; shift >= 0; shift -= 16) {
    uint16_t part = 0;
    auto [after, error] = std::from_chars(at, end, part);
    if (error != std::errc()) break;
    version |= static_cast<uint64_t>(part) << shift;
    if (after == end || *after != '.') break;
    at = after + 1;
  }
  return version;
}

/// The card behind a display: its maker, and whether there is one at all.
void identify_card(EGLDisplay display, Identity& identity) {
  auto query_display = reinterpret_cast<PFNEGLQUERYDISPLAYATTRIBEXTPROC>(
      eglGetProcAddress("eglQueryDisplayAttribEXT"));
  auto query_device = reinterpret_cast<PFNEGLQUERYDEVICESTRINGEXTPROC>(
      eglGetProcAddress("eglQueryDeviceStringEXT"));
  EGLAttrib device = 0;
  if (!query_display || !query_device || !query_display(display, EGL_DEVICE_EXT, &device)) return;
  auto text = [&](EGLint name) {
    const char* found = query_device(reinterpret_cast<EGLDeviceEXT>(device), name);
    return std::string(found ? found : "");
  };
  identity.is_software = text(EGL_EXTENSIONS).contains("EGL_MESA_device_software");
  std::string file = text(EGL_DRM_DEVICE_FILE_EXT);  // "/dev/dri/card0"
  // "card0" leads to /sys/class/drm/card0/device/vendor. An empty name leads to no file, and
  // vendor_id stays 0.
  std::ifstream vendor("/sys/class/drm/" + file.substr(file.rfind('/') + 1) + "/device/vendor");
  vendor >> std::hex >> identity.vendor_id;
}

}  // namespace

Identity identify(void* egl_display) {
  auto text = [](GLenum name) { return reinterpret_cast<const char*>(glGetString(name)); };
  Identity identity;
  identity.description = text(GL_RENDERER);
  identity.driver_version = driver_version(text(GL_VERSION));
  identify_card(egl_display, identity);
  return identity;
}

}  // namespace platform::gpu
