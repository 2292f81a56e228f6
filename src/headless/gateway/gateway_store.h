// Pasted images for a terminal behind a gateway, which stores them on its machine.
#pragma once
#include <atomic>
#include <memory>
#include <optional>
#include <string>

#include "headless/attachments/attachment_store.h"
#include "headless/gateway/gateway_link.h"
#include "headless/mux/far_tunnel.h"

namespace headless {

class GatewayStore final : public AttachmentStore {
 public:
  /// `grant` names the link to the image channel; without one the gateway takes no images.
  GatewayStore(std::optional<std::string> grant, std::shared_ptr<const FarTunnelState> link,
               MoreRoads more)
      : grant_(std::move(grant)), link_(std::move(link)), more_(std::move(more)) {}

  base::Result<std::shared_ptr<MuxTransport>> as_tunnel() override;
  base::Result<std::string> store(uint32_t stream, std::string_view png,
                                  const StillWanted& still_wanted) override;

 private:
  base::Result<std::string> send(const ImageRequest& request, const StillWanted& still_wanted);

  const std::optional<std::string> grant_;
  const std::shared_ptr<const FarTunnelState> link_;
  const MoreRoads more_;
  std::atomic<uint64_t> next_attempt_ = 1;
};

}  // namespace headless
