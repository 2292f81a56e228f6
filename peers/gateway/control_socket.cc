/*
 * Carries one text request and one reply over each Unix socket connection, where the end of
 * sending marks the end of a text. ControlSocket::open() starts a thread that accepts a
 * connection, reads the request, calls the answer and writes the reply before it takes the next.
 * ask_gateway() is the other side: it writes, shuts down its sending half, without which the
 * gateway would go on reading, and then reads the reply. The Wake ends the thread, so the
 * destructor sets it before it joins.
 */
#include "peers/gateway/control_socket.h"

#include <unistd.h>

#include <array>

#include "platform/os/disk.h"
#include "platform/os/network.h"
#include "platform/web/patience.h"

namespace gateway {

using base::Result;
using platform::Patience;
using platform::Socket;
using platform::Want;

namespace {

constexpr std::chrono::seconds request_time{10};
constexpr size_t longest_request = 4 << 20;

Result<std::string> read_to_end(const Socket& socket, const Patience& patience) {
  std::string text;
  std::array<char, 16384> buffer;
  while (true) {
    TRY(platform::await(socket.descriptor(), Want::Read, patience));
    size_t count = TRY(socket.read(buffer));
    if (count == 0) return text;
    text.append(buffer.data(), count);
    // Looked at after the append: exactly 4 MiB still passes, and the text can exceed that by one
    // buffer at most.
    if (text.size() > longest_request) return base::fail(base::ErrorKind::TooLarge, "too long");
  }
}

Result<> write_whole(const Socket& socket, std::string_view text, const Patience& patience) {
  // A blocking write could outlast the patience when the other side stops reading. This way a
  // write takes what fits and await() does the waiting.
  TRY(socket.set_blocking(false));
  while (!text.empty()) {
    TRY(platform::await(socket.descriptor(), Want::Write, patience));
    text.remove_prefix(TRY(socket.write(text)));
  }
  return socket.set_blocking(true);
}

Result<> serve(const Socket& socket, const ControlSocket::Answer& answer,
               const platform::Wake& stop) {
  const auto now = [] { return base::Instant::clock::now(); };
  if (TRY(socket.peer_user()) != getuid()) return {};
  std::string request = TRY(read_to_end(socket, {now() + request_time, &stop}));
  if (request.empty()) return {};  // somebody only looked who is here
  return write_whole(socket, answer(request).value_or(""), {now() + request_time, &stop});
}

}  // namespace

std::string runtime_folder() {
  return "/run/user/" + std::to_string(getuid());
}

std::string control_socket_path(const std::string& instance) {
  return runtime_folder() + "/ondrel-gateway/" + instance + "/control.sock";
}

Result<std::string> ask_gateway(const std::string& socket, std::string_view request) {
  auto deadline = base::Instant::clock::now() + request_time;
  Socket gateway = TRY(platform::network().connect(socket, deadline));
  TRY(write_whole(gateway, request, {deadline}));
  gateway.shut_down(Socket::Ways::Sending);
  return read_to_end(gateway, {});
}

Result<ControlSocket> ControlSocket::open(const std::string& path, Answer answer) {
  TRY(platform::create_folders(path.substr(0, path.rfind('/'))));
  (void)platform::disk().remove(path);  // listening fails if something is still there
  auto listener = TRY(platform::network().listen(path));
  ControlSocket control(path, TRY(platform::Wake::create()));
  // `stop` refers to the Wake on the heap, not to `control`, which moves on to the caller while
  // the thread runs.
  auto run = [listener = std::move(listener), answer = std::move(answer), &stop = *control.stop_] {
    while (platform::wait_for(listener.descriptor(), Want::Read, {}, &stop) ==
           platform::Waited::Ready) {
      // Whoever breaks off learns of it by the missing reply.
      if (auto socket = listener.accept_if_there_is_room(stop)) (void)serve(*socket, answer, stop);
    }
  };
  control.thread_ = TRY(base::Thread::start("gateway-owner", std::move(run)));
  return control;
}

ControlSocket::~ControlSocket() {
  // A ControlSocket that was moved from has no Wake left; its thread and path belong to the new
  // object.
  if (!stop_) return;
  stop_->set();
  thread_.join();
  (void)platform::disk().remove(path_);
}

}  // namespace gateway
