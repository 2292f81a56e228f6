// Whether the expected brains are behind a server, as a terminal would meet them.
#pragma once
#include <cstddef>
#include <memory>

#include "corvel/backend/worker_handle.h"
#include "corvel/enroll/stage.h"
#include "headless/records/private_request.h"

namespace corvel {

struct VerifiedPlaces {
  /// Whether this client may read files there.
  bool allows_files = false;
  /// How many places the server's list has, itself included.
  size_t count = 0;
};
/// Takes 30 s at most.
stage::Step<VerifiedPlaces> verify_private_places(const std::shared_ptr<const FarTarget>& server,
                                                  const headless::private_local::Request& expected);

}  // namespace corvel
