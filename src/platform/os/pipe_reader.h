// Reads what another program writes, on a thread of its own, so that the program never waits for
// us:
//
//   std::string text;
//   PipeReader reader = TRY(PipeReader::start("ffprobe", std::move(*child.output),
//                                             keep_first(text, 65'536)));
//   TRY(child.wait());
//   TRY(reader.finish());      // now `text` is complete
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "platform/os/pipe.h"

namespace platform {

/// Gets the bytes on the reader's thread, piece by piece, and tells whether it wants more. If not,
/// the pipe is closed.
using ByteSink = std::move_only_function<bool(std::string_view bytes)>;

/// Keeps so many bytes and drops those that follow.
ByteSink keep_first(std::string& kept, size_t limit);

/// Gives up what it hasn't read when the object goes.
class PipeReader {
 public:
  PipeReader(PipeReader&&) noexcept;
  PipeReader& operator=(PipeReader&&) noexcept;
  ~PipeReader();

  static base::Result<PipeReader> start(std::string thread_name, Pipe pipe, ByteSink sink);

  /// Becomes readable once the reader has come to the end.
  const Descriptor& end_signal() const;
  /// Waits for the end. The error is why it could not be reached.
  base::Result<> finish();

 private:
  struct State;
  explicit PipeReader(std::unique_ptr<State> state);

  std::unique_ptr<State> state_;
};

}  // namespace platform
