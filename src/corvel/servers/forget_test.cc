/*
 * Checks that forgetting a gateway server clears its key, its row and its pool entry, and that a
 * failure at the key leaves the rest for another try. Each test starts with one confirmed server
 * and a pool of two entries, the server and the local one.
 */
#include "corvel/servers/forget.h"

#include <gtest/gtest.h>

#include "corvel/servers/pairing.h"
#include "corvel/servers/pool_file.h"
#include "platform/os/testing/stand_in.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

class Forgetting : public testing::Test {
 protected:
  Forgetting() {
    server_ =
        begin_pairing(config_, {"host.example:7000", std::string(64, 'f'), "token"}).value().server;
    EXPECT_TRUE(confirm_issued_key(config_, server_, "key"));
    EXPECT_TRUE(add_to_pool(config_, {headless::FarWss{server_.id}, "host"}));
    EXPECT_TRUE(add_to_pool(config_, {headless::LocalMux(), "Локально"}));
  }

  bool is_listed() { return corvel::is_listed(config_, server_); }
  size_t pooled() { return read_pool_file(config_)->entries.size(); }

  testing::TempFolder folder_;
  const std::string config_ = folder_ / "config";
  Server server_;
};

TEST_F(Forgetting, AlsoTakesTheServerOutOfThePool) {
  EXPECT_TRUE(forget_server(config_, server_.id));
  EXPECT_FALSE(is_listed());
  EXPECT_EQ(read_key_record(config_, server_.id), std::nullopt);
  // The local entry is the one that stays.
  EXPECT_EQ(pooled(), 1u);
}

TEST_F(Forgetting, AServerWhoseKeyCannotBeDeletedStaysInTheList) {
  // Fails each removal and leaves the other disk operations as the base class has them.
  struct : platform::Disk {
    base::Result<> remove(const platform::Place&) override {
      return base::fail(base::ErrorKind::AccessDenied, "Permission denied");
    }
  } read_only;
  {
    // In force until the end of the block, so the later try can delete the key.
    platform::StandIn<platform::Disk> in_force(read_only);
    EXPECT_FALSE(forget_server(config_, server_.id));
  }
  EXPECT_TRUE(is_listed());
  // The key is deleted first, and its failure returns before the list or the pool is touched.
  EXPECT_EQ(pooled(), 2u);
  EXPECT_TRUE(forget_server(config_, server_.id)) << "the next try";
  EXPECT_FALSE(is_listed());
}

TEST_F(Forgetting, ChangesNothingWhileAnotherClientWrites) {
  // An optional, so that the lock can be released in the middle of the test.
  auto others = std::optional(lock_server_list(config_).value());
  EXPECT_FALSE(forget_server(config_, server_.id));
  EXPECT_TRUE(is_listed());
  EXPECT_TRUE(read_key_record(config_, server_.id)->has_value());
  others.reset();
  EXPECT_TRUE(forget_server(config_, server_.id));
}

}  // namespace
}  // namespace corvel
