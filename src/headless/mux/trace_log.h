// A diagnostic log of what happens to connections, for a person who asks for it
// with `ONDREL_TRACE=1`. It is appended to "trace.log" in the configuration folder.
#pragma once
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "platform/os/clock.h"
#include "platform/os/disk.h"

namespace headless {

/// Adds a line. Any thread may call it; off, it costs next to nothing. Whatever
/// goes wrong with the file is nobody's concern.
void trace_event(std::string_view name, std::string_view detail);

class TraceLog {
 public:
  /// Without a folder nothing is written.
  explicit TraceLog(std::optional<std::string> folder,
                    const platform::Clock& clock = platform::system_clock())
      : folder_(std::move(folder)), clock_(clock) {}

  void write(std::string_view name, std::string_view detail);

 private:
  const std::optional<std::string> folder_;
  const platform::Clock& clock_;
  std::mutex lock_;
  bool tried_ = false;
  platform::File file_;
};

}  // namespace headless
