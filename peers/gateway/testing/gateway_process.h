// The gateway as a process of its own: one that can be killed, or stop without a word. It has one
// device that it knows.
//
//   GatewayProcess gateway(folder, "main");
//   auto link = gateway.device().link();
//   gateway.pause();
//   gateway.start();    // in place of the old one, which is killed
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "peers/gateway/testing/own_port.h"
#include "peers/gateway/testing/test_device.h"
#include "platform/os/child.h"

namespace gateway {

/// The path of the gateway that was built beside this program.
std::string gateway_program();

class GatewayProcess {
 public:
  /// Leads to the brain with this name. Keeps its certificate and keys in the folder.
  GatewayProcess(const std::string& folder, const std::string& instance);

  const TestDevice& device() const { return device_; }

  void start();
  void kill() { child_.reset(); }
  void pause();
  void resume();

 private:
  OwnPort port_;
  TestDevice device_;
  std::vector<std::string> arguments_;
  std::optional<platform::Child> child_;
};

}  // namespace gateway
