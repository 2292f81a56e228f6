// A signed release of the gateway and brain that were built beside this test.
//
//   TestRelease release = make_release("0.6.0", folder);
#pragma once
#include <string>

#include "headless/release/managed_release.h"

namespace server {

struct TestRelease {
  headless::ManagedRelease signed_files;
  /// The two programs.
  std::string gateway;
  std::string mux;
};

/// All of a folder have the same key. The command, if there is one, changes "ondrel-gateway" and
/// "brain" in its working folder before.
TestRelease make_release(const std::string& version, const std::string& folder,
                         const std::string& change = "");

}  // namespace server
