#include "peers/brain/read_ahead.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <utility>

namespace brain {

using base::Result;

namespace {

/// More than a program draws at once that somebody works with.
constexpr size_t flood = 32 << 10;
/// A terminal that gives less has nothing more at the moment.
constexpr size_t large_piece = 1 << 10;
/// The loop takes so much at once, or what there is after a short pause: each time costs it
/// and the clients a turn.
constexpr size_t usual_portion = 32 << 10;
constexpr std::chrono::milliseconds short_pause{1};
/// The loop then reads again itself.
constexpr std::chrono::milliseconds long_pause{10};

}  // namespace

Result<std::unique_ptr<ReadAhead>> ReadAhead::create(const platform::Descriptor& terminal) {
  return std::unique_ptr<ReadAhead>(new ReadAhead(
      TRY(terminal.duplicate()), TRY(platform::Wake::create()), TRY(platform::Wake::create())));
}

ReadAhead::~ReadAhead() {
  {
    std::lock_guard lock(lock_);
    stopped_ = true;
  }
  changed_.notify_one();
  stop_.set();
  thread_.join();
}

Result<size_t> ReadAhead::read_terminal(std::span<char> buffer) const {
  while (true) {
    ssize_t count = ::read(terminal_.number(), buffer.data(), buffer.size());
    if (count >= 0) return static_cast<size_t>(count);
    // How the system says that nobody has the terminal any more.
    if (errno == EIO) return 0;
    if (errno != EINTR) return platform::last_failure();
  }
}

// ---- For the loop ----

const platform::Descriptor& ReadAhead::ready() const {
  std::lock_guard lock(lock_);
  return active_ || begin_ != end_ ? ready_.descriptor() : terminal_;
}

Result<size_t> ReadAhead::read(std::span<char> buffer) {
  if (size_t count = take_gathered(buffer)) return count;
  std::lock_guard reading(reading_);
  if (size_t count = take_gathered(buffer)) return count;  // came while we waited
  auto count = read_terminal(buffer);
  note_piece(count.value_or(0));
  return count;
}

size_t ReadAhead::take_gathered(std::span<char> buffer) {
  size_t count = 0;
  {
    std::lock_guard lock(lock_);
    while (begin_ != end_ && count < buffer.size()) {
      size_t place = begin_ % most_gathered;
      size_t size = std::min({end_ - begin_, most_gathered - place, buffer.size() - count});
      std::memcpy(&buffer[count], &ring_[place], size);
      begin_ += size;
      count += size;
    }
    if (begin_ == end_ && std::exchange(told_, false)) ready_.take();
  }
  if (count > 0) changed_.notify_one();
  return count;
}

void ReadAhead::note_piece(size_t size) {
  poured_ = size < large_piece ? 0 : poured_ + size;
  if (poured_ < flood) return;
  poured_ = 0;
  if (!thread_.joinable()) {
    ring_ = std::make_unique_for_overwrite<char[]>(most_gathered);
    auto thread = base::Thread::start("read ahead", [this] { run(); });
    if (!thread) return;  // it works without, too
    thread_ = *std::move(thread);
  }
  {
    std::lock_guard lock(lock_);
    active_ = true;
  }
  changed_.notify_one();
}

// ---- On the thread ----

void ReadAhead::run() {
  while (wait_for_room()) {
    auto count = gather();
    if (count && *count > 0) continue;
    // Whatever it is, the loop finds out by itself.
    if (count || !comes_more()) rest();
  }
}

/// False when it is time to end.
bool ReadAhead::wait_for_room() {
  std::unique_lock lock(lock_);
  changed_.wait(lock, [&] { return stopped_ || (active_ && end_ - begin_ < most_gathered); });
  return !stopped_;
}

/// Gives what read() does.
Result<size_t> ReadAhead::gather() {
  std::lock_guard reading(reading_);
  std::unique_lock lock(lock_);
  size_t place = end_ % most_gathered;
  size_t room = std::min(most_gathered - (end_ - begin_), most_gathered - place);
  lock.unlock();
  auto count = read_terminal({&ring_[place], room});
  if (!count || *count == 0) return count;
  lock.lock();
  end_ += *count;
  if (end_ - begin_ >= usual_portion) tell();
  return count;
}

/// Waits for that. The loop gets what it has not been told of.
bool ReadAhead::comes_more() {
  auto comes_within = [&](std::chrono::milliseconds pause) {
    auto end = base::Instant::clock::now() + pause;
    return wait_for(terminal_, platform::Want::Read, end, &stop_) == platform::Waited::Ready;
  };
  if (comes_within(short_pause)) return true;
  {
    std::lock_guard lock(lock_);
    if (begin_ != end_) tell();
  }
  return comes_within(long_pause);
}

void ReadAhead::rest() {
  std::lock_guard lock(lock_);
  active_ = false;
  tell();  // the loop has to wait for the terminal now
}

void ReadAhead::tell() {
  if (!std::exchange(told_, true)) ready_.set();
}

}  // namespace brain
