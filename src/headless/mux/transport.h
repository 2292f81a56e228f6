// The byte pipe under a connection: the local brain's socket, an SSH channel, a
// tunnel through a gateway.
#pragma once
#include <memory>
#include <span>
#include <string_view>

#include "base/result.h"

namespace headless {

/// Where a pasted image can be put for the pane's brain to read.
class AttachmentStore;

/// One thread reads while others write, one at a time.
class MuxTransport {
 public:
  virtual ~MuxTransport() = default;

  virtual std::shared_ptr<AttachmentStore> side_handle() { return nullptr; }
  /// Waits for the first byte; 0 at the end of the stream.
  virtual base::Result<size_t> read(std::span<char> buffer) = 0;
  virtual base::Result<> write_all(std::string_view bytes) = 0;
  /// Whether a few bytes can be written without waiting. For whoever writes next.
  virtual bool takes_at_once() const { return false; }
  /// Ends the pipe. Any thread may call it, more than once; a read or write that
  /// waits then returns.
  virtual void close() = 0;
};

}  // namespace headless
