/*
 * Makes the OpenGL objects behind buffers, textures, samplers and programs, and keeps the EGL
 * contexts they live in. A creating method opens a CreationScope, which makes a context current on
 * the calling thread, then asks GL for the object and turns a refusal into a base::Error. The main
 * and the loader context share one group, so a name made through either is valid in both. Names of
 * destroyed objects gather in dropped_ under its own lock, because a destructor may run on a
 * thread where no context is current.
 */
#include "platform/gpu/device.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>

#include "base/log.h"
#include "platform/gpu/display.h"
#include "platform/gpu/gl.h"

namespace platform::gpu {
namespace {

// OpenGL 4.5 obliges drivers to allow at least this much in each direction, so the limit holds
// without asking.
constexpr uint32_t largest_texture = 16384;

std::unexpected<base::Error> failure(std::string text) {
  return base::fail(base::ErrorKind::Other, std::move(text));
}

// Serves shaders and programs alike, since GL's query functions for both have the same signatures.
// An empty result means success.
template <auto get_status, auto get_log>
std::string complaint(GLuint name, GLenum status) {
  GLint good = 0;
  get_status(name, status, &good);
  if (good) return {};
  // A longer log is cut to fit. GL reports the length without the closing zero, so the resize
  // below drops that and the unused rest.
  std::string log(4096, '\0');
  GLsizei length = 0;
  get_log(name, static_cast<GLsizei>(log.size()), &length, log.data());
  log.resize(static_cast<size_t>(length));
  // A failure with an empty log needs some text, or the caller would take it for success.
  return log.empty() ? "refused without a reason" : log;
}

// The caller owns the shader it gets and must delete it; a refused one is deleted here, after its
// log was fetched.
base::Result<GLuint> compile(GLenum stage, std::string_view source) {
  GLuint shader = glCreateShader(stage);
  const char* text = source.data();
  auto length = static_cast<GLint>(source.size());
  // The length is passed because a string_view need not end in a zero.
  glShaderSource(shader, 1, &text, &length);
  glCompileShader(shader);
  std::string log = complaint<glGetShaderiv, glGetShaderInfoLog>(shader, GL_COMPILE_STATUS);
  if (log.empty()) return shader;
  glDeleteShader(shader);
  return failure("compiling a shader: " + log);
}

/// How many clip distances a vertex shader writes; exactly these must be switched on.
int clip_distances_in(std::string_view vertex_shader) {
  // Only this exact spelling is found. "out float gl_ClipDistance[2];" gives 2, as from_chars
  // stops at the bracket; without the declaration, or without a digit after it, the count stays 0.
  constexpr std::string_view declaration = "out float gl_ClipDistance[";
  size_t at = vertex_shader.find(declaration);
  int count = 0;
  if (at != std::string_view::npos) {
    const char* digits = vertex_shader.data() + at + declaration.size();
    std::from_chars(digits, vertex_shader.data() + vertex_shader.size(), count);
  }
  return count;
}

// Tries the most telling kind of context first and the plainest last; null if the driver refuses
// them all. The new context shares its objects with the given one, or starts a group of its own
// for EGL_NO_CONTEXT.
EGLContext create_context(EGLDisplay display, EGLContext group) {
  eglBindAPI(EGL_OPENGL_API);
  const char* extensions = eglQueryString(display, EGL_EXTENSIONS);
  bool tells_purges =
      extensions && std::string_view(extensions).contains("EGL_NV_robustness_video_memory_purge");
  struct Notices {
    EGLint when_reset;
    bool when_purged;
  };
  // Some drivers lose their textures while the machine sleeps, and say so only when asked. And
  // not every driver can tell that it lost its card.
  for (Notices notices :
       {Notices{EGL_LOSE_CONTEXT_ON_RESET, true}, Notices{EGL_LOSE_CONTEXT_ON_RESET, false},
        Notices{EGL_NO_RESET_NOTIFICATION, false}}) {
    // EGL refuses a context over an attribute it doesn't know, so this one is asked for only where
    // the extension is listed.
    if (notices.when_purged && !tells_purges) continue;
    std::vector<EGLint> attributes = {EGL_CONTEXT_MAJOR_VERSION,
                                      4,
                                      EGL_CONTEXT_MINOR_VERSION,
                                      5,
                                      EGL_CONTEXT_OPENGL_PROFILE_MASK,
                                      EGL_CONTEXT_OPENGL_CORE_PROFILE_BIT,
                                      EGL_CONTEXT_OPENGL_RESET_NOTIFICATION_STRATEGY,
                                      notices.when_reset};
    if (notices.when_purged)
      attributes.insert(attributes.end(), {EGL_GENERATE_RESET_ON_VIDEO_MEMORY_PURGE_NV, EGL_TRUE});
    // EGL reads the list up to this mark, so it has to follow the optional pair.
    attributes.push_back(EGL_NONE);
    // Made without a config, so the context isn't tied to the pixel format of one window.
    if (EGLContext context = eglCreateContext(display, EGL_NO_CONFIG_KHR, group, attributes.data()))
      return context;
  }
  return nullptr;
}

}  // namespace

// GL's internal format, then the format and type of pixels in memory, then the bytes a pixel
// takes. GL has no sized BGRA storage, so Bgra8 is stored as RGBA8 and only its transfers are
// swapped: the reversed packed type puts blue in the lowest bits, the first byte on a
// little-endian machine.
PixelLayout layout_of(Format format) {
  switch (format) {
    case Format::Bgra8: return {GL_RGBA8, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, 4};
    case Format::Rgba8: return {GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE, 4};
    case Format::Rg8: return {GL_RG8, GL_RG, GL_UNSIGNED_BYTE, 2};
    case Format::R8: return {GL_R8, GL_RED, GL_UNSIGNED_BYTE, 1};
    case Format::Depth32: return {GL_DEPTH_COMPONENT32F, GL_DEPTH_COMPONENT, GL_FLOAT, 4};
  }
  std::unreachable();
}

// GL never hands out the name 0, so an object with it has nothing to delete.
Object::~Object() {
  if (!name_) return;
  std::lock_guard lock(device_->dropped_lock_);
  device_->dropped_.emplace_back(kind_, name_);
}

/// Has a context of the device current while it lives, whichever thread this is.
class Device::CreationScope {
 public:
  explicit CreationScope(Device& device) : device_(device) {
    // This thread's context stays current afterwards: loader_ remains empty, and the destructor
    // then does nothing.
    if (device.context_.belongs_here()) {
      device.context_.bind();
      gl_failed();  // what went wrong before is no failure of what is created now
      return;
    }
    // Held until the scope ends, because a context can be current on only one thread at a time. It
    // also guards the making of loader_context_ below.
    loader_ = std::unique_lock(device.loader_lock_);
    EGLDisplay display = device.display_->egl();
    if (!device.loader_context_)
      device.loader_context_ = create_context(display, device.main_context_);
    // EGL keeps the bound API for each thread, and the loader context may have been made on
    // another one.
    eglBindAPI(EGL_OPENGL_API);
    if (!device.loader_context_ ||
        !eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, device.loader_context_))
      device.lose_for(eglGetError());
  }
  ~CreationScope() {
    if (!loader_) return;
    glFinish();  // other contexts see only what is complete
    // The lock is released only after this body, when loader_ is destroyed, so the next thread
    // finds the context free.
    eglMakeCurrent(device_.display_->egl(), EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
  }
  CreationScope(const CreationScope&) = delete;
  CreationScope& operator=(const CreationScope&) = delete;

 private:
  Device& device_;
  std::unique_lock<std::mutex> loader_;
};

base::Result<std::shared_ptr<Device>> Device::create(std::shared_ptr<Display> display) {
  EGLDisplay egl = display->egl();
  EGLContext context = create_context(egl, EGL_NO_CONTEXT);
  if (!context) return failure("the graphics driver offers no OpenGL 4.5");
  // The device owns the context from here, so the failures below destroy it by dropping the
  // device. The constructor is private, which rules out make_shared.
  std::shared_ptr<Device> device(new Device(std::move(display), context));

  // Current on this thread only for some questions: the one that draws may be another.
  if (!eglMakeCurrent(egl, EGL_NO_SURFACE, EGL_NO_SURFACE, context))
    return failure("the graphics driver lets nobody draw");
  device->identity_ = identify(egl);
  GLint record_buffers = 0;
  glGetIntegerv(GL_MAX_VERTEX_SHADER_STORAGE_BLOCKS, &record_buffers);
  // Let go again, or no other thread could make it current.
  eglMakeCurrent(egl, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
  // OpenGL 4.5 allows a driver to offer no storage blocks in vertex shaders, so the version alone
  // doesn't settle this.
  if (record_buffers < 2)
    return failure("Required feature StructuredBuffer is not supported by GPU/driver");
  return device;
}

Device::Device(std::shared_ptr<Display> display, void* main_context)
    : display_(std::move(display)), main_context_(main_context), context_(*this) {}

Device::~Device() {
  // A context that is still current somewhere lives on until it isn't.
  if (loader_context_) eglDestroyContext(display_->egl(), loader_context_);
  // No object made here is left by now, since each holds a shared pointer to the device.
  eglDestroyContext(display_->egl(), main_context_);
}

base::Result<Buffer> Device::create_buffer(Buffer::Use use, uint32_t bytes) {
  CreationScope scope(*this);
  Buffer buffer;
  buffer.device_ = shared_from_this();
  buffer.use_ = use;
  buffer.bytes_ = bytes;
  // Made through its target: the software driver overwrites what earlier draws
  // still read when a buffer that was made by name is mapped anew.
  GLenum target = target_of(use);
  glGenBuffers(1, &buffer.name_);
  glBindBuffer(target, buffer.name_);
  // Reserves the bytes without filling them; their content is undefined until the first write.
  glBufferData(target, bytes, nullptr, GL_STREAM_DRAW);
  // On failure the buffer's destructor queues its name, if it got one. That takes dropped_lock_,
  // not the loader_lock_ that the scope may still hold.
  if (gl_failed() || !buffer.name_)
    return failure(fmt::format("no room for a buffer of {} bytes", bytes));
  return buffer;
}

base::Result<Texture> Device::create_texture(const TextureDesc& desc) {
  // Both limits are inclusive: 1 and 16384 pass, 0 and 16385 don't. Checked before the scope, so a
  // bad size needs no context.
  if (std::min(desc.width, desc.height) == 0 ||
      std::max(desc.width, desc.height) > largest_texture) {
    return failure(fmt::format("no texture can be {} x {} large", desc.width, desc.height));
  }
  CreationScope scope(*this);
  Texture texture;
  texture.device_ = shared_from_this();
  texture.kind_ = Object::Kind::Texture;
  texture.desc_ = desc;
  auto width = static_cast<GLsizei>(desc.width);
  auto height = static_cast<GLsizei>(desc.height);
  GLenum stored = layout_of(desc.format).stored;
  // A multisample texture has no filter to set: GL would report an error for it, and gl_failed()
  // below would turn that into a failed creation.
  if (desc.samples > 1) {
    glCreateTextures(GL_TEXTURE_2D_MULTISAMPLE, 1, &texture.name_);
    glTextureStorage2DMultisample(texture.name_, static_cast<GLsizei>(desc.samples), stored, width,
                                  height, GL_TRUE);
  } else {
    glCreateTextures(GL_TEXTURE_2D, 1, &texture.name_);
    glTextureStorage2D(texture.name_, 1, stored, width, height);
    // Without a sampler's say, a texture with one level counts as incomplete.
    glTextureParameteri(texture.name_, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
  }
  if (gl_failed() || !texture.name_) {
    return failure(fmt::format("no room for a texture of {} x {}", desc.width, desc.height));
  }
  return texture;
}

// The filter applies to shrinking and enlarging alike. Coordinates beyond the picture take the
// texels at its edge.
base::Result<Sampler> Device::create_sampler(bool linear) {
  CreationScope scope(*this);
  Sampler sampler;
  sampler.device_ = shared_from_this();
  sampler.kind_ = Object::Kind::Sampler;
  glCreateSamplers(1, &sampler.name_);
  GLint filter = linear ? GL_LINEAR : GL_NEAREST;
  glSamplerParameteri(sampler.name_, GL_TEXTURE_MIN_FILTER, filter);
  glSamplerParameteri(sampler.name_, GL_TEXTURE_MAG_FILTER, filter);
  glSamplerParameteri(sampler.name_, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
  glSamplerParameteri(sampler.name_, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
  if (gl_failed() || !sampler.name_) return failure("the driver made no sampler");
  return sampler;
}

base::Result<Program> Device::create_program(std::string_view vertex_shader,
                                             std::string_view pixel_shader) {
  CreationScope scope(*this);
  GLuint vertex = TRY(compile(GL_VERTEX_SHADER, vertex_shader));
  base::Result<GLuint> pixel = compile(GL_FRAGMENT_SHADER, pixel_shader);
  if (!pixel) {
    // Nothing owns the vertex shader yet, so it must be deleted by hand.
    glDeleteShader(vertex);
    return std::unexpected(std::move(pixel).error());
  }
  Program program;
  program.device_ = shared_from_this();
  program.kind_ = Object::Kind::Program;
  program.clip_distances_ = clip_distances_in(vertex_shader);
  // The name belongs to the Program from here, so a failed link drops it through the destructor.
  program.name_ = glCreateProgram();
  for (GLuint shader : {vertex, *pixel}) {
    glAttachShader(program.name_, shader);
    glDeleteShader(shader);  // goes with the program
  }
  glLinkProgram(program.name_);
  // Stages that compile alone may still not fit together, which shows only here.
  std::string log = complaint<glGetProgramiv, glGetProgramInfoLog>(program.name_, GL_LINK_STATUS);
  if (!log.empty()) return failure("linking shaders: " + log);
  return program;
}

bool Device::offers_samples(Format format, uint32_t samples) {
  CreationScope scope(*this);
  GLint most = 0;
  // GL lists the sample counts from the highest down, so one value is enough: where it is 4, a
  // request for 8 is refused. It stays 0 if nothing is reported.
  glGetInternalformativ(GL_TEXTURE_2D_MULTISAMPLE, layout_of(format).stored, GL_SAMPLES, 1, &most);
  return most >= static_cast<GLint>(samples);
}

void Device::lose_for(int egl_error) {
  // exchange gives the earlier value, so only the first loss is logged, even if several threads
  // notice it at once.
  if (lost_.exchange(true)) return;
  base::log(base::LogLevel::Warn, "platform::gpu", "the graphics device is lost: EGL error {:#x}",
            egl_error);
}

base::Result<> Device::removed_reason() const {
  if (lost_) return failure("the graphics device was removed");
  return {};
}

}  // namespace platform::gpu
