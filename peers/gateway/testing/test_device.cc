/*
 * Pairs a test device with a gateway in the same process, playing both the client that asks and
 * the person who answers, and keeps the key for later links.
 */
#include "peers/gateway/testing/test_device.h"

#include <chrono>
#include <future>

#include "headless/records/invitation.h"

namespace gateway {

using base::Result;

headless::LinkResult<headless::GatewayLink> TestDevice::enrol(Gateway& gateway, Invitation kind,
                                                              Answer answer) {
  auto invitation = headless::parse_pairing_text(gateway.invite(kind).value()).value();
  address = invitation.dial;
  access.pin = invitation.fingerprint;
  access.token = invitation.token;
  // The answer has to come while open_gateway_link below is under way, hence the thread. The
  // future's destructor waits for it, so the references it captured stay valid.
  auto answered = std::async(std::launch::async,
                             [&] { return gateway.answer(answer, std::chrono::seconds(20)); });
  headless::GatewayAdmission admission{.pending = [&] { heard += "pending "; },
                                       .save_key = [&](const std::string& key) -> Result<> {
                                         // The key takes the place of the invitation's token, so
                                         // link() comes with it from now on.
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

}  // namespace gateway
