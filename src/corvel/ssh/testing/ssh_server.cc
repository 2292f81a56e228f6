/*
 * Runs a script that provides an SSH server and talks to it over its standard streams, one line at
 * a time. The script first writes three lines in a fixed order: port, host key, identity. After
 * that order() sends a line and waits for "done". Closing the script's input tells it to end.
 */
#include "corvel/ssh/testing/ssh_server.h"

#include <array>

#include "base/fatal.h"

namespace corvel {

using base::Result;

namespace {

// Reads single bytes so that nothing of the next line is swallowed. An end of the stream before
// '\n' is an error, even after part of a line.
Result<std::string> read_line(const platform::Pipe& pipe) {
  std::string line;
  std::array<char, 1> next;
  while (TRY(pipe.read(next)) > 0) {
    if (next[0] == '\n') return line;
    line += next[0];
  }
  return base::fail(base::ErrorKind::NotConnected,
                    "there is no SSH server here: see its script's complaint");
}

/// The value of a line "NAME VALUE".
Result<std::string> read_value(const platform::Pipe& pipe) {
  std::string line = TRY(read_line(pipe));
  // Cuts at the first blank only, so a key's type and data stay together. Without a blank, npos +
  // 1 wraps to 0 and the whole line is returned.
  return line.substr(line.find(' ') + 1);
}

}  // namespace

HostKey nobodys_host_key() {
  constexpr std::string_view key =
      "AAAAC3NzaC1lZDI1NTE5AAAAIFAvxq2BwLnj6EGLzhcxOt8B3uOjlRkTVUCX0mnXwOju";
  return normalize_host_key("ssh-ed25519", key).value();
}

SshServer::~SshServer() {
  // Empty after a move, so the script is ended once.
  if (!script_) return;
  script_->input.reset();  // tells the script to clean up
  (void)script_->wait();
}

void SshServer::order(const std::string& line) {
  (void)script_->input->write_all(line + "\n");
  auto answer = read_line(*script_->output);
  if (!answer || *answer != "done") base::fatal("the server's script can't do '{}'", line);
}

Result<SshServer> SshServer::start(std::vector<std::string> programs) {
  return start_script(SSH_SERVER, std::move(programs));
}

Result<SshServer> SshServer::start_script(const std::string& script,
                                          std::vector<std::string> arguments) {
  using enum platform::Stream;
  // The object owns the script from here on, so any TRY below that fails also ends it.
  SshServer server(TRY(platform::start_child({.program = script,
                                              .arguments = std::move(arguments),
                                              .input = Pipe,
                                              .output = Pipe,
                                              .error = Inherited})));
  const platform::Pipe& output = *server.script_->output;
  uint16_t port = TRY(parse_ssh_port(TRY(read_value(output))));
  std::string key = TRY(read_value(output));
  size_t blank = key.find(' ');
  // For "ssh-ed25519 AAAA" the blank is at 11: the type is what precedes it, the data starts at
  // 12.
  server.key = TRY(normalize_host_key(key.substr(0, blank), key.substr(blank + 1)));
  server.target = {
      .host = "127.0.0.1", .port = port, .login = "deck", .identity = TRY(read_value(output))};
  return server;
}

}  // namespace corvel
