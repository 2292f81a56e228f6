// Hands each stream's frames to its sink, on four threads, so that a pane that is
// slow to draw holds up neither the reader nor the other panes. A sink gets its
// frames in order and from one thread at a time; streams take turns.
#pragma once
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/thread.h"
#include "headless/mux/frame_queue.h"
#include "headless/mux/stream_sink.h"

namespace headless {

/// One stream's sink with what waits for it.
struct SinkEntry {
  SinkEntry(std::shared_ptr<StreamSink> sink, BlockCache& cache)
      : sink(std::move(sink)), queue(cache) {}

  const std::shared_ptr<StreamSink> sink;

  std::mutex lock;  // for all below; taken before the pool's
  std::condition_variable has_room;
  FrameQueue queue;
  /// Why the connection ended; delivered once, after the queue.
  std::optional<std::string> end;
  bool scheduled = false;  // has a thread, or waits for one
  bool closed = false;     // takes no more frames

  std::shared_ptr<SinkEntry> next;  // in the pool's list
};

class SinkPool : public std::enable_shared_from_this<SinkPool> {
 public:
  /// When this much waits for one stream, the reader waits too. A brain that sends
  /// no more than it has credit for never gets there.
  static constexpr size_t most_waiting = 64 << 20;

  /// `failed` is called on a sink thread, with the reason, when a sink could not
  /// take a frame.
  explicit SinkPool(std::function<void(std::string)> failed) : failed_(std::move(failed)) {}

  /// The entries must not outlive the pool.
  std::shared_ptr<SinkEntry> add(std::shared_ptr<StreamSink> sink);
  void push(const std::shared_ptr<SinkEntry>& entry, const mux_proto::Frame& frame);
  void push_end(const std::shared_ptr<SinkEntry>& entry, std::string reason);
  /// Delivers nothing more, except for a frame that is being delivered.
  static void close(SinkEntry& entry);

  bool is_holding_up_reader() const { return holding_up_reader_; }
  /// The connection is ending: the reader need not wait any more.
  void release_reader() { reader_released_ = true; }

  /// Lets the threads end when everything is delivered, and waits for that, but
  /// not longer than told: a sink may itself be waiting for the caller.
  void stop(std::chrono::milliseconds patience);

 private:
  void start_threads();
  void run();
  void schedule(const std::shared_ptr<SinkEntry>& entry);
  /// A few frames of one stream. True when more is waiting.
  bool serve(SinkEntry& entry);
  bool deliver(StreamSink& sink, const mux_proto::Frame& frame);

  const std::function<void(std::string)> failed_;
  BlockCache cache_;
  std::atomic<bool> holding_up_reader_ = false;
  std::atomic<bool> reader_released_ = false;

  std::mutex lock_;  // for all below
  std::condition_variable ready_;
  std::condition_variable ended_;
  std::shared_ptr<SinkEntry> first_;
  SinkEntry* last_ = nullptr;
  std::vector<base::Thread> threads_;
  int running_ = 0;
  bool started_ = false;
  bool stopping_ = false;
};

}  // namespace headless
