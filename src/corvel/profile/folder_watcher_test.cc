/*
 * Runs watcher threads on real temporary folders and checks what they tell. The first test drives
 * one watcher through a chain of changes, the second checks that deeper files cause no look, and
 * the third covers each way in which a watch ends.
 */
#include "corvel/profile/folder_watcher.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <future>

#include "testing/temp_folder.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using testing::write_file;

/// Waits until nothing more is told, and says whether anything was.
bool was_told(const FolderChanges& watch) {
  // One change can cause several messages. After the first, for which a slow system gets 5 s, the
  // rest are drained until 50 ms pass in silence, so that a late one isn't taken for the next
  // change.
  bool told = watch.changes.recv_until(base::Instant::clock::now() + 5s).has_value();
  while (watch.changes.recv_until(base::Instant::clock::now() + 50ms)) {
  }
  return told;
}

TEST(FolderWatcher, FollowsAFolderThatComesAndGoes) {
  testing::TempFolder root;
  std::string folder = root / "a/b/config";
  FolderChanges watch = watch_folder_and_notify("watch", folder).value();
  EXPECT_TRUE(was_told(watch)) << "at once";

  struct Case {
    const char* name;
    std::function<void()> change;
  };
  // The order matters: each change starts from what the earlier ones left, and the watch moves
  // between the folder and its ancestors along the way.
  const Case cases[] = {
      {"an ancestor comes", [&] { std::filesystem::create_directory(root / "a"); }},
      {"the folder comes", [&] { std::filesystem::create_directories(folder); }},
      {"a new file", [&] { write_file(folder + "/x", ""); }},
      {"a changed file", [&] { write_file(folder + "/x", "new"); }},
      {"the folder is renamed", [&] { std::filesystem::rename(folder, root / "a/b/old"); }},
      {"it comes back", [&] { std::filesystem::rename(root / "a/b/old", folder); }},
      {"a file is removed", [&] { std::filesystem::remove(folder + "/x"); }},
      {"all go", [&] { std::filesystem::remove_all(root / "a"); }},
      {"all come back", [&] { std::filesystem::create_directories(folder); }},
      {"a file there", [&] { write_file(folder + "/x", ""); }},
  };
  for (const Case& c : cases) {
    c.change();
    EXPECT_TRUE(was_told(watch)) << c.name;
  }
}

TEST(FolderWatcher, LeavesOutTheFilesBelow) {
  testing::TempFolder root;  // the folder above is watched too, and others use that of this one
  std::string folder = root / "config";
  std::filesystem::create_directories(folder + "/inner");
  auto [looks, seen] = base::channel<bool>(base::unbounded);
  auto body = [marker = folder + "/marker", looks = std::move(looks)](const std::string& path,
                                                                      const SharedHandle& stop) {
    watch_folder(path, stop, [&] {
      return looks.send(std::filesystem::exists(marker)) == base::ChannelStatus::Done;
    });
  };
  FolderWatcher watcher = FolderWatcher::start("watch", folder, body).value();
  // The handles are made before the look that sends this, so once it is received the writes below
  // can't come too early to be noticed.
  EXPECT_FALSE(seen.recv().value()) << "at once";
  // Written before the marker: a look caused by this file could still find no marker and send
  // false, where true is expected next.
  write_file(folder + "/inner/x", "");
  write_file(folder + "/marker", "");
  EXPECT_TRUE(seen.recv().value());
}

TEST(FolderWatcher, TellsWhyItEnded) {
  testing::TempFolder folder;
  std::promise<WatchEnd> ended;
  {
    auto body = [&](const std::string& path, const SharedHandle& stop) {
      ended.set_value(watch_folder(path, stop, [] { return true; }));
    };
    FolderWatcher watcher = FolderWatcher::start("watch", folder / "missing", body).value();
  }
  // The destructor only sets the event, so this waits until the detached thread has left
  // `watch_folder`.
  EXPECT_EQ(ended.get_future().get(), WatchEnd::Stopped);

  SharedHandle stop = new_shared_event().value();
  EXPECT_EQ(watch_folder(folder.path(), stop, [] { return false; }), WatchEnd::Finished);
  // The handle is not a real one, hence the deleter that closes nothing. Both the common wait and
  // the one on the stop event alone must fail.
  SharedHandle broken(platform::INVALID_HANDLE_VALUE, [](auto) {});
  EXPECT_EQ(watch_folder(folder.path(), broken, [] { return true; }), WatchEnd::Failed);
  EXPECT_EQ(watch_folder_and_notify("watch", "").error().text,
            "cannot make an empty path absolute");
}

}  // namespace
}  // namespace corvel
