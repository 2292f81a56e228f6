// Calls work on a server off when its profile is changed, by whomever, or when nobody wants the
// result any more:
//
//   ProfileCancel cancel = TRY(ProfileCancel::start(config_dir, profile, page_stop));
//   TRY(run_probe_op(run, provision_target(profile.route), cancel.token()));
#pragma once
#include <memory>
#include <stop_token>
#include <string>

#include "corvel/servers/ssh_profiles.h"

namespace corvel {

class ProfileCancel {
 public:
  /// Watches the profile's route and pairing for as long as the object lives. Fails where they have
  /// changed already.
  static base::Result<ProfileCancel> start(const std::string& config_dir, profile::Entry profile,
                                           std::stop_token caller);

  ProfileCancel(ProfileCancel&&) noexcept;
  ~ProfileCancel();

  /// Stops whoever waits for the server.
  std::stop_token token() const;
  /// To be asked before something is written.
  bool is_cancelled() const;

 private:
  struct Watch;
  explicit ProfileCancel(std::unique_ptr<Watch> watch);
  std::unique_ptr<Watch> watch_;
};

}  // namespace corvel
