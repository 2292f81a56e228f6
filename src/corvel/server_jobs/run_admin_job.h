// What an action of a server's pages does, once somebody has chosen it.
#pragma once
#include <string_view>

#include "corvel/server_jobs/server_work.h"
#include "corvel/server_pages/admin_outcome.h"

namespace corvel {

/// Waits for the server. A change that it didn't confirm is never sent again. `input` is what was
/// typed on the page. The error is a text for the user.
base::Result<AdminOutcome> run_admin_job(const JobContext& job, const ServerWork& work,
                                         const headless::profile::Entry& profile,
                                         const headless::admin::Job& what, std::string_view input);

}  // namespace corvel
