/*
 * Checks reading, changing and following the session settings in a temporary folder. Most changes
 * go through the fixture's `update`; the tests with several writers or a held lock call the
 * function itself to see its result. The last test joins the parts: an update changes the file, a
 * message arrives, and a window's settings reload.
 */
#include "corvel/settings/session_settings_file.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <thread>

#include "corvel/settings/followed_settings.h"
#include "platform/os/disk.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using headless::PaneKey;
using headless::StartupChoice;
using testing::read_file;
using testing::write_file;

class SessionSettingsTest : public testing::Test {
 protected:
  // Gives "done" or the error's text, so one string comparison covers success and failure.
  std::string update(const PaneKey& pane, Favorite change) {
    auto settings = update_session_favorites(folder_.path(), pane, change, clock_);
    return settings ? "done" : settings.error().text;
  }

  testing::TempFolder folder_;
  const std::string path_ = folder_ / "session-settings.json";
  const std::string lock_path_ = folder_ / "session-settings.lock";
  const PaneKey pane_{"local", "u", "p"};
  platform::ManualClock clock_;
};

TEST_F(SessionSettingsTest, OnlyTheExactRecordIsRead) {
  std::string invalid = path_ + ": invalid session settings record";
  struct Case {
    std::string text;
    std::string error;
  };
  // Only the first case is accepted. The others have an unknown, repeated or missing field, a
  // `startup` that is no known string, or an array where an object belongs; the last is an empty
  // file.
  const Case cases[] = {
      {R"({"favorites":[],"startup":"local_list"})", ""},
      {R"({"startup":"last_panel","favorites":[],"more":1})", invalid},
      {R"({"startup":"last_panel","startup":"last_panel","favorites":[]})", invalid},
      {R"({"startup":"last_panel"})", invalid},
      {R"({"startup":"panel","favorites":[]})", invalid},
      {R"({"startup":{"last_panel":null},"favorites":[]})", invalid},
      {R"({"startup":"last_panel","favorites":[["local","u","p"]]})", invalid},
      {R"(["last_panel",[]])", invalid},
      {"", invalid},
  };
  EXPECT_EQ(read_session_settings(folder_.path()), SessionSettings{});
  for (const Case& c : cases) {
    write_file(path_, c.text);
    auto settings = read_session_settings(folder_.path());
    EXPECT_EQ(settings ? "" : settings.error().text, c.error) << c.text;
  }
  std::filesystem::remove(path_);
  // The link's target doesn't exist. It is still refused as not a regular file, and not taken for
  // a missing one.
  std::filesystem::create_symlink("other", path_);
  EXPECT_EQ(read_session_settings(folder_.path()).error().text, path_ + " is not a regular file");
}

TEST_F(SessionSettingsTest, AFavoriteIsWrittenOnlyWhenItIsNew) {
  // A blank pane id and an unknown target are both turned away before the lock, so the folder
  // stays empty.
  EXPECT_EQ(update({"local", "u", "  "}, Favorite::Add), "invalid favorite identity");
  EXPECT_EQ(update({"nowhere", "u", "p"}, Favorite::Add), "invalid favorite identity");
  EXPECT_TRUE(std::filesystem::is_empty(folder_.path()));

  // Removing what isn't there succeeds, but creates no file.
  EXPECT_EQ(update(pane_, Favorite::Remove), "done");
  EXPECT_FALSE(std::filesystem::exists(path_));
  EXPECT_EQ(update(pane_, Favorite::Add), "done");
  std::string compact = R"({"startup":"local_list","favorites":[)"
                        R"({"target":"local","instance_uuid":"u","pane_id":"p"}]})";
  // Written by hand in compact form, so that rewriting it in another layout would show in the
  // comparison below.
  write_file(path_, compact);
  EXPECT_EQ(update(pane_, Favorite::Add), "done");
  EXPECT_EQ(read_file(path_), compact);
  EXPECT_EQ(update(pane_, Favorite::Remove), "done");
  EXPECT_EQ(read_file(path_), (SessionSettings{StartupChoice::LocalList, {}}.serialize()));
}

TEST_F(SessionSettingsTest, WritersSideBySideLoseNothing) {
  std::vector<std::thread> threads;
  for (char name = 'a'; name <= 'd'; ++name) {
    threads.emplace_back([&, name] {
      for (char number = '0'; number <= '9'; ++number) {
        PaneKey pane{"local", "u", {name, number}};
        // A writer can fail while others hold the lock, so it tries again until its favourite is
        // in. Four threads with ten panes each give 40 different favourites, and any lost change
        // would make the count smaller.
        while (!update_session_favorites(folder_.path(), pane, Favorite::Add)) {
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(read_session_settings(folder_.path())->favorites.size(), 40u);
}

TEST_F(SessionSettingsTest, ABusyLockIsGivenUp) {
  // Takes the lock through the disk directly, as another writer would. The update has to give up
  // before it writes any settings.
  platform::File held = platform::disk().open(lock_path_, platform::Open::ReadWrite).value();
  ASSERT_TRUE(platform::disk().lock(held, platform::Lock::Exclusive).value());
  auto settings = update_session_favorites(folder_.path(), pane_, Favorite::Add, clock_);
  ASSERT_FALSE(settings);
  EXPECT_EQ(settings.error().kind, base::ErrorKind::WouldBlock);
  EXPECT_FALSE(std::filesystem::exists(path_));
}

TEST_F(SessionSettingsTest, AWindowFollowsTheFile) {
  FollowedSettings window(folder_.path());
  auto changes = window.take_changes();
  // Looks before it waits, as the change may be there already. A message doesn't promise the
  // expected count, so it loops; the ten seconds apply to each wait, not to all of them together.
  auto sees = [&](size_t favorites) {
    while (window.now().favorites.size() != favorites) {
      if (!changes.recv_until(base::Instant::clock::now() + std::chrono::seconds(10))) return false;
      window.reload();
    }
    return true;
  };
  EXPECT_EQ(update(pane_, Favorite::Add), "done");
  EXPECT_TRUE(sees(1));
  EXPECT_FALSE(window.reload()) << "nothing is different";

  write_file(path_, "{");
  // The new error alone counts as a change. The favourites last read stay in use beside it.
  EXPECT_TRUE(window.reload());
  EXPECT_TRUE(window.error()->starts_with("Не удалось прочитать настройки сессий: ")) << "and why";
  EXPECT_EQ(window.now().favorites.size(), 1u);
  std::filesystem::remove(path_);
  // Without a file the defaults apply again, which also ends the error.
  EXPECT_TRUE(sees(0));
  EXPECT_FALSE(window.error());
  EXPECT_FALSE(FollowedSettings({}).take_changes());
}

}  // namespace
}  // namespace corvel
