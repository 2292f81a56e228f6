// Carries out what a page asks for:
//
//   AdminOutcome outcome = run_admin_request(config_dir, work, request, stop);
//
// It waits for servers and files, so call it in the background. make_headless_jobs.h has it as a
// function for whoever shows pages.
#pragma once
#include <stop_token>
#include <string>

#include "corvel/server_jobs/server_work.h"
#include "corvel/server_pages/admin_outcome.h"

namespace corvel {

AdminOutcome run_admin_request(const std::string& config_dir, const ServerWork& work,
                               const AdminRequest& request, const std::stop_token& stop);

}  // namespace corvel
