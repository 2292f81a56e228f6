/*
 * Runs a program on a server through the system's SSH client and screens what it wrote. The client
 * is located once and kept in the returned function; each call makes its own wake, deadline and
 * command.
 */
#include "corvel/provision/run_on_server.h"

#include <fmt/format.h>

#include "base/control_chars.h"
#include "base/result.h"
#include "base/trim.h"
#include "base/utf8.h"
#include "corvel/ssh/run.h"

namespace corvel {

using base::refuse;
using base::Result;

/// Our programs write one JSON object. What stands before it is the login shell's, which reads its
/// startup files for them, too.
static Result<std::string> check_answer(std::string answer) {
  constexpr size_t longest_quote = 80;
  const std::string_view written = base::trim(answer);
  // An empty answer passes, too, and is left to the caller to judge. The text goes back untrimmed.
  if (written.empty() || written.starts_with('{')) return answer;
  const std::string line = base::repair_utf8(written.substr(0, written.find('\n')));
  return refuse(fmt::format(
      "Вход по SSH выполнен, но оболочка на сервере печатает лишнее: «{}». Уберите эту строку из "
      "~/.bashrc или другого файла запуска либо выводите её только в терминале.",
      base::sanitize_control_chars(base::cut_utf8(line, longest_quote))));
}

Result<RunOnServer> run_over_ssh() {
  OpenSshClient client = TRY(locate_openssh_client());
  return [client = std::move(client)](const RemoteCall& call) -> Result<std::string> {
    auto cancel = platform::Wake::create();
    if (!cancel) return refuse("Не удалось запустить поток SSH");
    // Must stand after cancel: it is destroyed first, and its destructor waits for a callback that
    // is still running. If the stop was requested earlier, the constructor sets the wake at once,
    // before the deadline is checked.
    std::stop_callback call_off(call.stop, [&] { cancel->set(); });
    SshDeadline deadline{base::Instant::clock::now() + call.patience, &*cancel};
    TRY(deadline.check());
    SshCommand command =
        TRY(build_key_only_command(client, call.target, call.key, std::string(call.program)));
    return check_answer(
        TRY(run_ssh_command(std::move(command), call.request, deadline, call.body)));
  };
}

}  // namespace corvel
