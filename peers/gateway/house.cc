#include "peers/gateway/house.h"

#include <algorithm>
#include <chrono>
#include <ranges>

namespace gateway {

uint64_t unix_seconds() {
  auto now = std::chrono::system_clock::now().time_since_epoch();
  return static_cast<uint64_t>(std::chrono::duration_cast<std::chrono::seconds>(now).count());
}

void House::add_visitor(std::shared_ptr<Visitor> visitor) {
  constexpr ptrdiff_t most_strangers = 250;
  auto strangers = std::views::filter(visitors, [](const auto& other) {
    return other->device_id.empty() && !other->asks && !other->must_go;
  });
  if (std::ranges::distance(strangers) >= most_strangers) send_away(*strangers.front());
  visitors.push_back(std::move(visitor));
}

base::Result<> House::decide(Visitor& visitor, bool is_allowed, bool is_full, bool may_read) {
  Visitor::Request& asks = *visitor.asks;
  // Others may have come with it, too, or the owner has closed it meanwhile.
  if (is_allowed && !asks.has_spent_invitation && !guests.find_invitation(asks.invitation))
    return base::fail(base::ErrorKind::NotFound, "the invitation doesn't count any more");
  // First: a power cut in between may cost an invitation, but never leaves one beside its key.
  TRY(guests.spend_invitation(asks.invitation));
  asks.has_spent_invitation = true;
  Visitor::Verdict verdict;
  if (is_allowed) verdict.key = TRY(guests.issue_key(asks.device, is_full, may_read));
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
