/*
 * Opens a way to a gateway through `ssh`: one end of a loopback connection is handed to the
 * program and the other is kept for the caller. After the checks come the command, the pair of
 * sockets, the process and then a thread that reads its error text. All that must outlive the call
 * sits in a State on the heap, so the thread's pointer to it stays good when the SshTunnel moves.
 * failure() looks at the diagnosis once both the reader and the process have ended.
 */
#include "corvel/ssh/tunnel.h"

#include <utility>

#include "base/result.h"
#include "platform/os/network.h"
#include "platform/os/pipe_reader.h"

namespace corvel {

using base::ErrorKind;
using base::refuse;
using base::Result;
using platform::Socket;
using platform::SocketAddress;
using platform::Want;

namespace {

// ---- The two ends that `ssh` stands between ----

struct SocketPair {
  Socket ours;
  Socket theirs;
};

/// An ordinary connection, because whoever speaks to a gateway asks for the other side's address.
Result<SocketPair> connect_pair(base::Instant deadline) {
  // With no port given, the system picks a free one.
  constexpr SocketAddress any_port{.ip = {127, 0, 0, 1}};
  platform::Listener listener = TRY(platform::network().listen(any_port));
  Socket ours = TRY(platform::network().connect(TRY(listener.address()), deadline));
  // One thread can do both ends: the system completes the connection in the listener's queue, and
  // this takes it out.
  Socket theirs = TRY(listener.accept());
  // Somebody else on this machine may have been faster.
  if (TRY(theirs.peer_address()) != TRY(ours.local_address()))
    return base::fail(ErrorKind::AccessDenied, "somebody else has connected");
  // Small writes leave at once instead of waiting to be gathered into larger packets.
  TRY(ours.set_no_delay());
  TRY(theirs.set_no_delay());
  return SocketPair{std::move(ours), std::move(theirs)};
}

bool is_gateway_address(const SocketAddress& address) {
  return address.is_loopback() && address.port != 0 && address.scope == 0;
}

}  // namespace

// The order of the members matters, since they die in reverse: the reader goes before the
// diagnosis it writes to, and the folder goes after the `ssh` that reads its files.
struct SshTunnel::State {
  State(SshCommand command, platform::Child child, Socket socket)
      : folder(std::move(command.folder)), child(std::move(child)), socket(std::move(socket)) {}

  std::optional<platform::TemporaryFolder> folder;
  platform::Child child;
  std::optional<Socket> socket;
  SshDiagnosis diagnosis;  // the reader's, until that has finished
  std::optional<platform::PipeReader> errors;
};

SshTunnel::SshTunnel(std::unique_ptr<State> state) : state_(std::move(state)) {}
// Defaulted here because unique_ptr needs the whole State to destroy it, and the header only
// declares that.
SshTunnel::SshTunnel(SshTunnel&&) noexcept = default;
SshTunnel& SshTunnel::operator=(SshTunnel&&) noexcept = default;
SshTunnel::~SshTunnel() = default;

Result<SshTunnel> open_ssh_gateway_tunnel(const OpenSshClient& client, const SshTarget& target,
                                          const HostKey& key, const SocketAddress& gateway,
                                          const SshDeadline& deadline) {
  TRY(deadline.check());
  if (!is_gateway_address(gateway)) return refuse("Недопустимый адрес шлюза SSH");
  SshCommand command = TRY(build_key_only_command(client, target, key, gateway));
  // This process's copy of `theirs` dies with the pair when the function returns. From then on
  // `ssh` holds that end, so the connection closes when it ends.
  auto pair = connect_pair(deadline.deadline);
  if (!pair) return refuse("Не удалось создать закрытую пару потоков SSH");

  // `ssh` itself carries the bytes: there is nobody in between.
  command.command.joined = &pair->theirs.descriptor();
  command.command.error = platform::Stream::Pipe;
  auto child = platform::start_child(command.command);
  if (!child) return refuse("Не удалось запустить системный OpenSSH");

  auto state = std::make_unique<SshTunnel::State>(std::move(command), *std::move(child),
                                                  std::move(pair->ours));
  auto errors = platform::PipeReader::start("corvel-ssh-io", *std::move(state->child.error),
                                            [state = state.get()](std::string_view bytes) {
                                              // Always asks for more, so `ssh` can't get stuck on
                                              // a full error pipe however much it writes.
                                              state->diagnosis.read(bytes);
                                              return true;
                                            });
  if (!errors) return refuse("Не удалось запустить поток SSH");
  state->errors = *std::move(errors);
  return SshTunnel(std::move(state));
}

Socket SshTunnel::take_socket() {
  // Leaves the optional empty: the caller now owns the socket alone, and closing it closes the
  // connection.
  return *std::exchange(state_->socket, std::nullopt);
}

void SshTunnel::drop_files() {
  state_->folder.reset();
}

std::optional<SshFailure> SshTunnel::failure(std::chrono::milliseconds patience) {
  // One point in time for both waits, so the patience covers them together: if the first takes 70
  // ms of 100, the second has 30.
  base::Instant deadline = base::Instant::clock::now() + patience;
  auto has_ended = [&](const platform::Descriptor& signal) {
    return platform::wait_for(signal, Want::Read, deadline) == platform::Waited::Ready;
  };
  auto ended = state_->child.end_signal();
  // The error text may be read to its end before the process is gone, so both are awaited. While
  // either still lasts there is no answer yet, and a later call may get one.
  if (!has_ended(state_->errors->end_signal()) || !ended || !has_ended(*ended)) return std::nullopt;
  (void)state_->errors->finish();
  // A server may greet with any words: only those of a client that has failed count.
  if (state_->child.exit_code() == 0) return std::nullopt;
  return state_->diagnosis.failure();
}

}  // namespace corvel
