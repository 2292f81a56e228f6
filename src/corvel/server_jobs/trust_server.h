// A server becomes the user's own: its account is looked at and saved as a profile. Where a server
// has nothing but root yet, an account for the service is created first.
//
// Each waits for the server. Errors are texts for the user.
#pragma once
#include <string_view>

#include "corvel/server_jobs/server_work.h"

namespace corvel {

/// `input` is the login that a new account is to get.
base::Result<ManagePage> run_trust_step(const JobContext& job, const headless::admin::Trust& trust,
                                        std::string_view input);
base::Result<ManagePage> run_bootstrap_step(const JobContext& job, const ServerWork& work,
                                            const headless::admin::Bootstrap& bootstrap);

}  // namespace corvel
