/*
 * Keeps a buffer with room for the records of each upload and sets it up with its shaders for
 * drawing. `map` asks BufferCapacity for a size and makes a new buffer when that differs; the
 * records must be written and unmapped before the draw that follows `bind`. Shaders are linked at
 * the first `use`.
 */
#include "vantor/render/gpu_pipeline.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "base/log.h"

namespace vantor {

using namespace std::chrono_literals;

uint64_t BufferCapacity::next(uint64_t need, Instant now) {
  if (need > records_) {
    peak_ = need;
    window_start_ = now;
    return std::bit_ceil(need);
  }
  if (records_ <= floor_) return records_;

  if (!window_start_) window_start_ = now;
  peak_ = std::max(peak_, need);
  if (now - *window_start_ < 30s) return records_;
  uint64_t enough = std::max(std::bit_ceil(peak_), floor_);
  peak_ = need;
  window_start_ = now;
  // A peak of 256 shrinks 1024 to 256; a peak of 300 asks for 512 and keeps 1024. The margin keeps
  // a need that hovers around a power of two from remaking the buffer again and again.
  return enough * 4 <= records_ ? enough : records_;
}

base::Result<> LazyProgram::use(gpu::Device& device) {
  if (!program_) program_ = TRY(device.create_program(vertex_shader_, pixel_shader_));
  device.context().set_program(program_);
  return {};
}

base::Result<std::span<std::byte>> GpuPipeline::map(gpu::Device& device, size_t count,
                                                    Instant now) {
  uint64_t records = capacity_.next(count, now);
  // The first call makes a buffer even if the capacity is already right.
  if (!buffer_ || records != capacity_.records()) {
    if (buffer_) {
      base::log(base::LogLevel::Info, "vantor::platform::windows::directx_renderer",
                "Updating {} buffer size from {} to {}", label_, capacity_.records(), records);
    }
    auto bytes = static_cast<uint32_t>(records * record_size_);
    buffer_ = TRY(device.create_buffer(gpu::Buffer::Use::Records, bytes));
    // Set only once the buffer exists, so a failed growth is tried again by the next call that
    // needs it.
    capacity_.set(records);
  }
  return device.context().map(buffer_);
}

base::Result<> GpuPipeline::upload_bytes(gpu::Device& device, std::span<const std::byte> bytes,
                                         size_t count, Instant now) {
  std::span<std::byte> room = TRY(map(device, count, now));
  std::memcpy(room.data(), bytes.data(), bytes.size());
  unmap(device);
  return {};
}

base::Result<> GpuPipeline::bind(gpu::Device& device, LazyProgram& program) {
  constexpr uint32_t records_slot = 1;
  TRY(program.use(device));
  device.context().set_records(records_slot, buffer_);
  device.context().set_blend(blend_);
  return {};
}

}  // namespace vantor
