/*
 * Copies frames into a chain of blocks and hands them out again from the front. push() appends at
 * last_, front() shows the first frame in place, and pop() moves past it. Blocks come from the
 * shared cache and go back to it as soon as their last frame is popped.
 */
#include "headless/mux/frame_queue.h"

#include <algorithm>
#include <cstring>

namespace headless {

using mux_proto::Frame;

std::unique_ptr<FrameBlock> BlockCache::take(size_t size) {
  if (size <= FrameBlock::usual_size) {
    std::lock_guard lock(lock_);
    if (!free_.empty()) {
      std::unique_ptr<FrameBlock> block = std::move(free_.back());
      free_.pop_back();
      return block;
    }
  }
  auto block = std::make_unique<FrameBlock>();
  block->size = std::max(size, FrameBlock::usual_size);
  block->bytes = std::make_unique_for_overwrite<char[]>(block->size);
  return block;
}

void BlockCache::give_back(std::unique_ptr<FrameBlock> block) {
  // The cache holds blocks of one size, so take() can hand out any free one without a look at its
  // size.
  if (block->size != FrameBlock::usual_size) return;
  block->begin = block->end = 0;
  std::lock_guard lock(lock_);
  if (free_.size() < most_kept) free_.push_back(std::move(block));
}

namespace {
/// Before each frame's body in a block.
using Header = mux_proto::Header;

size_t stored_size(size_t body) {
  return sizeof(Header) + body;
}
}  // namespace

void FrameQueue::push(const Frame& frame) {
  size_t size = stored_size(frame.body.size());
  // A frame is not split over two blocks: with 100 bytes left and 101 needed, a new block is
  // chained and the 100 stay unused.
  if (!last_ || last_->size - last_->end < size) {
    std::unique_ptr<FrameBlock>& place = last_ ? last_->next : first_;
    place = cache_.take(size);
    last_ = place.get();
  }
  char* to = last_->bytes.get() + last_->end;
  Header header{frame.stream, frame.kind, static_cast<uint32_t>(frame.body.size())};
  std::memcpy(to, &header, sizeof header);
  std::ranges::copy(frame.body, to + sizeof header);
  last_->end += size;
  bytes_ += size;
}

Frame FrameQueue::front() const {
  const char* from = first_->bytes.get() + first_->begin;
  Header header;
  // Headers follow bodies of any length and so may be unaligned, hence the copy.
  std::memcpy(&header, from, sizeof header);
  return {header.stream, header.kind, {from + sizeof header, header.length}};
}

void FrameQueue::pop() {
  size_t size = stored_size(front().body.size());
  first_->begin += size;
  bytes_ -= size;
  // Even the last block goes, because empty() just asks whether there is a first one.
  if (first_->begin == first_->end) drop_first_block();
}

void FrameQueue::clear() {
  while (first_) drop_first_block();
  bytes_ = 0;
}

void FrameQueue::drop_first_block() {
  std::unique_ptr<FrameBlock> block = std::move(first_);
  first_ = std::move(block->next);
  // Otherwise the next push would write into a block that the cache may have given to another
  // queue.
  if (!first_) last_ = nullptr;
  cache_.give_back(std::move(block));
}

}  // namespace headless
