// How headless servers are asked, for whoever shows their settings. Called on any thread: they wait
// for the server, and return soon once the result is no longer wanted. Errors are texts for the
// user.
#pragma once
#include <functional>
#include <stop_token>
#include <string>

#include "corvel/owner/owner_session.h"
#include "corvel/server_pages/admin_outcome.h"
#include "corvel/servers/ssh_profiles.h"

namespace corvel {

struct HeadlessJobs {
  /// What each job does where there is no server to ask.
  static constexpr auto refuse = [](auto&&...) { return ssh_profile_changed(); };

  std::function<base::Result<OpenedOwner>(const std::string& profile, std::stop_token stop)> open =
      refuse;
  std::function<base::Result<headless::owner::ResponseV3>(
      const OwnerSession&, headless::owner::OwnerRequest, std::stop_token stop)>
      ask = refuse;
  /// The server has dropped this client. Gives the profile without its pair.
  std::function<base::Result<profile::Entry>(const profile::Entry&)> unpair = refuse;
  /// Carries out what pages ask for beside the settings.
  AdminJobs pages;
  /// Pairs this client with a server.
  PairingJob pair = refuse;
};

}  // namespace corvel
