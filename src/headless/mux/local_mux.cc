/*
 * Finds the brain of this machine and connects to it. An instance name, given by the caller or
 * taken from the environment, is checked and made into a pipe name that contains the user's SID.
 * connect_local_mux() opens that pipe, and socket_transport() wraps a socket for a connection. A
 * bad name is reported before any pipe is tried.
 */
#include "headless/mux/local_mux.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/utf8.h"
#include "platform/os/environment.h"
#include "platform/os/local_brain.h"
#include "platform/os/wait.h"

namespace headless {
namespace {

constexpr std::string_view pipe_folder = R"(\\.\pipe\)";

bool is_name_character(char c) {
  return base::is_ascii_letter_or_digit(c) || c == '_' || c == '.' || c == '-';
}

bool is_current(std::string_view name) {
  return std::ranges::equal(name, std::string_view("current"), {}, base::ascii_lower);
}

class SocketTransport : public MuxTransport {
 public:
  SocketTransport(platform::Socket socket, std::shared_ptr<AttachmentStore> side)
      : socket_(std::move(socket)), side_(std::move(side)) {}

  std::shared_ptr<AttachmentStore> side_handle() override { return side_; }
  base::Result<size_t> read(std::span<char> buffer) override {
    // A read that waits by itself also wakes whenever the brain has read what was written.
    (void)wait_for(socket_.descriptor(), platform::Want::Read);
    // The outcome of the wait is ignored, since the read itself reports what is wrong.
    return socket_.read(buffer);
  }
  base::Result<> write_all(std::string_view bytes) override { return socket_.write_all(bytes); }
  bool takes_at_once() const override {
    // A deadline at the clock's epoch is long past, so this looks without waiting. A failed look
    // counts as not ready.
    auto look = wait_for(socket_.descriptor(), platform::Want::Write, base::Instant{});
    return look && *look == platform::Waited::Ready;
  }
  // The socket object lives on until the transport is destroyed, so a read in another thread keeps
  // what it works on.
  void close() override { socket_.shut_down(); }

 private:
  platform::Socket socket_;
  std::shared_ptr<AttachmentStore> side_;
};

}  // namespace

base::Result<> validate_instance_name(std::string_view name) {
  // Comes first because this name would pass the checks below.
  if (is_current(name)) {
    return base::fail(base::ErrorKind::InvalidData,
                      fmt::format("`{}` is not an instance name: `current` is where the serving "
                                  "build is linked, in any case",
                                  name));
  }
  // The test for an empty name must precede front() and back(), which need a character.
  bool good = !name.empty() && name.size() <= 48 && std::ranges::all_of(name, is_name_character) &&
              name.front() != '.' && name.front() != '-' && name.back() != '.';
  if (good) return {};
  return base::fail(base::ErrorKind::InvalidData,
                    fmt::format("`{}` is not an instance name: use 1 to 48 letters, digits, `_`, "
                                "`.` or `-`, not starting with `.` or `-`, nor ending with `.`",
                                name));
}

base::Result<std::string> mux_instance_name() {
  std::optional<std::string> name = platform::environment_variable("ONDREL_MUX_INSTANCE");
  // An unset, empty or garbled variable means "main", but a readable bad name such as "../etc" is
  // an error in the next step.
  if (!name || name->empty() || !base::is_valid_utf8(*name)) name = "main";
  TRY(validate_instance_name(*name));
  return *std::move(name);
}

base::Result<LocalMuxPipe> local_mux_pipe_name(std::optional<std::string_view> instance) {
  LocalMuxPipe pipe;
  // With a name from the caller the environment isn't read, so a bad variable does no harm.
  if (instance && !instance->empty()) {
    TRY(validate_instance_name(*instance));
    pipe.instance = *instance;
  } else {
    pipe.instance = TRY(mux_instance_name());
  }
  // The instance "test" gives "ondrel-mux.test." and the SID behind the folder, so the pipes of
  // two users differ in name.
  pipe.name = fmt::format("{}ondrel-mux.{}.{}", pipe_folder, pipe.instance, platform::user_sid());
  return pipe;
}

base::Result<LocalMuxSocket> connect_local_mux(std::optional<std::string_view> instance) {
  LocalMuxPipe pipe = TRY(local_mux_pipe_name(instance));
  // The folder is cut off again, as the name is passed without it.
  auto socket =
      platform::connect_named_pipe(std::string_view(pipe.name).substr(pipe_folder.size()));
  if (!socket) {
    // Kind and number of the error are kept for the caller; the text gains the instance.
    return base::fail(
        socket.error().kind,
        fmt::format("local mux '{}' is not running: {}", pipe.instance, socket.error().text),
        socket.error().number);
  }
  return LocalMuxSocket{std::move(pipe.instance), *std::move(socket)};
}

std::shared_ptr<MuxTransport> socket_transport(platform::Socket socket,
                                               std::shared_ptr<AttachmentStore> side) {
  return std::make_shared<SocketTransport>(std::move(socket), std::move(side));
}

}  // namespace headless
