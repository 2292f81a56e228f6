#include "peers/gateway/testing/gateway_process.h"

#include <array>
#include <csignal>

#include "base/fatal.h"
#include "platform/os/path.h"
#include "platform/os/program.h"

namespace gateway {

GatewayProcess::GatewayProcess(const std::string& folder, const std::string& instance) {
  auto first = Gateway::start({.folder = folder, .instance = instance}).value();
  (void)device_.enrol(*first, Invitation::Shared, Answer::Allow);  // the key matters, not the link
  std::string port = std::to_string(first->address().port);
  first.reset();
  arguments_ = {"--folder", folder, "--instance", instance,
                "--port",   port,   "--control",  folder + "/control.sock"};
  start();
}

void GatewayProcess::start() {
  child_.reset();
  // It was built beside this program.
  std::string program = platform::program_path().value();
  program = platform::join_path(*platform::parent_path(program), "ondrel-gateway");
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
