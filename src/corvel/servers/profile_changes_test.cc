#include "corvel/servers/profile_changes.h"

#include <gtest/gtest.h>

#include <future>

#include "corvel/servers/profile_cancel.h"
#include "corvel/ssh/testing/ssh_server.h"
#include "platform/os/disk.h"
#include "platform/os/testing/stand_in.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using profile::Address;
using profile::Entry;

struct ProfileChanges : testing::Test {
  // Gives the new id or the error text, so one string comparison covers both outcomes. An id has
  // 32 characters, which is how the tests tell that a server was added.
  std::string add(const Address& route, std::optional<std::string> alias = {}) {
    auto added = add_management_profile(folder.path(), route, std::move(alias));
    return added ? added->route.id : added.error().text;
  }
  std::vector<Entry> saved() const {
    return read_management_profiles(folder.path()).value().entries;
  }
  // Reads the entry back after storing the pairing, because the one that was added has no pair
  // yet.
  Entry add_paired() {
    Entry entry = add_management_profile(folder.path(), route, {}).value();
    profile::Pair gateway{std::string(32, 'b'), *platform::SocketAddress::parse("127.0.0.1:7000"),
                          std::string(64, 'c')};
    EXPECT_TRUE(store_pairing(folder.path(), entry, gateway, "token", [] { return false; }));
    return saved().at(0);
  }

  testing::TempFolder folder;
  Address route{.uid = 1000,
                .target = {.host = "far", .port = 22, .login = "deck"},
                .key = nobodys_host_key(),
                .instance = "main",
                .port = 7000};
};

TEST_F(ProfileChanges, AServerIsAddedOnce) {
  const std::string id = add(route);
  EXPECT_EQ(id.size(), 32);
  EXPECT_EQ(add(route), id);

  const std::string exists =
      "Сервер уже добавлен. Чтобы выбрать другой профиль SSH, откройте «Профиль».";
  EXPECT_EQ(add(route, "far"), exists);
  Address other = route;
  other.target.host = "FAR";
  EXPECT_EQ(add(other), "Недопустимый адрес SSH") << "saved hosts are in lower case";
  other = route;
  other.uid = 1001;
  // The uid is compared before the rest of the target, so this is not reported as a server that
  // exists.
  EXPECT_EQ(add(other), "UID владельца изменился. Проверьте учётную запись на сервере.");
  other.target.login = "guest";
  EXPECT_EQ(add(other).size(), 32) << "another account of the same machine";
  other.target.identity = "/id";
  EXPECT_EQ(add(other), exists);
  other.key =
      normalize_host_key("ssh-ed25519",
                         "AAAAC3NzaC1lZDI1NTE5AAAAINIcmWkE+0vpCjsHCf44BYqaFjw/NO3wbWRpx7Gc2S40")
          .value();
  // The login is new, but host and port are those of a known machine, whose key must not differ.
  other.target.login = "third";
  EXPECT_EQ(add(other), "Ключ SSH изменился. Проверьте ключ у владельца. Профиль не заменён.");
  // Another port counts as another machine, so the new key is accepted. Saved by now are deck and
  // guest at port 22 and third at port 23.
  other.target.port = 23;
  EXPECT_EQ(add(other).size(), 32);
  EXPECT_EQ(saved().size(), 3);
}

TEST_F(ProfileChanges, ANewLoginKeepsThePairing) {
  const Entry entry = add_paired();
  Entry changed = entry;
  changed.alias = "far";
  changed.route.target.identity = "/new_id";
  bool is_cancelled = true;
  auto replace = [&] {
    return replace_profile_login(folder.path(), entry, changed, [&] { return is_cancelled; });
  };
  // Cancelled before anything is written, so the same replacement can succeed below.
  EXPECT_FALSE(replace());
  is_cancelled = false;
  ASSERT_TRUE(replace());
  EXPECT_EQ(saved().at(0), changed);
  EXPECT_TRUE(read_profile_key_file(folder.path(), changed.route, *entry.pair));
  EXPECT_TRUE(read_profile_key_file(folder.path(), entry.route, *entry.pair))
      << "as after a crash between the two files";
  EXPECT_FALSE(replace()) << "the profile has changed since";

  Entry moved = changed;
  // The login name is not among the fields that may differ.
  moved.route.target.login = "guest";
  EXPECT_FALSE(replace_profile_login(folder.path(), changed, moved, [] { return false; }));
}

/// Takes a few writes before there is no more space.
struct FullDisk : platform::Disk {
  explicit FullDisk(int room) : room(room) {}
  base::Result<size_t> write(const platform::File& file, std::string_view bytes) override {
    // Counts calls, not bytes: with room 2 two writes pass and the third fails, as do all after
    // it.
    if (room-- <= 0) return base::fail(base::ErrorKind::DiskFull, "No space left on device");
    return Disk::write(file, bytes);
  }
  int room;
};

TEST_F(ProfileChanges, LoseNoPairingToAFullDisk) {
  Entry entry = add_paired();
  bool is_done = false;
  // Each round allows one more write than the last, until the replacement succeeds. A failed round
  // must leave the old profile, from which the next one starts. The write that would restore the
  // key can fail too, so the key has to be readable for whichever profile is left.
  for (int room = 0; !is_done; ++room) {
    Entry changed = entry;
    changed.route.target.identity = "/new_id";
    {
      FullDisk disk(room);
      // In force only within this block; the checks below use the ordinary disk.
      platform::StandIn<platform::Disk> in_force(disk);
      is_done =
          replace_profile_login(folder.path(), entry, changed, [] { return false; }).has_value();
    }
    const Entry left = saved().at(0);
    EXPECT_EQ(left, is_done ? changed : entry) << room;
    EXPECT_TRUE(read_profile_key_file(folder.path(), left.route, *left.pair)) << room;
  }
}

TEST_F(ProfileChanges, APairingThatIsOverLeavesNoKey) {
  const Entry entry = add_paired();
  auto left = drop_pairing(folder.path(), entry);
  ASSERT_TRUE(left) << left.error().text;
  EXPECT_FALSE(left->pair);
  EXPECT_TRUE(check_saved_profile(folder.path(), *left));
  EXPECT_FALSE(check_saved_profile(folder.path(), entry));
  EXPECT_FALSE(read_profile_key_file(folder.path(), entry.route, *entry.pair));
}

TEST_F(ProfileChanges, CallWorkOff) {
  const Entry entry = add_paired();
  std::stop_source page;
  ProfileCancel cancel = ProfileCancel::start(folder.path(), entry, page.get_token()).value();
  Entry renamed = entry;
  renamed.alias = "far";
  ASSERT_TRUE(save_management_profile_locked(folder.path(), entry, renamed));
  EXPECT_FALSE(cancel.is_cancelled()) << "another name is the same server";

  std::promise<void> called_off;
  // The watcher's thread sets the promise. is_cancelled looks at the file itself and is true
  // without waiting for it, while the future proves that the token fires too.
  std::stop_callback wait(cancel.token(), [&] { called_off.set_value(); });
  ASSERT_TRUE(drop_pairing(folder.path(), renamed));
  EXPECT_TRUE(cancel.is_cancelled());
  called_off.get_future().wait();
  EXPECT_FALSE(ProfileCancel::start(folder.path(), entry, {}));

  ProfileCancel second =
      ProfileCancel::start(folder.path(), saved().at(0), page.get_token()).value();
  // Stop callbacks run inside request_stop, so the second token has stopped when this returns and
  // nothing has to be awaited.
  page.request_stop();
  EXPECT_TRUE(second.token().stop_requested());
}

}  // namespace
}  // namespace corvel
