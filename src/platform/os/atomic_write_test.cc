#include "platform/os/atomic_write.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>

#include "platform/os/testing/stand_in.h"
#include "testing/temp_folder.h"

namespace platform {
namespace {

using base::ErrorKind;
using testing::ElementsAre;
using testing::read_file;
using testing::TempFolder;
using testing::UnorderedElementsAre;
using testing::write_file;

/// Takes five bytes of each write at most, is interrupted by every second one
/// and has room for `room` bytes.
struct SmallDisk : Disk {
  explicit SmallDisk(size_t room) : room(room) {}

  base::Result<size_t> write(const File& file, std::string_view bytes) override {
    if (++calls % 2 == 0) return base::fail(ErrorKind::Interrupted, "interrupted");
    size_t taken = std::min({bytes.size(), room, size_t{5}});
    if (taken == 0) return base::fail(ErrorKind::DiskFull, "No space left on device");
    room -= taken;
    return Disk::write(file, bytes.substr(0, taken));
  }

  size_t room;
  int calls = 0;
};

struct DiskThatTakesNothing : Disk {
  base::Result<size_t> write(const File&, std::string_view) override { return 0; }
};

struct DiskThatCannotSync : Disk {
  base::Result<> sync(const File&) override {
    return base::fail(ErrorKind::Other, "Input/output error");
  }
};

struct DiskThatRefusesRenames : Disk {
  base::Result<> rename(const Place&, const Place&, IfExists) override {
    return base::fail(ErrorKind::AccessDenied, "Permission denied");
  }
};

TEST(AtomicWrite, MakesTheFolderAndAPrivateFile) {
  TempFolder folder;
  ASSERT_TRUE(write_atomic(folder / "far-v1/pool.json", "first"));
  ASSERT_TRUE(write_atomic(folder / "far-v1/pool.json", "second"));
  EXPECT_EQ(read_file(folder / "far-v1/pool.json"), "second");
  EXPECT_EQ(disk().info(folder / "far-v1/pool.json").value().mode, 0600u);
  EXPECT_EQ(disk().info(folder / "far-v1").value().mode, 0700u);
  EXPECT_THAT(disk().list(folder / "far-v1").value(), ElementsAre("pool.json"));
}

TEST(AtomicWrite, SurvivesShortAndInterruptedWrites) {
  TempFolder folder;
  SmallDisk small(100);
  StandIn<Disk> in_force(small);
  ASSERT_TRUE(write_atomic(folder / "file", std::string(100, 'x')));
  EXPECT_EQ(read_file(folder / "file"), std::string(100, 'x'));
}

TEST(AtomicWrite, AFailureLeavesTheOldFileAndNothingElse) {
  TempFolder folder;
  write_file(folder / "file", "old");
  SmallDisk full(7);
  DiskThatTakesNothing stuck;
  DiskThatCannotSync broken;
  DiskThatRefusesRenames strict;
  struct Case {
    Disk& disk;
    ErrorKind kind;
    std::string text;
  };
  const Case cases[] = {
      {full, ErrorKind::DiskFull, "No space left on device"},
      {stuck, ErrorKind::Other, "failed to write whole buffer"},
      {broken, ErrorKind::Other, "Input/output error"},
      {strict, ErrorKind::AccessDenied, "Permission denied"},
  };
  for (const Case& c : cases) {
    StandIn<Disk> in_force(c.disk);
    base::Result<> done = write_atomic(folder / "file", "0123456789");
    ASSERT_FALSE(done) << c.text;
    EXPECT_EQ(done.error(), (base::Error{c.kind, 0, c.text}));
    EXPECT_EQ(read_file(folder / "file"), "old");
    EXPECT_THAT(disk().list(folder.path()).value(), ElementsAre("file"));
  }
}

TEST(ScratchFile, BearsTheTargetsNameCutToFit) {
  TempFolder folder;
  std::string start =
      folder / ("." + std::string(200, 'n') + ".ondrel-part-" + std::to_string(getpid()) + "-");
  EXPECT_TRUE(create_scratch_file(folder / std::string(300, 'n')).value().path.starts_with(start));
  // No character is split, and bytes that are no text are replaced.
  std::string wide = create_scratch_file(folder / std::string(199, 'n') + "端").value().path;
  EXPECT_TRUE(wide.starts_with(folder / ("." + std::string(199, 'n') + ".ondrel-part-"))) << wide;
  EXPECT_TRUE(create_scratch_file(folder / "a\xFF")
                  .value()
                  .path.starts_with(folder / ".a\uFFFD.ondrel-part-"));
}

TEST(ScratchFile, GivesUpWhenEveryNameIsTaken) {
  struct CrowdedDisk : Disk {
    base::Result<File> open(const Place&, Open) override {
      ++tries;
      return base::fail(ErrorKind::Exists, "File exists");
    }
    int tries = 0;
  } crowded;
  StandIn<Disk> in_force(crowded);
  EXPECT_EQ(create_scratch_file("/x/file").error(),
            (base::Error{ErrorKind::Exists, 0, "no free scratch name beside /x/file"}));
  EXPECT_EQ(crowded.tries, 64);
}

TEST(Sweep, RemovesOldScratchFilesOfDeadWritersOncePerFolder) {
  TempFolder folder;
  auto leave = [&](const std::string& name, std::chrono::minutes age) {
    write_file(folder / name, "");
    std::filesystem::last_write_time(folder / name,
                                     std::filesystem::file_time_type::clock::now() - age);
  };
  const std::chrono::minutes old(61), young(59);
  leave(".pool.json.ondrel-part-12-0", old);
  leave(".ondrel-part-1.ondrel-part-12-34", old);
  leave(".pool.json.ondrel-part-12-1", young);
  leave(".pool.json.ondrel-part-12-", old);
  leave(".pool.json.ondrel-part-1a-2", old);
  leave(".pool.json.ondrel-part-1-2.txt", old);
  leave("pool.json.ondrel-part-1-2", old);
  ASSERT_TRUE(disk().create_folder(folder / ".folder.ondrel-part-1-2"));
  std::filesystem::last_write_time(folder / ".folder.ondrel-part-1-2",
                                   std::filesystem::file_time_type::min());

  ASSERT_TRUE(write_atomic(folder / "pool.json", "{}"));
  auto kept =
      UnorderedElementsAre("pool.json", ".pool.json.ondrel-part-12-1", ".pool.json.ondrel-part-12-",
                           ".pool.json.ondrel-part-1a-2", ".pool.json.ondrel-part-1-2.txt",
                           "pool.json.ondrel-part-1-2", ".folder.ondrel-part-1-2");
  EXPECT_THAT(disk().list(folder.path()).value(), kept);

  leave(".late.ondrel-part-1-2", old);
  ASSERT_TRUE(write_atomic(folder / "pool.json", "{}"));
  EXPECT_TRUE(disk().info(folder / ".late.ondrel-part-1-2"));
}

}  // namespace
}  // namespace platform
