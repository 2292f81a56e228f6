#include "corvel/provision/run_on_server.h"

#include "base/result.h"
#include "corvel/ssh/run.h"

namespace corvel {

using base::refuse;
using base::Result;

Result<RunOnServer> run_over_ssh() {
  OpenSshClient client = TRY(locate_openssh_client());
  return [client = std::move(client)](const RemoteCall& call) -> Result<std::string> {
    auto cancel = platform::Wake::create();
    if (!cancel) return refuse("Не удалось запустить поток SSH");
    std::stop_callback call_off(call.stop, [&] { cancel->set(); });
    SshDeadline deadline{base::Instant::clock::now() + call.patience, &*cancel};
    TRY(deadline.check());
    SshCommand command =
        TRY(build_key_only_command(client, call.target, call.key, std::string(call.program)));
    return run_ssh_command(std::move(command), call.request, deadline, call.body);
  };
}

}  // namespace corvel
