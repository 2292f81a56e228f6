// The local picture of a pane, as the pane's stream sees it. The stream has
// settled what concerns typed input, pastes and upgrades before a message gets
// here, so a mirror only keeps the picture and its own counts.
#pragma once
#include <cstdint>
#include <memory>
#include <string>

#include "mux_proto/frame.h"

namespace headless {

class MuxConnection;

class PaneMirror {
 public:
  virtual ~PaneMirror() = default;

  /// Names the stream that will feed the mirror, before its first message. The
  /// mirror returns credit to it, and doesn't keep the connection alive.
  virtual void set_stream(std::weak_ptr<MuxConnection> connection, uint32_t stream) = 0;
  /// Output, Snapshot, Resized, InputAck, InputDropped, StreamEnd and whatever
  /// else the brain sends for a pane, from one thread at a time. Only notices from
  /// this side, an InputDropped with the number 0, come from a thread that writes
  /// to the pane. The message's bytes are only there during the call.
  virtual void apply_output(const mux_proto::Message& message) = 0;
  /// The pane is over, with a text for the person; empty when this side closed it.
  virtual void set_end(const std::string& reason) = 0;
  /// Set while the brain makes way for a newer one and the pane waits for it.
  virtual void set_input_paused(bool paused) = 0;
};

}  // namespace headless
