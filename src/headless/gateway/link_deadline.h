// What every step towards a gateway's link looks at: how long it may still take, and whether
// anybody wants it.
#pragma once
#include <chrono>

#include "base/result.h"
#include "headless/gateway/link_error.h"
#include "platform/web/patience.h"

namespace headless {

struct LinkDeadline {
  /// Chooses the text once the time is over.
  enum class Phase { Dial, Admission, MuxStart };

  base::Instant deadline;
  const platform::Wake* cancel = nullptr;
  Phase phase = Phase::Dial;

  void extend(Phase next, std::chrono::seconds time) {
    phase = next;
    deadline = base::Instant::clock::now() + time;
  }
  platform::Patience patience() const { return {deadline, cancel}; }

  /// The error once it is called off or too late.
  LinkResult<> check() const;
  /// What to tell when a step that waited ended so: `otherwise`, unless the wait itself ended.
  GatewayLinkError explain(const base::Error& error, GatewayLinkError otherwise) const;
};

}  // namespace headless
