// The settings of headless servers, asked over SSH.
#pragma once
#include <string>

#include "corvel/server_settings/headless_jobs.h"

namespace corvel {

HeadlessJobs headless_jobs(std::string config_dir);

}  // namespace corvel
