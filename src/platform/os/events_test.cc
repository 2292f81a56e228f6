/*
 * Checks the waits on events and on folder watches, alone and mixed, with real threads and a real
 * folder. Handles are held in Owned, which closes them through CloseHandle(), so a watch ends with
 * its scope. A change is made first and looked for afterwards with a short wait, which relies on a
 * notice staying until somebody asks.
 */
#include "platform/os/events.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <future>
#include <thread>

#include "platform/os/folder_watch.h"
#include "testing/temp_folder.h"

namespace platform {
namespace {

using namespace std::chrono_literals;
using testing::TempFolder;
using testing::write_file;

struct Closer {
  void operator()(HANDLE handle) const { CloseHandle(handle); }
};
using Owned = std::unique_ptr<Waitable, Closer>;

Owned new_event(bool manual_reset) {
  return Owned(CreateEventW(nullptr, manual_reset, false, nullptr));
}

TEST(Events, StaySetOrAreTakenByOneWait) {
  Owned manual = new_event(true), automatic = new_event(false);
  EXPECT_EQ(WaitForSingleObject(manual.get(), 0), WAIT_TIMEOUT);
  for (auto* event : {&manual, &automatic}) {
    SetEvent(event->get());
    // Setting an event twice counts once: a single wait uses up the automatic one, which then
    // times out below, while the manual one is still set.
    SetEvent(event->get());
    EXPECT_EQ(WaitForSingleObject(event->get(), INFINITE), WAIT_OBJECT_0);
  }
  EXPECT_EQ(WaitForSingleObject(manual.get(), 0), WAIT_OBJECT_0);
  EXPECT_EQ(WaitForSingleObject(automatic.get(), 0), WAIT_TIMEOUT);
}

TEST(Events, AWaitForSeveralGivesTheFirstThatIsSet) {
  Owned a = new_event(true), b = new_event(true), c = new_event(false);
  HANDLE all[] = {a.get(), b.get(), c.get()};
  EXPECT_EQ(WaitForMultipleObjects(3, all, false, 5), WAIT_TIMEOUT);
  auto waiting = std::async(std::launch::async,
                            [&] { return WaitForMultipleObjects(3, all, false, INFINITE); });
  // Gives the other thread time to fall asleep, so that SetEvent() has to wake it. If it is late,
  // the result is the same, as the event stays set until a wait takes it.
  std::this_thread::sleep_for(5ms);
  SetEvent(c.get());
  EXPECT_EQ(waiting.get(), WAIT_OBJECT_0 + 2);
  // `c` is set before `b`, yet the place in the array decides: `b` at index 1 is given, and `c`
  // must still be set for the wait after it.
  SetEvent(c.get());
  SetEvent(b.get());
  EXPECT_EQ(WaitForMultipleObjects(3, all, false, INFINITE), WAIT_OBJECT_0 + 1);
  EXPECT_EQ(WaitForSingleObject(c.get(), 0), WAIT_OBJECT_0)
      << "an event that wasn't given must not be taken";
}

TEST(Events, ABadHandleFailsTheWait) {
  HANDLE bad[] = {INVALID_HANDLE_VALUE};
  // Without a time limit, this returns only if the handle is turned down before any sleep.
  EXPECT_EQ(WaitForMultipleObjects(1, bad, false, INFINITE), WAIT_FAILED);
  EXPECT_EQ(GetLastError(), ERROR_INVALID_HANDLE);
  EXPECT_FALSE(SetEvent(nullptr));
}

class FolderWatching : public testing::Test {
 protected:
  static constexpr DWORD names = FILE_NOTIFY_CHANGE_FILE_NAME | FILE_NOTIFY_CHANGE_DIR_NAME;

  static Owned watch(const std::string& folder, DWORD filter) {
    HANDLE handle = FindFirstChangeNotificationW(folder.c_str(), false, filter);
    EXPECT_NE(handle, INVALID_HANDLE_VALUE);
    return Owned(handle);
  }

  // A change that isn't reported costs the full 20 ms, one that is reported ends the wait early.
  static bool has_changed(const Owned& watch) {
    return WaitForSingleObject(watch.get(), 20) == WAIT_OBJECT_0;
  }

  TempFolder folder_;
};

TEST_F(FolderWatching, ReportsWhatTheFilterAsksFor) {
  write_file(folder_ / "old", "");
  std::filesystem::create_directory(folder_ / "inner");
  struct Case {
    const char* name;
    DWORD filter;
    std::function<void()> change;
    bool seen;
  };
  // The cases share one folder and depend on their order: "a replaced file" moves the "new" that
  // the second case made. "old" exists beforehand, so writing to it changes content and no names.
  const Case cases[] = {
      {"nothing", names | FILE_NOTIFY_CHANGE_LAST_WRITE, [] {}, false},
      {"a new file", FILE_NOTIFY_CHANGE_FILE_NAME, [&] { write_file(folder_ / "new", ""); }, true},
      {"a new file, asked for folders", FILE_NOTIFY_CHANGE_DIR_NAME,
       [&] { write_file(folder_ / "new2", ""); }, false},
      {"a new folder", FILE_NOTIFY_CHANGE_DIR_NAME,
       [&] { std::filesystem::create_directory(folder_ / "d"); }, true},
      {"a write", FILE_NOTIFY_CHANGE_LAST_WRITE, [&] { write_file(folder_ / "old", "x"); }, true},
      {"a write, asked for names", names, [&] { write_file(folder_ / "old", "y"); }, false},
      {"a replaced file", names, [&] { std::filesystem::rename(folder_ / "new", folder_ / "old"); },
       true},
      {"a file in a folder inside", names, [&] { write_file(folder_ / "inner/x", ""); }, false},
  };
  for (const Case& c : cases) {
    // Each case gets a new watch before its change, so what earlier cases did doesn't count.
    Owned watched = watch(folder_.path(), c.filter);
    c.change();
    EXPECT_EQ(has_changed(watched), c.seen) << c.name;
    // Unlike an auto-reset event, a watch isn't used up by a wait that finds it signalled, so a
    // second look must agree with the first.
    EXPECT_EQ(has_changed(watched), c.seen) << c.name << ": a notice stays";
  }
}

TEST_F(FolderWatching, SeveralShareAnInstanceAndDontDisturbEachOther) {
  write_file(folder_ / "old", "");
  Owned of_names = watch(folder_.path(), names);
  Owned of_writes = watch(folder_.path(), FILE_NOTIFY_CHANGE_LAST_WRITE);
  // The result is dropped, so this watch closes at the end of the statement. Within one inotify
  // instance, watches on the same folder share a kernel watch, and the two that remain must keep
  // working.
  watch(folder_.path(), names);  // ends at once
  write_file(folder_ / "old", "x");
  EXPECT_TRUE(has_changed(of_writes));
  EXPECT_FALSE(has_changed(of_names));
  write_file(folder_ / "new", "");
  EXPECT_TRUE(has_changed(of_names));

  auto is_instance = [](const auto& entry) {
    std::error_code closed_meanwhile;
    // A descriptor may be closed between being listed and being read. The overload with an error
    // code then gives an empty path, which doesn't count, instead of throwing.
    return std::filesystem::read_symlink(entry, closed_meanwhile) == "anon_inode:inotify";
  };
  std::filesystem::directory_iterator open_ones("/proc/self/fd");
  EXPECT_EQ(std::ranges::count_if(open_ones, is_instance), 1);
}

TEST_F(FolderWatching, SeesTheFolderItselfGo) {
  std::filesystem::create_directory(folder_ / "inner");
  Owned inner = watch(folder_ / "inner", names);
  Owned above = watch(folder_.path(), FILE_NOTIFY_CHANGE_DIR_NAME);
  std::filesystem::remove(folder_ / "inner");
  // The filter asks only for names inside the folder, but the end of the folder itself must wake
  // the watch too, or its owner would wait for something that can't come any more.
  EXPECT_TRUE(has_changed(inner));
  EXPECT_TRUE(has_changed(above));
}

TEST_F(FolderWatching, TellsAMissingFolderFromOtherFailures) {
  EXPECT_EQ(FindFirstChangeNotificationW((folder_ / "missing").c_str(), false, names),
            INVALID_HANDLE_VALUE);
  EXPECT_EQ(GetLastError(), ERROR_PATH_NOT_FOUND);
  EXPECT_EQ(windows_error(GetLastError()).kind, base::ErrorKind::NotFound);
}

TEST_F(FolderWatching, ASetStopEventEndsTheWaitWithAWatch) {
  Owned watched = watch(folder_.path(), names), stop = new_event(true);
  // `stop` comes first, so it wins even when the folder has changed as well.
  HANDLE both[] = {stop.get(), watched.get()};
  auto waiting = std::async(std::launch::async,
                            [&] { return WaitForMultipleObjects(2, both, false, INFINITE); });
  // No pause is needed: a manual-reset event stays set, whether the other thread is already
  // waiting or only starts later.
  SetEvent(stop.get());
  EXPECT_EQ(waiting.get(), WAIT_OBJECT_0);
}

}  // namespace
}  // namespace platform
