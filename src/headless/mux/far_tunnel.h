// The pipe under a connection that goes through a gateway. The bytes lie in two
// bounded queues, and a thread of the gateway's link carries them on.
#pragma once
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <variant>

#include "base/channel.h"
#include "headless/mux/transport.h"

namespace headless {

/// How a tunnel is doing, for both of its ends.
class FarTunnelState {
 public:
  bool is_closed() const { return closed_; }
  void close() { closed_ = true; }
  /// Closes it for a reason. The first reason stays.
  void fail(std::string reason);
  std::optional<std::string> reason() const;

 private:
  std::atomic<bool> closed_ = false;
  mutable std::mutex lock_;
  std::optional<std::string> reason_;
};

/// The end of the thread that carries the bytes. Letting go of it ends the tunnel.
struct FarTunnelCarrier {
  std::shared_ptr<FarTunnelState> state;
  base::Sender<std::string> to_mux;
  base::Receiver<std::string> from_mux;
  /// Gets a token whenever there is something new to do.
  base::Receiver<std::monostate> wake;
};

/// With the place for pasted images that belongs to it, if there is one.
std::pair<std::shared_ptr<MuxTransport>, FarTunnelCarrier> open_far_tunnel(
    std::shared_ptr<AttachmentStore> side = {});

}  // namespace headless
