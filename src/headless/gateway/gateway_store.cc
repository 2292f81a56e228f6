#include "headless/gateway/gateway_store.h"

#include <chrono>

#include "base/thread.h"
#include "headless/gateway/image_channel.h"

namespace headless {

using base::ErrorKind;
using base::Result;
using platform::Wake;

namespace {

/// How often it is looked whether anybody still wants the image.
constexpr std::chrono::milliseconds slice{25};

std::unexpected<base::Error> no_road() {
  return base::fail(ErrorKind::Other, "No image road on this terminal");
}

std::unexpected<base::Error> cancelled() {
  return base::fail(ErrorKind::Interrupted, "Image paste cancelled");
}

}  // namespace

Result<std::shared_ptr<MuxTransport>> GatewayStore::as_tunnel() {
  if (!grant_ || !more_.open_tunnel) return no_road();
  auto tunnel = more_.open_tunnel();
  if (!tunnel) return base::fail(ErrorKind::Other, std::move(tunnel.error().text));
  return *std::move(tunnel);
}

Result<std::string> GatewayStore::store(uint32_t stream, std::string_view png,
                                        const StillWanted& still_wanted) {
  auto is_wanted = [&] { return !link_->is_closed() && still_wanted(); };
  if (!is_wanted()) return cancelled();
  if (!grant_ || !more_.send_image) return no_road();
  const std::optional<PngSize> size = png_size(png);
  if (!size) return base::fail(ErrorKind::InvalidData, "Invalid or incomplete PNG");
  std::string receipt =
      TRY(send({.grant = *grant_,
                .stream = stream,
                .attempt = next_attempt_++,
                .image = PastedImage{.png = png, .width = size->width, .height = size->height}},
               is_wanted));
  TRY(paste_receipt_path(receipt));
  if (!is_wanted()) return cancelled();
  return receipt;
}

/// Sends on a thread of its own, so that it can be called off here.
Result<std::string> GatewayStore::send(const ImageRequest& request, const StillWanted& is_wanted) {
  const Wake cancel = TRY(Wake::create());
  auto [answer, answered] = base::channel<LinkResult<std::string>>(1);
  // Joined before anything that it uses goes.
  const base::Thread thread =
      TRY(base::Thread::start("corvel-image-link", [&, answer = std::move(answer)] {
        answer.send(more_.send_image(request, &cancel));
      }));
  while (true) {
    auto receipt = answered.recv_until(base::Instant::clock::now() + slice);
    if (!receipt && receipt.error() == base::ChannelStatus::Closed) return cancelled();
    if (receipt && *receipt) return **std::move(receipt);
    if (receipt) return base::fail(ErrorKind::Other, std::move(receipt->error().text));
    if (!is_wanted()) cancel.set();
  }
}

}  // namespace headless
