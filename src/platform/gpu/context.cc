/*
 * Carries out a device's drawing commands through one EGL context. Commands call bind first; the
 * first time that succeeds, make_current notes the owner thread and sets the state that the rest
 * relies on. What is set lives in OpenGL itself, and the class remembers only what it needs to
 * change it cheaply, such as the number of clip distances and the size of the index buffer.
 * Framebuffers are made on demand for each pair of textures and kept until one of the two is
 * deleted. Dropped objects wait in the device's list until delete_dropped runs, as it does in
 * flush.
 */
#include "platform/gpu/context.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "base/fatal.h"
#include "base/log.h"
#include "platform/gpu/device.h"
#include "platform/gpu/display.h"
#include "platform/gpu/gl.h"

namespace platform::gpu {
namespace {

// OpenGL knows one place for a texture together with its sampler where our
// shaders name both: texture register t with sampler register s is unit 2t + s.
constexpr uint32_t samplers = 2;
// With two samplers each, these take units 0 to 15; t3 with s1 is unit 7.
constexpr uint32_t texture_slots = 8;

GLenum factor(BlendFactor factor) {
  return factor == BlendFactor::One ? GL_ONE : GL_ONE_MINUS_SRC_ALPHA;
}

// Colour 5 with depth 7 gives 0x0000000500000007. A missing texture counts as 0, a name OpenGL
// never hands out. The cast comes first, as a 32-bit value can't be shifted by 32.
uint64_t framebuffer_key(uint32_t color, uint32_t depth) {
  return static_cast<uint64_t>(color) << 32 | depth;
}

/// OpenGL ignores wrong commands; somebody should know of them.
void log_mistake(GLenum, GLenum type, GLuint, GLenum, GLsizei length, const GLchar* text,
                 const void*) {
  if (type != GL_DEBUG_TYPE_ERROR) return;
  base::log(base::LogLevel::Error, "platform::gpu", "{}",
            std::string_view(text, static_cast<size_t>(length)));
}

}  // namespace

// ---- The OpenGL context behind it ----

bool Context::belongs_here() const {
  return owner_ == std::this_thread::get_id();
}

// Compares the context only, so a window surface that is already current stays so. The result of
// make_current is dropped: after a failure no context is current and the commands do nothing.
void Context::bind() {
  if (eglGetCurrentContext() == device_.main_context_) return;
  make_current(EGL_NO_SURFACE);
}

bool Context::make_current(void* surface) {
  // EGL remembers the chosen API for each thread and starts with OpenGL ES.
  eglBindAPI(EGL_OPENGL_API);
  if (!eglMakeCurrent(device_.display_->egl(), surface, surface, device_.main_context_)) {
    EGLint error = eglGetError();
    if (error == EGL_BAD_ACCESS) base::fatal("a graphics context is used by two threads");
    // Losing a window costs only its surface; the device remains usable. Without a surface the
    // same errors count against the device.
    bool window_is_gone = error == EGL_BAD_NATIVE_WINDOW || error == EGL_BAD_SURFACE;
    if (surface && window_is_gone) return false;
    device_.lose_for(error);
    // Another device's context may be current: commands must not go there.
    eglMakeCurrent(device_.display_->egl(), EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    return false;
  }
  // The vertex array doubles as the sign that the setup below was done, which has to happen once
  // per context.
  if (vertex_array_) return true;

  owner_ = std::this_thread::get_id();
  glCreateVertexArrays(1, &vertex_array_);  // empty: shaders read records, not attributes
  glBindVertexArray(vertex_array_);
  glClipControl(GL_UPPER_LEFT, GL_ZERO_TO_ONE);  // Direct3D's clip space and order of rows
  glDisable(GL_DITHER);
  glEnable(GL_DEBUG_OUTPUT);
  glDebugMessageCallback(log_mistake, nullptr);
  // Rows come and go without gaps. With OpenGL's default of 4, a row of three one-byte pixels
  // would be taken for four bytes.
  glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
  glPixelStorei(GL_PACK_ALIGNMENT, 1);
  return true;
}

void Context::release() {
  // Another context that is current on this thread is left alone.
  if (eglGetCurrentContext() != device_.main_context_) return;
  eglMakeCurrent(device_.display_->egl(), EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
}

// Looks the pair up and makes the framebuffer at its first use. `name` refers into the map, where
// a new entry starts as 0, so glCreateFramebuffers fills the entry itself. Either texture may be
// null, as for clear_depth.
uint32_t Context::framebuffer(const Texture* color, const Texture* depth) {
  uint32_t color_name = color ? color->name_ : 0;
  uint32_t depth_name = depth ? depth->name_ : 0;
  uint32_t& name = framebuffers_[framebuffer_key(color_name, depth_name)];
  if (!name) {
    glCreateFramebuffers(1, &name);
    if (color) glNamedFramebufferTexture(name, GL_COLOR_ATTACHMENT0, color_name, 0);
    if (depth) glNamedFramebufferTexture(name, GL_DEPTH_ATTACHMENT, depth_name, 0);
  }
  return name;
}

// Expects the context to be current, as it doesn't bind.
void Context::delete_dropped() {
  std::vector<std::pair<Object::Kind, uint32_t>> dropped;
  {
    std::lock_guard lock(device_.dropped_lock_);
    if (device_.dropped_.empty()) return;
    // Taking the whole list keeps the lock short: other threads can drop objects while OpenGL
    // deletes these.
    dropped.swap(device_.dropped_);
  }
  for (auto [kind, name] : dropped) {
    switch (kind) {
      case Object::Kind::Buffer: glDeleteBuffers(1, &name); break;
      case Object::Kind::Sampler: glDeleteSamplers(1, &name); break;
      case Object::Kind::Program: glDeleteProgram(name); break;
      case Object::Kind::Query: glDeleteQueries(1, &name); break;
      case Object::Kind::Texture:
        // Its number will be given to another texture.
        std::erase_if(framebuffers_, [name](const auto& entry) {
          // The texture may be either half of the key: deleting 7 removes both (5, 7) and (7, 0).
          // A framebuffer kept under an old number would be found for the new texture.
          if (entry.first >> 32 != name && static_cast<uint32_t>(entry.first) != name) return false;
          glDeleteFramebuffers(1, &entry.second);
          return true;
        });
        glDeleteTextures(1, &name);
        break;
    }
  }
}

// ---- Content ----

base::Result<std::span<std::byte>> Context::map(Buffer& buffer) {
  bind();
  GLenum target = target_of(buffer.use_);
  glBindBuffer(target, buffer.name_);
  void* room =
      glMapBufferRange(target, 0, buffer.bytes_, GL_MAP_WRITE_BIT | GL_MAP_INVALIDATE_BUFFER_BIT);
  if (!room) return base::fail(base::ErrorKind::Other, "the driver gave no room for records");
  return std::span(static_cast<std::byte*>(room), buffer.bytes_);
}

void Context::unmap(Buffer& buffer) {
  bind();
  // Other calls may have changed the binding since `map`, and glUnmapBuffer acts on what is bound.
  glBindBuffer(target_of(buffer.use_), buffer.name_);
  glUnmapBuffer(target_of(buffer.use_));
}

// `content` may be shorter than the buffer but not longer, as memcpy checks nothing. If `map`
// fails, TRY returns before `unmap`.
base::Result<> Context::write(Buffer& buffer, std::span<const std::byte> content) {
  std::span<std::byte> room = TRY(map(buffer));
  std::memcpy(room.data(), content.data(), content.size());
  unmap(buffer);
  return {};
}

void Context::update(Texture& texture, const Box& box, const void* pixels) {
  bind();
  PixelLayout layout = layout_of(texture.desc().format);
  glTextureSubImage2D(texture.name_, 0, box.left, box.top, box.width(), box.height(), layout.format,
                      layout.type, pixels);
}

void Context::read(const Texture& texture, const Box& box, Format format, void* pixels) {
  bind();
  PixelLayout layout = layout_of(format);
  // Tells OpenGL how much room `pixels` has: a box of 10 by 4 with 4 bytes a pixel needs 160.
  auto bytes = static_cast<GLsizei>(box.width() * box.height() * static_cast<int>(layout.bytes));
  glGetTextureSubImage(texture.name_, 0, box.left, box.top, 0, box.width(), box.height(), 1,
                       layout.format, layout.type, bytes, pixels);
}

void Context::copy_region(Texture& target, int32_t x, int32_t y, const Texture& source,
                          const Box& box) {
  if (box.is_empty()) return;
  bind();
  // Copies the texels as they are, without converting, so the two formats must be compatible.
  glCopyImageSubData(source.name_, GL_TEXTURE_2D, 0, box.left, box.top, 0, target.name_,
                     GL_TEXTURE_2D, 0, x, y, 0, box.width(), box.height(), 1);
}

void Context::resolve(Texture& target, const Texture& source, const Box& box) {
  bind();
  // Source and target rectangles are the same, because OpenGL doesn't scale while it mixes
  // samples.
  glBlitNamedFramebuffer(framebuffer(&source, nullptr), framebuffer(&target, nullptr), box.left,
                         box.top, box.right, box.bottom, box.left, box.top, box.right, box.bottom,
                         GL_COLOR_BUFFER_BIT, GL_NEAREST);
}

void Context::clear(Texture& target, const Color& color) {
  bind();
  // Reads four floats from here on, so Color must keep red, green, blue and alpha in this order.
  glClearNamedFramebufferfv(framebuffer(&target, nullptr), GL_COLOR, 0, &color.red);
}

void Context::clear(Texture& target, const Color& color, std::span<const Box> boxes) {
  bind();
  // Clears obey the scissor, which is what limits each one to its box.
  glEnable(GL_SCISSOR_TEST);
  for (const Box& box : boxes) {
    glScissor(box.left, box.top, box.width(), box.height());
    glClearNamedFramebufferfv(framebuffer(&target, nullptr), GL_COLOR, 0, &color.red);
  }
  // Left on, it would also cut later draws, full clears and the blit in resolve.
  glDisable(GL_SCISSOR_TEST);
}

void Context::clear_depth(Texture& target) {
  bind();
  constexpr float farthest = 1;
  glClearNamedFramebufferfv(framebuffer(nullptr, &target), GL_DEPTH, 0, &farthest);
}

// ---- State ----

void Context::set_targets(const Texture& color, const Texture* depth) {
  bind();
  glBindFramebuffer(GL_DRAW_FRAMEBUFFER, framebuffer(&color, depth));
}

void Context::set_viewport(const Viewport& viewport) {
  bind();
  glViewportIndexedf(0, viewport.x, viewport.y, viewport.width, viewport.height);
}

void Context::set_program(const Program& program) {
  bind();
  glUseProgram(program.name_);
  int wanted = program.clip_distances_;
  // At most one of the loops runs. Going from 2 to 4 turns on distances 2 and 3; from 4 to 1 turns
  // off 3, 2 and 1. One left on that the shader doesn't write would clip by an undefined value.
  for (; clip_distances_ < wanted; ++clip_distances_)
    glEnable(GL_CLIP_DISTANCE0 + static_cast<GLenum>(clip_distances_));
  for (; clip_distances_ > wanted; --clip_distances_)
    glDisable(GL_CLIP_DISTANCE0 + static_cast<GLenum>(clip_distances_ - 1));
}

void Context::set_blend(const std::optional<Blend>& blend) {
  bind();
  if (!blend) {
    glDisable(GL_BLEND);
    return;
  }
  glEnable(GL_BLEND);
  glBlendFuncSeparate(factor(blend->source), factor(blend->target), factor(blend->source_alpha),
                      factor(blend->target_alpha));
}

void Context::set_depth_test(bool on) {
  bind();
  if (!on) {
    // Without the test OpenGL doesn't write depths either.
    glDisable(GL_DEPTH_TEST);
    return;
  }
  glEnable(GL_DEPTH_TEST);
  glDepthFunc(GL_LEQUAL);
}

void Context::set_texture(uint32_t slot, const Texture* texture) {
  bind();
  // The texture goes to a unit for each sampler: slot 3 fills units 6 and 7. Null empties both.
  for (uint32_t sampler = 0; sampler < samplers; ++sampler)
    glBindTextureUnit(samplers * slot + sampler, texture ? texture->name_ : 0);
}

void Context::set_samplers(const Sampler& first, const Sampler& second) {
  bind();
  GLuint names[samplers * texture_slots];
  // Even units get the first sampler, odd ones the second, for all slots at once, so set_texture
  // needn't care about samplers.
  for (uint32_t unit = 0; unit < std::size(names); unit += samplers) {
    names[unit] = first.name_;
    names[unit + 1] = second.name_;
  }
  glBindSamplers(0, std::size(names), names);
}

void Context::set_records(uint32_t slot, const Buffer& buffer) {
  bind();
  glBindBufferBase(GL_SHADER_STORAGE_BUFFER, slot, buffer.name_);
}

void Context::set_constants(uint32_t slot, const Buffer& buffer) {
  bind();
  glBindBufferBase(GL_UNIFORM_BUFFER, slot, buffer.name_);
}

void Context::clear_state() {
  bind();
  glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
  glUseProgram(0);
  // A null list unbinds the whole range, here 16 units.
  glBindTextures(0, samplers * texture_slots, nullptr);
  glBindSamplers(0, samplers * texture_slots, nullptr);
  set_blend(std::nullopt);
  set_depth_test(false);
}

// ---- Drawing ----

void Context::draw_quads(uint32_t first, uint32_t count) {
  bind();
  uint32_t quads = first + count;
  // The indices are the same for any records, so they are only rebuilt to grow. Drawing 500 from
  // record 8000 needs 8500 quads, which rounds up to 16384; the least is 8192.
  if (quads > indexed_quads_) {
    indexed_quads_ = std::bit_ceil(std::max(quads, 8192u));
    std::vector<uint32_t> indices;
    indices.reserve(indexed_quads_ * 6);
    for (uint32_t corner = 0; corner < indexed_quads_ * 4; corner += 4) {
      // Record 2 has corners 8 to 11 and gives 8, 9, 10 and 10, 9, 11: two triangles that share an
      // edge and turn the same way.
      for (uint32_t step : {0, 1, 2, 2, 1, 3}) indices.push_back(corner + step);
    }
    if (!quad_indices_) glGenBuffers(1, &quad_indices_);
    // The vertex array remembers this binding, so later draws find the indices without binding
    // again.
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, quad_indices_);
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, static_cast<GLsizeiptr>(indices.size() * 4),
                 indices.data(), GL_STATIC_DRAW);
  }
  // With an index buffer bound, the pointer is an offset in bytes: 6 indices of 4 bytes a quad, so
  // record 100 starts at 2400.
  const auto* from = reinterpret_cast<const void*>(static_cast<uintptr_t>(first) * 6 * 4);
  glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(count * 6), GL_UNSIGNED_INT, from);
}

void Context::draw_triangles(uint32_t vertices) {
  bind();
  glDrawArrays(GL_TRIANGLES, 0, static_cast<GLsizei>(vertices));
}

void Context::mark_time(Timestamp& stamp) {
  bind();
  // The query is made at the first use; a later use replaces the time. The stamp holds the device
  // by a shared pointer, and its kind leads delete_dropped to glDeleteQueries.
  if (!stamp) {
    stamp.device_ = device_.shared_from_this();
    stamp.kind_ = Object::Kind::Query;
    glCreateQueries(GL_TIMESTAMP, 1, &stamp.name_);
  }
  glQueryCounter(stamp.name_, GL_TIMESTAMP);
}

std::optional<uint64_t> Context::time_of(const Timestamp& stamp) {
  bind();
  GLint ready = 0;
  // Asking for the result itself would wait. `ready` starts at 0, so a lost device, whose commands
  // do nothing, gives no time.
  glGetQueryObjectiv(stamp.name_, GL_QUERY_RESULT_AVAILABLE, &ready);
  if (!ready) return std::nullopt;
  GLuint64 time = 0;
  glGetQueryObjectui64v(stamp.name_, GL_QUERY_RESULT, &time);
  return time;
}

void Context::flush() {
  bind();
  glFlush();
  delete_dropped();
}

}  // namespace platform::gpu
