#include "headless/mux/sink_pool.h"

#include <fmt/format.h>

#include <exception>

#include "base/thread.h"
#include "headless/mux/trace_log.h"

namespace headless {

using mux_proto::Frame;

namespace {
constexpr int thread_count = 4;
constexpr int frames_a_turn = 4;
/// The pool whose thread this is.
thread_local const SinkPool* serving = nullptr;

void tell_end(StreamSink& sink, const std::string& reason) {
  try {
    sink.closed(reason);
  } catch (const std::exception&) {
    // The connection is over already. Nothing is left to end for it.
  }
}
}  // namespace

std::shared_ptr<SinkEntry> SinkPool::add(std::shared_ptr<StreamSink> sink) {
  start_threads();
  return std::make_shared<SinkEntry>(std::move(sink), cache_);
}

void SinkPool::start_threads() {
  std::lock_guard lock(lock_);
  if (started_ || stopping_) return;
  started_ = true;
  for (int i = 0; i < thread_count; ++i) {
    auto thread = base::Thread::start(fmt::format("ondrel-mux-sink-{}", i),
                                      [self = shared_from_this()] { self->run(); });
    if (!thread) continue;
    threads_.push_back(*std::move(thread));
    ++running_;
  }
}

void SinkPool::push(const std::shared_ptr<SinkEntry>& entry, const Frame& frame) {
  {
    std::unique_lock lock(entry->lock);
    while (entry->queue.bytes() > most_waiting && !entry->closed && !reader_released_) {
      holding_up_reader_ = true;
      entry->has_room.wait_for(lock, std::chrono::milliseconds(100));
    }
    holding_up_reader_ = false;
    if (entry->closed) return;
    entry->queue.push(frame);
    if (std::exchange(entry->scheduled, true)) return;
  }
  schedule(entry);
}

void SinkPool::push_end(const std::shared_ptr<SinkEntry>& entry, std::string reason) {
  {
    std::lock_guard lock(entry->lock);
    entry->end = std::move(reason);
    if (std::exchange(entry->scheduled, true)) return;
  }
  schedule(entry);
}

void SinkPool::close(SinkEntry& entry) {
  std::lock_guard lock(entry.lock);
  entry.closed = true;
  entry.end.reset();
  // The thread that delivers still reads the front frame, and clears up after it.
  if (!entry.scheduled) entry.queue.clear();
  entry.has_room.notify_all();
}

void SinkPool::schedule(const std::shared_ptr<SinkEntry>& entry) {
  bool has_threads;
  {
    std::lock_guard lock(lock_);
    has_threads = running_ > 0;
    if (has_threads) {
      (last_ ? last_->next : first_) = entry;
      last_ = entry.get();
    }
  }
  // After the lock is released, or the thread would wake only to wait for it.
  if (has_threads) return ready_.notify_one();
  // The system had no thread for us: whoever brings the frame delivers it.
  while (serve(*entry)) {
  }
}

void SinkPool::run() {
  serving = this;
  std::unique_lock lock(lock_);
  while (true) {
    ready_.wait(lock, [&] { return first_ || stopping_; });
    if (!first_) break;
    std::shared_ptr<SinkEntry> entry = std::move(first_);
    first_ = std::move(entry->next);
    if (!first_) last_ = nullptr;
    lock.unlock();
    if (serve(*entry)) schedule(entry);
    entry.reset();
    lock.lock();
  }
  --running_;
  ended_.notify_all();
}

bool SinkPool::serve(SinkEntry& entry) {
  std::unique_lock lock(entry.lock);
  for (int i = 0; i < frames_a_turn && !entry.closed && !entry.queue.empty(); ++i) {
    Frame frame = entry.queue.front();
    lock.unlock();
    bool taken = deliver(*entry.sink, frame);
    bool is_long = frame.kind == mux_proto::kind_of<mux_proto::Snapshot>();
    lock.lock();
    entry.queue.pop();
    entry.has_room.notify_one();
    if (!taken) entry.closed = true;
    if (is_long) break;
  }
  if (entry.closed) entry.queue.clear();
  if (entry.queue.empty() && entry.end) {
    std::string reason = *std::exchange(entry.end, std::nullopt);
    entry.closed = true;
    lock.unlock();
    tell_end(*entry.sink, reason);
    lock.lock();
  }
  entry.scheduled = !entry.queue.empty() || entry.end.has_value();
  return entry.scheduled;
}

bool SinkPool::deliver(StreamSink& sink, const Frame& frame) {
  // What a pane's program writes can ask for more memory than there is. That
  // ends the connection, and the rest of the program goes on.
  try {
    mux_proto::Decoded message = mux_proto::decode_frame(frame.kind, frame.body);
    if (message && *message) sink.frame(**message);
    return true;
  } catch (const std::exception& fault) {
    std::string reason = fmt::format("the mux reader stopped: {}", fault.what());
    trace_event("mux-lost", reason);
    failed_(std::move(reason));
    return false;
  }
}

void SinkPool::stop(std::chrono::milliseconds patience) {
  std::vector<base::Thread> threads;
  std::unique_lock lock(lock_);
  stopping_ = true;
  ready_.notify_all();
  int own = serving == this ? 1 : 0;
  bool all_ended = ended_.wait_for(lock, patience, [&] { return running_ == own; });
  threads.swap(threads_);
  lock.unlock();
  if (all_ended) return;
  for (base::Thread& thread : threads) thread.detach();
}

}  // namespace headless
