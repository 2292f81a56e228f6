/*
 * Runs the path helpers, disk() and lock_within() against the real file system, with a fresh
 * TempFolder for each test that makes files. Files are set up and looked at through testing's
 * helpers or std::filesystem where the disk's own answer is in question. Unqualified read_file()
 * and write_file() are therefore those of testing, and the function under test is spelled
 * platform::read_file().
 */
#include "platform/os/disk.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "platform/os/file_lock.h"
#include "testing/temp_folder.h"

namespace platform {
namespace {

using namespace std::chrono_literals;
using base::ErrorKind;
using testing::read_file;
using testing::TempFolder;
using testing::UnorderedElementsAre;
using testing::write_file;

// A success gives the value-initialised kind, since a result that holds a value has no error to
// read.
ErrorKind kind_of_failure(const auto& result) {
  return result ? ErrorKind{} : result.error().kind;
}

// The two answers are independent: "C:\notes.txt" is absolute yet names no local file, "notes.txt"
// is the reverse, and "C:notes.txt" is neither. Whoever needs a usable absolute path has to ask
// both.
TEST(Path, TellsAbsoluteTextsFromTextsThatNameAFile) {
  struct Case {
    const char* path;
    bool absolute;
    bool local;
  };
  const Case cases[] = {
      {"/home/me", true, true},
      {"notes.txt", false, true},
      {"", false, false},
      {R"(C:\notes.txt)", true, false},
      {"c:/notes.txt", true, false},
      {"C:notes.txt", false, false},
      {R"(\\server\share)", true, false},
      {"//server/share", true, false},
      {R"(\notes.txt)", false, false},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(is_absolute(c.path), c.absolute) << c.path;
    EXPECT_EQ(names_local_file(c.path), c.local) << c.path;
  }
}

TEST(Path, SplitsAndJoins) {
  struct Case {
    const char* path;
    std::optional<std::string_view> parent;
    std::optional<std::string_view> name;
  };
  // An empty text and none differ: "me" has the parent "", while "/" has no parent at all. Slashes
  // at the end are dropped before the split, and ".." never counts as a name, though the part
  // before it is still a parent.
  const Case cases[] = {
      {"/home/me", "/home", "me"},
      {"/home/me//", "/home", "me"},
      {"/home", "/", "home"},
      {"me", "", "me"},
      {"/", std::nullopt, std::nullopt},
      {"", std::nullopt, std::nullopt},
      {"/home/..", "/home", std::nullopt},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(parent_path(c.path), c.parent) << c.path;
    EXPECT_EQ(file_name(c.path), c.name) << c.path;
  }
  EXPECT_EQ(join_path("/", "home"), "/home");
  EXPECT_EQ(join_path("", "me"), "me");
  // Doubled slashes and "." vanish, ".." takes "me" away with it, and the slash at the end goes
  // too.
  EXPECT_EQ(absolute_path("/home//./me/../you/").value(), "/home/you");
  EXPECT_EQ(absolute_path("me").value(), std::filesystem::current_path() / "me");
  EXPECT_FALSE(absolute_path(""));
}

TEST(Disk, APathOfAnotherSystemNamesNoFile) {
  for (const char* path :
       {R"(C:\corvel-test.txt)", "C:corvel-test.txt", R"(\\server\corvel-test.txt)", ""}) {
    // ReadWrite creates what is missing, so "not found" can only mean that the text itself was
    // turned down. Otherwise a file called "C:corvel-test.txt" would appear in the current folder.
    EXPECT_EQ(kind_of_failure(disk().open(path, Open::ReadWrite)), ErrorKind::NotFound) << path;
    EXPECT_EQ(kind_of_failure(create_folders(path)), ErrorKind::NotFound) << path;
    EXPECT_EQ(kind_of_failure(disk().info(path)), ErrorKind::NotFound) << path;
  }
  // The length of 8 keeps the zero byte and the "b" after it. Without it the string would end at
  // "/tmp/a", which is a good path, and the call would create that file.
  EXPECT_EQ(kind_of_failure(disk().open(std::string("/tmp/a\0b", 8), Open::ReadWrite)),
            ErrorKind::InvalidData);
}

TEST(Disk, CreatesForThisUserAlone) {
  TempFolder folder;
  ASSERT_TRUE(create_folders(folder / "a/b"));
  // The second call finds both folders in place and must succeed as well.
  ASSERT_TRUE(create_folders(folder / "a/b"));
  File file = disk().open(folder / "a/b/file", Open::CreateNew).value();
  ASSERT_TRUE(write_all(file, "12345"));

  FileInfo info = disk().info(file).value();
  EXPECT_EQ(info.kind, FileKind::File);
  EXPECT_EQ(info.size, 5u);
  EXPECT_EQ(info.mode, 0600u);
  EXPECT_EQ(info.owner, getuid());
  EXPECT_EQ(info.links, 1u);
  // "a" was only made on the way to "a/b", so this shows that the folders in between get the
  // narrow mode too.
  EXPECT_EQ(disk().info(folder / "a").value().mode, 0700u);
  EXPECT_EQ(kind_of_failure(disk().open(folder / "a/b/file", Open::CreateNew)), ErrorKind::Exists);
}

TEST(Disk, FollowsALinkOnlyWhenAsked) {
  TempFolder folder;
  write_file(folder / "file", "content");
  // The target is relative and is looked up from the folder that holds the link, not from the
  // current one.
  std::filesystem::create_symlink("file", folder / "link");
  EXPECT_FALSE(disk().open(folder / "link", Open::Read));
  EXPECT_FALSE(disk().open(folder / "link", Open::ReadWrite));
  // This link leads to the very folder it lies in, so its target is there and can be opened. The
  // failure below comes from the link alone, and its kind is not "not found".
  std::filesystem::create_directory_symlink(".", folder / "folder");
  EXPECT_EQ(kind_of_failure(disk().open(folder / "folder", Open::Folder)), ErrorKind::Other);
  EXPECT_EQ(platform::read_file(folder / "link").value(), "content");
  EXPECT_EQ(disk().info(folder / "link").value().kind, FileKind::Link);
  EXPECT_EQ(disk().info(folder / "link", Links::Follow).value().kind, FileKind::File);
}

TEST(Disk, ANameBelowAnOpenFolderStaysInIt) {
  TempFolder folder;
  write_file(folder / "outside", "");
  ASSERT_TRUE(create_folders(folder / "inner"));
  File inner = disk().open(folder / "inner", Open::Folder).value();
  // "outside" exists, so the refusal is about the form of the name: with an open folder given,
  // neither a step upwards nor ".." itself is accepted.
  EXPECT_EQ(kind_of_failure(disk().open({inner, "../outside"}, Open::Read)),
            ErrorKind::AccessDenied);
  EXPECT_EQ(kind_of_failure(disk().open({inner, ".."}, Open::Folder)), ErrorKind::AccessDenied);
  // A colon is an ordinary character there.
  ASSERT_TRUE(disk().open({inner, "C:notes"}, Open::CreateNew));
  EXPECT_THAT(disk().list(inner).value(), UnorderedElementsAre("C:notes"));
  // The folder is held, not its path.
  ASSERT_TRUE(disk().rename(folder / "inner", folder / "moved", IfExists::Refuse));
  // `inner` still refers to the folder that is now called "moved", so removing through it empties
  // "moved". A stored path would lead nowhere after the rename.
  ASSERT_TRUE(disk().remove({inner, "C:notes"}));
  EXPECT_TRUE(disk().list(folder / "moved").value().empty());
}

TEST(Disk, ARemadeFolderIsAnotherOne) {
  TempFolder folder;
  FileIdentity last{};
  for (int round = 0; round < 3; ++round) {
    ASSERT_TRUE(disk().create_folder(folder / "profile"));
    FileIdentity identity = disk().info(folder / "profile").value().identity;
    // A look by path and a look through an open handle must agree, or an identity taken one way
    // couldn't be compared with one taken the other way.
    EXPECT_EQ(identity,
              disk().info(disk().open(folder / "profile", Open::Folder).value()).value().identity);
    // In the first round `last` is all zeros, so this also checks that a real folder doesn't get
    // the empty identity.
    EXPECT_NE(identity, last);
    last = identity;
    ASSERT_TRUE(disk().remove(folder / "profile"));
    // A new folder may get the inode number of the one just removed, and then only the stamps tell
    // them apart. Without the pause two rounds could fall on the same stamp.
    usleep(10'000);  // the system's stamps move in steps of some milliseconds
  }
}

TEST(Disk, ARenameReplacesOrRefuses) {
  TempFolder folder;
  write_file(folder / "old", "old");
  write_file(folder / "new", "new");
  ASSERT_TRUE(disk().create_folder(folder / "pair"));
  ASSERT_TRUE(disk().create_folder(folder / "bin"));
  EXPECT_EQ(kind_of_failure(disk().rename(folder / "new", folder / "old", IfExists::Refuse)),
            ErrorKind::Exists);
  // Both folders are empty, a case in which a plain POSIX rename would replace the target without
  // complaint. Refuse has to hold here too.
  EXPECT_EQ(kind_of_failure(disk().rename(folder / "pair", folder / "bin", IfExists::Refuse)),
            ErrorKind::Exists);
  // This works only because the refused attempt above left both files as they were.
  ASSERT_TRUE(disk().rename(folder / "new", folder / "old", IfExists::Replace));
  EXPECT_EQ(read_file(folder / "old"), "new");
}

TEST(Disk, AnUnnamedFileAppearsOnlyWhenLinked) {
  TempFolder folder;
  File file = disk().open(folder.path(), Open::Unnamed).value();
  ASSERT_TRUE(write_all(file, "image"));
  // No folder has an entry for the file yet, hence a link count of 0 where an ordinary new file
  // has 1.
  EXPECT_EQ(disk().info(file).value().links, 0u);
  EXPECT_TRUE(disk().list(folder.path()).value().empty());

  File opened = disk().open(folder.path(), Open::Folder).value();
  ASSERT_TRUE(disk().link(file, {opened, "image.png"}));
  EXPECT_EQ(kind_of_failure(disk().link(file, {opened, "image.png"})), ErrorKind::Exists);
  EXPECT_EQ(read_file(folder / "image.png"), "image");
  // Opening by handle reaches the same object without its name, but with the rights asked for now.
  // `again` is read-only although `file` can be written, so the write below fails.
  File again = disk().open(file, Open::Read).value();
  EXPECT_EQ(disk().info(again).value().identity, disk().info(file).value().identity);
  EXPECT_FALSE(write_all(again, "read only"));
}

// A lock belongs to one opening of the file and not to the process, so two handles on the same
// path compete like strangers.
TEST(Disk, ALockKeepsOutAnotherHandleOfTheSameProcess) {
  TempFolder folder;
  File first = disk().open(folder / "lock", Open::ReadWrite).value();
  File second = disk().open(folder / "lock", Open::ReadWrite).value();
  EXPECT_TRUE(disk().lock(first, Lock::Exclusive).value());
  EXPECT_FALSE(disk().lock(second, Lock::Shared).value());
  // The holder steps down from exclusive to shared, which lets the second handle in. The way up is
  // barred as long as another one shares: `second` gets its exclusive lock only after `first` is
  // closed.
  EXPECT_TRUE(disk().lock(first, Lock::Shared).value());
  EXPECT_TRUE(disk().lock(second, Lock::Shared).value());
  EXPECT_FALSE(disk().lock(second, Lock::Exclusive).value());
  first = {};
  EXPECT_TRUE(disk().lock(second, Lock::Exclusive).value());
  EXPECT_TRUE(disk().lock(second, Lock::Released).value());
}

TEST(FileLock, IsWaitedForButNotForever) {
  TempFolder folder;
  File holder = disk().open(folder / "lock", Open::ReadWrite).value();
  File waiter = disk().open(folder / "lock", Open::ReadWrite).value();
  ASSERT_TRUE(disk().lock(holder, Lock::Exclusive).value());
  ManualClock clock;
  auto begin = clock.now();
  EXPECT_EQ(kind_of_failure(lock_within(waiter, 75ms, 2ms, clock)), ErrorKind::WouldBlock);
  // The clock moves by the sleeps alone. After 37 steps of 2 ms it stands at 74 ms, still within
  // the 75; the 38th takes it to 76, where the wait gives up.
  EXPECT_EQ(clock.now() - begin, 76ms);

  // Its sleep closes the holder's file instead of moving the time. The first try finds the lock
  // taken, the sleep frees it, and the next try succeeds. The reference lets a const method assign
  // to the file.
  struct LeavingHolder : ManualClock {
    explicit LeavingHolder(File& holder) : holder(holder) {}
    void sleep(std::chrono::nanoseconds) const override { holder = {}; }
    File& holder;
  } until_it_leaves(holder);
  EXPECT_TRUE(lock_within(waiter, 75ms, 2ms, until_it_leaves));
}

TEST(Disk, ReadsUpToTheLimitAndBeyondTheSizeThatAFileClaims) {
  TempFolder folder;
  write_file(folder / "file", std::string(10'000, 'x'));
  EXPECT_EQ(platform::read_file(folder / "file").value().size(), 10'000u);
  EXPECT_EQ(platform::read_file(folder / "file", 100).value().size(), 100u);
  EXPECT_EQ(platform::read_file(folder / "file", 0).value().size(), 0u);
  // The kernel states a size of 0 for this file, so a reader that trusted the size would return
  // nothing. More than 4096 bytes also shows that reading goes on until the end is reached.
  EXPECT_GT(platform::read_file("/proc/self/maps").value().size(), 4096u);  // says 0
  EXPECT_FALSE(platform::read_file(folder.path()));
}

TEST(Disk, RemovesATreeWithoutFollowingItsLinks) {
  TempFolder folder;
  write_file(folder / "kept", "");
  ASSERT_TRUE(create_folders(folder / "tree/inner"));
  write_file(folder / "tree/inner/file", "");
  // The link leads back to the folder above the tree. If the removal went through it, "kept" would
  // be lost as well.
  std::filesystem::create_directory_symlink(folder.path(), folder / "tree/link");
  ASSERT_TRUE(remove_tree(folder / "tree"));
  EXPECT_THAT(disk().list(folder.path()).value(), UnorderedElementsAre("kept"));
}

TEST(Disk, NeverWaitsForAPipe) {
  TempFolder folder;
  ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
  // Opening a pipe for reading normally blocks until somebody opens it for writing. Nobody does
  // here, so a waiting open() would hang the test.
  File pipe = disk().open(folder / "pipe", Open::Read).value();
  EXPECT_EQ(disk().info(pipe).value().kind, FileKind::Other);
}

}  // namespace
}  // namespace platform
