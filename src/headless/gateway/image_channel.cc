#include "headless/gateway/image_channel.h"

#include <algorithm>
#include <array>

#include "base/hex.h"
#include "base/sha256.h"
#include "headless/gateway/greeting.h"

namespace headless {

using namespace gateway;
using platform::WebSocket;

namespace {

constexpr std::chrono::seconds exchange_time{45};
constexpr size_t longest_image_piece = 32 << 10;

std::unexpected<GatewayLinkError> fail(const char* text) {
  return std::unexpected(GatewayLinkError{text});
}

ImageOffer make_offer(const GatewayAccess& access, const ImageRequest& request) {
  ImageOffer offer{.token = access.token,
                   .binding = request.grant,
                   .stream = request.stream,
                   .attempt = request.attempt};
  if (request.image) {
    offer.length = request.image->png.size();
    offer.digest = base::sha256_hex(request.image->png);
  }
  return offer;
}

LinkResult<> send_image(DialedGateway& gateway, std::string_view png) {
  for (; !png.empty(); png.remove_prefix(std::min(longest_image_piece, png.size()))) {
    auto sent = gateway.socket.send(WebSocket::Binary, png.substr(0, longest_image_piece),
                                    gateway.deadline.patience());
    if (!sent) {
      return std::unexpected(
          gateway.deadline.explain(sent.error(), {"could not send the Corvel greeting", true}));
    }
  }
  return {};
}

/// Is it this image that the gateway has stored?
bool confirms(const ReceiptReady& receipt, uint64_t attempt, const PastedImage& image) {
  return receipt.attempt == attempt && receipt.size == image.png.size() &&
         receipt.pixels == std::array{image.width, image.height} &&
         base::is_lower_hex(receipt.id, 32);
}

}  // namespace

LinkResult<std::string> open_image_channel(GatewayRoad road, const GatewayAccess& access,
                                           const ImageRequest& request,
                                           const platform::Wake* cancel) {
  DialedGateway gateway = TRY(dial_gateway(std::move(road), access, subprotocol::image, cancel));
  gateway.deadline.extend(LinkDeadline::Phase::MuxStart, exchange_time);
  TRY(send_greeting(gateway, json::to_value(make_offer(access, request))));
  auto answer = TRY(receive_reply<Receipt>(gateway));
  if (!request.image) {
    if (std::holds_alternative<ReceiptAvailable>(answer)) return "";
    return fail("Image carrier unavailable");
  }
  const auto* allowed = std::get_if<ReceiptAllowed>(&answer);
  if (!allowed || allowed->attempt != request.attempt)
    return fail("Image paste unavailable for this terminal");
  TRY(send_image(gateway, request.image->png));
  auto stored = TRY(receive_reply<Receipt>(gateway));
  const auto* ready = std::get_if<ReceiptReady>(&stored);
  if (!ready || !confirms(*ready, request.attempt, *request.image))
    return fail("Image attachment refused or not verified");
  gateway.socket.close();
  return ready->id;
}

}  // namespace headless
