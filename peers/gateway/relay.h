// Joins a client to a brain.
#pragma once
#include <atomic>
#include <string>
#include <string_view>

#include "base/instant.h"
#include "platform/os/socket.h"
#include "platform/os/wait.h"
#include "platform/web/websocket.h"

namespace gateway {

/// Tells when somebody types or asks the brain for something, from the client's bytes, which come
/// in pieces of any size. With its first request the client only asks what there is: it does that
/// by itself, each time that it comes back.
class InputWatch {
 public:
  /// Is there any in this piece?
  bool sees_input(std::string_view bytes);

 private:
  std::string header_;
  size_t body_left_ = 0;
  bool is_input_ = false;
  bool has_asked_ = false;
};

/// Carries all bytes both ways, until one side ends, which ends the other, or `stop` is set. Notes
/// when the client has last typed.
void relay(platform::WebSocket client, const platform::Socket& brain, const platform::Wake& stop,
           std::atomic<base::Instant>& last_input);

}  // namespace gateway
