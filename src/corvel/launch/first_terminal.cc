#include "corvel/launch/first_terminal.h"

#include <utility>

#include "corvel/connect/local_attach.h"
#include "headless/mux/connection.h"

namespace corvel {

base::Result<FirstTerminal> open_first_terminal(const std::string& config_dir,
                                                const std::string& instance) {
  NamedSession attach =
      TRY(connect_existing_mux(headless::LocalMux{instance}, {}, [] { return false; }));
  SessionView& session = *attach.session.view;
  if (session.rows().empty()) TRY(session.create_terminal({}));

  const mux_proto::ServerHello& hello = session.brain()->connection->server_hello();
  RunningBrain brain{
      .instance = hello.instance, .instance_uuid = hello.instance_uuid, .boot_id = hello.boot_id};
  for (const ProjectedRow& row : session.rows()) brain.live_panes.push_back(row.pane_id);
  return prepare_first_terminal(config_dir, brain);
}

}  // namespace corvel
