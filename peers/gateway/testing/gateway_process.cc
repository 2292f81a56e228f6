#include "peers/gateway/testing/gateway_process.h"

#include <array>
#include <csignal>

#include "base/fatal.h"
#include "platform/os/path.h"
#include "platform/os/program.h"

namespace gateway {

std::string gateway_program() {
  const std::string self = platform::program_path().value();
  return platform::join_path(*platform::parent_path(self), "ondrel-gateway");
}

GatewayProcess::GatewayProcess(const std::string& folder, const std::string& instance) {
  auto first =
      Gateway::start({.folder = folder, .port = port_.number(), .instance = instance}).value();
  (void)device_.enrol(*first, Invitation::Shared, Answer::Allow);  // the key matters, not the link
  first.reset();
  arguments_ = {"--folder",   folder,
                "--instance", instance,
                "--port",     std::to_string(port_.number()),
                "--control",  folder + "/control.sock"};
  start();
}

void GatewayProcess::start() {
  child_.reset();
  const std::string program = gateway_program();
  auto child = platform::start_child({.program = program,
                                      .arguments = arguments_,
                                      .input = platform::Stream::Pipe,
                                      .output = platform::Stream::Pipe,
                                      .error = platform::Stream::Inherited});
  if (!child) base::fatal("{}: {}", program, child.error().text);
  std::array<char, 1024> greeting;
  if (child->output->read(greeting).value_or(0) == 0) base::fatal("the gateway did not start");
  child_ = *std::move(child);
}

void GatewayProcess::pause() {
  ::kill(child_->id(), SIGSTOP);
}

void GatewayProcess::resume() {
  ::kill(child_->id(), SIGCONT);
}

}  // namespace gateway
