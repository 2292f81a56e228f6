/*
 * Runs renames, reads, forgetting and watching against a real file in a temporary folder. The
 * fixture first saves a list with a single server, because a rename is refused for a key that
 * belongs to no connection. The tests then compare the exact text of the file and of the errors.
 */
#include "corvel/servers/connection_names.h"

#include <gtest/gtest.h>

#include <chrono>

#include "testing/temp_folder.h"

namespace corvel {
namespace {

using testing::read_file;
using testing::write_file;

class ConnectionNamesFile : public testing::Test {
 protected:
  ConnectionNamesFile() {
    // The lock is a temporary and is gone after this statement. If it were kept, the renames would
    // find the list busy.
    EXPECT_TRUE(write_server_list(lock_server_list(folder_.path()).value(),
                                  {{id_, "host:1", std::string(64, 'f')}}));
  }
  std::string rename(const std::string& key, std::optional<std::string> expected,
                     std::string_view name) {
    // Empty text stands for success, so one comparison checks both the outcome and the message.
    auto renamed = rename_connection(folder_.path(), key, expected, name);
    return renamed ? "" : renamed.error().text;
  }

  testing::TempFolder folder_;
  // These initializers use the members above them, so the order of declaration matters.
  const std::string path_ = folder_ / "connection-names-v1.json";
  const std::string id_ = std::string(32, 'a');
  const std::string key_ = wss_name_key(id_);
};

TEST_F(ConnectionNamesFile, ChangesOnlyWhatTheUserSaw) {
  constexpr const char* changed = "Запись изменилась. Откройте список заново.";
  write_file(path_, R"({"other":"kept"})");
  EXPECT_EQ(rename(key_, std::nullopt, "  Дом "), "");
  // The spaces around the name are gone, and the key that belongs to no connection is kept.
  EXPECT_EQ(read_file(path_), R"({"other":"kept",")" + key_ + R"(":"Дом"})");
  EXPECT_EQ(rename(key_, std::nullopt, "x"), changed);
  // The seen name is compared with its case: "дом" isn't "Дом".
  EXPECT_EQ(rename(key_, "дом", "x"), changed);
  EXPECT_EQ(rename("other", "kept", "x"), changed) << "no connection has this name";
  // The id is in the list, but as a gateway. Under the SSH key it names no connection.
  EXPECT_EQ(rename(ssh_name_key(id_), std::nullopt, "x"), changed);
  // Besides line breaks and tabs, invisible direction marks and Unicode separators are refused.
  for (const char* name : {"a\nb", "a\tb", "\u202Eb", "\u200E", "\u2028", "\u0085"}) {
    EXPECT_EQ(rename(key_, "Дом", name),
              "Введите название в одну строку без управляющих символов.");
  }
  EXPECT_EQ(rename(key_, "Дом", "  "), "");
  EXPECT_EQ(read_file(path_), R"({"other":"kept"})");
  ServerListLock others = lock_server_list(folder_.path()).value();
  EXPECT_EQ(rename(key_, std::nullopt, "x"), "Список занят или недоступен. Повторите попытку.");
}

TEST_F(ConnectionNamesFile, IsReadAsAWholeOrNotAtAll) {
  EXPECT_EQ(read_connection_names(folder_.path()), ConnectionNames());
  // One bad value spoils the whole file: a number, a blank name or a name with a tab is enough.
  for (const char* text :
       {"", "[]", R"({"a":1})", R"({"a":"b"}})", R"({"a":"b","c":" "})", R"({"a":"\t"})"}) {
    write_file(path_, text);
    EXPECT_FALSE(read_connection_names(folder_.path())) << text;
  }
  EXPECT_TRUE(forget_connection_name(lock_server_list(folder_.path()).value(), key_));
  EXPECT_EQ(read_file(path_), R"({"a":"\t"})") << "nothing is repaired";
}

TEST_F(ConnectionNamesFile, TellsOfChanges) {
  FolderChanges names = watch_connection_names(folder_.path()).value();
  EXPECT_TRUE(names.changes.recv()) << "at once";
  ASSERT_EQ(rename(key_, std::nullopt, "x"), "");
  EXPECT_TRUE(names.changes.recv());
  // Keys count here, not values: "a" is lost in the first pair and merely renamed in the second.
  EXPECT_TRUE(has_key_missing_from({{"a", ""}}, {{"b", ""}}));
  EXPECT_FALSE(has_key_missing_from({{"a", ""}}, {{"a", "new"}, {"b", ""}}));
}

}  // namespace
}  // namespace corvel
