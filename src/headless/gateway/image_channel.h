// Images that are pasted into a terminal behind a gateway. Each goes over a connection of its own.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "headless/gateway/gateway_link.h"

namespace headless {

struct PastedImage {
  std::string_view png;
  uint32_t width = 0;
  uint32_t height = 0;
};

struct ImageRequest {
  /// The `image_grant` of the link that shows the terminal.
  std::string grant;
  /// The terminal's stream on that link.
  uint32_t stream = 0;
  /// Another one for each try.
  uint64_t attempt = 0;
  /// None only asks whether images can be sent.
  std::optional<PastedImage> image;
};

/// The receipt that names the stored image on the other side; empty when nothing was sent.
LinkResult<std::string> open_image_channel(GatewayRoad road, const GatewayAccess& access,
                                           const ImageRequest& request,
                                           const platform::Wake* cancel);

}  // namespace headless
