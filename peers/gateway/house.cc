#include "peers/gateway/house.h"

#include <chrono>

namespace gateway {

uint64_t unix_seconds() {
  auto now = std::chrono::system_clock::now().time_since_epoch();
  return static_cast<uint64_t>(std::chrono::duration_cast<std::chrono::seconds>(now).count());
}

base::Result<> House::decide(Visitor& visitor, bool is_allowed, bool is_full, bool may_read) {
  const std::string& invitation = visitor.asks->invitation;
  // Others may have come with it, too, or the owner has closed it meanwhile.
  if (is_allowed && !guests.find_invitation(invitation))
    return base::fail(base::ErrorKind::NotFound, "the invitation doesn't count any more");
  // First: a power cut in between may cost an invitation, but never leaves one beside its key.
  TRY(guests.spend_invitation(invitation));
  Visitor::Verdict verdict;
  if (is_allowed) verdict.key = TRY(guests.issue_key(visitor.asks->device, is_full, may_read));
  ++revision;
  visitor.verdict = std::move(verdict);
  visitor.news.set();
  return {};
}

void House::cut_off(std::string_view device_id) {
  for (const auto& visitor : visitors) {
    if (visitor->device_id == device_id) send_away(*visitor);
  }
}

}  // namespace gateway
