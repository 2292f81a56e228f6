// A client's device: comes to a gateway with an invitation first, and then with its key.
//
//   TestDevice device;
//   device.enrol(gateway, Invitation::Shared, Answer::Allow);
//   auto link = device.link();
#pragma once
#include <string>

#include "headless/gateway/gateway_link.h"
#include "peers/gateway/gateway.h"

namespace gateway {

struct TestDevice {
  /// Has itself invited, and answers for itself at the gateway.
  headless::LinkResult<headless::GatewayLink> enrol(Gateway& gateway, Invitation kind,
                                                    Answer answer);
  headless::LinkResult<headless::GatewayLink> link() const {
    return open_gateway_link(address, access, {}, nullptr);
  }

  std::string address;
  headless::GatewayAccess access{.device = {"laptop", "ondrel Corvel", "windows"}};
  /// What it heard while it waited: "pending ", "nonce ".
  std::string heard;
};

}  // namespace gateway
