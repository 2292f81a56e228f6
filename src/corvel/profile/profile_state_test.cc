/*
 * Plays several clients within one process: each call opens the lock files anew, so their locks
 * conflict as those of separate processes would. The tests follow who gets automatic entry, what
 * happens while state is being prepared, and what is printed when the folder can't be used.
 */
#include "corvel/profile/profile_state.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "corvel/profile/profile_file.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

TEST(ProfileState, TheFirstClientMayOpenTheRememberedTerminal) {
  testing::TempFolder folder;
  std::string config = folder / "new/config";
  std::shared_ptr<ProfileState> first = take_start_locks(config);
  ASSERT_TRUE(first);
  EXPECT_TRUE(first->auto_entry);
  std::shared_ptr<ProfileState> second = take_start_locks(config);
  ASSERT_TRUE(second);
  EXPECT_FALSE(second->auto_entry);

  EXPECT_FALSE(hold_off_clients(config).value()) << "clients run";
  first.reset();
  EXPECT_FALSE(hold_off_clients(config).value()) << "one still runs";
  second.reset();
  // The returned lock goes at the end of this statement. If it were kept, the start below would
  // find the start lock taken and get no automatic entry.
  EXPECT_TRUE(hold_off_clients(config).value());
  EXPECT_TRUE(take_start_locks(config)->auto_entry) << "all are gone";
}

TEST(ProfileState, AClientStartsWithoutTheRememberedTerminalWhileItsStateIsPrepared) {
  testing::TempFolder folder;
  std::optional<platform::File> preparing = hold_off_clients(folder.path()).value();
  // The wait for the start lock runs on this clock, so the test doesn't have to sit through it.
  platform::ManualClock clock;
  testing::internal::CaptureStderr();
  std::shared_ptr<ProfileState> client = take_start_locks(folder.path(), clock);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "Corvel: автоматический вход недоступен: Resource temporarily unavailable\n");
  ASSERT_TRUE(client);
  EXPECT_FALSE(client->auto_entry);
}

TEST(ProfileState, AnUnusableFolderIsToldOnTheConsole) {
  testing::TempFolder folder;
  std::filesystem::create_directory(folder / "real");
  std::filesystem::create_symlink("real", folder / "link");
  testing::write_file(folder / "file", "");
  std::string start = "Corvel: Не удалось открыть или сохранить состояние Corvel: ";
  struct Case {
    std::string path;
    std::string reason;
  };
  // Each path fails at another step: the first before anything is created, the second when the
  // finished folder proves to be a link, the third while folders are being made.
  const Case cases[] = {
      {"relative", "Небезопасный файл профиля Corvel\n"},
      {folder / "link", "Небезопасный файл профиля Corvel\n"},
      {folder / "file", "File exists\n"},
  };
  for (const Case& c : cases) {
    testing::internal::CaptureStderr();
    EXPECT_FALSE(take_start_locks(c.path));
    EXPECT_EQ(testing::internal::GetCapturedStderr(), start + c.reason) << c.path;
  }
  // Nothing may have been created through the link.
  EXPECT_TRUE(std::filesystem::is_empty(folder / "real"));
}

}  // namespace
}  // namespace corvel
