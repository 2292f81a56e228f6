/*
 * Follows a pairing from the invitation to the forgotten server, with real files in a temporary
 * folder. The helpers turn results into error texts, where an empty text means success. Locks that
 * must be released midway are held in an optional, and waiting is tested with a second thread.
 */
#include "corvel/servers/pairing.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <future>

#include "corvel/servers/connection_names.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;

constexpr const char* not_current =
    "This Corvel pairing is no longer current. Select the server again.";

class Pairing : public testing::Test {
 protected:
  PairedServer begin() { return begin_pairing(config_, invitation_).value(); }
  std::string confirm(const Server& server, std::string_view key = "key") {
    auto confirmed = confirm_issued_key(config_, server, key);
    return confirmed ? "" : confirmed.error().text;
  }
  std::string read_error(std::string_view id) {
    auto paired = read_paired_server(config_, id);
    return paired ? "" : paired.error().text;
  }

  testing::TempFolder folder_;
  // A subfolder that doesn't exist at first, so a test can tell whether anything was written.
  const std::string config_ = folder_ / "config";
  const headless::PairingInvitation invitation_{"host.example:7000", std::string(64, 'f'), "token"};
};

TEST_F(Pairing, EndsWithTheGatewaysOwnKey) {
  PairedServer paired = begin();
  const Server server = paired.server;
  EXPECT_EQ(paired.secret, "token");
  EXPECT_EQ(read_error(server.id), not_current) << "it is not in the list yet";
  // The invitation's own token is no new key.
  EXPECT_EQ(confirm(server, "token"), "The gateway did not issue a new Corvel key.");
  // A space isn't allowed in a credential.
  EXPECT_EQ(confirm(server, "a key"), "Missing or invalid Corvel credential.");
  // The two refusals above have left the pending record as it was, so the right key still works.
  EXPECT_EQ(confirm(server), "");
  // The record now holds an issued key and is no longer pending.
  EXPECT_EQ(confirm(server), not_current);

  PairedServer stored = read_paired_server(config_, server.id).value();
  EXPECT_EQ(stored.server, server);
  EXPECT_EQ(stored.secret, "key");
  EXPECT_NE(begin().server.id, server.id) << "the same invitation makes another server";
}

TEST_F(Pairing, AnInvitationIsCheckedBeforeAnythingIsWritten) {
  // Port 0 is refused, and in the next line a token with a space.
  EXPECT_FALSE(begin_pairing(config_, {"host:0", std::string(64, 'f'), "token"}));
  EXPECT_FALSE(begin_pairing(config_, {"host:1", std::string(64, 'f'), "a token"}));
  EXPECT_FALSE(std::filesystem::exists(config_));
}

TEST_F(Pairing, AnIssuedKeyWaitsForOthersWhoWrite) {
  const Server server = begin().server;
  auto others = std::optional(lock_server_list(config_).value());
  auto confirmed = std::async(std::launch::async, [&] { return confirm(server); });
  // With the usual patience it would have failed by now. That it still waits shows the longer one.
  EXPECT_EQ(confirmed.wait_for(2 * usual_patience), std::future_status::timeout);
  EXPECT_EQ(read_error(server.id), not_current) << "whoever reads doesn't wait";
  others.reset();
  // The pending record was untouched during the wait, so the key is saved once the lock is free.
  EXPECT_EQ(confirmed.get(), "");
}

TEST_F(Pairing, AForgottenServerLeavesNothing) {
  const Server server = begin().server;
  ASSERT_EQ(confirm(server), "");
  const std::string name = wss_name_key(server.id);
  ASSERT_TRUE(rename_connection(config_, name, std::nullopt, "Home"));
  auto guard = std::make_shared<AccessGuard>();
  // Registered under the server's id, which is how forgetting the server finds it.
  register_access_guard(guard, server.id);

  // The id becomes part of file names, so one with a path in it is refused. The next line shows
  // that the server was still there.
  EXPECT_FALSE(forget_server_record(config_, "../" + server.id));
  EXPECT_TRUE(forget_server_record(config_, server.id));
  EXPECT_TRUE(guard->is_revoked());
  EXPECT_EQ(read_key_record(config_, server.id), std::nullopt);
  // The name given above was the only one, so none are left.
  EXPECT_EQ(read_connection_names(config_), ConnectionNames());
  EXPECT_EQ(read_error(server.id), not_current);

  // A pairing that was never confirmed can be cleaned up the same way.
  const Server pending = begin().server;
  // It has no row in the list, just a key record, and that must go as well.
  EXPECT_TRUE(forget_server_record(config_, pending.id));
  EXPECT_EQ(read_key_record(config_, pending.id), std::nullopt);
}

TEST_F(Pairing, AccessEndsWhenTheListHasAnotherServer) {
  Server server = begin().server;
  ASSERT_EQ(confirm(server), "");
  auto guard = std::make_shared<AccessGuard>();
  std::promise<void> revoked;
  // Set before the watch starts, so that no revocation is missed.
  guard->set_revoke_hook([&] { revoked.set_value(); });
  FolderWatcher watcher = watch_server_list(config_, server, guard).value();
  EXPECT_FALSE(guard->is_revoked());
  // The id stays the same. A different fingerprint alone makes it another server.
  server.fingerprint = std::string(64, '0');
  ASSERT_TRUE(write_server_list(lock_server_list(config_).value(), {server}));
  // The revocation comes from the watcher's thread, so the test waits for it, though not forever.
  EXPECT_EQ(revoked.get_future().wait_for(20s), std::future_status::ready);
}

}  // namespace
}  // namespace corvel
