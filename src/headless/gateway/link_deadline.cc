/*
 * Turns a cancelled or overdue wait into the error the user reads. check() serves between the
 * steps, and explain() translates the error of a step that did the waiting itself. Both take the
 * text for lateness from expiry(), so the phase that extend() set last decides it.
 */
#include "headless/gateway/link_deadline.h"

#include <utility>

namespace headless {
namespace {

GatewayLinkError expiry(LinkDeadline::Phase phase) {
  switch (phase) {
    case LinkDeadline::Phase::Dial: return {"Corvel gateway did not answer in time", true};
    case LinkDeadline::Phase::Admission: return {"Corvel admission timed out"};
    case LinkDeadline::Phase::MuxStart: return {"the gateway's mux did not start in time", true};
  }
  std::unreachable();
}

}  // namespace

GatewayLinkError LinkDeadline::explain(const base::Error& error, GatewayLinkError otherwise) const {
  if (error.kind == base::ErrorKind::Interrupted) return {"far mux dial cancelled"};
  if (error.kind == base::ErrorKind::TimedOut) return expiry(phase);
  return otherwise;
}

LinkResult<> LinkDeadline::check() const {
  // Only looks whether it was called off, and doesn't wait.
  if (cancel) {
    // A zero Instant has long passed, so this is a mere poll. It precedes the clock test: a dial
    // both cancelled and late reports the cancel.
    auto called_off = wait_for(cancel->descriptor(), platform::Want::Read, base::Instant{});
    if (called_off == platform::Waited::Ready)
      return std::unexpected(explain({base::ErrorKind::Interrupted, 0, ""}, {}));
  }
  if (base::Instant::clock::now() >= deadline) return std::unexpected(expiry(phase));
  return {};
}

}  // namespace headless
