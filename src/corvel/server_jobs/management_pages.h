// The two pages of the server behind a saved profile:
//
//   Management   the account, who may connect, and releases
//   Operations   the same service in detail, with its network, its unit and its updates
//
// Each waits for the server. The error is a text for the user; a server that can't be read has a
// page, too, with a way on.
#pragma once
#include "corvel/server_jobs/server_work.h"

namespace corvel {

base::Result<ManagePage> service_page(const JobContext& job, const ServerWork& work,
                                      const headless::profile::Entry& profile,
                                      headless::admin::AdminPage which);

}  // namespace corvel
