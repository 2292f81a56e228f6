#include "corvel/server_jobs/run_admin_request.h"

#include <utility>

#include "corvel/server_jobs/check_server.h"
#include "corvel/server_jobs/find_profiles.h"
#include "corvel/server_jobs/profile_pages.h"
#include "corvel/servers/forget.h"
#include "corvel/servers/ssh_profiles.h"
#include "platform/os/environment.h"

namespace corvel {

using base::Result;

namespace {

using Request = AdminRequest;
using Outcome = Result<AdminOutcome>;

PairedRoute route_for_paired_server(const profile::Entry& profile) {
  return {headless::FarSsh{profile.route.id}};
}

struct Job {
  const std::string& config_dir;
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
  Outcome operator()(const Request::OpenSessions& open) const {
    profile::Entry profile = TRY(find_management_profile(config_dir, open.profile));
    if (profile.pair) return route_for_paired_server(profile);
    return base::fail(base::ErrorKind::NotConnected, "Профиль SSH ещё не сопряжён для терминала.");
  }
  Outcome operator()(const Request::RunTask& run) const {
    auto step = headless::admin::read_admin_task(run.task);
    auto* act = step ? std::get_if<headless::admin::Act>(&*step) : nullptr;
    if (!act || !std::holds_alternative<headless::admin::Forget>(act->job))
      return ssh_profile_changed();
    TRY(forget_ssh_server(config_dir, act->entry));
    return Forgotten();
  }

  /// What only a window carries out, or a server's owner can ask for.
  Outcome operator()(const auto&) const { return ssh_profile_changed(); }

 private:
  Outcome find_profiles(const std::string& text,
                        const std::optional<profile::Entry>& replace) const {
    const std::string home = platform::home_folder();
    if (home.empty()) return base::fail(base::ErrorKind::NotFound, "Нет домашнего каталога");
    return TRY(find_local_profiles(home, text, replace, stop));
  }
};

}  // namespace

AdminOutcome run_admin_request(const std::string& config_dir, const AdminRequest& request,
                               std::stop_token stop) {
  if (stop.stop_requested()) return Failed{"Операция отменена"};
  Outcome outcome = std::visit(Job{config_dir, stop}, request.what);
  if (!outcome) return Failed{std::move(outcome.error().text)};
  return *std::move(outcome);
}

}  // namespace corvel
