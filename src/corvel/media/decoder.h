// The programs that read films for us. They get the file over a pipe, never a path, and write what
// was asked for into another one:
//
//   RunningDecoder decoder = TRY(start_ffmpeg_at(slot, ffmpeg, 12.5, arguments, input));
//   ... decoder.output().read(buffer) ...
//   TRY(decoder.wait());
//
// Each runs in a slot. Closing that from another thread ends the program, whatever it does, and
// every read from it.
#pragma once
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "base/thread.h"
#include "platform/os/child.h"

namespace corvel {

/// The bytes of a film. They never change, so all its decoders read them at once.
struct DecoderInput {
  std::string_view bytes;
  std::shared_ptr<const void> owner;
};

/// What everything fails with once the viewer is gone.
inline std::unexpected<base::Error> viewer_closed() {
  return base::fail(base::ErrorKind::ConnectionAborted, "Viewer closed.");
}

class RegisteredChild {
 public:
  /// Ends the program, and lets none start any more. Any thread; never waits.
  void kill();
  bool is_closed() const;

 private:
  friend class RunningDecoder;
  struct Program {
    platform::Process process;
    platform::Canceller input;
    platform::Canceller output;
    void end();
  };

  mutable std::mutex lock_;
  bool closed_ = false;
  std::optional<Program> program_;
};

/// Ends the program when it goes. For one thread.
class RunningDecoder {
 public:
  static base::Result<RunningDecoder> start(std::shared_ptr<RegisteredChild> slot,
                                            const std::string& program,
                                            std::vector<std::string> arguments, DecoderInput input);
  RunningDecoder(RunningDecoder&&) = default;
  RunningDecoder& operator=(RunningDecoder&&) = delete;
  ~RunningDecoder();

  const platform::Pipe& output() const { return *output_; }
  /// Waits until the program has ended by itself. An error where it failed, or its input did.
  base::Result<> wait();

 private:
  explicit RunningDecoder(std::shared_ptr<RegisteredChild> slot) : slot_(std::move(slot)) {}

  std::shared_ptr<RegisteredChild> slot_;
  std::optional<platform::Pipe> output_;
  /// Whether the program took its input. Written by the feeder, read after its end.
  std::shared_ptr<base::Result<>> fed_ = std::make_shared<base::Result<>>();
  base::Thread feeder_;
};

/// The arguments before and after the one that names the input.
base::Result<RunningDecoder> start_decoder(std::shared_ptr<RegisteredChild> slot,
                                           const std::string& program,
                                           std::vector<std::string> front,
                                           const std::vector<std::string>& tail,
                                           const DecoderInput& input);
base::Result<RunningDecoder> start_ffmpeg_at(std::shared_ptr<RegisteredChild> slot,
                                             const std::string& ffmpeg, double start_seconds,
                                             const std::vector<std::string>& tail,
                                             const DecoderInput& input);

}  // namespace corvel
