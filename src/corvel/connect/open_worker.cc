#include "corvel/connect/open_worker.h"

#include <fmt/format.h>

#include "corvel/connect/local_attach.h"
#include "corvel/servers/source.h"

namespace corvel {

using Opened = base::Result<WorkerHandle>;

namespace {

Opened open(const headless::LocalMux& local, const std::string& config_dir) {
  return spawn_local_attach(local.instance, config_dir);
}

/// The ways that this client doesn't know yet.
template <class Other>
Opened open(const Other& source, const std::string&) {
  return base::fail(
      base::ErrorKind::Other,
      fmt::format("Этот клиент пока не умеет подключаться к «{}»", source_display_label(source)));
}

}  // namespace

base::Result<WorkerHandle> open_worker(const headless::SourceKind& source,
                                       const std::string& config_dir) {
  TRY(validate_source(source));
  return std::visit([&](const auto& kind) { return open(kind, config_dir); }, source);
}

}  // namespace corvel
