/*
 * Carves aligned pieces from blocks that outlive each scope and are reused.
 */
#include "vantor/layout/scratch.h"

#include <algorithm>

namespace vantor::layout {

void* Scratch::take_bytes(size_t size) {
  size = (size + alignment - 1) / alignment * alignment;
  // The unused end of a block is skipped until a scope's end moves the position back.
  while (block_ < blocks_.size() && used_ + size > blocks_[block_].size) {
    ++block_;
    used_ = 0;
  }
  if (block_ == blocks_.size()) {
    const size_t room = std::max<size_t>(size, 64 << 10);
    blocks_.push_back({std::make_unique_for_overwrite<std::byte[]>(room), room});
  }
  void* bytes = blocks_[block_].bytes.get() + used_;
  used_ += size;
  return bytes;
}

}  // namespace vantor::layout
