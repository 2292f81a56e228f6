/*
 * Drains a pipe on a separate thread and hands the pieces to a sink. start() gathers what the
 * thread needs in a State, read() loops until the end, an error or a sink that wants no more, and
 * run() then closes the pipe and sets the end signal. The owner reads the result only after
 * joining the thread.
 */
#include "platform/os/pipe_reader.h"

#include <algorithm>
#include <array>
#include <optional>
#include <utility>

#include "base/thread.h"

namespace platform {

using base::Result;

struct PipeReader::State {
  State(Wake ended, Canceller canceller, Pipe pipe, ByteSink sink)
      : ended(std::move(ended)),
        canceller(std::move(canceller)),
        pipe(std::move(pipe)),
        sink(std::move(sink)) {}
  ~State() {
    // A read that still waits would hold up join(), so it is called off first.
    canceller.cancel();
    thread.join();
  }

  Result<> read() {
    std::array<char, 16 << 10> buffer;
    while (size_t count = TRY(pipe->read(buffer))) {
      if (!sink({buffer.data(), count})) break;
    }
    return {};
  }
  void run() {
    result = read();
    // Closed here, not with the object: a program that still writes then gets an error instead of
    // waiting on a full pipe.
    pipe.reset();
    ended.set();
  }

  const Wake ended;
  const Canceller canceller;
  // The thread's own, until it is joined.
  std::optional<Pipe> pipe;
  ByteSink sink;
  Result<> result;

  base::Thread thread;
};

PipeReader::PipeReader(std::unique_ptr<State> state) : state_(std::move(state)) {}
PipeReader::PipeReader(PipeReader&&) noexcept = default;
PipeReader& PipeReader::operator=(PipeReader&&) noexcept = default;
PipeReader::~PipeReader() = default;

ByteSink keep_first(std::string& kept, size_t limit) {
  return [&kept, limit](std::string_view bytes) {
    // With a limit of 4 and "abc" kept, one more byte fits. From the limit on, the room is 0, yet
    // reading goes on so that the program can finish.
    kept += bytes.substr(0, limit - std::min(limit, kept.size()));
    return true;
  };
}

Result<PipeReader> PipeReader::start(std::string thread_name, Pipe pipe, ByteSink sink) {
  Wake ended = TRY(Wake::create());
  Canceller canceller = pipe.canceller();
  // On the heap, because the thread holds its address while the PipeReader may move.
  auto state = std::make_unique<State>(std::move(ended), std::move(canceller), std::move(pipe),
                                       std::move(sink));
  state->thread =
      TRY(base::Thread::start(std::move(thread_name), [reader = state.get()] { reader->run(); }));
  return PipeReader(std::move(state));
}

const Descriptor& PipeReader::end_signal() const {
  return state_->ended.descriptor();
}

Result<> PipeReader::finish() {
  state_->thread.join();
  return state_->result;
}

}  // namespace platform
