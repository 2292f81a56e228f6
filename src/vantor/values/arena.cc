/*
 * Hands out memory by moving an offset through chunks of equal size, and takes it all back at
 * once. When a chunk has no room left, `allocate` goes on to the next, which may be one kept from
 * an earlier frame. `clear` changes the epoch, which is how an `ArenaRef` notices that it is
 * stale.
 */
#include "vantor/values/arena.h"

#include "base/fatal.h"
#include "base/log.h"

#if defined(__has_feature)
#if __has_feature(address_sanitizer)
#include <sanitizer/asan_interface.h>
#endif
#endif
#ifndef ASAN_POISON_MEMORY_REGION
#define ASAN_POISON_MEMORY_REGION(address, size) ((void)(address), (void)(size))
#define ASAN_UNPOISON_MEMORY_REGION(address, size) ((void)(address), (void)(size))
#endif

namespace vantor {
namespace {

std::unique_ptr<std::byte[]> new_chunk(size_t size) {
  std::unique_ptr<std::byte[]> chunk(new std::byte[size]);
  ASAN_POISON_MEMORY_REGION(chunk.get(), size);
  return chunk;
}

}  // namespace

Arena::Arena(size_t chunk_size) : chunk_size_(chunk_size) {
  if (chunk_size == 0) base::fatal("an arena's chunks need a size");
  chunks_.push_back(new_chunk(chunk_size));
}

void* Arena::try_allocate(size_t size, size_t alignment) {
  auto start = reinterpret_cast<uintptr_t>(chunk());
  // Rounds up to a multiple of the alignment, which must be a power of two: with 8, address 13
  // becomes 20 & ~7 = 16.
  uintptr_t place = (start + used_ + alignment - 1) & ~(alignment - 1);
  if (place + size > start + chunk_size_) return nullptr;
  used_ = place + size - start;
  ASAN_UNPOISON_MEMORY_REGION(reinterpret_cast<void*>(place), size);
  return reinterpret_cast<void*>(place);
}

void* Arena::allocate(size_t size, size_t alignment) {
  // A destructor that allocates could add to `drops_` while `clear` is walking through it.
  if (clearing_) base::fatal("an arena was used while it was being cleared");
  if (void* place = try_allocate(size, alignment)) return place;

  used_ = 0;
  if (++current_ == chunks_.size()) {
    chunks_.push_back(new_chunk(chunk_size_));
    base::log(base::LogLevel::Trace, "vantor::arena", "increased element arena capacity to {}kb",
              capacity() / 1024);
  }
  if (void* place = try_allocate(size, alignment)) return place;
  base::fatal("Arena chunk_size of {} is too small to allocate {} bytes", chunk_size_, size);
}

void Arena::clear() {
  // Comes before the destructors, so that one which follows a reference into this arena is stopped
  // rather than shown an object already destroyed.
  ++epoch_;
  clearing_ = true;
  for (const Drop& drop : drops_) drop.destroy(drop.object);
  drops_.clear();
  clearing_ = false;
  for (size_t i = 0; i <= current_; ++i) ASAN_POISON_MEMORY_REGION(chunks_[i].get(), chunk_size_);
  current_ = 0;
  used_ = 0;
}

void detail::stale_arena_reference() {
  base::fatal("attempted to dereference an ArenaRef after its Arena was cleared");
}

Arena& element_arena() {
  static thread_local Arena arena;
  return arena;
}

void reset_element_arena() {
  element_arena().clear();
}

}  // namespace vantor
