// Asks a headless server in its owner's name, over SSH:
//
//   OpenedOwner opened = TRY(open_owner_session(config_dir, profile_id, stop));
//   owner::ResponseV3 reply = TRY(run_owner_request(opened.session, config_dir, request, stop));
//
// A session speaks the newest version that the server knows. Each request waits for the server, so
// call these in the background. Errors are texts for the user. A change that the server didn't
// confirm is never sent again.
#pragma once
#include <array>
#include <cstdint>
#include <stop_token>
#include <string>

#include "corvel/provision/run_on_server.h"
#include "headless/records/owner_request.h"
#include "headless/records/ssh_profile.h"

namespace corvel {

enum class OwnerProtocol : uint8_t { V3, V2, V1 };

struct OwnerSession {
  headless::profile::Entry profile;
  /// The id of the gateway's run and the fingerprint of its certificate, as the first answer had
  /// them. A server where either changes needs a new session.
  std::string boot;
  std::string fingerprint;
  OwnerProtocol protocol = OwnerProtocol::V3;
};

struct OpenedOwner {
  OwnerSession session;
  headless::owner::ResponseV3 reply;
};

/// `profile` is the id of a saved profile's route.
base::Result<OpenedOwner> open_owner_session(const std::string& config_dir,
                                             const std::string& profile,
                                             const std::stop_token& stop);

/// Requests are always made for version 3, and the answer has its form. An older server refuses
/// what it doesn't know, with a text.
base::Result<headless::owner::ResponseV3> run_owner_request(const OwnerSession& session,
                                                            const std::string& config_dir,
                                                            headless::owner::OwnerRequest request,
                                                            const std::stop_token& stop);

// ---- The same with another way to the server ----

base::Result<OpenedOwner> open_owner_session(const RunOnServer& run, const std::string& config_dir,
                                             const std::string& profile,
                                             const std::stop_token& stop);
base::Result<headless::owner::ResponseV3> run_owner_request(const RunOnServer& run,
                                                            const OwnerSession& session,
                                                            const std::string& config_dir,
                                                            headless::owner::OwnerRequest request,
                                                            const std::stop_token& stop);

/// Who is asked, how and in which version, for the user.
std::array<std::string, 4> owner_session_lines(const OwnerSession& session);

}  // namespace corvel
