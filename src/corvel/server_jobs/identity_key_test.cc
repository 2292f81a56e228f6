/*
 * Writes different texts to one `.pub` file and compares the key line, or the error text, that
 * comes back. Each text is read through the private path and through the public one.
 */
#include "corvel/server_jobs/identity_key.h"

#include <gtest/gtest.h>

#include "corvel/ssh/testing/ssh_server.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

TEST(IdentityKey, StandsInTheFileBesideThePrivateOne) {
  const std::string key = nobodys_host_key().line;
  const std::string broken = "Повреждён или не поддерживается открытый ключ SSH";
  // A comment and one newline are dropped; a "\r", a second line or a missing word are not
  // forgiven. The last text is longer than the limit of 32,768.
  const std::pair<std::string, std::string> files[] = {
      {key, key},
      {key + " me@home\n", key},
      {key + "\r\n", broken},
      {key + "\n" + key + "\n", broken},
      {"ssh-ed25519", broken},
      {"", broken},
      {std::string(40'000, 'x'), "Не удалось прочитать открытый ключ IdentityFile.pub"},
  };
  testing::TempFolder folder;
  const std::string identity = folder.path() + "/id.work";
  auto read = [&](std::optional<std::string> path) {
    auto read = read_identity_public_key(
        {.host = "host", .port = 22, .login = "root", .identity = std::move(path)});
    return read ? read->line : read.error().text;
  };
  // Nothing has been written yet, so this is the case of the missing file.
  EXPECT_EQ(read(identity), "Не удалось прочитать открытый ключ IdentityFile.pub");
  for (const auto& [text, expected] : files) {
    testing::write_file(identity + ".pub", text);
    EXPECT_EQ(read(identity), expected) << text;
    EXPECT_EQ(read(identity + ".pub"), expected) << text;
  }
  EXPECT_EQ(read({}), "Для создания пользователя укажите IdentityFile с открытым ключом .pub");
}

}  // namespace
}  // namespace corvel
