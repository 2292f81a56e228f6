// Opens the terminal again that the user left last.
#pragma once
#include <string>

#include "corvel/backend/resume_binding.h"
#include "corvel/backend/worker_handle.h"

namespace corvel {

/// Opens exactly that terminal, within 15 seconds, or fails with one text that says so. Its
/// connection must still be one that the pool keeps.
WorkerHandle spawn_restore_worker(std::string config_dir, ResumeBinding binding);

}  // namespace corvel
