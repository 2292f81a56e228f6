// Carries out what a page asks for:
//
//   AdminJobs jobs = [config_dir](const AdminRequest& request, std::stop_token stop) {
//     return run_admin_request(config_dir, request, std::move(stop));
//   };
//
// It waits for servers and files, so call it in the background.
#pragma once
#include <stop_token>
#include <string>

#include "corvel/pages/admin_outcome.h"

namespace corvel {

AdminOutcome run_admin_request(const std::string& config_dir, const AdminRequest& request,
                               std::stop_token stop);

}  // namespace corvel
