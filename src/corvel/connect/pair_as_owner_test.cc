// This client is paired with a real gateway over SSH, without anybody at the gateway.
#include "corvel/connect/pair_as_owner.h"

#include <gtest/gtest.h>

#include <future>

#include "corvel/owner/fetch_owner_state.h"
#include "corvel/provision/gateway_endpoint.h"
#include "corvel/provision/testing/owned_server.h"
#include "corvel/servers/profile_changes.h"
#include "corvel/servers/ssh_route.h"
#include "platform/os/random.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

namespace owner = headless::owner;

// A server with a gateway of its own, and a configuration folder that has the management profile
// but no pairing yet. Where no such server starts, SetUp skips and the test body doesn't run, so
// the tests may use `server` unchecked.
struct PairAsOwner : testing::Test {
  void SetUp() override {
    auto started = OwnedServer::start();
    if (!started) GTEST_SKIP() << started.error().text;
    server.emplace(*std::move(started));
    profile = add_management_profile(config.path(), server->route(), {}).value();
  }

  // Asks the server afresh on each call, so a test can poll it.
  owner::AdminSnapshot state() const {
    return fetch_owner_state(run_over_ssh().value(), profile.route, "", owner::ReadSnapshot(), {})
        ->snapshot;
  }
  /// The pairing as the page offers it.
  NewPairing offer() const {
    // Address, fingerprint and boot come from one snapshot, so they agree with each other. The id
    // is random, which makes each offer one for a new device.
    owner::AdminSnapshot seen = state();
    profile::Pair gateway{platform::random_hex(16).value(), loopback_bind_addr(seen).value(),
                          seen.fingerprint};
    return {.profile = profile, .gateway = gateway, .boot = seen.boot, .read = true};
  }

  testing::TempFolder config;
  std::optional<OwnedServer> server;
  profile::Entry profile;
};

TEST_F(PairAsOwner, LetsThisClientInAndKeepsItsKey) {
  NewPairing pairing = offer();
  // Somebody else writes the list of servers just when the key arrives.
  std::optional<ServerListLock> writer = lock_server_list(config.path()).value();
  // On a thread of its own, as the test has to hold the lock and watch the gateway while the
  // pairing goes on.
  auto paired =
      std::async(std::launch::async, [&] { return pair_as_owner(config.path(), pairing, {}); });
  std::vector<owner::Device> devices;
  while (devices.empty()) devices = state().devices;
  // Released only once the gateway lists the device: by then it has let the client in, while the
  // list of servers was still taken.
  writer.reset();
  auto result = paired.get();
  ASSERT_TRUE(result) << result.error().text;
  EXPECT_EQ(devices[0].id, pairing.gateway.id);
  // This is how `.read = true` in the offer shows at the gateway.
  EXPECT_EQ(devices[0].files, "read");
  EXPECT_EQ(state().devices, devices) << "let in once";

  // The saved route must carry the paired gateway and resolve to a usable profile, as opening the
  // server later needs both.
  SshRoute route = find_ssh_route(config.path(), profile.route.id).value();
  EXPECT_EQ(route.gateway, pairing.gateway);
  EXPECT_TRUE(resolve_route_profile(config.path(), route));
}

TEST_F(PairAsOwner, RefusesAGatewayThatWasStartedAgain) {
  NewPairing pairing = offer();
  // The offer was made before this start, so its `boot` belongs to the run before.
  server->start_gateway();
  EXPECT_EQ(pair_as_owner(config.path(), pairing, {}).error().text,
            "Результат не подтверждён. Обновите состояние сервера перед повтором.");
  EXPECT_TRUE(check_saved_profile(config.path(), profile));
}

}  // namespace
}  // namespace corvel
