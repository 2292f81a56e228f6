// One run of an SSH program: a request goes in, a reply comes out.
//
//   SshCommand command = TRY(build_key_only_command(client, target, key, "id -u"));
//   std::string reply = TRY(run_ssh_command(std::move(command), "", deadline));
#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "corvel/ssh/client.h"
#include "corvel/ssh/deadline.h"
#include "corvel/ssh/failure.h"

namespace corvel {

/// How a program ended, whatever it meant by that.
struct SshExit {
  int code = 0;
  std::string output;
  /// The start of what it wrote to its standard error, and what that means.
  std::string errors;
  std::optional<SshFailure> failure;
  /// The program took the whole request.
  bool is_request_sent = false;
};

/// When it returns, the program is gone, and what it left behind too. An output above 4 MiB is an
/// error. The body's parts follow the request; they may be large and aren't copied.
base::Result<SshExit> run_ssh_program(SshCommand command, std::string_view request,
                                      const SshDeadline& deadline,
                                      std::span<const std::string_view> body = {});

/// Why a program has failed, for the user. The number is the exit status of a remote command that
/// has run, and 0 where none has.
base::Error explain_exit(const SshExit& exit);

/// Gives what the remote command wrote, if it succeeded; otherwise the errors are those of
/// explain_exit(), too.
base::Result<std::string> run_ssh_command(SshCommand command, std::string_view request,
                                          const SshDeadline& deadline,
                                          std::span<const std::string_view> body = {});

}  // namespace corvel
