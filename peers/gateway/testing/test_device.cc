#include "peers/gateway/testing/test_device.h"

#include <chrono>
#include <future>

#include "headless/gateway/image_channel.h"
#include "headless/records/invitation.h"

namespace gateway {

using base::Result;

headless::LinkResult<headless::GatewayLink> TestDevice::enrol(Gateway& gateway, Invitation kind,
                                                              Answer answer) {
  auto invitation = headless::parse_pairing_text(gateway.invite(kind).value()).value();
  address = invitation.dial;
  access.pin = invitation.fingerprint;
  access.token = invitation.token;
  auto answered = std::async(std::launch::async,
                             [&] { return gateway.answer(answer, std::chrono::seconds(20)); });
  headless::GatewayAdmission admission{.pending = [&] { heard += "pending "; },
                                       .save_key = [&](const std::string& key) -> Result<> {
                                         access.token = key;
                                         return {};
                                       }};
  if (kind == Invitation::Owner) {
    admission.confirm_owner = [&](const std::string&) -> Result<> {
      heard += "nonce ";
      return {};
    };
  }
  return open_gateway_link(address, access, admission, nullptr);
}

headless::LinkResult<headless::GatewayLink> TestDevice::link() const {
  headless::MoreRoads more{
      .send_image =
          [device = *this](const headless::ImageRequest& request, const platform::Wake* cancel) {
            return open_image_channel(device.address, device.access, request, cancel);
          },
      .open_tunnel =
          [device = *this]() -> headless::LinkResult<std::shared_ptr<headless::MuxTransport>> {
        return TRY(device.link()).transport;
      }};
  return open_gateway_link(address, access, {}, nullptr, std::move(more));
}

}  // namespace gateway
