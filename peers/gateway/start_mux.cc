#include "peers/gateway/start_mux.h"

#include <sys/socket.h>

#include <chrono>
#include <csignal>
#include <filesystem>

#include "headless/mux/connection.h"
#include "headless/mux/local_mux.h"
#include "platform/os/child.h"
#include "platform/os/path.h"
#include "platform/os/program.h"
#include "platform/os/wait.h"

namespace gateway {

using base::Result;

static bool has_no_terminals(headless::MuxConnection& mux) {
  auto reply = mux.request("session.subscribe", json::Object{}, std::chrono::seconds(5));
  const json::Value* session = reply ? reply->find("snapshot") : nullptr;
  const json::Value* panes = session ? session->find("panes") : nullptr;
  return panes && panes->array() && panes->array()->empty();
}

static void end_other_mux(const std::string& instance, const std::string& own_program) {
  auto found = headless::connect_local_mux(instance);
  if (!found) return;
  ucred peer{};
  socklen_t length = sizeof peer;
  const int socket = found->socket.descriptor().number();
  if (getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &length) != 0 || peer.pid <= 0) return;
  std::error_code error;
  const std::string its_program = "/proc/" + std::to_string(peer.pid) + "/exe";
  if (std::filesystem::equivalent(its_program, own_program, error) || error) return;
  auto mux = headless::MuxConnection::connect(headless::socket_transport(std::move(found->socket)),
                                              mux_proto::ClientHello::create(found->instance), {});
  if (!mux || !has_no_terminals(**mux)) return;
  kill(peer.pid, SIGTERM);
  (*mux)->wait_lost(std::chrono::seconds(10));
}

Result<> start_mux(const std::string& instance) {
  const std::string self = TRY(platform::program_path());
  const std::string program = platform::join_path(*platform::parent_path(self), "ondrel-mux");
  end_other_mux(instance, program);
  auto mux = platform::start_child({.program = program,
                                    .arguments = {"--instance", instance, "--background"},
                                    .error = platform::Stream::Inherited});
  if (!mux) return base::explain(program, mux.error());
  constexpr std::chrono::seconds patience{10};  // as clients have
  TRY(wait_for(TRY(mux->end_signal()), platform::Want::Read,
               base::Instant::clock::now() + patience));
  if (TRY(mux->exit_code()) == 0) return {};
  return base::fail(base::ErrorKind::Other, "the mux doesn't start");
}

}  // namespace gateway
