#include "headless/gateway/greeting.h"

namespace headless {

using platform::WebSocket;

std::unexpected<GatewayLinkError> refuse_handshake() {
  return std::unexpected(GatewayLinkError{"invalid Corvel gateway handshake"});
}

LinkResult<> send_greeting(DialedGateway& gateway, const json::Value& greeting) {
  auto sent =
      gateway.socket.send(WebSocket::Text, json::write(greeting), gateway.deadline.patience());
  if (sent) return {};
  return std::unexpected(
      gateway.deadline.explain(sent.error(), {"could not send the Corvel greeting", true}));
}

LinkResult<WebSocket::Message> receive_message(DialedGateway& gateway) {
  auto message = gateway.socket.receive(gateway.deadline.patience());
  if (message) return *std::move(message);
  const base::ErrorKind kind = message.error().kind;
  if (kind == base::ErrorKind::InvalidData || kind == base::ErrorKind::TooLarge)
    return refuse_handshake();
  return std::unexpected(
      gateway.deadline.explain(message.error(), {"Corvel gateway connection closed", true}));
}

}  // namespace headless
