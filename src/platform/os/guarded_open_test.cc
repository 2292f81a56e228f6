/*
 * Exercises the folder walk, temporary folders and random bytes against the real file system, each
 * folder test inside a temporary folder of its own. The walk is tested both for what it opens and
 * for the kind of error with which it refuses.
 */
#include "platform/os/guarded_open.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <numeric>

#include "platform/os/random.h"
#include "platform/os/temporary.h"
#include "testing/temp_folder.h"

namespace platform {
namespace {

using base::ErrorKind;
using testing::TempFolder;
using testing::write_file;

base::Result<> accept_all(const FileInfo&, size_t) {
  return {};
}

TEST(FolderChain, OpensEveryFolderFromTheRootOn) {
  TempFolder folder;
  ASSERT_TRUE(create_folders(folder / "a/b"));
  std::vector<size_t> left;
  // The doubled and the trailing slash must not count as folders.
  auto chain = open_folder_chain(folder / "a//b/",
                                 [&](const FileInfo& seen, size_t below) -> base::Result<> {
                                   EXPECT_EQ(seen.kind, FileKind::Folder);
                                   left.push_back(below);
                                   return {};
                                 });
  ASSERT_TRUE(chain);
  // "/" and each folder below it, down to "b".
  const auto depth = static_cast<size_t>(std::ranges::count(folder / "a/b", '/'));
  // One slash stands before each name, and the root comes on top: "/tmp/t/a/b" has four slashes,
  // so five folders are expected.
  std::vector<size_t> all(depth + 1);
  // Filled from the back, so that the last folder has 0 left and the root has the most.
  std::iota(all.rbegin(), all.rend(), size_t{0});
  EXPECT_EQ(left, all);
  EXPECT_EQ(disk().info(chain->back()).value().identity,
            disk().info(folder / "a/b").value().identity);
  EXPECT_EQ(open_folder_chain("/", accept_all).value().size(), 1u);
}

TEST(FolderChain, RefusesLinksAndWhatTheCallerRefuses) {
  TempFolder folder;
  ASSERT_TRUE(create_folders(folder / "real/inner"));
  std::filesystem::create_directory_symlink("real", folder / "link");
  write_file(folder / "file", "");
  // A link on the way, a link at the end, something that is no folder, and dots. The paths with
  // dots would lead to existing folders, so only the walk's own rule can refuse them.
  for (const char* path : {"link/inner", "link", "file", "real/../real", "real/./inner"}) {
    auto chain = open_folder_chain(folder / path, accept_all);
    ASSERT_FALSE(chain) << path;
    // "Not found" would mean that the path was never there, and then the refusal would prove
    // nothing.
    EXPECT_NE(chain.error().kind, ErrorKind::NotFound) << path;
  }
  EXPECT_EQ(open_folder_chain(folder / "missing", accept_all).error().kind, ErrorKind::NotFound);
  // Counts as absolute but names no local file, so it gets past the first test in the walk and
  // fails at the second.
  EXPECT_EQ(open_folder_chain(R"(C:\real)", accept_all).error().kind, ErrorKind::NotFound);

  auto only_the_last = [](const FileInfo& seen, size_t left) -> base::Result<> {
    // Folders further up may have the same mode, so only the last one is judged. The text must
    // come back unchanged from the walk.
    if (left == 0 && seen.mode == 0700) return base::fail(ErrorKind::Other, "too private");
    return {};
  };
  EXPECT_EQ(open_folder_chain(folder / "real/inner", only_the_last).error().text, "too private");
}

TEST(Temporary, FoldersGoWithTheirContentUnlessKept) {
  TempFolder folder;
  std::string gone, kept;
  {
    auto first = TemporaryFolder::create(folder.path(), "corvel-ssh-").value();
    auto second = TemporaryFolder::create(folder.path(), "corvel-ssh-").value();
    gone = first.path();
    kept = second.path();
    EXPECT_NE(gone, kept);
    EXPECT_TRUE(gone.starts_with(folder / "corvel-ssh-"));
    write_file(gone + "/known_hosts", "");
    second.keep();
  }
  // Exactly one entry may remain: the first folder went at the end of the block, although it held
  // a file.
  EXPECT_THAT(disk().list(folder.path()).value(), testing::ElementsAre(*file_name(kept)));
  NamedFile file = create_temporary_file(folder.path(), ".tmp").value();
  // Only the length can be foretold: six characters follow the given prefix.
  EXPECT_EQ(file.path.size(), (folder / ".tmp123456").size());
}

TEST(Random, GivesWhatWasAskedForAndNeverTheSame) {
  EXPECT_EQ(random_bytes(1000).value().size(), 1000u);
  // Each byte takes two hex digits, so 16 bytes give 32.
  EXPECT_THAT(random_hex(16).value(), testing::MatchesRegex("[0-9a-f]{32}"));
  EXPECT_NE(random_hex(16).value(), random_hex(16).value());
}

}  // namespace
}  // namespace platform
