/*
 * Answers a page's request with a page, a route, a notice that a server was forgotten, or a
 * failure text. run_admin_request() visits the request with Job. Some kinds are answered from
 * saved files; those that need a saved server pass through with_profile(), which checks the
 * profile, opens the way over SSH and watches for changes while the work runs. Tasks from buttons
 * are read back from their text and sent to the take() for their kind. Errors leave each step
 * early and become Failed at the end.
 */
#include "corvel/server_jobs/run_admin_request.h"

#include <utility>

#include "corvel/server_jobs/check_server.h"
#include "corvel/server_jobs/find_profiles.h"
#include "corvel/server_jobs/management_pages.h"
#include "corvel/server_jobs/pairing_page.h"
#include "corvel/server_jobs/profile_pages.h"
#include "corvel/server_jobs/run_admin_job.h"
#include "corvel/server_jobs/trust_server.h"
#include "corvel/servers/forget.h"
#include "corvel/servers/profile_cancel.h"
#include "corvel/servers/profile_changes.h"
#include "platform/os/environment.h"

namespace corvel {

using base::Result;
using headless::admin::AdminPage;

namespace {

using Request = AdminRequest;
using Outcome = Result<AdminOutcome>;

// Lives for one request and holds references to the caller's arguments.
struct Job {
  const std::string& config_dir;
  const ServerWork& work;
  const std::stop_token& stop;

  // An operation for each kind.

  Outcome operator()(const Request::CheckEntry& check) const {
    return TRY(check_ssh_entry(config_dir, TRY(locate_openssh_client()), check.entry, stop));
  }
  Outcome operator()(const Request::FindProfiles& search) const {
    return find_profiles(search.entry, {});
  }
  Outcome operator()(const Request::ChangeProfile& search) const {
    return find_profiles(search.entry, search.replace);
  }
  Outcome operator()(const Request::CheckKey& check) const {
    return TRY(host_key_check_page(config_dir, TRY(locate_openssh_client()), check, stop));
  }

  Outcome operator()(const Request::ProfileDetails& details) const {
    return profile_details_page(TRY(find_management_profile(config_dir, details.profile)));
  }
  Outcome operator()(const Request::ForgetServer& forget) const {
    return TRY(forget_confirmation_page(TRY(find_management_profile(config_dir, forget.profile))));
  }

  // ---- What its server is asked for ----

  Outcome operator()(const Request::Refresh& refresh) const {
    return show(refresh.profile, [&](const JobContext& job, const profile::Entry& profile) {
      return service_page(job, work, profile, AdminPage::Management);
    });
  }
  Outcome operator()(const Request::ServicePage& service) const {
    return show(service.profile, [&](const JobContext& job, const profile::Entry& profile) {
      return service_page(job, work, profile, AdminPage::Operations);
    });
  }
  Outcome operator()(const Request::Pairing& pairing) const {
    // pairing_page() already takes a job and a profile, so it serves as the page maker itself.
    return show(pairing.profile, pairing_page);
  }
  Outcome operator()(const Request::OpenSessions& open) const {
    const profile::Entry profile = TRY(find_management_profile(config_dir, open.profile));
    // With a pairing saved, the route is returned without contacting the server. Otherwise the
    // user first gets the page that asks for consent.
    if (profile.pair) return PairedRoute{headless::FarSsh{profile.route.id}};
    return show(open.profile, pairing_page);
  }

  Outcome operator()(const Request::RunTask& run) const {
    auto step = headless::admin::read_admin_task(run.task);
    // A task that can't be read, such as "{}", gets the same answer as a changed profile: the list
    // has to be opened anew.
    if (!step) return ssh_profile_changed();
    return std::visit([&](const auto& what) { return take(what, run.input); }, *step);
  }

  /// What only a window carries out.
  Outcome operator()(const Request::EditorSubmit&) const { return ssh_profile_changed(); }
  Outcome operator()(const Request::OpenEditor&) const { return ssh_profile_changed(); }
  Outcome operator()(const Request::OpenSshForm&) const { return ssh_profile_changed(); }

 private:
  // Trust and Bootstrap don't pass through with_profile(), so they run under the request's own
  // stop token and aren't called off by a change of a profile.
  Outcome take(const headless::admin::Trust& trust, std::string_view input) const {
    const RunOnServer run = TRY(run_over_ssh());
    return TRY(run_trust_step({config_dir, run, stop}, trust, input));
  }
  Outcome take(const headless::admin::Bootstrap& bootstrap, std::string_view) const {
    const RunOnServer run = TRY(run_over_ssh());
    return TRY(run_bootstrap_step({config_dir, run, stop}, work, bootstrap));
  }
  Outcome take(const headless::admin::Act& act, std::string_view input) const {
    // Taken out before with_profile(), because forgetting needs no connection and is itself a
    // change of the profile that would be watched there.
    if (std::holds_alternative<headless::admin::Forget>(act.job)) {
      TRY(forget_ssh_server(config_dir, act.entry));
      return Forgotten();
    }
    // act.entry is the profile as it was when the button was made, so comparing it with the saved
    // one catches a click on an outdated page.
    return with_profile(act.entry, [&](const JobContext& job) {
      return run_admin_job(job, work, act.entry, act.job, input);
    });
  }

  Outcome show(const std::string& id, const auto& make_page) const {
    const profile::Entry profile = TRY(find_management_profile(config_dir, id));
    return with_profile(
        profile, [&](const JobContext& job) -> Outcome { return TRY(make_page(job, profile)); });
  }
  /// Refused where another window has changed the profile since, and called off when one does.
  Outcome with_profile(const profile::Entry& profile, const auto& use) const {
    // Comes first, so an outdated profile is refused before anything is set up for SSH.
    TRY(check_saved_profile(config_dir, profile));
    const RunOnServer run = TRY(run_over_ssh());
    // Must stay alive until use() returns, since its token is what calls the work off. It is given
    // the request's stop as well as the profile.
    const ProfileCancel cancel = TRY(ProfileCancel::start(config_dir, profile, stop));
    // A local, like run, so that both outlive use() however JobContext holds them.
    const std::stop_token called_off = cancel.token();
    return use(JobContext{config_dir, run, called_off});
  }

  Outcome find_profiles(const std::string& text,
                        const std::optional<profile::Entry>& replace) const {
    const std::string home = platform::home_folder();
    // The search starts from the home folder, so without one there is nowhere to look.
    if (home.empty()) return base::fail(base::ErrorKind::NotFound, "Нет домашнего каталога");
    return TRY(find_local_profiles(home, text, replace, stop));
  }
};

}  // namespace

AdminOutcome run_admin_request(const std::string& config_dir, const ServerWork& work,
                               const AdminRequest& request, const std::stop_token& stop) {
  // A request that was stopped while it waited ends here, before any file is read or server asked.
  if (stop.stop_requested()) return Failed{"Операция отменена"};
  Outcome outcome = std::visit(Job{config_dir, work, stop}, request.what);
  // Only the text goes on to the page; the error's kind and number end here.
  if (!outcome) return Failed{std::move(outcome.error().text)};
  return *std::move(outcome);
}

}  // namespace corvel
