/*
 * Pairs a saved SSH profile, drops the pairing and compares both the returned entry and the stored
 * one with the profile as it was before.
 */
#include "corvel/servers/drop_pairing.h"

#include <gtest/gtest.h>

#include "corvel/servers/ssh_profiles.h"
#include "corvel/ssh/testing/ssh_server.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

TEST(DropPairing, LeavesTheProfileWithoutItsKey) {
  testing::TempFolder folder;
  // It has no pair, so it serves both as the starting state and as the expected result.
  const profile::Entry entry{
      .route = {.id = std::string(32, 'a'),
                .uid = 1000,
                .target = {.host = "host", .port = 22, .login = "me", .identity = "/home/me/id"},
                .key = nobodys_host_key(),
                .instance = "main",
                .port = 7000}};
  ASSERT_TRUE(
      write_ssh_profiles_file(lock_server_list(folder.path()).value(), {.entries = {entry}}));
  const profile::Pair pair{std::string(32, 'b'), *platform::SocketAddress::parse("127.0.0.1:7000"),
                           std::string(64, 'f')};
  ASSERT_TRUE(store_pairing(folder.path(), entry, pair, "token", [] { return false; }));

  // store_pairing has added the pair to the saved entry, so this older copy is refused. The
  // pairing must survive that, as the next lines read it back and drop it.
  EXPECT_FALSE(drop_pairing(folder.path(), entry)) << "that isn't what is saved";
  const profile::Entry paired = find_management_profile(folder.path(), entry.route.id).value();
  EXPECT_EQ(drop_pairing(folder.path(), paired).value(), entry);
  EXPECT_EQ(find_management_profile(folder.path(), entry.route.id).value(), entry);
  EXPECT_FALSE(read_profile_key_file(folder.path(), entry.route, pair));
}

}  // namespace
}  // namespace corvel
