// What client and gateway tell each other before a link is live: JSON texts, one a message.
#pragma once
#include <string_view>
#include <utility>

#include "base/json/record.h"
#include "headless/gateway/dial.h"

namespace headless {

/// Tells that something came that makes no sense here.
std::unexpected<GatewayLinkError> refuse_handshake();

LinkResult<> send_greeting(DialedGateway& gateway, const json::Value& greeting);

LinkResult<platform::WebSocket::Message> receive_message(DialedGateway& gateway);

/// `Reply` is one of the gateway's enumerations, see records/gateway.h.
template <class Reply>
LinkResult<Reply> receive_reply(DialedGateway& gateway) {
  platform::WebSocket::Message message = TRY(receive_message(gateway));
  if (message.kind != platform::WebSocket::Text) return refuse_handshake();
  auto reply = json::from_text<Reply>(message.bytes);
  if (!reply) return refuse_handshake();
  TRY(gateway.deadline.check());
  return *std::move(reply);
}

}  // namespace headless
