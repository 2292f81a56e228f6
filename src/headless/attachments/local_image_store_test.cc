/*
 * Runs LocalImageStore against a real folder in a temporary home and checks names, modes, limits,
 * cleaning, locking and what a failed store leaves behind. The fixture plants files with put(),
 * stores through store() or error(), and reads the outcome back with names(). Mind that error()
 * stores a picture itself: where it returns an empty text, the folder holds one file more, and
 * later counts include it.
 */
#include "headless/attachments/local_image_store.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>

#include "platform/os/disk.h"
#include "platform/os/testing/stand_in.h"
#include "testing/temp_folder.h"

namespace headless {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using base::Result;

const std::string unavailable = "Private image attachment storage unavailable";
const std::string full = "Image attachment storage is full";
const std::string cancelled = "Image attachment cancelled";

/// A file that passes for a picture.
const std::string picture =
    "\x89PNG\r\n\x1A\n" + std::string(40, 'p') + "\0\0\0\0IEND\xAE\x42\x60\x82"s;

// Pads with zeros to the 32 characters of a receipt: 7 becomes thirty-one zeros and a 7. Decimal
// digits are lower-case hexadecimal too, so the name passes for one that the store has given.
std::string name_of(int number) {
  std::string digits = std::to_string(number);
  return std::string(32 - digits.size(), '0') + digits;
}

class LocalImageStoreTest : public testing::Test {
 protected:
  testing::TempFolder home;
  // Built from `home`, so it has to be declared after it.
  const std::string folder = home / ".ondrel-paste-v1";

  Result<std::string> store(
      std::string_view png = picture, const StillWanted& still_wanted = [] { return true; }) {
    // A new store for each call, so what one call knows of an earlier one it has to find in the
    // folder.
    return LocalImageStore(home.path()).store(5, png, still_wanted);
  }
  std::string error() {
    Result<std::string> receipt = store();
    return receipt ? "" : receipt.error().text;
  }
  /// Several days old.
  void put(const std::string& name, const std::string& content, std::chrono::hours age = 0h,
           mode_t mode = 0600) {
    // The result is ignored because the folder may exist already. Further down, the time is set
    // last: writing the content would make the file new again.
    mkdir(folder.c_str(), 0700);
    const std::string path = folder + "/" + name;
    testing::write_file(path, content);
    chmod(path.c_str(), mode);
    std::filesystem::last_write_time(path, std::filesystem::file_time_type::clock::now() - age);
  }
  std::vector<std::string> names() {
    // A folder that can't be listed, such as a missing one, counts as empty.
    return platform::disk().list(folder).value_or(std::vector<std::string>());
  }
};

TEST_F(LocalImageStoreTest, APictureLiesWhereOnlyTheUserCanReadIt) {
  // The second is 6 MiB of 'x': neither the size nor the content is a reason to refuse it.
  auto first = store(), second = store(std::string(6 << 20, 'x'));
  ASSERT_TRUE(first && second) << error();
  EXPECT_NE(*first, *second);
  EXPECT_EQ(paste_receipt_path(*first), "~/.ondrel-paste-v1/" + *first + ".png");
  EXPECT_EQ(testing::read_file(folder + "/" + *first + ".png"), picture);
  EXPECT_EQ(names().size(), 2);
  EXPECT_EQ(platform::disk().info(folder)->mode, 0700);
  EXPECT_EQ(platform::disk().info(folder + "/" + *first + ".png")->mode, 0600);
}

TEST_F(LocalImageStoreTest, AReceiptNamesNothingElse) {
  // The last one has the full 32 characters (3 + 29), so it can only fail for what the characters
  // are.
  for (std::string bad :
       {std::string(32, 'A'), std::string(31, 'a'), "../"s + std::string(29, 'a')})
    EXPECT_FALSE(paste_receipt_path(bad)) << bad;
}

TEST_F(LocalImageStoreTest, OldPicturesMakeRoom) {
  // Eight days, one more than pictures are kept. The six days of kept[0] lie on the other side of
  // that border.
  const auto week = 8 * 24h;
  put(name_of(1) + ".png", picture, week);
  // Has the right beginning and end with 6 MiB of something else between them, and still counts as
  // a picture.
  put(name_of(2) + ".png", picture + std::string(6 << 20, 'x') + picture, week);
  // An unfinished file goes when it is empty or breaks off within the PNG signature, as the next
  // one does after three bytes.
  put("." + name_of(3) + ".part", "", week);
  put("." + name_of(4) + ".part", "\x89PN", week);
  // These aren't known to be ours, or are too young.
  const std::vector<std::string> kept = {name_of(5) + ".png",        name_of(6) + ".png",
                                         name_of(7) + ".png",        std::string(32, 'A') + ".png",
                                         "." + name_of(8) + ".part", "notes.txt"};
  // Each of these misses a condition for being removed: its age, its last bytes, its mode, the
  // lower-case name, the first bytes of a picture, the form of the name.
  put(kept[0], picture, 6 * 24h);
  put(kept[1], picture + "x", week);
  put(kept[2], picture, week, 0644);
  put(kept[3], picture, week);
  put(kept[4], "notes", week);
  put(kept[5], picture, week);
  std::string receipt = store().value();

  std::vector<std::string> left = names(), expected = kept;
  expected.push_back(receipt + ".png");
  std::ranges::sort(left);
  std::ranges::sort(expected);
  EXPECT_EQ(left, expected);
}

TEST_F(LocalImageStoreTest, AFullFolderStaysAsItIs) {
  // 1024 entries are the most that the folder takes, and these are too young to make room.
  for (int i = 0; i < 1024; ++i) put(name_of(i) + ".png", picture);
  EXPECT_EQ(error(), full);
  EXPECT_EQ(names().size(), 1024);
  // Written again as an old file, number 0 makes room for exactly one: 1024 - 1 + 1 = 1024.
  put(name_of(0) + ".png", picture, 8 * 24h);
  EXPECT_EQ(error(), "");
  // The 1025th entry. Without the eight that turn old below, 1017 would be left, but a folder that
  // is already over the limit is refused and loses nothing. Files that aren't pictures count as
  // well.
  put("one more", "");
  for (int i = 1; i < 9; ++i) put(name_of(i) + ".png", picture, 8 * 24h);
  EXPECT_EQ(error(), full);
  EXPECT_EQ(names().size(), 1025);
}

TEST_F(LocalImageStoreTest, TheFolderHolds256Megabytes) {
  put("large", "");
  const std::string path = folder + "/large";
  // `picture` has 8 + 40 + 12 = 60 bytes, so together with this file it comes to one byte more
  // than 256 MiB; the second length fits exactly. truncate() sets the length without writing the
  // content.
  ASSERT_EQ(truncate(path.c_str(), (256 << 20) - static_cast<off_t>(picture.size()) + 1), 0);
  EXPECT_EQ(error(), full);
  ASSERT_EQ(truncate(path.c_str(), (256 << 20) - static_cast<off_t>(picture.size())), 0);
  EXPECT_EQ(error(), "");
}

TEST_F(LocalImageStoreTest, AFolderThatOthersMayHaveMadeIsRefusedAndStaysAsItWas) {
  mkdir(folder.c_str(), 0755);
  EXPECT_EQ(error(), unavailable);
  EXPECT_EQ(platform::disk().info(folder)->mode, 0755);
  EXPECT_TRUE(names().empty());

  rmdir(folder.c_str());
  testing::TempFolder elsewhere;
  // The link takes the folder's name, which is why the folder had to go first. The store must not
  // follow it, so nothing may appear at the other end.
  ASSERT_EQ(symlink(elsewhere.path().c_str(), folder.c_str()), 0);
  EXPECT_EQ(error(), unavailable);
  EXPECT_TRUE(platform::disk().list(elsewhere.path())->empty());
  unlink(folder.c_str());

  // Now only the home folder is wrong. It is checked before the paste folder is made, so none may
  // exist afterwards.
  chmod(home.path().c_str(), 0777);
  EXPECT_EQ(error(), unavailable);
  EXPECT_FALSE(platform::disk().info(folder));
  chmod(home.path().c_str(), 0700);
  EXPECT_EQ(error(), "");
  EXPECT_FALSE(LocalImageStore("/").store(1, picture, [] { return true; }));
  EXPECT_FALSE(LocalImageStore(std::nullopt).store(1, picture, [] { return true; }));
}

TEST_F(LocalImageStoreTest, AHomeBehindALinkIsGood) {
  testing::TempFolder other;
  ASSERT_EQ(symlink(home.path().c_str(), (other / "home").c_str()), 0);
  EXPECT_TRUE(LocalImageStore(other / "home").store(1, picture, [] { return true; }));
  EXPECT_EQ(names().size(), 1);
}

TEST_F(LocalImageStoreTest, OneAtATimeUsesTheFolder) {
  std::string inner;
  auto receipt = store(picture, [&] {
    // Asks for a second store while the first is at work and has a file in the folder. error()
    // brings its own `still_wanted`, so this doesn't call itself, and `inner` keeps it from
    // running again once it has an answer.
    if (!names().empty() && inner.empty()) inner = error();
    return true;
  });
  EXPECT_TRUE(receipt);
  EXPECT_EQ(inner, unavailable);
}

TEST_F(LocalImageStoreTest, GivingUpLeavesNothingUnfinished) {
  const std::string large(300 << 10, 'x');
  // Says yes `asked` times and then no, so each round gives up one question later than the one
  // before, until a round has enough answers to succeed.
  for (int asked = 0;; ++asked) {
    int left = asked;
    auto receipt = store(large, [&] { return left-- > 0; });
    if (receipt) break;
    EXPECT_EQ(receipt.error().text, cancelled);
    for (const std::string& name : names()) EXPECT_TRUE(name.ends_with(".png")) << asked;
    ASSERT_LT(asked, 20);
  }
  EXPECT_EQ(names().size(), 2) << "that and one that was given up with the last question";
}

TEST_F(LocalImageStoreTest, AFailingDiskLeavesNothingUnfinished) {
  struct Failing : platform::Disk {
    // One step fails in each round; the others reach the real disk, so the store gets exactly as
    // far as that step.
    enum { Write, Sync, Rename } what = Write;
    Result<size_t> write(const platform::File& file, std::string_view bytes) override {
      if (what != Write) return Disk::write(file, bytes);
      return base::fail(base::ErrorKind::DiskFull, "No space left on device");
    }
    Result<> sync(const platform::File& file) override {
      return what == Sync ? base::fail(base::ErrorKind::Other, "bad") : Disk::sync(file);
    }
    Result<> rename(const platform::Place& from, const platform::Place& to,
                    platform::IfExists existing) override {
      return what == Rename ? base::fail(base::ErrorKind::Other, "bad")
                            : Disk::rename(from, to, existing);
    }
  } disk;
  platform::StandIn<platform::Disk> in_force(disk);
  for (auto what : {Failing::Write, Failing::Sync, Failing::Rename}) {
    disk.what = what;
    // Even DiskFull from the system reads as unavailable; `full` is kept for the folder's own
    // limits.
    EXPECT_EQ(error(), unavailable);
    EXPECT_TRUE(names().empty());
  }
}

}  // namespace
}  // namespace headless
