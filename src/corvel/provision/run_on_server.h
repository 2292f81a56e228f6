// One of our programs runs on a server: a request goes in, an answer comes out.
//
//   RunOnServer run = TRY(run_over_ssh());
//   std::string answer = TRY(run({target, key, program, request, 25s, stop}));
//
// Whoever asks servers for something takes the function as an argument, so that a test can answer.
#pragma once
#include <chrono>
#include <functional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>

#include "corvel/ssh/pinned_host_key.h"
#include "corvel/ssh/target.h"

namespace corvel {

/// Lives no longer than the call it is made for.
struct RemoteCall {
  const SshTarget& target;
  const HostKey& key;
  /// A command for the server's shell; see server_programs.h.
  std::string_view program;
  std::string_view request;
  std::chrono::seconds patience;
  const std::stop_token& stop;
  /// Follows the request, part by part.
  std::span<const std::string_view> body = {};
};

/// Gives what the program wrote. An error is a text for the user, and its number is the exit status
/// of a program that has run and failed; where none has run, or nobody knows, that is 0.
using RunOnServer = std::function<base::Result<std::string>(const RemoteCall&)>;

/// With the system's SSH client. Fails where there is none.
base::Result<RunOnServer> run_over_ssh();

}  // namespace corvel
