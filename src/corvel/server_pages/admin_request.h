// What an action of a page asks for, complete with its data:
//
//   AdminRequest request{AdminRequest::ProfileDetails{route_id}};
//
// A page keeps it as a plain value. Most requests run in the background (server_jobs/), while the
// page says what is being done; some are carried out by the window itself.
//
// A profile is named by the id of its route, as in the file of profiles.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "headless/records/ssh_profile.h"

namespace corvel {

struct AdminRequest {
  // ---- A new server over SSH ----

  /// Looks at the server that `entry` names: an address or a host of the user's SSH configuration,
  /// then maybe an instance and a port.
  struct CheckEntry {
    std::string entry;
  };
  /// Searches the user's SSH configuration.
  struct FindProfiles {
    std::string entry;
  };
  /// The same, to reach a known server in another way.
  struct ChangeProfile {
    std::string entry;
    headless::profile::Entry replace;
  };
  /// Asks the server for its key.
  struct CheckKey {
    /// The host's name in the SSH configuration, if that has it.
    std::optional<std::string> alias;
    std::string instance;
    headless::profile::SshTarget target;
    /// The profile that the new one is to replace.
    std::optional<headless::profile::Entry> replace;
    uint16_t port = 0;
  };

  // ---- A saved profile ----

  /// Shows the state of the profile's server.
  struct Refresh {
    std::string profile;
  };
  /// Shows the page for the server's service and updates.
  struct ServicePage {
    std::string profile;
  };
  struct Pairing {
    std::string profile;
  };
  struct ProfileDetails {
    std::string profile;
  };
  struct ForgetServer {
    std::string profile;
  };
  struct OpenSessions {
    std::string profile;
  };

  /// A step of headless/records/admin_step.h.
  struct RunTask {
    std::string task;
    /// What was typed on the page.
    std::string input;
  };

  // ---- For the window itself ----

  struct EditorSubmit {
    size_t action = 0;
  };
  struct OpenEditor {
    std::string profile;
  };
  struct OpenSshForm {};

  std::variant<CheckEntry, FindProfiles, ChangeProfile, CheckKey, Refresh, EditorSubmit, OpenEditor,
               OpenSshForm, ServicePage, Pairing, ProfileDetails, ForgetServer, OpenSessions,
               RunTask>
      what;
};

/// What the user reads while it runs; empty for what the window carries out itself.
std::string_view first_step(const AdminRequest& request);

/// What the search was for, where the request is one.
const std::string* searched_text(const AdminRequest& request);

/// The request with the text that stands in the page's field.
AdminRequest with_typed_text(AdminRequest request, std::string_view text);

}  // namespace corvel
