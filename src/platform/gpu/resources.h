// What a program keeps in the graphics driver's memory. Each object owns one
// thing there and gives it back when it goes, on whichever thread that is; an
// empty object owns nothing. They are made by a Device and used by a Context.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>

namespace platform::gpu {

class Device;

enum class Format : uint8_t { Bgra8, Rgba8, Rg8, R8, Depth32 };

/// A rectangle of pixels; row 0 is the top row everywhere.
struct Box {
  int32_t left = 0;
  int32_t top = 0;
  int32_t right = 0;
  int32_t bottom = 0;

  int32_t width() const { return right - left; }
  int32_t height() const { return bottom - top; }
  bool is_empty() const { return right <= left || bottom <= top; }
  friend bool operator==(const Box&, const Box&) = default;
};

class Object {
 public:
  Object() = default;
  Object(Object&& other) noexcept { swap(other); }
  Object& operator=(Object&& other) noexcept {
    Object taken(std::move(other));
    swap(taken);
    return *this;
  }
  ~Object();

  explicit operator bool() const { return name_ != 0; }

 protected:
  friend class Context;
  friend class Device;
  enum class Kind : uint8_t { Buffer, Texture, Sampler, Program, Query };

  void swap(Object& other) noexcept {
    std::swap(device_, other.device_);
    std::swap(kind_, other.kind_);
    std::swap(name_, other.name_);
  }

  std::shared_ptr<Device> device_;
  Kind kind_ = Kind::Buffer;
  uint32_t name_ = 0;  // the driver's number for it
};

/// Records or constants that the program writes anew whenever they change.
class Buffer : public Object {
 public:
  enum class Use : uint8_t { Records, Constants };

 private:
  friend class Context;
  friend class Device;
  Use use_ = Use::Records;
  uint32_t bytes_ = 0;
};

struct TextureDesc {
  uint32_t width = 1;
  uint32_t height = 1;
  Format format = Format::Bgra8;
  uint32_t samples = 1;
};

/// Can be read by shaders, drawn into and copied.
class Texture : public Object {
 public:
  const TextureDesc& desc() const { return desc_; }
  uint32_t width() const { return desc_.width; }
  uint32_t height() const { return desc_.height; }

 private:
  friend class Device;
  TextureDesc desc_;
};

class Sampler : public Object {};

/// A vertex shader and a pixel shader, linked.
class Program : public Object {
 private:
  friend class Context;
  friend class Device;
  int clip_distances_ = 0;
};

/// A point in the stream of commands whose time can be asked for later. Made by
/// the context when it is first marked.
class Timestamp : public Object {};

}  // namespace platform::gpu
