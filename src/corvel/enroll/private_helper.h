// The client as a short-lived helper: `ondrel-corvel --private-local-corvel`.
//
// A program that has set up a server on this machine starts it with pipes, writes one request
// (headless/records/private_request.h) and closes the pipe. The helper makes sure that this client
// is paired with the server and that the expected brains are behind it. It answers with lines of
// JSON: perhaps {"t":"owner_pending",...} while the owner has to answer, and last
// {"t":"ready",...}, or {"t":"error","stage":"..."}. Nothing else leaves the process.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "platform/os/pipe.h"

namespace corvel {

/// Serves one request over standard input and output. False where it failed, and where a person
/// sits at the other end.
bool run_private_local_helper(const std::string& config_dir);

/// The same over any pipes. Gives the stage that failed, if one did.
std::optional<std::string_view> serve_private_local_request(const std::string& config_dir,
                                                            const platform::Pipe& input,
                                                            const platform::Pipe& output);

}  // namespace corvel
