// Opens the terminal again that the user left last.
#pragma once
#include <functional>
#include <memory>
#include <string>

#include "corvel/backend/resume_binding.h"
#include "corvel/backend/worker_handle.h"

namespace corvel {

/// Opens exactly that terminal, within 15 seconds, or fails with one text that says so. Its
/// connection must still be one that the pool keeps. `resend` is what was typed into it and the
/// connection before left unconfirmed: it is typed now, or the terminal says that it is lost.
WorkerHandle spawn_restore_worker(std::string config_dir, ResumeBinding binding,
                                  std::shared_ptr<headless::ResendStore> resend = {});
using RestoreWorker = std::function<WorkerHandle(std::string config_dir, ResumeBinding binding,
                                                 std::shared_ptr<headless::ResendStore> resend)>;

}  // namespace corvel
