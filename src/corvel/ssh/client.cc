/*
 * Puts together the command line for the system's ssh, without starting it. build_key_only_command
 * checks the target and the pinned key, gets an isolated command with its own temporary folder,
 * and writes the key into known_hosts there. Then it adds the fixed options, the choice of key and
 * agent, and the destination. The folder travels with the command in SshCommand, because ssh finds
 * known_hosts by a path relative to it.
 */
#include "corvel/ssh/client.h"

#include <fmt/format.h>

#include "base/result.h"
#include "corvel/ssh/local_file.h"
#include "platform/os/atomic_write.h"
#include "platform/os/environment.h"
#include "platform/os/path.h"
#include "platform/os/program.h"

namespace corvel {

using base::ErrorKind;
using base::refuse;
using base::Result;

namespace {

bool is_program(const std::string& path) {
  auto info = platform::disk().info(path, platform::Links::Follow);
  return info && info->kind == platform::FileKind::File;
}

/// The name under which the pinned key is looked up, whatever the server is called.
constexpr std::string_view host_key_alias = "ondrel-headless-owner-v1";

/// Nobody is asked anything, nobody's configuration counts, and nothing is forwarded.
constexpr const char* fixed_options[] = {
    "BatchMode=yes",
    "PreferredAuthentications=publickey",
    "PubkeyAuthentication=yes",
    "PasswordAuthentication=no",
    "KbdInteractiveAuthentication=no",
    "NumberOfPasswordPrompts=0",
    "StrictHostKeyChecking=yes",
    "GlobalKnownHostsFile=none",
    "UserKnownHostsFile=known_hosts",  // in the working folder
    "VerifyHostKeyDNS=no",
    "UpdateHostKeys=no",
    "CheckHostIP=no",
    "NoHostAuthenticationForLocalhost=no",
    "HostKeyAlias=ondrel-headless-owner-v1",
    "ControlMaster=no",
    "ControlPath=none",
    "ControlPersist=no",
    "ClearAllForwardings=yes",
    "ForwardAgent=no",
    "ForwardX11=no",
    "PermitLocalCommand=no",
    "ProxyCommand=none",
    "CanonicalizeHostname=no",
    "ConnectTimeout=8",
    "ConnectionAttempts=1",
    "ServerAliveInterval=10",
    "ServerAliveCountMax=2",
    "ExitOnForwardFailure=yes",
};

/// The agent's socket; none where there is no agent.
std::optional<std::string> find_agent(const SshTarget& target) {
  // A path of its own, or none, is taken as it is. Only the default looks into the environment, at
  // each call, and an empty variable there counts as no agent.
  if (target.agent != default_ssh_agent) return target.agent;
  auto socket = platform::environment_variable("SSH_AUTH_SOCK");
  return socket && !socket->empty() ? std::move(socket) : std::nullopt;
}

/// Where the file is missing, the agent may have the key all the same.
Result<> check_identity(const std::string& path, bool has_agent) {
  auto info = local_file_info(path);
  // Only NotFound leaves the matter to the agent. A file that can't be looked at for another
  // reason, or a folder, is refused even with an agent.
  bool is_missing = !info && info.error().kind == ErrorKind::NotFound;
  if (is_missing && has_agent) return {};
  if (is_missing)
    return refuse("SSH: файл ключа не найден. Проверьте путь IdentityFile в профиле Host.");
  if (!info || info->kind != platform::FileKind::File)
    return refuse("IdentityFile должен указывать на локальный файл");
  return {};
}

class Arguments {
 public:
  explicit Arguments(std::vector<std::string>& arguments) : arguments_(arguments) {}

  template <class... Texts>
  void add(Texts&&... texts) {
    (arguments_.emplace_back(std::forward<Texts>(texts)), ...);
  }
  void add_option(std::string option) { add("-o", std::move(option)); }

 private:
  std::vector<std::string>& arguments_;
};

std::string algorithms_for(const HostKey& key) {
  std::string type = key.line.substr(0, key.line.find(' '));
  // As a host key algorithm, ssh-rsa means signatures with SHA-1, so an RSA key is asked for by
  // its SHA-2 names. Other types go by their own name, such as ssh-ed25519.
  return type == "ssh-rsa" ? "rsa-sha2-512,rsa-sha2-256" : type;
}

}  // namespace

Result<OpenSshClient> locate_openssh_client() {
  OpenSshClient client{platform::join_path(platform::system_programs, "ssh"),
                       platform::join_path(platform::system_programs, "ssh-keyscan")};
  if (!is_program(client.ssh) || !is_program(client.keyscan))
    return refuse("Установите системный клиент OpenSSH (ssh и ssh-keyscan)");
  return client;
}

Result<SshCommand> prepare_isolated_ssh_command(const std::string& program) {
  if (!platform::is_absolute(program)) return refuse("Требуется абсолютный путь к OpenSSH");
  auto folder = platform::TemporaryFolder::create(platform::temporary_folder_path(), "corvel-ssh-");
  if (!folder) return refuse("Не удалось создать защищённый каталог SSH");
  // The single variable here is all that ssh gets, unless the caller adds the agent's socket
  // later.
  platform::Command command{.program = program,
                            .environment = {{"SSH_ASKPASS_REQUIRE", "never"}},
                            .inherits_environment = false,
                            .folder = folder->path()};
  return SshCommand{std::move(command), *std::move(folder)};
}

Result<SshCommand> build_key_only_command(const OpenSshClient& client, const SshTarget& target,
                                          const HostKey& key, const SshTail& tail) {
  TRY(validate_ssh_target(target));
  TRY(check_pinned_host_key(key));
  SshCommand prepared = TRY(prepare_isolated_ssh_command(client.ssh));
  // The line begins with the alias, not the host. The alias must equal the one in fixed_options,
  // or ssh finds no key and strict checking refuses the server.
  auto written = platform::write_atomic(platform::join_path(prepared.folder.path(), "known_hosts"),
                                        fmt::format("{} {}\n", host_key_alias, key.line));
  if (!written) return refuse("Не удалось подготовить закреплённый ключ SSH");

  Arguments arguments(prepared.command.arguments);
  arguments.add("-F", "none", "-T", "-a", "-x");
  for (const char* option : fixed_options) arguments.add_option(option);
  arguments.add_option("HostKeyAlgorithms=" + algorithms_for(key));

  std::optional<std::string> agent = find_agent(target);
  if (target.identity) {
    TRY(check_identity(*target.identity, agent.has_value()));
    // Keeps ssh from offering other keys that the agent holds.
    arguments.add_option("IdentitiesOnly=yes");
    // ssh parses the value like a line of its configuration, so the quotes keep a path with spaces
    // whole.
    arguments.add_option(fmt::format("IdentityFile=\"{}\"", *target.identity));
  } else {
    // Without this ssh would try the default key files in the home folder.
    arguments.add_option("IdentityFile=none");
  }
  if (agent) prepared.command.environment["SSH_AUTH_SOCK"] = *agent;
  arguments.add_option(agent ? "IdentityAgent=SSH_AUTH_SOCK" : "IdentityAgent=none");

  arguments.add("-p", std::to_string(target.port), "-l", target.login);
  if (const auto* address = std::get_if<platform::SocketAddress>(&tail))
    arguments.add("-W", address->text());
  // Ends the options, so a host is never read as one. A command follows as one argument and
  // reaches the server's shell with its quotes and spaces intact.
  arguments.add("--", target.host);
  if (const auto* command = std::get_if<std::string>(&tail)) arguments.add(*command);
  return prepared;
}

}  // namespace corvel
