/*
 * Runs FFmpeg as a child process that gets the film through its input pipe and gives decoded data
 * through its output pipe. `start_ffmpeg_at` and `start_decoder` build the arguments, and
 * `RunningDecoder::start` launches the program, registers it in the slot and feeds it from a
 * thread. The `RegisteredChild` slot is shared with whoever may want to stop it: `kill` works from
 * another thread at any time, and its lock guards both the program and the closed flag.
 */
#include "corvel/media/decoder.h"

#include <fmt/format.h>

#include <chrono>
#include <utility>

#include "platform/os/clock.h"

namespace corvel {

using base::Result;

// ---- The slot ----

void RegisteredChild::Program::end() {
  process.kill();
  // Programs that it started may still hold the pipes.
  input.cancel();
  output.cancel();
}

// Closes the slot for good, even when no program is in it yet: a later `start` with the same slot
// fails.
void RegisteredChild::kill() {
  std::lock_guard lock(lock_);
  closed_ = true;
  if (program_) program_->end();
}

bool RegisteredChild::is_closed() const {
  std::lock_guard lock(lock_);
  return closed_;
}

// ---- The program ----

Result<RunningDecoder> RunningDecoder::start(std::shared_ptr<RegisteredChild> slot,
                                             const std::string& program,
                                             std::vector<std::string> arguments,
                                             DecoderInput input) {
  if (slot->is_closed()) return viewer_closed();
  auto child = platform::start_child({.program = program,
                                      .arguments = std::move(arguments),
                                      .input = platform::Stream::Pipe,
                                      .output = platform::Stream::Pipe});
  if (!child) {
    return base::fail(child.error().kind,
                      fmt::format("Could not start {}: {}", program, child.error().text));
  }
  RunningDecoder decoder(std::move(slot));
  {
    std::lock_guard lock(decoder.slot_->lock_);
    // Asked again under the lock, because a `kill` during the launch found no program to end. From
    // here on it finds one.
    if (decoder.slot_->closed_) return viewer_closed();
    decoder.slot_->program_ = {std::move(*child), child->input->canceller(),
                               child->output->canceller()};
  }
  decoder.output_ = std::move(child->output);
  // Feeding needs its own thread: if the caller wrote the whole film before reading, both pipes
  // could fill up and neither side would move on. 150,000 bytes go out as two full blocks and one
  // of 18,928, and the first failed write ends the loop.
  auto feed = [pipe = *std::move(child->input), input = std::move(input), fed = decoder.fed_] {
    constexpr size_t block = 65'536;
    for (size_t at = 0; at < input.bytes.size() && *fed; at += block)
      *fed = pipe.write_all(input.bytes.substr(at, block));
    // The program may have seen enough, and read no more: that is no failure.
    if (!*fed && fed->error().kind == base::ErrorKind::BrokenPipe) *fed = {};
  };
  decoder.feeder_ = TRY(base::Thread::start("corvel-ffmpeg-stdin", std::move(feed)));
  return decoder;
}

RunningDecoder::~RunningDecoder() {
  // A decoder that was moved from has no slot and nothing to end.
  if (!slot_) return;
  std::optional<RegisteredChild::Program> program;
  {
    std::lock_guard lock(slot_->lock_);
    // Takes the program out under the lock, so that a `kill` from then on no longer touches it,
    // and ends it after the lock is released.
    program = std::exchange(slot_->program_, std::nullopt);
  }
  if (program) program->end();
}

// The output has to be read meanwhile or before; a program that is stuck on a full pipe does not
// exit.
Result<> RunningDecoder::wait() {
  std::optional<int> code;
  while (!code) {
    {
      std::lock_guard lock(slot_->lock_);
      // The lock is held for the question only and not while sleeping, so that `kill` can get in
      // between.
      code = TRY(slot_->program_->process.exit_code());
    }
    if (!code) platform::system_clock().sleep(std::chrono::milliseconds(5));
  }
  // Comes before the exit code, since a program that was killed would otherwise be reported as a
  // damaged film.
  if (slot_->is_closed()) return viewer_closed();
  // The feeder writes `*fed_`, so it may be read only after the join.
  feeder_.join();
  if (!*fed_) {
    return base::fail(fed_->error().kind, "Could not stream video input: " + fed_->error().text);
  }
  if (*code == 0) return {};
  return base::fail(base::ErrorKind::Other,
                    fmt::format("The FFmpeg decoder exited with status {}. The video may be "
                                "damaged or use an unsupported format.",
                                *code));
}

// ---- Its arguments ----

Result<RunningDecoder> start_decoder(std::shared_ptr<RegisteredChild> slot,
                                     const std::string& program, std::vector<std::string> front,
                                     const std::vector<std::string>& tail,
                                     const DecoderInput& input) {
  // The order counts for FFmpeg: what stands before `-i` applies to the input, and `tail` after it
  // to the output. The `cache:` in front of the pipe lets it go back in a film that arrives only
  // once.
  std::vector<std::string> arguments = {"-hide_banner", "-v", "error"};
  arguments.insert(arguments.end(), front.begin(), front.end());
  // Nothing in the film may make the program open other files or addresses.
  arguments.insert(arguments.end(),
                   {"-protocol_whitelist", "cache,pipe", "-format_whitelist",
                    "mov,mp4,m4a,3gp,3g2,mj2,matroska,webm,avi,mpeg,mpegvideo,mpegts,m4v,h264,"
                    "hevc,ivf,asf,flv,ogg",
                    "-read_ahead_limit", "-1", "-i", "cache:pipe:0"});
  arguments.insert(arguments.end(), tail.begin(), tail.end());
  return RunningDecoder::start(std::move(slot), program, std::move(arguments), input);
}

Result<RunningDecoder> start_ffmpeg_at(std::shared_ptr<RegisteredChild> slot,
                                       const std::string& ffmpeg, double start_seconds,
                                       const std::vector<std::string>& tail,
                                       const DecoderInput& input) {
  // Standard input carries the film, so FFmpeg must not read it for key commands.
  std::vector<std::string> front = {"-nostdin"};
  if (start_seconds > 0) {
    front.emplace_back("-ss");
    // Fixed notation with nine places: 1.5 becomes `1.500000000`, and a tiny value never turns
    // into an exponent.
    front.push_back(fmt::format("{:.9f}", start_seconds));
  }
  return start_decoder(std::move(slot), ffmpeg, std::move(front), tail, input);
}

}  // namespace corvel
