// One way of drawing: a buffer of records, the shaders that read them, and how
// their colours join the picture.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "base/result.h"
#include "platform/gpu/device.h"
#include "vantor/platform/dispatcher.h"

namespace vantor {

namespace gpu = platform::gpu;

/// How many records a buffer has room for. It grows to powers of two as needed,
/// and shrinks when half a minute has passed without a need for a quarter of it.
class BufferCapacity {
 public:
  explicit BufferCapacity(uint64_t floor) : records_(floor), floor_(floor) {}

  uint64_t records() const { return records_; }
  /// The capacity that is right for `need` records now.
  uint64_t next(uint64_t need, Instant now);
  void set(uint64_t records) { records_ = records; }

 private:
  uint64_t records_;
  uint64_t floor_;
  uint64_t peak_ = 0;  // since the window started
  std::optional<Instant> window_start_;
};

/// Shaders of compiled_shaders.h. They are linked when they are first needed,
/// because most windows never show most kinds of primitives.
class LazyProgram {
 public:
  LazyProgram(std::string_view vertex_shader, std::string_view pixel_shader)
      : vertex_shader_(vertex_shader), pixel_shader_(pixel_shader) {}

  base::Result<> use(gpu::Device& device);

 private:
  std::string_view vertex_shader_;
  std::string_view pixel_shader_;
  gpu::Program program_;
};

class GpuPipeline {
 public:
  /// `floor`: the buffer never has room for fewer records. No blend: colours
  /// replace what is there.
  GpuPipeline(const char* label, size_t record_size, uint64_t floor,
              std::optional<gpu::Blend> blend, LazyProgram program)
      : label_(label),
        record_size_(record_size),
        capacity_(floor),
        blend_(blend),
        program_(std::move(program)) {}

  /// Room for `count` records, to be written before `bind`.
  base::Result<std::span<std::byte>> map(gpu::Device& device, size_t count, Instant now);
  void unmap(gpu::Device& device) { device.context().unmap(buffer_); }

  template <class T>
  base::Result<> upload(gpu::Device& device, std::span<const T> records, Instant now) {
    return upload_bytes(device, std::as_bytes(records), records.size(), now);
  }
  template <class T>
  base::Result<> upload_one(gpu::Device& device, const T& record, Instant now) {
    return upload(device, std::span(&record, 1), now);
  }

  /// The next draw is this pipeline's, with these records.
  base::Result<> bind(gpu::Device& device) { return bind(device, program_); }
  /// The same with other shaders.
  base::Result<> bind(gpu::Device& device, LazyProgram& program);

 private:
  base::Result<> upload_bytes(gpu::Device& device, std::span<const std::byte> bytes, size_t count,
                              Instant now);

  const char* label_;
  size_t record_size_;
  BufferCapacity capacity_;
  std::optional<gpu::Blend> blend_;
  LazyProgram program_;
  gpu::Buffer buffer_;  // made when it is first needed
};

}  // namespace vantor
