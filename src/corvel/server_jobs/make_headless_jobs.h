// All that servers are asked for over SSH, for whoever shows their pages and settings.
#pragma once
#include <string>

#include "corvel/server_jobs/server_work.h"
#include "corvel/server_settings/headless_jobs.h"

namespace corvel {

HeadlessJobs headless_jobs(std::string config_dir, ServerWork work);

}  // namespace corvel
