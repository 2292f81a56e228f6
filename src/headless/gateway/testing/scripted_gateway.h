// A gateway that says what a test has it say, to one client.
//
//   ScriptedGateway gateway({.talk = say({R"({"t":"refused"})"})});
//   auto link = open_gateway_link(gateway.address(), gateway.access(), {}, nullptr);
//   EXPECT_EQ(gateway.heard().front(), R"({"t":"hello",...)");
//
// peers/gateway is one that does the work.
#pragma once
#include <functional>
#include <future>
#include <string>
#include <vector>

#include "headless/gateway/gateway_link.h"
#include "platform/web/testing/connected_pair.h"

namespace headless {

class ScriptedGateway {
 public:
  using Talk = std::function<void(platform::WebSocket&)>;
  struct Script {
    /// What it answers the upgrade with; empty repeats the offered protocol.
    platform::HttpFields answer;
    /// Begins after the greeting.
    Talk talk = [](platform::WebSocket&) {};
  };

  explicit ScriptedGateway(Script script);
  ~ScriptedGateway();

  std::string address() const;
  /// What a client needs to be let in; its token is "token".
  GatewayAccess access() const;

  // Both wait until the client is gone.
  /// The fields of its request; none when it hung up before.
  const platform::HttpFields& asked();
  /// All messages that came outside of the talk, the greeting first.
  const std::vector<std::string>& heard();

 private:
  void serve(const Script& script);
  void wait();

  platform::Listener listener_;
  platform::HttpFields asked_;
  std::vector<std::string> heard_;
  std::future<void> serving_;
};

/// Sends these messages: as text where they begin with "{", else as bytes.
ScriptedGateway::Talk say(std::vector<std::string> messages);

}  // namespace headless
