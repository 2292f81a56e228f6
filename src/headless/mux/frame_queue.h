// Frames that wait for one sink, in the order in which they came. Their bytes lie
// in blocks that all queues of a connection share and reuse, so that a steady
// flow needs no new memory and an idle pane holds none.
#pragma once
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "mux_proto/frame.h"

namespace headless {

/// Memory for frames. `next` chains the blocks of one queue.
struct FrameBlock {
  static constexpr size_t usual_size = 128 << 10;

  std::unique_ptr<char[]> bytes;
  size_t size = 0;
  size_t begin = 0;  // of the first frame that was not taken
  size_t end = 0;
  std::unique_ptr<FrameBlock> next;
};

/// Any thread may use it.
class BlockCache {
 public:
  std::unique_ptr<FrameBlock> take(size_t size);
  void give_back(std::unique_ptr<FrameBlock> block);

 private:
  static constexpr size_t most_kept = 64;

  std::mutex lock_;
  std::vector<std::unique_ptr<FrameBlock>> free_;
};

/// One thread at a time may use it; only the bytes of the front frame may be read
/// while another thread adds more.
class FrameQueue {
 public:
  explicit FrameQueue(BlockCache& cache) : cache_(cache) {}
  ~FrameQueue() { clear(); }

  void push(const mux_proto::Frame& frame);
  bool empty() const { return !first_; }
  /// Stays valid until it is popped.
  mux_proto::Frame front() const;
  void pop();
  void clear();

  /// Everything that waits, with its headers.
  size_t bytes() const { return bytes_; }

 private:
  void drop_first_block();

  BlockCache& cache_;
  std::unique_ptr<FrameBlock> first_;
  FrameBlock* last_ = nullptr;
  size_t bytes_ = 0;
};

}  // namespace headless
