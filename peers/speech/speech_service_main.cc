// speech-service --folder FOLDER [--port PORT]
//
// Turns speech into text for clients on this machine, until its standard input ends. In the folder
// it writes the certificate that vouches for it (root.pem) and what it heard last (heard.raw: mono,
// 16 bits, 16,000 a second). Its orders, one a line:
//
//   text WORDS...   what it understands from now on
//   json MESSAGE    says this to all clients
//   silence         says nothing any more
//   speak           does again
//   hang up         cuts all clients off
#include <fmt/format.h>

#include <iostream>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/decimal.h"
#include "peers/speech/service.h"
#include "platform/os/atomic_write.h"
#include "platform/os/process_setup.h"

namespace {

struct Arguments {
  std::string folder;
  uint16_t port = 0;
};

std::optional<Arguments> read_arguments(std::span<char*> given) {
  Arguments arguments;
  for (size_t i = 0; i + 1 < given.size(); i += 2) {
    std::string_view name = given[i];
    if (name == "--folder") {
      arguments.folder = given[i + 1];
    } else if (auto port = base::decimal<uint16_t>(given[i + 1]); port && name == "--port") {
      arguments.port = *port;
    } else {
      return std::nullopt;
    }
  }
  if (given.size() % 2 != 0 || arguments.folder.empty()) return std::nullopt;
  return arguments;
}

void obey(speech::Service& service, std::string_view order) {
  constexpr std::string_view text = "text ";
  constexpr std::string_view json = "json ";
  if (order.starts_with(text)) return service.understand(std::string(order.substr(text.size())));
  if (order.starts_with(json)) return service.say(std::string(order.substr(json.size())));
  if (order == "silence") return service.keep_silent(true);
  if (order == "speak") return service.keep_silent(false);
  if (order == "hang up") return service.hang_up();
  fmt::print("orders are: text WORDS, json MESSAGE, silence, speak, hang up\n");
  std::fflush(stdout);
}

int fail(std::string_view why) {
  fmt::print(stderr, "speech-service: {}\n", why);
  return 1;
}

}  // namespace

int main(int argc, char** argv) {
  platform::set_up_process();
  auto arguments = read_arguments({argv + 1, argv + argc});
  if (!arguments) {
    fmt::print(stderr, "usage: speech-service --folder FOLDER [--port PORT]\n");
    return 2;
  }
  auto service = speech::Service::start(
      {.port = arguments->port, .sound_file = arguments->folder + "/heard.raw"});
  if (!service) return fail(service.error().text);
  if (auto kept = platform::write_atomic(arguments->folder + "/root.pem", (*service)->root());
      !kept)
    return fail(kept.error().text);
  fmt::print("the speech service listens at localhost:{}\n", (*service)->port());
  std::fflush(stdout);
  for (std::string order; std::getline(std::cin, order);) obey(**service, order);
}
