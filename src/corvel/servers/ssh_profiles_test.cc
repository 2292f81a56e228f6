/*
 * Runs the profile store, and the routes built on it, against real files in a temporary folder.
 * SshProfiles saves entries 'a' and 'b' before a test begins; Routes adds a pairing of 'a' with
 * gateway 'e' and takes the route to it. The store writes without checking, which lets the tests
 * put bad entries on disk and see the readers refuse them. Errors are compared by their text, so
 * these tests also fix which check speaks first.
 */
#include "corvel/servers/ssh_profiles.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <future>

#include "corvel/servers/connection_names.h"
#include "corvel/servers/ssh_route.h"
#include "corvel/ssh/testing/ssh_server.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using profile::Entry;
using profile::Pair;

// Spelled out instead of taken from ssh_profile_changed, so that a change of the text shows up
// here.
constexpr const char* changed = "Профиль SSH изменён или недоступен. Откройте список заново.";

// Passes every check as it stands, so a case needs to spoil just one thing. `id` has to be a hex
// digit, as it's repeated to make the 32 digits of the route's id.
Entry make_entry(char id) {
  return {
      .route = {.id = std::string(32, id),
                .uid = 1000,
                .target = {.host = "host", .port = 22, .login = "me", .identity = "/home/me/id"},
                .key = nobodys_host_key(),
                .instance = "main",
                .port = 7000}};
}
// Fits make_entry: a loopback address at the route's port, 7000. The id must differ from those of
// the saved routes, hence 'e' and 'f' in the tests.
Pair make_pair(char id) {
  return {std::string(32, id), *platform::SocketAddress::parse("127.0.0.1:7000"),
          std::string(64, 'f')};
}

// Success is an empty string, so that a comparison with "" shows the error's text when it fails.
std::string text_of(const auto& result) {
  return result ? "" : result.error().text;
}

class SshProfiles : public testing::Test {
 protected:
  // The members below are ready by now, as they are initialised before the constructor's body
  // runs.
  SshProfiles() { save({make_entry('a'), make_entry('b')}); }

  // A function of its own because ASSERT_TRUE can't stand in a constructor. The lock is a
  // temporary that is held for the write and then let go, so later calls can take it. No version
  // is given, yet the file reads back, so the default is 1.
  void save(std::vector<Entry> entries) {
    ASSERT_TRUE(write_ssh_profiles_file(lock_server_list(config_).value(),
                                        {.entries = std::move(entries)}));
  }
  Entry find(char id) { return find_management_profile(config_, std::string(32, id)).value(); }
  // Pairs without ever being cancelled and gives the error's text, "" on success.
  std::string pair(const Entry& entry, const Pair& gateway, std::string_view token = "token") {
    return text_of(store_pairing(config_, entry, gateway, token, [] { return false; }));
  }

  // The order matters: `config_` refers to the folder's path and `path_` is made from it, so the
  // folder is initialised first and destroyed last.
  testing::TempFolder folder_;
  const std::string& config_ = folder_.path();
  const std::string path_ = folder_ / "headless-ssh-v1.json";
};

TEST_F(SshProfiles, AreCheckedOneByOne) {
  EXPECT_EQ(find('b'), make_entry('b'));
  // Ids are compared with their case: 32 times 'A' doesn't find the entry with 32 times 'a'.
  EXPECT_EQ(text_of(find_management_profile(config_, std::string(32, 'A'))), changed);

  struct Case {
    void (*change)(Entry& entry);
    const char* error;
  };
  constexpr const char* alias = "Недопустимое имя профиля SSH";
  constexpr const char* answer = "Недопустимый ответ службы Headless";
  const Case cases[] = {
      {[](Entry& e) { e.route.target.login = "Root"; }, ""},
      {[](Entry& e) { e.route.target.login = "root"; }, changed},
      {[](Entry& e) { e.route.target.port = 0; }, "Недопустимый адрес SSH"},
      {[](Entry& e) { e.route.key.line += " x"; },
       "Повреждён или не поддерживается открытый ключ SSH"},
      {[](Entry& e) { e.route.uid = 0; }, changed},
      {[](Entry& e) { e.route.id += "a"; }, changed},
      {[](Entry& e) { e.route.id = std::string(32, 'b'); }, changed},
      {[](Entry& e) { e.route.instance = "Current"; }, changed},
      {[](Entry& e) { e.route.port = 0; }, changed},
      {[](Entry& e) { e.alias = "me@host:22"; }, ""},
      {[](Entry& e) { e.alias = "a:b@host"; }, alias},
      {[](Entry& e) { e.alias = ""; }, alias},
      {[](Entry& e) { e.alias = "a b"; }, alias},
      {[](Entry& e) { e.alias = "a*"; }, alias},
      {[](Entry& e) { e.alias = "a\u202Eb"; }, alias},
      {[](Entry& e) { e.pair = make_pair('e'); }, ""},
      {[](Entry& e) { e.pair = make_pair('b'); }, changed},
      {[](Entry& e) { (e.pair = make_pair('e'))->endpoint.ip[0] = 10; }, answer},
      {[](Entry& e) { (e.pair = make_pair('e'))->endpoint.port = 7001; }, answer},
      {[](Entry& e) { (e.pair = make_pair('e'))->id = "../../x"; }, answer},
  };
  for (const Case& c : cases) {
    Entry entry = make_entry('a');
    c.change(entry);
    save({make_entry('b'), entry});
    // The number printed on a failure is the case's index in the table, from 0.
    EXPECT_EQ(text_of(read_management_profiles(config_)), c.error) << &c - cases;
  }
  // An empty file isn't a missing one, and a member that isn't known is refused even in version 1.
  for (const char* text :
       {"", R"({"version":2,"entries":[]})", R"({"version":1,"entries":[],"x":1})"}) {
    testing::write_file(path_, text);
    EXPECT_EQ(text_of(read_management_profiles(config_)), changed) << text;
  }
  std::filesystem::remove(path_);
  EXPECT_EQ(read_management_profiles(config_), profile::Catalogue());
}

TEST_F(SshProfiles, AreReplacedOnlyAsTheyWereSeen) {
  Entry renamed = make_entry('a');
  renamed.alias = "lab";
  EXPECT_EQ(text_of(save_management_profile_locked(config_, make_entry('a'), renamed)), "");
  // The id is still there, but the entry has an alias by now, so the old copy no longer matches.
  // 'c' must not reach the file, and the renamed entry keeps its place before 'b'.
  EXPECT_EQ(text_of(save_management_profile_locked(config_, make_entry('a'), make_entry('c'))),
            changed);
  EXPECT_EQ(read_management_profiles(config_)->entries, (std::vector{renamed, make_entry('b')}));
}

TEST_F(SshProfiles, LeadWhereTheyDidBefore) {
  const Entry held = make_entry('a');
  profile::SshTarget target = held.route.target;
  // The identity isn't part of where a profile leads, so a target without one is still accepted.
  target.identity.reset();
  EXPECT_EQ(text_of(check_profile_endpoint(config_, held, target, "main", 7000)), "");
  constexpr const char* elsewhere =
      "Профиль указывает на другой адрес, порт или пользователя. Добавьте его как отдельный "
      "сервер.";
  EXPECT_EQ(text_of(check_profile_endpoint(config_, held, target, "main", 7001)), elsewhere);
  target.login = "you";
  EXPECT_EQ(text_of(check_profile_endpoint(config_, held, target, "main", 7000)), elsewhere);
  // 'c' was never saved: the lookup fails before the target, which is wrong as well, is compared.
  EXPECT_EQ(text_of(check_profile_endpoint(config_, make_entry('c'), target, "main", 7000)),
            changed);

  // The login is still "you" from above. Neither that nor the case of the host makes it another
  // address, so the host key alone decides.
  target.host = "HOST";
  EXPECT_EQ(text_of(find_profile_for_target(config_, target, nobodys_host_key())), "");
  EXPECT_EQ(text_of(find_profile_for_target(config_, target, {})),
            "Ключ SSH изменился. Вход отменён, профиль не заменён.");
  // No entry has port 23, so there is no saved key to differ from.
  target.port = 23;
  EXPECT_EQ(text_of(find_profile_for_target(config_, target, {})), "");
}

TEST_F(SshProfiles, APairingTakesThePlaceOfTheOneBefore) {
  // Refused for the space in the token, before anything is written. Otherwise the next line would
  // find a key file for 'e' and fail.
  EXPECT_EQ(pair(make_entry('a'), make_pair('e'), "a token"), changed);
  EXPECT_EQ(pair(make_entry('a'), make_pair('e')), "");
  // The entry given has no pair while the saved one has 'e'. By then the key for 'f' is on disk,
  // and it has to be taken back.
  EXPECT_EQ(pair(make_entry('a'), make_pair('f')), changed) << "the entry is another one now";
  EXPECT_FALSE(
      std::filesystem::exists(folder_ / "headless-ssh-v1-" + std::string(32, 'f') + ".key"));

  const Entry paired = find('a');
  EXPECT_EQ(read_profile_key_file(config_, paired.route, *paired.pair)->token, "token");
  EXPECT_EQ(pair(paired, make_pair('e')), changed) << "its key file is there already";
  EXPECT_EQ(pair(paired, make_pair('f'), "next"), "");
  // The key of the earlier gateway went when 'f' took its place.
  EXPECT_FALSE(read_profile_key_file(config_, paired.route, make_pair('e')));
  EXPECT_EQ(read_profile_key_file(config_, paired.route, make_pair('f'))->token, "next");

  ASSERT_TRUE(rename_connection(config_, ssh_name_key(paired.route.id), std::nullopt, "Lab"));
  // `paired` still names 'e'. Forgetting needs the entry as it is now, so this attempt removes
  // nothing and the next one does.
  EXPECT_EQ(text_of(forget_management_profile(config_, paired)), changed);
  EXPECT_EQ(text_of(forget_management_profile(config_, find('a'))), "");
  EXPECT_FALSE(read_profile_key_file(config_, paired.route, make_pair('f')));
  // The name "Lab" goes with the profile.
  EXPECT_EQ(read_connection_names(config_), ConnectionNames());
  EXPECT_EQ(read_management_profiles(config_)->entries, std::vector{make_entry('b')});
}

// ---- Routes ----

class Routes : public SshProfiles {
 protected:
  // The base class has saved 'a' by now. EXPECT is used since ASSERT can't stand in a constructor.
  Routes() {
    EXPECT_EQ(pair(make_entry('a'), make_pair('e')), "");
    route_ = find_ssh_route(config_, std::string(32, 'a')).value();
  }
  SshRoute route_;
};

TEST_F(Routes, AreKnownByWhereTheyLead) {
  EXPECT_EQ(text_of(find_ssh_route(config_, std::string(32, 'b'))), changed) << "not paired";
  EXPECT_EQ(format_ssh_destination(route_.entry.route), "me@host:22 · main:7000");
  SshRoute other = route_;
  // An alias is only another name for the same way, so the digest stays; another host changes it.
  other.entry.alias = "lab";
  EXPECT_EQ(route_identity_digest(other), route_identity_digest(route_));
  // An IPv6 host gets brackets, or its colons would run into the port.
  other.entry.route.target.host = "::1";
  EXPECT_NE(route_identity_digest(other), route_identity_digest(route_));
  EXPECT_EQ(format_ssh_destination(other.entry.route), "me@[::1]:22 · main:7000");
}

TEST_F(Routes, TheirKeyFollowsAChangeOfTheLogin) {
  EXPECT_EQ(resolve_route_profile(config_, route_)->token, "token");
  const std::string key_file = folder_ / "headless-ssh-v1-" + std::string(32, 'e') + ".key";
  // Compared below to show that refused calls leave the key file alone.
  const auto written = std::filesystem::last_write_time(key_file);

  // Whoever changes it notes the old target in the key file first.
  profile::Key key = read_profile_key_file(config_, route_.entry.route, route_.gateway).value();
  Entry with_new_key = route_.entry;
  with_new_key.route.target.identity = "/home/me/new";
  ASSERT_TRUE(save_management_profile_locked(config_, route_.entry, with_new_key));
  // The old route fails on the saved profile, which has another identity. The new one fails on the
  // key, which still has the old identity and no `previous`.
  EXPECT_EQ(text_of(resolve_route_profile(config_, route_)), changed);
  const SshRoute moved{with_new_key, route_.gateway};
  EXPECT_EQ(text_of(resolve_route_profile(config_, moved)), changed);
  EXPECT_EQ(std::filesystem::last_write_time(key_file), written);

  // Now the key fits: its route differs in the identity alone, and `previous` equals the new
  // target.
  key.previous = with_new_key.route.target;
  ASSERT_TRUE(write_pair_route_record(lock_server_list(config_).value(), key));
  {
    // While the lock is held elsewhere the key is still handed out, but the file can't be brought
    // up to date.
    ServerListLock others = lock_server_list(config_).value();
    EXPECT_EQ(resolve_route_profile(config_, moved)->token, "token") << "nobody waits for a lock";
  }
  // With the lock free, this call writes the key for the new route and without `previous`.
  EXPECT_EQ(resolve_route_profile(config_, moved)->token, "token");
  key.route = with_new_key.route;
  key.previous.reset();
  EXPECT_EQ(testing::read_file(key_file), profile::serialize(key)) << "settled";
}

TEST_F(Routes, AccessLastsAsLongAsTheProfile) {
  auto guard = std::make_shared<AccessGuard>();
  std::promise<void> revoked;
  guard->set_revoke_hook([&] { revoked.set_value(); });
  // The entry as it was saved with 'e', but 'f' as the gateway: the state of a client in the
  // middle of a new pairing.
  const SshRoute pairing{route_.entry, make_pair('f')};
  FolderWatcher watcher = start_owner_watch(config_, pairing, guard).value();
  ASSERT_EQ(pair(route_.entry, make_pair('f')), "");
  Entry paired = find('a');
  paired.alias = "lab";
  ASSERT_TRUE(save_management_profile_locked(config_, find('a'), paired));
  EXPECT_FALSE(guard->is_revoked()) << "a new pairing or name changes nothing of where it leads";
  // Another SSH port makes it another route. The watcher notices on its own time, so the test
  // waits for the hook, up to 20 s.
  paired.route.target.port = 2222;
  ASSERT_TRUE(save_management_profile_locked(config_, find('a'), paired));
  EXPECT_EQ(revoked.get_future().wait_for(20s), std::future_status::ready);
  EXPECT_EQ(text_of(start_owner_watch(config_, pairing, guard)), changed);
}

}  // namespace
}  // namespace corvel
