// The line between a viewer and its brain, as somebody at the other end of the world has it, or
// somebody whose machine fails right now:
//
//   Line line;
//   line.delay = 50ms;
//   line.watch({.before_question = [](std::string_view verb) { if (verb == "fs.read") ...; }});
//   auto connection = Stand::connect(line.over(socket_transport(...)));
#pragma once
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <string_view>

#include "headless/mux/transport.h"

namespace bench {

class Line {
 public:
  /// Until a question arrives at the brain. Answers take no time.
  std::atomic<std::chrono::milliseconds> delay{};

  /// What happens at certain moments, on threads of the connection.
  struct Events {
    /// A question about files is about to reach the brain.
    std::function<void(std::string_view verb)> before_question;
    /// With each piece of an answer, once it has become this long.
    std::function<void()> in_the_middle;
  };
  static constexpr size_t middle = 4 << 20;
  void watch(Events events);

  /// The line must outlive what it returns.
  std::shared_ptr<headless::MuxTransport> over(std::shared_ptr<headless::MuxTransport> transport);

 private:
  friend class LineTransport;
  Events events();

  std::mutex lock_;
  Events events_;  // under the lock
};

}  // namespace bench
