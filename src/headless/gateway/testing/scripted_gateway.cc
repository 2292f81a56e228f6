/*
 * Runs a TLS WebSocket server for one client on a loopback port, in an async task. serve() goes
 * through accept, TLS, upgrade, greeting and talk in that order and returns at the first failure.
 * The task alone fills asked_ and heard_ while it runs, so their getters join it through wait()
 * before they hand out a reference.
 */
#include "headless/gateway/testing/scripted_gateway.h"

#include <utility>

#include "platform/os/network.h"

namespace headless {

using platform::test_patience;
using platform::WebSocket;

// The port listens before the task starts, so address() can be used at once. serving_ is the last
// member declared, hence the fields that serve() writes exist before it runs.
ScriptedGateway::ScriptedGateway(Script script)
    : listener_(platform::network().listen({.ip = {127, 0, 0, 1}}).value()),
      serving_(
          std::async(std::launch::async, [this, script = std::move(script)] { serve(script); })) {}

ScriptedGateway::~ScriptedGateway() {
  wait();
}

void ScriptedGateway::wait() {
  // get() leaves the future invalid, so the getters and the destructor may each come here again.
  if (serving_.valid()) serving_.get();
}

std::string ScriptedGateway::address() const {
  return listener_.address()->text();
}

GatewayAccess ScriptedGateway::access() const {
  return {platform::test_fingerprint(), "token", {"id", "name", "windows"}};
}

const platform::HttpFields& ScriptedGateway::asked() {
  wait();
  return asked_;
}

const std::vector<std::string>& ScriptedGateway::heard() {
  wait();
  return heard_;
}

void ScriptedGateway::serve(const Script& script) {
  (void)await(listener_.descriptor(), platform::Want::Read, test_patience());
  auto caller = listener_.accept();
  if (!caller) return;
  auto stream =
      platform::TlsStream::accept(*std::move(caller), platform::test_identity(), test_patience());
  if (!stream) return;
  auto offer = receive_upgrade(*std::move(stream), test_patience());
  if (!offer) return;
  asked_ = offer->fields;
  platform::HttpFields answer = script.answer;
  if (answer.empty()) {
    answer.emplace_back("Sec-WebSocket-Protocol",
                        asked_.only("Sec-WebSocket-Protocol").value_or(""));
  }
  auto socket = std::move(*offer).accept(answer, test_patience());
  if (!socket) return;
  for (bool has_greeted = false;; has_greeted = true) {
    auto message = socket->receive(test_patience());
    if (!message) return;
    heard_.push_back(std::move(message->bytes));
    // Runs once, on this same thread: what the client sends meanwhile is recorded only after the
    // talk, unless the talk reads it itself.
    if (!has_greeted) script.talk(*socket);
  }
}

ScriptedGateway::Talk say(std::vector<std::string> messages) {
  return [messages = std::move(messages)](WebSocket& socket) {
    for (const std::string& message : messages) {
      auto kind = message.starts_with('{') ? WebSocket::Text : WebSocket::Binary;
      if (!socket.send(kind, message, test_patience())) return;  // the client has heard enough
    }
  };
}

}  // namespace headless
