/*
 * Converts replies of the two older owner protocols into the version 3 form. Fields that both
 * forms share are moved over, and the rest is converted or set to a starting value.
 */
#include "corvel/owner/upgrade_reply.h"

#include <utility>

#include "headless/records/setting_group.h"

namespace corvel {

namespace owner = headless::owner;

owner::ResponseV3 upgrade_owner2_reply(owner::Response reply) {
  owner::Snapshot& old = reply.snapshot;
  owner::SnapshotV3 snapshot{.server = std::move(old.server),
                             .revision = old.revision,
                             .devices = std::move(old.devices),
                             .pairing = std::move(old.pairing),
                             .machines = std::move(old.machines),
                             .policy = std::move(old.policy),
                             .has_key = old.has_key,
                             .model_health = std::move(old.model_health)};
  // Settings have another type in version 3, so they are converted one by one, in their old order.
  for (owner::Setting& setting : old.settings)
    snapshot.settings.push_back(upgrade_setting(std::move(setting)));
  // Every alternative of the old result must convert to OutcomeV3, or the visit doesn't compile.
  auto same = [](auto&& outcome) -> owner::OutcomeV3 { return std::move(outcome); };
  return {3, std::move(snapshot), std::visit(same, std::move(reply.result))};
}

owner::ResponseV3 upgrade_owner1_reply(owner::ResponseV1 reply) {
  owner::SnapshotV3 snapshot{
      .server = std::move(reply.snapshot), .revision = 1, .policy = owner::first_policy()};
  // The devices are read from their new place, because reply.snapshot has been moved from.
  for (const owner::Device& device : snapshot.server.devices)
    snapshot.devices.push_back({.device = device});
  return {3, std::move(snapshot), owner::Done()};
}

}  // namespace corvel
