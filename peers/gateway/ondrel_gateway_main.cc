// ondrel-gateway [--port PORT] [--instance NAME] [--machine NAME=INSTANCE]... [--no-files]
//                [--folder FOLDER] [--owner VERSION] [--control SOCKET]
//
// Lets paired clients through to the brains of this machine, until its standard input ends. Started
// again with the same port and folder it is the same gateway. Its orders, one a line:
//
//   invite          prints an invitation for one device
//   invite owner    the same as the owner's, issued over SSH
//   allow, refuse   answers for the device that has waited longest
//   revoke ID       cuts a device off and forgets it
//
// Its owner's requests arrive at the socket, in no newer version than that of --owner. Called in
// another way, it is the program that clients run over SSH:
//
//   ondrel-gateway --corvel-capabilities   tells its version
//   ondrel-gateway owner                   reads a request, asks the gateway that runs, and prints
//                                          the reply; fails without a word where there is none
#include <fmt/format.h>

#include <iostream>
#include <iterator>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/decimal.h"
#include "headless/mux/local_mux.h"
#include "peers/gateway/control_socket.h"
#include "peers/gateway/gateway.h"
#include "peers/gateway/version.h"
#include "platform/os/disk.h"
#include "platform/os/environment.h"
#include "platform/os/process_setup.h"

namespace {

using gateway::Answer;
using gateway::Gateway;
using gateway::Invitation;

template <class... Args>
void tell(fmt::format_string<Args...> format, Args&&... args) {
  fmt::print("{}\n", fmt::format(format, std::forward<Args>(args)...));
  std::fflush(stdout);
}

std::optional<gateway::Machine> read_machine(std::string_view text) {
  size_t equals = text.rfind('=');
  if (equals == text.npos || equals == 0) return std::nullopt;
  std::string instance(text.substr(equals + 1));
  if (!headless::validate_instance_name(instance)) return std::nullopt;
  return gateway::Machine{std::string(text.substr(0, equals)), std::move(instance)};
}

std::optional<gateway::Options> read_arguments(std::span<char*> given) {
  gateway::Options options{.folder = platform::home_folder() + "/.local/state/ondrel/gateway"};
  for (size_t i = 0; i < given.size(); ++i) {
    std::string_view name = given[i];
    if (name == "--no-files") {
      options.allows_files = false;
      continue;
    }
    if (++i == given.size()) return std::nullopt;
    std::string value = given[i];
    if (name == "--folder") {
      options.folder = std::move(value);
    } else if (name == "--instance") {
      options.instance = std::move(value);
    } else if (name == "--control") {
      options.control_socket = std::move(value);
    } else if (name == "--owner") {
      auto newest = base::decimal<uint32_t>(value);
      if (!newest) return std::nullopt;
      options.owner_protocol = *newest;
    } else if (name == "--port") {
      auto port = base::decimal<uint16_t>(value);
      if (!port) return std::nullopt;
      options.port = *port;
    } else if (name == "--machine") {
      auto machine = read_machine(value);
      if (!machine) return std::nullopt;
      options.machines.push_back(*std::move(machine));
    } else {
      return std::nullopt;
    }
  }
  if (options.control_socket.empty() && platform::disk().info(gateway::runtime_folder())) {
    options.control_socket =
        gateway::control_socket_path(options.instance.empty() ? "main" : options.instance);
  }
  return options;
}

/// Carries one request of the owner to the gateway that runs.
int ask_as_owner() {
  std::string request(std::istreambuf_iterator<char>(std::cin), {});
  auto parsed = json::parse(request);
  const std::string* instance = parsed ? parsed->find_string("instance") : nullptr;
  if (!instance || !headless::validate_instance_name(*instance)) return 1;
  auto reply = gateway::ask_gateway(gateway::control_socket_path(*instance), request);
  if (!reply || reply->empty()) return 1;
  fmt::print("{}", *reply);
  return 0;
}

void invite(Gateway& gateway, Invitation kind) {
  auto reply = gateway.invite(kind);
  tell("{}", reply ? *reply : reply.error().text);
}

void answer(Gateway& gateway, Answer answer) {
  auto device = gateway.answer(answer);
  if (!device) return tell("nobody waits");
  tell("{} was {}", device->id, answer == Answer::Allow ? "let in" : "refused");
}

void obey(Gateway& gateway, std::string_view order) {
  constexpr std::string_view revoke = "revoke ";
  if (order == "invite") return invite(gateway, Invitation::Shared);
  if (order == "invite owner") return invite(gateway, Invitation::Owner);
  if (order == "allow") return answer(gateway, Answer::Allow);
  if (order == "refuse") return answer(gateway, Answer::Refuse);
  if (!order.starts_with(revoke))
    return tell("orders are: invite, invite owner, allow, refuse, revoke ID");
  std::string_view id = order.substr(revoke.size());
  tell("{} {}", id, gateway.revoke(id) ? "was cut off" : "has no key");
}

}  // namespace

int main(int argc, char** argv) {
  platform::set_up_process();
  const std::string_view order = argc == 2 ? argv[1] : "";
  if (order == "owner") return ask_as_owner();
  if (order == "--corvel-capabilities") {
    tell("ondrel-managed-v1 {}", gateway::version);
    return 0;
  }
  auto options = read_arguments({argv + 1, argv + argc});
  if (!options) {
    fmt::print(
        stderr,
        "usage: ondrel-gateway [--port PORT] [--instance NAME] [--machine NAME=INSTANCE]...\n"
        "                      [--no-files] [--folder FOLDER] [--owner VERSION] [--control "
        "SOCKET]\n"
        "       ondrel-gateway owner | --corvel-capabilities\n");
    return 2;
  }
  options->on_ask = [](const gateway::AskedDevice& device) {
    tell("{} ({}, {}) asks to be let in: allow or refuse?", device.id, device.name,
         device.platform);
  };
  auto gateway = Gateway::start(*std::move(options));
  if (!gateway) {
    fmt::print(stderr, "ondrel-gateway: {}\n", gateway.error().text);
    return 1;
  }
  tell("the gateway listens at {}, its certificate is {}", (*gateway)->address().text(),
       (*gateway)->fingerprint());
  for (std::string order; std::getline(std::cin, order);) obey(**gateway, order);
}
