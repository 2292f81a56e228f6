/*
 * Binds the configuration folder to the functions behind settings and pages, and returns them as
 * one set of callbacks. Each callback holds its own copy of `config_dir`, so the set may outlive
 * this call. The stop token is passed on, except by `unpair`, which takes none.
 */
#include "corvel/server_jobs/headless_jobs.h"

#include <utility>

#include "corvel/server_jobs/run_admin_request.h"
#include "corvel/servers/profile_changes.h"

namespace corvel {

HeadlessJobs headless_jobs(std::string config_dir) {
  return {
      .open =
          [config_dir](const std::string& profile, const std::stop_token& stop) {
            return open_owner_session(config_dir, profile, stop);
          },
      .ask =
          [config_dir](const OwnerSession& session, headless::owner::OwnerRequest request,
                       const std::stop_token& stop) {
            return run_owner_request(session, config_dir, std::move(request), stop);
          },
      .unpair =
          [config_dir](const profile::Entry& entry) { return drop_pairing(config_dir, entry); },
      .pages =
          [config_dir](const AdminRequest& request, std::stop_token stop) {
            return run_admin_request(config_dir, request, std::move(stop));
          },
  };
}

}  // namespace corvel
