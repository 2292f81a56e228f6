/*
 * Checks a source and hands it to the spawn function for its kind: std::visit picks the `open`
 * overload for the alternative that the variant holds. A source that validation refuses, or one
 * that isn't local while there is no configuration directory, ends in an error before anything is
 * spawned.
 */
#include "corvel/connect/open_worker.h"

#include "corvel/connect/fleet_worker.h"
#include "corvel/connect/headless_worker.h"
#include "corvel/connect/local_attach.h"
#include "corvel/servers/source.h"
#include "corvel/wsl/attach.h"

namespace corvel {

using Opened = base::Result<WorkerHandle>;

namespace {

Opened open(const headless::LocalMux& local, const std::string& config_dir) {
  return spawn_local_attach(local.instance, config_dir);
}
Opened open(const headless::WslMux& wsl, const std::string& config_dir) {
  return spawn_wsl_attach(wsl.distro, wsl.instance, config_dir);
}
Opened open(const headless::FarWss& gateway, const std::string& config_dir) {
  return spawn_headless_worker(gateway, config_dir);
}
Opened open(const headless::FarSsh& route, const std::string& config_dir) {
  return spawn_headless_worker(route, config_dir);
}
Opened open(const headless::FleetPlace& place, const std::string& config_dir) {
  return spawn_fleet_pool_worker(place, config_dir);
}

}  // namespace

base::Result<WorkerHandle> open_worker(const headless::SourceKind& source,
                                       const std::string& config_dir) {
  TRY(validate_source(source));
  // Whatever leads to another machine is saved there.
  if (!is_local(source) && config_dir.empty())
    return base::fail(base::ErrorKind::NotFound, "No user configuration directory");
  // The overload is resolved at compile time for each alternative, so a kind added to the variant
  // doesn't build until some `open` takes it.
  return std::visit([&](const auto& kind) { return open(kind, config_dir); }, source);
}

}  // namespace corvel
