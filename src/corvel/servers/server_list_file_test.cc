/*
 * Exercises the server list, its lock and the key files on real files in a temporary folder. The
 * fixture gives every test a folder of its own, and tests that write through the library take the
 * lock first. Waiting for the lock runs on a manual clock, so ten seconds of patience cost no real
 * time.
 */
#include "corvel/servers/server_list_file.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "testing/temp_folder.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using headless::IssuedKey;
using testing::read_file;
using testing::write_file;

// The id and the fingerprint have just the length and the lowercase hex digits that
// `validate_server_entry` asks for.
const std::string id(32, 'a');
const std::string fingerprint(64, 'f');
const Server server{id, "host.example:7000", fingerprint};

class ServerListFile : public testing::Test {
 protected:
  // Puts raw text in place of the list and returns the error of reading it, or an empty text when
  // it is accepted.
  std::string read_error(std::string_view text) {
    write_file(folder_ / "servers.json", text);
    auto list = read_server_list(folder_.path());
    return list ? "" : list.error().text;
  }

  testing::TempFolder folder_;
};

TEST_F(ServerListFile, IsReadBackOrRefusedAsAWhole) {
  // Nothing has been written yet: a missing file reads as an empty list.
  EXPECT_EQ(read_server_list(folder_.path()), std::vector<Server>());
  {
    // The lock is released at the end of this block; the reads after it work without one.
    ServerListLock lock = lock_server_list(folder_.path()).value();
    ASSERT_TRUE(write_server_list(lock, {server}));
  }
  EXPECT_EQ(read_server_list(folder_.path()), std::vector{server});
  EXPECT_TRUE(is_listed(folder_.path(), server));
  // One other digit in the port is enough to make it a different server.
  EXPECT_FALSE(is_listed(folder_.path(), {id, "host.example:7001", fingerprint}));

  std::string entry = json::to_text(server);
  constexpr const char* invalid = "Invalid Corvel server record.";
  // The cases are, in order: an empty list, another version, an unknown field, text after the end,
  // the same server twice, and an empty file.
  const std::pair<std::string, const char*> cases[] = {
      {R"({"version":1,"servers":[]})", ""},
      {R"({"version":2,"servers":[]})", "Unsupported Corvel server list version."},
      {R"({"version":1,"servers":[],"more":1})", invalid},
      {R"({"version":1,"servers":[]}})", invalid},
      {R"({"version":1,"servers":[)" + entry + "," + entry + "]}", invalid},
      {"", invalid},
  };
  for (const auto& [text, error] : cases) EXPECT_EQ(read_error(text), error) << text;

  std::filesystem::remove(folder_ / "servers.json");
  // The link leads nowhere, yet it isn't taken for a missing file: the link itself is inspected,
  // not its target.
  std::filesystem::create_symlink("elsewhere", folder_ / "servers.json");
  EXPECT_EQ(read_server_list(folder_.path()).error().text,
            "Expected a regular Corvel profile file.");
}

TEST(ServerEntry, HasTheFormThatAnInvitationGivesIt) {
  for (const char* dial : {"host.example:7000", "127.0.0.1:1", "[::1]:65535"})
    EXPECT_TRUE(validate_server_entry({id, dial, fingerprint})) << dial;
  // Some of these could be understood, such as "HOST:1" or "[::01]:1", but aren't in the one
  // accepted spelling.
  for (const char* dial : {"host", "host:", "host:0", "host:65536", "host:+1", "host: 1", "HOST:1",
                           "::1:1", "[::01]:1", "-h:1", "a/b:1"}) {
    EXPECT_FALSE(validate_server_entry({id, dial, fingerprint})) << dial;
  }
  // The last id has the right length of 32, so it is its characters that fail: dots and slashes
  // must not get into the name of a key file.
  for (const std::string& other :
       {std::string(32, 'A'), std::string(31, 'a'), "../" + std::string(29, 'a')})
    EXPECT_FALSE(validate_server_entry({other, "h:1", fingerprint})) << other;
  EXPECT_FALSE(validate_server_entry({id, "h:1", std::string(64, 'F')}));
}

TEST(LocalDial, IsAnAddressOfThisMachine) {
  for (const char* dial : {"127.0.0.1:7000", "127.5.5.5:1", "[::1]:7000"})
    EXPECT_TRUE(parse_local_dial(dial)) << dial;
  // The last one is reserved for examples in documents.
  for (const char* dial :
       {"localhost:1", "127.0.0.01:1", "0.0.0.0:1", "[::]:1", "224.0.0.1:1", "192.0.2.1:1"})
    EXPECT_FALSE(parse_local_dial(dial)) << dial;
}

TEST_F(ServerListFile, OneAtATimeMayChangeIt) {
  // A clock whose sleep only moves time forward, and which lets the first lock go once five
  // seconds have passed. `sleep` is const, so `holder` has to be mutable.
  struct Patient : platform::ManualClock {
    void sleep(std::chrono::nanoseconds duration) const override {
      advance(duration);
      if (now() - start >= 5s) holder.reset();
    }
    base::Instant start = now();
    mutable std::optional<ServerListLock> holder;
  } clock;
  clock.holder = lock_server_list(folder_.path()).value();
  // 75 ms run out long before the five seconds, so the lock is still held.
  auto impatient = lock_server_list(folder_.path(), usual_patience, clock);
  ASSERT_FALSE(impatient);
  EXPECT_EQ(impatient.error().text, "Corvel server list is busy. Try again.");
  // Ten seconds reach past the moment when `holder` is reset, so this wait succeeds.
  EXPECT_TRUE(lock_server_list(folder_.path(), patience_for_keys, clock));
}

TEST_F(ServerListFile, AKeyIsKeptWithItsServerOrNotAtAll) {
  ServerListLock lock = lock_server_list(folder_.path()).value();
  const IssuedKey key{server, "key"};
  // A folder in place of the list lets the key file be written and then makes the list fail, which
  // is the case that has to be undone.
  std::filesystem::create_directory(folder_ / "servers.json");
  EXPECT_EQ(save_paired_record(lock, {}, key).error().text,
            "Cannot save the Corvel profile: Is a directory");
  EXPECT_EQ(read_key_record(folder_.path(), id), std::nullopt);

  std::filesystem::remove(folder_ / "servers.json");
  EXPECT_TRUE(save_paired_record(lock, {}, key));
  EXPECT_EQ(read_key_record(folder_.path(), id), KeyRecord(key));
  EXPECT_TRUE(is_listed(folder_.path(), server));
}

TEST_F(ServerListFile, ASealedKeyFitsItsServerAlone) {
  // The home folder is redirected before anything is sealed, so that the test doesn't depend on
  // the real one.
  setenv("HOME", folder_.path().c_str(), 1);
  unsetenv("XDG_DATA_HOME");
  const std::string key(64, '7');
  headless::LocalProtectedKey sealed = protect_local_key(server, key).value();
  EXPECT_FALSE(sealed.protected_key.contains("777"));
  EXPECT_EQ(unprotect_local_key(sealed), key);
  // The sealed bytes are unchanged; only the port differs from the server they were sealed for.
  sealed.server.dial = "host.example:7001";
  EXPECT_FALSE(unprotect_local_key(sealed));
  // Sealing takes a key of any form, and opening refuses one that isn't 64 hex digits.
  EXPECT_FALSE(unprotect_local_key(protect_local_key(server, "short").value()));
}

}  // namespace
}  // namespace corvel
