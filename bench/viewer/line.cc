/*
 * Delays what a viewer sends to its brain and lets the answers through at once. write_all() gives
 * each piece the time when it is due and queues it; one thread takes the pieces in order, sleeps
 * until then, tells the watcher of a question about files and passes the piece on. read() counts
 * the bytes since the last such question and calls the watcher once there are Line::middle of
 * them.
 */
#include "bench/viewer/line.h"

#include <optional>
#include <string>
#include <thread>
#include <utility>

#include "base/channel.h"

namespace bench {

using Clock = std::chrono::steady_clock;

static std::optional<std::string_view> verb_in(std::string_view bytes) {
  for (std::string_view verb : {"fs.stat", "fs.preview", "fs.read"})
    if (bytes.contains(verb)) return verb;
  return std::nullopt;
}

class LineTransport final : public headless::MuxTransport {
 public:
  LineTransport(Line& line, std::shared_ptr<MuxTransport> brain)
      : line_(line), brain_(std::move(brain)) {
    auto [sender, receiver] = base::channel<OnItsWay>(base::unbounded);
    sent_ = std::move(sender);
    carrier_ = std::thread([this, arriving = std::move(receiver)] {
      while (auto next = arriving.recv()) {
        std::this_thread::sleep_until(next->due);
        if (auto verb = verb_in(next->bytes)) {
          // Set before the question leaves, so that bytes of its answer aren't wiped out.
          received_ = 0;
          if (auto happens = line_.events().before_question) happens(*verb);
        }
        (void)brain_->write_all(next->bytes);
      }
    });
  }
  ~LineTransport() override {
    // Without a sender recv() ends, and so does the thread's loop. Joining first would wait
    // forever.
    sent_ = {};
    carrier_.join();
  }

  base::Result<size_t> read(std::span<char> buffer) override {
    base::Result<size_t> count = brain_->read(buffer);
    if (count) received_ += *count;
    if (received_ < Line::middle) return count;
    if (auto happens = line_.events().in_the_middle) happens();
    return count;
  }
  base::Result<> write_all(std::string_view bytes) override {
    // Due times count from sending: two pieces sent together with a delay of 200 ms arrive after
    // 200 ms, not after 400.
    sent_.send({Clock::now() + line_.delay.load(), std::string(bytes)});
    return {};
  }
  void close() override { brain_->close(); }

 private:
  struct OnItsWay {
    Clock::time_point due;
    std::string bytes;
  };

  Line& line_;
  const std::shared_ptr<MuxTransport> brain_;
  /// Since the last question.
  std::atomic<size_t> received_ = 0;
  base::Sender<OnItsWay> sent_;
  std::thread carrier_;
};

void Line::watch(Events events) {
  std::lock_guard lock(lock_);
  events_ = std::move(events);
}

Line::Events Line::events() {
  std::lock_guard lock(lock_);
  // A copy, so the callback runs without the lock and may call watch() itself.
  return events_;
}

std::shared_ptr<headless::MuxTransport> Line::over(
    std::shared_ptr<headless::MuxTransport> transport) {
  return std::make_shared<LineTransport>(*this, std::move(transport));
}

}  // namespace bench
