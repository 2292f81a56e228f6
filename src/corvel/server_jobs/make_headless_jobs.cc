/*
 * Binds the configuration folder and the server work to the functions behind a server's pages,
 * settings and pairing, and returns them as one set of callbacks. Each holds its own copy of
 * `config_dir`, so the set may outlive this call.
 */
#include "corvel/server_jobs/make_headless_jobs.h"

#include <utility>

#include "corvel/connect/pair_as_owner.h"
#include "corvel/server_jobs/run_admin_request.h"
#include "corvel/servers/profile_changes.h"

namespace corvel {

HeadlessJobs headless_jobs(std::string config_dir, ServerWork work) {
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
          [config_dir, work = std::move(work)](const AdminRequest& request,
                                               const std::stop_token& stop) {
            // `work` is moved into this callback alone, as no other one uses it. The lambda is not
            // mutable, so repeated requests are given the same `work`.
            return run_admin_request(config_dir, work, request, stop);
          },
      .pair = [config_dir](
                  const NewPairing& pairing,
                  const std::stop_token& stop) { return pair_as_owner(config_dir, pairing, stop); },
  };
}

}  // namespace corvel
