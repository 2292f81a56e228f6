/*
 * Tries guards against a scripted connection, and then the watch that revokes a guard when a
 * profile no longer matches. The first tests register, attach and revoke, and wait for the
 * connection to end. Those of the watch begin after its first look at the folder, so that what
 * they do next is what it reacts to, and a hook that fulfils a promise tells them of a revoke.
 */
#include "corvel/servers/access_guard.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <thread>

#include "corvel/servers/guard_watcher.h"
#include "headless/mux/testing/scripted_brain.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using headless::MuxConnection;
using headless::ScriptedBrain;

class AccessGuardTest : public testing::Test {
 protected:
  AccessGuardTest() {
    brain_.say_hello();
    connection_ = brain_.connect();
  }

  ScriptedBrain brain_;
  std::shared_ptr<MuxConnection> connection_;
  std::shared_ptr<AccessGuard> guard_ = std::make_shared<AccessGuard>();
};

TEST_F(AccessGuardTest, RevokingAServerEndsItsConnections) {
  register_access_guard(guard_, "ssh:r1");
  EXPECT_FALSE(connection_has_access(*connection_));
  EXPECT_TRUE(guard_->attach_connection(connection_, FileAccess::Refused));
  // Being attached isn't enough: file access has to be granted as well. Attaching once more
  // replaces what the guard held.
  EXPECT_FALSE(connection_has_access(*connection_));
  EXPECT_TRUE(guard_->attach_connection(connection_, FileAccess::Allowed));
  EXPECT_TRUE(connection_has_access(*connection_));

  // A key that is merely the beginning of the registered one revokes nothing.
  revoke_access("ssh:r");
  EXPECT_FALSE(guard_->is_revoked());
  revoke_access("ssh:r1");
  EXPECT_TRUE(guard_->is_revoked());
  EXPECT_TRUE(connection_->wait_lost(5s));
  EXPECT_FALSE(connection_has_access(*connection_));
}

TEST_F(AccessGuardTest, ARevokedGuardLetsNothingThrough) {
  int calls = 0;
  guard_->set_revoke_hook([&] { ++calls; });
  // Takes the first hook out, so the revoke calls none and the count stays 0. The hook set
  // afterwards runs during the call that sets it.
  guard_->clear_revoke_hook();
  guard_->revoke();
  EXPECT_EQ(calls, 0);
  guard_->set_revoke_hook([&] { ++calls; });
  EXPECT_EQ(calls, 1) << "at once";
  EXPECT_FALSE(guard_->attach_connection(connection_, FileAccess::Allowed));
  EXPECT_TRUE(connection_->wait_lost(5s));
}

TEST(AccessKey, IsThatOfTheServer) {
  using headless::SourceKind;
  auto server = std::make_shared<SourceKind>(headless::FarSsh{"r"});
  EXPECT_EQ(access_key(headless::FarWss{"id"}), "id");
  EXPECT_EQ(access_key(headless::FleetPlace{server, "p"}), "ssh:r");
  EXPECT_EQ(access_key(headless::LocalMux{}), "local-attach:");
  EXPECT_EQ(access_key(headless::WslMux{"Debian", "work"}), "wsl-attach:Debian:work");
}

// ---- Watching ----

class GuardWatcher : public testing::Test {
 protected:
  GuardWatcher() {
    guard_->set_revoke_hook([this] { revoked_.set_value(); });
  }

  /// Returns after the first look.
  FolderWatcher watch(std::function<bool()> still_matches) {
    auto look = [this, still_matches = std::move(still_matches)] {
      bool matches = still_matches();
      ++looks_;
      looks_.notify_all();
      return matches;
    };
    auto watcher = watch_profile_guard("watch", folder_.path(), guard_, std::move(look));
    // Waits until the count has left 0, so a test changes things after the first look and not
    // before it.
    looks_.wait(0);
    return std::move(watcher.value());
  }

  testing::TempFolder folder_;
  std::atomic<int> looks_ = 0;
  std::promise<void> revoked_;
  std::shared_ptr<AccessGuard> guard_ = std::make_shared<AccessGuard>();
};

TEST_F(GuardWatcher, RevokesWhenTheProfileChanged) {
  std::atomic<bool> matches = true;
  FolderWatcher watcher = watch([&] { return matches.load(); });
  EXPECT_FALSE(guard_->is_revoked());
  // Comes before the write, which wakes the watch: its next look has to find the change.
  matches = false;
  testing::write_file(folder_ / "profile", "");
  EXPECT_EQ(revoked_.get_future().wait_for(20s), std::future_status::ready);
}

TEST_F(GuardWatcher, LeavesTheAccessWhenItsOwnerLetsGo) {
  // The watch lets go of it when it is over.
  auto held = std::make_shared<bool>(true);
  // After the move the look alone owns the flag. Once this pointer has expired, the watch has let
  // go of its function, and the guard can be checked.
  std::weak_ptr<bool> watching = held;
  {
    FolderWatcher watcher = watch([held = std::move(held)] { return *held; });
  }
  while (!watching.expired()) std::this_thread::yield();
  EXPECT_FALSE(guard_->is_revoked());
}

TEST_F(GuardWatcher, RevokesWhenItCannotWatchAnyMore) {
  SharedHandle broken(platform::INVALID_HANDLE_VALUE, [](auto) {});
  // Runs in the test's own thread, so there is nothing to wait for, and revokes although the look
  // says that the profile matches.
  guard_profile(folder_.path(), broken, *guard_, [] { return true; });
  EXPECT_TRUE(guard_->is_revoked());
}

}  // namespace
}  // namespace corvel
