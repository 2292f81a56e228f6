/*
 * Tests the sealing of secrets and, on top of it, the credential calls with their two places: the
 * desktop's store and sealed files. Each test gets an empty home folder, so it starts without a
 * key and without sealed credentials. The credential tests put different SecretService objects in
 * force to choose which place answers, and run the same sequence of writes, reads and deletions
 * against both.
 */
#include "platform/os/secrets.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <future>

#include "platform/os/credentials.h"
#include "platform/os/disk.h"
#include "platform/os/secret_service.h"
#include "platform/os/testing/stand_in.h"
#include "testing/temp_folder.h"

/// The library's own file store forgets a text each time that it reads its file.
extern "C" const char* __lsan_default_suppressions() {
  // LeakSanitizer asks this function for its suppressions and then ignores leaks whose call stack
  // passes through GLib.
  return "leak:libglib-2.0";
}

namespace platform {
namespace {

using base::ErrorKind;
using testing::TempFolder;
using testing::write_file;

/// A user of its own, with an empty home folder.
class Secrets : public testing::Test {
 protected:
  void SetUp() override {
    setenv("HOME", home_.path().c_str(), 1);
    // secrets_folder() prefers this variable to HOME, so a value from outside would lead the tests
    // to the real user's key.
    unsetenv("XDG_DATA_HOME");
  }

  TempFolder home_;
};

TEST_F(Secrets, OpenOnlyForTheSameUserAndUse) {
  // The length is given because the text has a zero byte inside, which must survive sealing.
  std::string key("a\0key", 5);
  std::string sealed = protect(key, "server 1").value();
  EXPECT_EQ(sealed.find("key"), sealed.npos);
  // Each call draws a new nonce, so the same secret never looks the same twice here.
  EXPECT_NE(sealed, protect(key, "server 1").value());
  EXPECT_EQ(unprotect(sealed, "server 1").value(), key);
  EXPECT_EQ(unprotect(protect("", "").value(), "").value(), "");

  EXPECT_EQ(unprotect(sealed, "server 2").error().kind, ErrorKind::InvalidData);
  // One flipped bit at every position covers the version, nonce, sealed bytes and tag in turn; the
  // cut texts cover every shorter length, from 0 up.
  for (size_t at = 0; at < sealed.size(); ++at) {
    std::string changed = sealed;
    changed[at] ^= 1;
    EXPECT_FALSE(unprotect(changed, "server 1")) << at;
    EXPECT_FALSE(unprotect(sealed.substr(0, at), "server 1")) << at;
  }
  // The other home has no key file, which unprotect() reports as damaged data and not as a missing
  // file.
  TempFolder other_home;
  setenv("HOME", other_home.path().c_str(), 1);
  EXPECT_EQ(unprotect(sealed, "server 1").error().kind, ErrorKind::InvalidData);
}

TEST_F(Secrets, TheKeyIsPrivateAndNeverReplaced) {
  std::string path = secrets_folder() + "/user.key";
  ASSERT_TRUE(protect("x", ""));
  EXPECT_EQ(disk().info(path).value().mode, 0600u);
  // Nothing but the key may remain: the temporary file has been renamed.
  EXPECT_THAT(disk().list(secrets_folder()).value(), testing::ElementsAre("user.key"));

  std::filesystem::permissions(path, std::filesystem::perms(0640));
  EXPECT_EQ(protect("x", "").error().kind, ErrorKind::AccessDenied);
  std::filesystem::permissions(path, std::filesystem::perms(0600));
  // Nine bytes instead of 32. The file must stay as it is, because a new key would lock out
  // everything sealed before.
  write_file(path, "too short");
  EXPECT_FALSE(protect("x", ""));
  EXPECT_EQ(testing::read_file(path), "too short");
}

// Eight threads may each find no key and try to create one. Had any sealed with a key that lost,
// its text couldn't be opened afterwards.
TEST_F(Secrets, TwoFirstUsesAtOnceAgreeOnOneKey) {
  std::vector<std::future<std::string>> all;
  for (int i = 0; i < 8; ++i) {
    all.push_back(std::async(std::launch::async, [] { return protect("x", "").value(); }));
  }
  for (auto& sealed : all) EXPECT_EQ(unprotect(sealed.get(), "").value(), "x");
}

TEST_F(Secrets, AWipedTextIsGoneFromItsBuffer) {
  std::string secret = "a secret longer than the object itself";
  // Leaves the last 8 of 38 characters in the buffer beyond the text's end. The text is too long
  // to lie inside the string object, and neither resize() nor wipe() frees its buffer, so the old
  // pointer can still be read.
  secret.resize(30);
  const char* buffer = secret.data();
  wipe(secret);
  EXPECT_TRUE(secret.empty());
  EXPECT_EQ(std::string(buffer, 10), std::string(10, '\0'));
}

/// What the tests do to a credential, in whichever store it lies.
class Credentials : public Secrets {
 protected:
  // The secret is a copy because the blob takes a pointer to bytes that aren't const.
  static BOOL write(const char* target, const char* user, std::string secret) {
    CREDENTIALW credential{};
    credential.Type = CRED_TYPE_GENERIC;
    credential.TargetName = target;
    credential.UserName = user;
    credential.CredentialBlob = reinterpret_cast<uint8_t*>(secret.data());
    credential.CredentialBlobSize = static_cast<DWORD>(secret.size());
    return CredWriteW(&credential, 0);
  }

  /// "user: secret", or the error.
  static std::string read(const char* target) {
    CREDENTIALW* found = nullptr;
    if (!CredReadW(target, CRED_TYPE_GENERIC, 0, &found))
      return fmt::format("error {}", GetLastError());
    std::string_view secret(reinterpret_cast<const char*>(found->CredentialBlob),
                            found->CredentialBlobSize);
    // Copies everything out before CredFree(), since the view points into the credential. The
    // blob's size sets the length, so zero bytes are kept.
    std::string text = fmt::format("{}: {}", found->UserName, secret);
    CredFree(found);
    return text;
  }

  // Needs a store without these two names. It covers a missing entry, an empty one, an overwritten
  // one and a second deletion, and leaves "kelm:url=b" behind.
  static void check_store() {
    EXPECT_EQ(read("kelm:url=a"), "error 1168");
    EXPECT_TRUE(write("kelm:url=a", "мария", std::string("one\0two", 7)));
    EXPECT_TRUE(write("kelm:url=b", "", ""));
    // Ten bytes for the five Cyrillic letters, 2 for ": " and 7 for the secret make 19.
    EXPECT_EQ(read("kelm:url=a"), std::string("мария: one\0two", 19));
    EXPECT_EQ(read("kelm:url=b"), ": ");
    EXPECT_TRUE(write("kelm:url=a", "other", "three"));
    EXPECT_EQ(read("kelm:url=a"), "other: three");
    EXPECT_TRUE(CredDeleteW("kelm:url=a", CRED_TYPE_GENERIC, 0));
    EXPECT_FALSE(CredDeleteW("kelm:url=a", CRED_TYPE_GENERIC, 0));
    EXPECT_EQ(GetLastError(), ERROR_NOT_FOUND);
    EXPECT_EQ(read("kelm:url=a"), "error 1168");
  }
};

// Fails every call with `kind`, which a test may change: NotConnected means that no store runs,
// anything else that one runs but fails.
struct NoService : SecretService {
  base::Result<std::optional<std::string>> read(const std::string&) override { return none(); }
  base::Result<> write(const std::string&, const std::string&) override { return none(); }
  base::Result<bool> remove(const std::string&) override { return none(); }
  std::unexpected<base::Error> none() const { return base::fail(kind, ""); }
  ErrorKind kind = ErrorKind::NotConnected;
};

TEST_F(Credentials, AreKeptInTheDesktopsStore) {
  // These variables make the library use a file in place of the desktop's service, so the test
  // needs no running desktop.
  setenv("SECRET_BACKEND", "file", 1);
  static const TempFolder folder;  // the library looks for its file only once
  setenv("SECRET_FILE_TEST_PATH", (folder / "keyring").c_str(), 1);
  setenv("SECRET_FILE_TEST_PASSWORD", "password", 1);
  check_store();
  EXPECT_FALSE(disk().info(secrets_folder())) << "nothing was sealed";
}

TEST_F(Credentials, AreSealedWhereNoStoreRuns) {
  NoService none;
  StandIn<SecretService> in_force(none);
  check_store();
  ASSERT_TRUE(write("key", "me", "secret"));
  std::string folder = secrets_folder() + "/credentials";
  for (const std::string& name : disk().list(folder).value()) {
    EXPECT_EQ(testing::read_file(folder + "/" + name).find("secret"), std::string::npos);
  }
}

// Only a store that doesn't run may be replaced by sealed files. With another error, a read must
// not claim that the credential is missing, which would be 1168.
TEST_F(Credentials, AStoreThatFailsIsNotAnEmptyOne) {
  NoService locked;
  locked.kind = ErrorKind::Other;
  StandIn<SecretService> in_force(locked);
  EXPECT_EQ(read("key"), "error 1312");
  EXPECT_FALSE(write("key", "me", "secret"));
  EXPECT_FALSE(CredDeleteW("key", CRED_TYPE_GENERIC, 0));
  EXPECT_EQ(GetLastError(), ERROR_NO_SUCH_LOGON_SESSION);
}

TEST_F(Credentials, OneSealedEarlierIsFoundAndLeavesTheFileWhenWrittenAnew) {
  // Holds a single text whatever the name, and starts empty, so the first read below can get "old"
  // only from the sealed file.
  struct Store : SecretService {
    base::Result<std::optional<std::string>> read(const std::string&) override { return secret; }
    base::Result<> write(const std::string&, const std::string& text) override {
      secret = text;
      return {};
    }
    std::optional<std::string> secret;
  } store;
  NoService none;
  {
    StandIn<SecretService> in_force(none);
    ASSERT_TRUE(write("key", "me", "old"));
  }
  {
    StandIn<SecretService> in_force(store);
    EXPECT_EQ(read("key"), "me: old");
    ASSERT_TRUE(write("key", "me", "new"));
    EXPECT_EQ(read("key"), "me: new");
  }
  // With no store running again, only a sealed file could answer; the error shows that writing
  // "new" removed it.
  StandIn<SecretService> in_force(none);
  EXPECT_EQ(read("key"), "error 1168");
}

}  // namespace
}  // namespace platform
