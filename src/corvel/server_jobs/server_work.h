// What the jobs need of whoever installs and runs headless servers. It is handed in as a record of
// functions, so that pages can be tried without releases and services:
//
//   ServerWork work{.inspect_service = ..., .stage_release = ...};
//   AdminOutcome outcome = run_admin_request(config_dir, work, request, stop);
//
// Each waits for the server, on any thread, and returns soon once `stop` is set. Errors are texts
// for the user.
#pragma once
#include <functional>
#include <stop_token>
#include <string>
#include <string_view>

#include "corvel/provision/provision_target.h"
#include "corvel/server_pages/manage_page.h"
#include "headless/records/service_state.h"
#include "headless/release/managed_release.h"

namespace corvel {

/// What a job has at hand. Lives no longer than the call it is made for.
struct JobContext {
  const std::string& config_dir;
  const RunOnServer& run;
  /// Nobody waits for the result any more, or another window has changed the profile.
  const std::stop_token& stop;
};

struct ServerWork {
  /// For what isn't filled in.
  static std::unexpected<base::Error> refuse() {
    return base::fail(base::ErrorKind::Other, "Эта сборка Corvel не управляет службами Headless.");
  }
  static constexpr auto refuse_all = [](auto&&...) { return refuse(); };

  /// `run_service_op` with "inspect": the service and its releases, as the server has them.
  std::function<base::Result<headless::service::State>(const JobContext&,
                                                       const headless::profile::Entry&)>
      inspect_service = refuse_all;

  /// Creates an account that lets this key in, and whose services go on when it logs out.
  /// `root` is the way to the server's root.
  std::function<base::Result<>(const JobContext&, const ProvisionTarget& root,
                               std::string_view login, std::string_view public_key)>
      prepare_service_owner = refuse_all;

  /// Carries out what an action of a management page asks for, and gives the next page. `input` is
  /// what was typed on the page before.
  std::function<base::Result<ManagePage>(const JobContext&, const headless::profile::Entry&,
                                         const headless::admin::Operation&, std::string_view input)>
      run_operations_task = refuse_all;

  /// The newest release of a source for this kind of machine, verified.
  std::function<base::Result<headless::ManagedRelease>(
      std::string_view arch, const headless::profile::Source&, const std::stop_token&)>
      prepare_release = [](std::string_view arch, const headless::profile::Source& source,
                           const std::stop_token& stop) {
        return headless::prepare_release(arch, source.channel, source.local,
                                         headless::official_releases(), stop);
      };

  /// `deliver_verified_pair` with "stage": the server installs it by itself once nobody works
  /// there.
  std::function<base::Result<>(const JobContext&, const headless::profile::Entry&,
                               const headless::ManagedRelease&)>
      stage_release = refuse_all;
};

/// All of it, with official releases from there.
ServerWork managed_server_work(headless::OfficialReleases official = headless::official_releases());

}  // namespace corvel
