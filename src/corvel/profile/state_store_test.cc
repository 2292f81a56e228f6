/*
 * Exercises the store on real files: the order of claims and saves, races between threads, damaged
 * and foreign records, files of the wrong kind, a full disk and a lock that is taken. Most checks
 * compare whole texts, so they fix the wording that users read as well as the result. Further
 * `StateStore` objects on the same path play the other clients.
 */
#include "corvel/profile/state_store.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <thread>

#include "platform/os/testing/stand_in.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using base::Result;
using testing::read_file;
using testing::write_file;

const std::string invalid = "Неверный формат или версия записи Corvel";
const std::string lost_right = "Право записи Corvel изменилось в другом окне";
const std::string no_access = "Не удалось открыть или сохранить состояние Corvel: ";
const std::string unsafe = no_access + "Небезопасный файл профиля Corvel";

std::string outcome(const Result<>& result) {
  return result ? "done" : result.error().text;
}

// Gives each test a store in a fresh folder. `far-v1` doesn't exist at first; the store makes it
// when it first opens its lock. `store_` is built from `path_`, and that from `folder_`, so the
// members must keep this order.
class StateStoreTest : public testing::Test {
 protected:
  // Folds the three outcomes into one text: the error, "nothing" for a missing file, or revision
  // and value as in "2: b".
  std::string load() {
    auto doc = store_.load<std::string>();
    if (!doc) return doc.error().text;
    return *doc ? fmt::format("{}: {}", (*doc)->revision, (*doc)->value) : "nothing";
  }

  testing::TempFolder folder_;
  const std::string path_ = folder_ / "far-v1/note-v1.json";
  const std::string lock_path_ = folder_ / "far-v1/note-v1.lock";
  StateStore store_{path_};
};

TEST_F(StateStoreTest, CountsItsWrites) {
  EXPECT_EQ(load(), "nothing");
  EXPECT_EQ(outcome(store_.save_checked<std::string>("early")), lost_right) << "not claimed";
  ASSERT_TRUE(store_.claim());
  ASSERT_TRUE(store_.save_checked<std::string>("a"));
  ASSERT_TRUE(store_.save_checked<std::string>("b"));
  EXPECT_EQ(read_file(path_), R"({"version":1,"revision":2,"value":"b"})");
  EXPECT_EQ(read_file(lock_path_).size(), 16u);
  EXPECT_EQ(load(), "2: b");
}

TEST_F(StateStoreTest, WhoClaimedLastWrites) {
  StateStore other(path_);
  ASSERT_TRUE(store_.claim());
  ASSERT_TRUE(other.claim());
  // Both claims saw revision 0, so only the token, overwritten by the second claim, tells them
  // apart.
  EXPECT_EQ(outcome(store_.save_checked<std::string>("late")), lost_right);
  EXPECT_TRUE(other.save_checked<std::string>("other"));
  EXPECT_EQ(load(), "1: other");
  // The failed save dropped the claim, so this one is refused before any file is opened.
  EXPECT_EQ(outcome(store_.save_checked<std::string>("late")), lost_right) << "needs a new claim";

  // A file that changed without a claim is noticed as well.
  ASSERT_TRUE(other.revise<std::string>([](const std::string& old) { return old + "!"; }));
  EXPECT_EQ(load(), "2: other!");
  // The token still matches here. The claim remembers revision 1 while the file is at 2.
  EXPECT_EQ(outcome(other.save_checked<std::string>("x")), lost_right);
  ASSERT_TRUE(other.claim());
  std::filesystem::remove(path_);
  // The claim was made at revision 2, and a missing file counts as 0. The refused save must not
  // bring the file back.
  EXPECT_EQ(outcome(other.save_checked<std::string>("x")), lost_right);
  EXPECT_EQ(load(), "nothing");
}

TEST_F(StateStoreTest, NoWriteIsLostWhenClientsRace) {
  constexpr int clients = 4, rounds = 25;
  std::atomic<int> written = 0;
  std::vector<std::thread> threads;
  for (int client = 0; client < clients; ++client) {
    threads.emplace_back([&] {
      StateStore store(path_);
      for (int i = 0; i < rounds; ++i) {
        // Another thread may claim between these two calls, and then the save is refused. Such
        // rounds are not counted.
        if (store.claim() && store.save_checked<std::string>("x")) ++written;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_GT(written, 0);
  // Each successful save adds exactly one to the revision, so a lost or doubled write would make
  // the two numbers differ. At most 4 * 25 = 100 are possible.
  EXPECT_EQ(load(), fmt::format("{}: x", written.load()));
}

TEST_F(StateStoreTest, ADamagedFileIsReplacedAtTheNextClaimAndAForeignOneStays) {
  std::string largest = R"({"version":1,"revision":18446744073709551615,"value":"v"})";
  std::string elsewhere = R"({"version":2,"revision":5,"value":"v","more":1})";
  // The four outcomes belong to a load, a claim, a save and another load, in this order.
  struct Case {
    const char* name;
    std::string text;
    std::string loaded;
    std::string claimed;
    std::string saved;
    std::string loaded_then;
  };
  // A claim reads the value as any JSON, so an object where a text is expected fails to load but
  // keeps its revision: 5 becomes 6. Damaged records are set aside and counting restarts, which
  // gives 1. The huge one is 9 MiB long and is cut after 1 MiB, so its end is missing. A foreign
  // version stops the claim, and the save then has no right. The largest revision can be claimed
  // but not raised.
  const Case cases[] = {
      {"fields in their order", R"([1,5,"v"])", "5: v", "done", "done", "6: new"},
      {"another value", R"({"value":{"x":1},"revision":5,"version":1} )", invalid, "done", "done",
       "6: new"},
      {"empty", "", invalid, "done", "done", "1: new"},
      {"torn", R"({"version":1,"revi)", invalid, "done", "done", "1: new"},
      {"trailing text", R"({"version":1,"revision":5,"value":"v"}})", invalid, "done", "done",
       "1: new"},
      {"an unknown member", R"({"version":1,"revision":5,"value":"v","more":1})", invalid, "done",
       "done", "1: new"},
      {"revision 0", R"({"version":1,"revision":0,"value":"v"})", invalid, "done", "done",
       "1: new"},
      {"deep", R"({"version":1,"revision":5,"value":)" + std::string(100'000, '['), invalid, "done",
       "done", "1: new"},
      {"huge", R"({"version":1,"revision":5,"value":")" + std::string(9 << 20, 'x') + "\"}",
       invalid, "done", "done", "1: new"},
      {"another version", elsewhere, invalid, invalid, lost_right, invalid},
      {"another version as an array", "[2,5]", invalid, invalid, lost_right, invalid},
      {"the last revision", largest, "18446744073709551615: v", "done", invalid,
       "18446744073709551615: v"},
  };
  std::filesystem::create_directory(folder_ / "far-v1");
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    // Left over from an earlier case, it would spoil the check for its existence below.
    std::filesystem::remove(path_ + ".damaged");
    write_file(path_, c.text);
    EXPECT_EQ(load(), c.loaded);
    EXPECT_EQ(read_file(path_), c.text) << "looking changes nothing";
    EXPECT_EQ(outcome(store_.claim()), c.claimed);
    // Counting from 1 again is the sign that the old file was set aside.
    bool is_damaged = c.loaded_then == "1: new";
    EXPECT_EQ(std::filesystem::exists(path_ + ".damaged"), is_damaged);
    if (is_damaged) EXPECT_EQ(read_file(path_ + ".damaged"), c.text);
    EXPECT_EQ(outcome(store_.save_checked<std::string>("new")), c.saved);
    EXPECT_EQ(load(), c.loaded_then);
  }
}

TEST_F(StateStoreTest, OnlyPlainFilesOfOursAreOpened) {
  std::string other = folder_ / "other";
  std::filesystem::create_directory(folder_ / "far-v1");
  struct Case {
    const char* name;
    std::function<void(const std::string&)> make;
  };
  // "read-only" is judged by the mode bits, not by trying to write, so it is refused whoever runs
  // the test. The pipe must be refused without being opened, or the test could hang.
  const Case cases[] = {
      {"a link", [&](auto& path) { std::filesystem::create_symlink(other, path); }},
      {"a link to nothing", [&](auto& path) { std::filesystem::create_symlink("gone", path); }},
      {"a second name", [&](auto& path) { std::filesystem::create_hard_link(other, path); }},
      {"read-only", [&](auto& path) { write_file(path, ""), chmod(path.c_str(), 0444); }},
      {"a folder", [&](auto& path) { std::filesystem::create_directory(path); }},
      {"a pipe", [&](auto& path) { mkfifo(path.c_str(), 0600); }},
  };
  write_file(other, "other");
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    for (const std::string& path : {path_, lock_path_}) {
      // The round for the state file leaves a lock file behind, which would be in the way when the
      // next round makes its own thing there.
      std::filesystem::remove(lock_path_);
      c.make(path);
      EXPECT_EQ(load(), unsafe);
      // Such a file is refused but not moved away, unlike a damaged record.
      EXPECT_EQ(outcome(store_.claim()), unsafe);
      std::filesystem::remove(path);
    }
  }
  // Neither the link nor the second name let a token or a record through to this file.
  EXPECT_EQ(read_file(other), "other");

  std::filesystem::rename(folder_ / "far-v1", folder_ / "moved");
  std::filesystem::create_symlink("moved", folder_ / "far-v1");
  EXPECT_EQ(load(), unsafe) << "the folder is a link";
}

TEST_F(StateStoreTest, AFailureTellsItsReasonAndGivesUpTheRight) {
  ASSERT_TRUE(store_.claim());
  ASSERT_TRUE(store_.save_checked<std::string>("old"));
  // Only writing fails; opening, locking and reading still work, so the store gets as far as its
  // first write.
  struct FullDisk : platform::Disk {
    Result<size_t> write(const platform::File&, std::string_view) override {
      return base::fail(base::ErrorKind::DiskFull, "No space left on device");
    }
  } full;
  {
    platform::StandIn<platform::Disk> in_force(full);
    EXPECT_EQ(outcome(store_.save_checked<std::string>("new")),
              no_access + "No space left on device");
    EXPECT_EQ(outcome(store_.claim()), no_access + "No space left on device");
  }
  // The disk works again, but the right went with the failed save, and the failed claim brought no
  // new one.
  EXPECT_EQ(outcome(store_.save_checked<std::string>("new")), lost_right);
  // The old record outlives the failed write, because the file is replaced as a whole.
  EXPECT_EQ(load(), "1: old");

  ASSERT_TRUE(store_.claim());
  // Five bytes instead of 16: a cut token is reported as an error of the file, not as a lost
  // right.
  write_file(lock_path_, "short");
  EXPECT_EQ(outcome(store_.save_checked<std::string>("new")),
            no_access + "failed to fill whole buffer");
}

TEST_F(StateStoreTest, WaitsAMomentForAnotherClient) {
  // Makes the folder and the lock file that are opened next.
  ASSERT_TRUE(store_.claim());
  platform::File held = platform::disk().open(lock_path_, platform::Open::ReadWrite).value();
  ASSERT_TRUE(platform::disk().lock(held, platform::Lock::Exclusive).value());
  platform::ManualClock clock;
  // A store of its own, because `store_` waits by the system clock.
  StateStore waiting(path_, clock);
  base::Instant before = clock.now();
  Result<> claimed = waiting.claim();
  ASSERT_FALSE(claimed);
  EXPECT_EQ(claimed.error().kind, base::ErrorKind::WouldBlock);
  // The wait ends after exactly the 200 ms that `open_lock_file` allows, measured on the manual
  // clock.
  EXPECT_EQ(clock.now() - before, std::chrono::milliseconds(200));
}

}  // namespace
}  // namespace corvel
