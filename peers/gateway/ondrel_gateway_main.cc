// ondrel-gateway [--port PORT] [--instance NAME] [--machine NAME=INSTANCE]... [--no-files]
//                [--captions] [--folder FOLDER] [--owner VERSION] [--control SOCKET]
//
// Lets paired clients through to the brains of this machine, until its standard input ends. Started
// again with the same port and folder it is the same gateway. With --captions it says what goes on
// in each pane, as a language model would. Its orders, one a line:
//
//   invite          prints an invitation for one device
//   invite owner    the same as the owner's, issued over SSH
//   allow, refuse   answers for the device that has waited longest
//   revoke ID       cuts a device off and forgets it
//
// As clients install it, it is a service, which waits for its port, starts the brain whenever
// somebody comes and none runs, ends with SIGTERM and leaves the brain alone:
//
//   ondrel-gateway --instance NAME --config-dir FOLDER run --bind 127.0.0.1 --port PORT
//                  --auto-start-mux --update-mode silent
//
// Installed by a client (ONDREL_MANAGED=1) it installs newer releases when nobody has typed for ten
// minutes, unless its mode of updates is "ask" or "off". ONDREL_UPDATE_MODE comes before the
// argument; for tests, ONDREL_UPDATE_QUIET_TIME has other seconds.
//
// Its owner's requests arrive at the socket, in no newer version than that of --owner. Called in
// another way, it is the program that clients run over SSH:
//
//   ondrel-gateway --corvel-capabilities   tells its version
//   ondrel-gateway owner                   reads a request, asks the gateway that runs, and prints
//                                          the reply; fails without a word where there is none
//
// Its own updates call it with "update" and "unpack" (updates.h).
#include <fmt/format.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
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
#include "peers/gateway/start_mux.h"
#include "peers/gateway/updates.h"
#include "peers/server/version.h"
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

void complain(const base::Error& error) {
  fmt::print(stderr, "ondrel-gateway: {}\n", error.text);
}

std::optional<gateway::Machine> read_machine(std::string_view text) {
  size_t equals = text.rfind('=');
  if (equals == text.npos || equals == 0) return std::nullopt;
  std::string instance(text.substr(equals + 1));
  if (!headless::validate_instance_name(instance)) return std::nullopt;
  return gateway::Machine{std::string(text.substr(0, equals)), std::move(instance)};
}

struct Arguments {
  gateway::Options options;
  bool is_service = false;
  bool starts_mux = false;
  std::string update_mode = "off";
};

std::optional<Arguments> read_arguments(std::span<char*> given) {
  Arguments arguments;
  gateway::Options& options = arguments.options;
  options = {.folder = platform::home_folder() + "/.local/state/ondrel/gateway"};
  struct Flag {
    std::string_view name;
    bool& setting;
    bool value;
  };
  const Flag flags[] = {{"--no-files", options.allows_files, false},
                        {"--captions", options.has_captions, true},
                        {"run", arguments.is_service, true},
                        {"--auto-start-mux", arguments.starts_mux, true}};
  for (size_t i = 0; i < given.size(); ++i) {
    std::string_view name = given[i];
    if (const Flag* flag = std::ranges::find(flags, name, &Flag::name); flag != std::end(flags)) {
      flag->setting = flag->value;
      continue;
    }
    if (++i == given.size()) return std::nullopt;
    std::string value = given[i];
    if (name == "--folder" || name == "--config-dir") {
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
    } else if (name == "--bind") {
      if (value != "127.0.0.1") return std::nullopt;  // there is one address here
    } else if (name == "--update-mode") {
      arguments.update_mode = std::move(value);
    } else if (name == "--machine") {
      auto machine = read_machine(value);
      if (!machine) return std::nullopt;
      options.machines.push_back(*std::move(machine));
    } else {
      return std::nullopt;
    }
  }
  if (auto mode = platform::environment_variable("ONDREL_UPDATE_MODE"))
    arguments.update_mode = *std::move(mode);
  constexpr std::string_view update_modes[] = {"silent", "ask", "off"};
  if (std::ranges::find(update_modes, arguments.update_mode) == std::end(update_modes))
    return std::nullopt;
  if (options.control_socket.empty() && platform::disk().info(gateway::runtime_folder())) {
    options.control_socket =
        gateway::control_socket_path(options.instance.empty() ? "main" : options.instance);
  }
  return arguments;
}

/// Only an installation of a client has an inbox.
std::optional<gateway::Updates> start_updates(const Gateway& gateway,
                                              const gateway::Options& installation,
                                              std::string_view mode) {
  if (mode != "silent" || platform::environment_variable("ONDREL_MANAGED") != "1") return {};
  gateway::Updates::Options options{.instance = installation.instance,
                                    .port = gateway.address().port,
                                    .root = installation.folder + "/..",
                                    .last_input = [&] { return gateway.last_input(); }};
  const std::string other_time =
      platform::environment_variable("ONDREL_UPDATE_QUIET_TIME").value_or("");
  if (auto seconds = base::decimal<uint32_t>(other_time))
    options.quiet_time = std::chrono::seconds(*seconds);
  auto updates = gateway::Updates::start(std::move(options));
  if (updates) return *std::move(updates);
  fmt::print(stderr, "ondrel-gateway: there are no updates: {}\n", updates.error().text);
  return {};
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

/// Anybody on this machine can have the port while the service is started again, and systemd would
/// give up after five tries, all in the first second. So it waits, unless SIGTERM ends it.
base::Result<std::unique_ptr<Gateway>> start_service(const gateway::Options& options,
                                                     const sigset_t& sigterm) {
  constexpr timespec pause{.tv_sec = 0, .tv_nsec = 200'000'000};
  for (bool is_first = true;; is_first = false) {
    auto gateway = Gateway::start(options);
    if (gateway || gateway.error().number != EADDRINUSE) return gateway;
    if (is_first)
      fmt::print(stderr, "ondrel-gateway: port {} is taken; waiting for it\n", options.port);
    if (sigtimedwait(&sigterm, nullptr, &pause) == SIGTERM) std::exit(0);
  }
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
  auto revoked = gateway.revoke(id);
  if (!revoked) return complain(revoked.error());
  tell("{} {}", id, *revoked ? "was cut off" : "has no key");
}

}  // namespace

int main(int argc, char** argv) {
  const std::string_view first = argc > 1 ? argv[1] : "";
  if (first == "update") return gateway::run_update({argv + 2, argv + argc});
  platform::set_up_process();
  if (first == "unpack" && argc == 4) return gateway::unpack_release(argv[2], argv[3]);
  const std::string_view order = argc == 2 ? first : "";
  if (order == "owner") return ask_as_owner();
  if (order == "--corvel-capabilities") {
    tell("ondrel-managed-v1 {}", server::version());
    return 0;
  }
  auto arguments = read_arguments({argv + 1, argv + argc});
  if (!arguments) {
    fmt::print(
        stderr,
        "usage: ondrel-gateway [--port PORT] [--instance NAME] [--machine NAME=INSTANCE]...\n"
        "                      [--no-files] [--captions] [--folder FOLDER] [--owner VERSION]\n"
        "                      [--control SOCKET]\n"
        "       ondrel-gateway owner | --corvel-capabilities\n");
    return 2;
  }
  gateway::Options& options = arguments->options;
  if (arguments->starts_mux) {
    options.start_mux = [instance = options.instance] {
      if (auto started = gateway::start_mux(instance); !started) complain(started.error());
    };
    // Before the owner can ask: whoever waits for a healthy start takes the first answer.
    options.start_mux();
  }
  sigset_t end{};
  sigaddset(&end, SIGTERM);
  if (arguments->is_service) pthread_sigmask(SIG_BLOCK, &end, nullptr);  // for all threads to come
  options.on_ask = [](const gateway::AskedDevice& device) {
    tell("{} ({}, {}) asks to be let in: allow or refuse?", device.id, device.name,
         device.platform);
  };
  auto gateway = arguments->is_service ? start_service(options, end) : Gateway::start(options);
  if (!gateway) {
    complain(gateway.error());
    return 1;
  }
  tell("the gateway listens at {}, its certificate is {}", (*gateway)->address().text(),
       (*gateway)->fingerprint());
  if (arguments->is_service) {
    const auto updates = start_updates(**gateway, options, arguments->update_mode);
    int signal = 0;
    sigwait(&end, &signal);
    return 0;
  }
  for (std::string order; std::getline(std::cin, order);) obey(**gateway, order);
}
