/*
 * Answers one request from another program, read from a pipe, with JSON lines on a second pipe.
 * The request is read whole and parsed, its address is checked, and its server is looked up or
 * enrolled; then its places are verified and "ready" is written. Each step fails with a stage, and
 * the first failure ends the work and is reported as the last line. The buffers with the request
 * and its invitation are wiped along the way.
 */
#include "corvel/enroll/private_helper.h"

#include <memory>
#include <utility>

#include "base/json/write.h"
#include "base/sha256.h"
#include "corvel/enroll/local_enrollment.h"
#include "corvel/enroll/verify_places.h"
#include "corvel/servers/server_list_file.h"
#include "platform/os/path.h"
#include "platform/os/program.h"
#include "platform/os/secrets.h"

namespace corvel {

using base::Result;
using headless::private_local::Request;

namespace {

constexpr size_t longest_request = 16'384;

/// Reads the whole request. Fails where it is too long.
stage::Step<std::string> read_request(const platform::Pipe& input) {
  // One buffer for all of it: a secret that moves leaves copies behind.
  std::string text(longest_request + 1, '\0');
  size_t size = 0;
  // The buffer has one byte more than a request may have. If it fills up, the request is too long,
  // and the rest stays unread.
  while (size < text.size()) {
    auto count = input.read({text.data() + size, text.size() - size});
    if (count && *count == 0) break;
    // A failed read adds the full 16,385, which ends the loop and puts `size` above the limit.
    // Errors and long requests so share the way out below.
    size += count.value_or(text.size());
  }
  if (size <= longest_request) {
    text.resize(size);
    return text;
  }
  platform::wipe(text);
  return stage::failed(stage::request);
}

/// Writes the message as one line.
Result<> write_message(const platform::Pipe& output, json::Object message) {
  return output.write_all(json::write(std::move(message)).append("\n"));
}

bool is_on_this_machine(const Server& server) {
  return validate_server_entry(server) && parse_local_dial(server.dial);
}

stage::Step<> serve(const std::string& config_dir, const Request& request,
                    const platform::Pipe& output) {
  // Comes before the lookup, because that may write a pending record.
  if (!is_on_this_machine(server_of(request))) return stage::failed(stage::endpoint);
  bool is_known = TRY(find_local_key(config_dir, request));
  if (!is_known) {
    // Called in the middle of the enrollment, while the gateway waits for its owner. The line
    // carries a hash of the challenge, not the challenge itself.
    auto tell_owner = [&](const std::string& challenge) -> Result<> {
      return write_message(
          output,
          {{"t", "owner_pending"}, {"id", request.id}, {"proof", base::sha256_hex(challenge)}});
    };
    TRY(enroll_private_local(config_dir, request, tell_owner));
  }
  auto server = std::make_shared<const FarTarget>(server_of(request), config_dir);
  // Known and new servers both pass through here. A new one can still fail, and keeps its key: the
  // next request then finds it and says "reused".
  VerifiedPlaces places = TRY(verify_private_places(server, request));
  Result<> told = write_message(output, {{"t", "ready"},
                                         {"id", request.id},
                                         {"reused", is_known},
                                         {"read", places.allows_files},
                                         {"places", places.count}});
  return told ? stage::Step<>() : stage::failed(stage::pipe);
}

stage::Step<> serve(const std::string& config_dir, const platform::Pipe& input,
                    const platform::Pipe& output) {
  std::string text = TRY(read_request(input));
  auto request = headless::private_local::parse_request(text);
  // Wiped before the result is looked at, so that a request which can't be parsed is wiped too.
  platform::wipe(text);
  if (!request || !platform::is_absolute(config_dir)) return stage::failed(stage::request);
  stage::Step<> served = serve(config_dir, *request, output);
  // The parsed request has its own copy of the invitation. It is needed until `serve` returns and
  // is wiped whether that succeeded or not.
  if (request->invitation) platform::wipe(*request->invitation);
  return served;
}

}  // namespace

std::optional<std::string_view> serve_private_local_request(const std::string& config_dir,
                                                            const platform::Pipe& input,
                                                            const platform::Pipe& output) {
  stage::Step<> served = serve(config_dir, input, output);
  // None means success. If writing the error fails as well, the returned stage still tells the
  // caller.
  if (served) return std::nullopt;
  (void)write_message(output, {{"t", "error"}, {"stage", served.error()}});
  return served.error();
}

bool run_private_local_helper(const std::string& config_dir) {
  // The helper talks to a program over pipes, so it reads nothing if either standard stream is a
  // terminal.
  if (platform::is_terminal(0) || platform::is_terminal(1)) return false;
  auto input = platform::standard_stream(0);
  auto output = platform::standard_stream(1);
  // The inner call answers with the failed stage, so "no value" has to be turned into true.
  return input && output && !serve_private_local_request(config_dir, *input, *output);
}

}  // namespace corvel
