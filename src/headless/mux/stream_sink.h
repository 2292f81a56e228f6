// Who takes the frames of one stream of a connection.
#pragma once
#include <string>

#include "mux_proto/frame.h"

namespace headless {

/// Called on the connection's sink threads, by one at a time and in the order in
/// which the frames came.
class StreamSink {
 public:
  virtual ~StreamSink() = default;

  /// The message's bytes are only there during the call.
  virtual void frame(const mux_proto::Message& message) = 0;
  /// Called once, last, with the reason why the connection ended.
  virtual void closed(const std::string& reason) = 0;
};

}  // namespace headless
