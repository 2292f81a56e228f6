// The way into a server that this client manages but can't open terminals on yet.
#pragma once
#include "corvel/server_jobs/server_work.h"

namespace corvel {

/// "Подключить эту Corvel": shows the gateway that runs there now and asks for consent. Waits for
/// the server. The error is a text for the user.
base::Result<ManagePage> pairing_page(const JobContext& job,
                                      const headless::profile::Entry& profile);

}  // namespace corvel
