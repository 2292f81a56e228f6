// Files that are dropped on a terminal, from one end to the other.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <thread>

#include "corvel/file_drop/space_drop.h"
#include "corvel/file_drop/testing/brain_pane.h"
#include "headless/terminal/terminal_text.h"
#include "peers/brain/brain.h"
#include "peers/brain/shell.h"
#include "platform/os/testing/stand_in.h"
#include "testing/home.h"

namespace brain {
namespace {

using namespace std::chrono_literals;
using corvel::DropNews;
using ::testing::HasSubstr;

constexpr char brain_name[] = "drops";

// The sending side, the brain and its shell work together here as in use, with the brain on a
// thread of its own. Both ends are in this process, so a disk that stands in for the usual one
// serves the reads of the sender as well as the writes of the brain.
struct DropsTest : testing::Test {
  DropsTest() {
    brain = Brain::start(brain_name, start_shells(testing::shell_environment())).value();
    thread = std::thread([this] { brain->run(); });

    pane.emplace(brain_name);
  }
  // The pane goes while the brain still runs. `stop()` has to come before `join()`, which waits
  // for `run()` to return.
  ~DropsTest() {
    pane.reset();
    brain->stop();
    thread.join();
  }

  std::string put(const std::string& name, std::string_view content) {
    testing::write_file(source / name, content);
    return source / name;
  }
  // For drops that are accepted: a refusal at the start has no value and fails the test here.
  corvel::RunningDrop start(std::vector<std::string> paths) {
    return corvel::start_space_drop(corvel::find_drop_target(pane->in_use, "here").value(),
                                    std::move(paths))
        .value();
  }
  /// The last word.
  static std::string end_of(const corvel::RunningDrop& drop) {
    // Passes over the news of progress. Each end is also checked for agreement between the flag
    // and the text: only a drop that says its paths were inserted may have typed something.
    while (auto news = drop.news.recv()) {
      if (!news->is_last) continue;
      EXPECT_EQ(news->has_typed, news->text.ends_with("Пути вставлены"));
      return news->text;
    }
    return "no word";
  }
  std::string drop(std::vector<std::string> paths) { return end_of(start(std::move(paths))); }
  /// What is in the Space's folder and wasn't there before the brain.
  std::vector<std::string> arrived() {
    std::vector<std::string> names = platform::disk().list(home.path()).value();
    std::erase_if(names, [&](const std::string& name) {
      return name == ".local" || std::ranges::count(furniture, name) > 0;
    });
    // The disk lists names in no fixed order.
    std::ranges::sort(names);
    return names;
  }
  std::string find_line(std::string_view text) {
    auto terminal = pane->in_use.glass->terminal().lock();
    for (int row = 0; row < terminal->term().lines(); ++row) {
      std::string line = headless::row_text(terminal->term(), row);
      if (line.contains(text)) return line;
    }
    return "";
  }
  /// Waits until the terminal shows such a line.
  std::string line_with(std::string_view text) {
    const auto end = std::chrono::steady_clock::now() + 10s;
    while (find_line(text).empty() && std::chrono::steady_clock::now() < end)
      std::this_thread::sleep_for(1ms);
    return find_line(text);
  }

  testing::Home home;
  // Members are set before the constructor's body starts the brain, so this has only what the home
  // came with.
  const std::vector<std::string> furniture = platform::disk().list(home.path()).value();
  testing::TempFolder source;
  std::unique_ptr<Brain> brain;
  std::thread thread;
  std::optional<corvel::BrainPane> pane;
};

TEST_F(DropsTest, FilesArriveAndTheirPathsAreTyped) {
  const std::string large(800'000, 'x');
  // The names are ones that a shell would take apart or run, or a program would take for an
  // option. The second file is empty and has to arrive all the same.
  EXPECT_EQ(drop({put("it's $(date)", large), put("-rf", ""), put("12:30.png", "time")}),
            "Загружено: 3. Пути вставлены");
  EXPECT_EQ(testing::read_file(home / "it's $(date)"), large);
  EXPECT_EQ(testing::read_file(home / "-rf"), "");
  EXPECT_EQ(testing::read_file(home / "12:30.png"), "time");
  // Each path is absolute and in single quotes, and a quote within it becomes `'\''`. The text
  // looked for begins just after the first opening quote.
  EXPECT_THAT(line_with("date"), HasSubstr(home.path() + R"(/it'\''s $(date)' ')" + home.path() +
                                           "/-rf' '" + home.path() + "/12:30.png'"));

  // `-rf` is there from the drop before. The new file is kept, the other is refused, and no paths
  // are typed for either.
  EXPECT_EQ(drop({put("new", "new"), put("-rf", "other")}),
            "Сохранено 1/2. Файл уже существует. Перезапись запрещена");
  EXPECT_EQ(testing::read_file(home / "-rf"), "");
}

TEST_F(DropsTest, OnlyPlainFilesAreSent) {
  const std::string file = put("file", "f");
  ASSERT_EQ(symlink(file.c_str(), (source / "link").c_str()), 0);
  // Opening a pipe to read waits for a writer, and none comes here, so a drop that simply opened
  // it would hang.
  ASSERT_EQ(mkfifo((source / "pipe").c_str(), 0600), 0);
  // A link to a folder, so that `folder/file` is a plain file reached through a link. It is
  // refused too.
  ASSERT_EQ(symlink(source.path().c_str(), (home / "folder").c_str()), 0);
  const std::string no_plain_file =
      "Expected a regular local file, not a device, directory or link";
  mkdir((source / "other").c_str(), 0700);
  struct Case {
    std::vector<std::string> paths;
    std::string end;
  };
  // Some lists begin with a good file, to show that nothing is sent when a later path is bad.
  // U+2028 is no control character, and so is refused with another text than the line break. The
  // last two files differ, but would get the same name in the Space's folder.
  const Case cases[] = {
      {{source / "link"}, no_plain_file},
      {{source / "pipe"}, no_plain_file},
      {{source.path()}, no_plain_file},
      {{file, home / "folder/file"}, no_plain_file},
      {{"file"}, "Expected an absolute local file path without control characters"},
      {{put("two\nlines", "")}, "Expected an absolute local file path without control characters"},
      {{put("two\u2028lines", "")}, "Unsafe path for paste"},
      {{source / "nothing"},
       "Cannot open local file " + (source / "nothing") + ": No such file or directory"},
      {{file, put("other/file", "")}, "Повтор имени: file"},
  };
  for (const Case& c : cases) EXPECT_EQ(drop(c.paths), c.end) << c.paths[0];
  // Just the link that the test itself made.
  EXPECT_EQ(arrived(), std::vector<std::string>{"folder"});
}

/// A copy stops in the middle of a large file until it may go on.
struct HaltingDisk : platform::Disk {
  std::atomic<bool> halts = true;

  base::Result<size_t> read(const platform::File& file, uint64_t offset,
                            std::span<char> buffer) override {
    // Sleeps for as long as `halts` is true. Small files never get to this offset.
    if (offset > 1'000'000) halts.wait(true);
    return Disk::read(file, offset, buffer);
  }
};

TEST_F(DropsTest, NothingIsLeftOfACopyThatEnds) {
  HaltingDisk disk;
  platform::StandIn<platform::Disk> in_force(disk);
  const std::string small = put("small", "s"), large = put("large", "");
  /// What the user reads where `meddle` comes in between.
  auto copy = [&](std::vector<std::string> paths, auto meddle) {
    // An earlier case may have cut the file down to one byte; this brings it back to a size well
    // beyond the halt.
    EXPECT_EQ(truncate(large.c_str(), 3'000'000), 0);
    disk.halts = true;
    corvel::RunningDrop drop = start(std::move(paths));
    // Once the news names the large file its copy is under way, and it can't end before `halts` is
    // cleared, so `meddle` always comes in the middle.
    while (!drop.news.recv()->text.ends_with("large")) {
    }
    meddle(drop);
    // The value has to change before the notice: a waiter that wakes and still finds `true` goes
    // back to sleep.
    disk.halts = false;
    disk.halts.notify_all();
    return end_of(drop);
  };
  /// The brain may hear of the end a little later.
  auto only_small_arrived = [&] {
    const auto end = std::chrono::steady_clock::now() + 10s;
    while (arrived().size() > 1 && std::chrono::steady_clock::now() < end)
      std::this_thread::sleep_for(1ms);
    return arrived() == std::vector<std::string>{"small"};
  };

  // The small file was complete before the drop was called off, so it stays and counts.
  EXPECT_EQ(copy({small, large}, [](auto& drop) { *drop.keeps_going = false; }),
            "Сохранено 1/2. Панель или Space изменились. Вставка отменена");
  EXPECT_TRUE(only_small_arrived());
  const std::string changed = "Source changed during transfer: " + large;
  EXPECT_EQ(copy({large}, [&](auto&) { EXPECT_EQ(truncate(large.c_str(), 1), 0); }), changed);
  // The size stays the same here, so only the time of the last change gives it away.
  EXPECT_EQ(copy({large}, [&](auto&) { std::filesystem::last_write_time(large, {}); }), changed);

  // Without its client the brain forgets what it has.
  EXPECT_NE(copy({large}, [&](auto&) { pane->in_use.brain->connection->shut_down(); }), "no word");
  EXPECT_TRUE(only_small_arrived());
}

TEST_F(DropsTest, AFullDiskIsTold) {
  // Only writing fails, so the ticket is still given out and the first chunk is what gets refused.
  struct FullDisk : platform::Disk {
    base::Result<size_t> write(const platform::File&, std::string_view) override {
      return base::fail(base::ErrorKind::DiskFull, "No space left on device");
    }
  } full;
  const std::string path = put("file", "f");
  {
    platform::StandIn<platform::Disk> in_force(full);
    EXPECT_EQ(drop({path}), "Загрузка отклонена: No space left on device");
  }
  EXPECT_TRUE(arrived().empty());
  // The same file arrives once there is room, so the failed try hasn't taken its name.
  EXPECT_EQ(drop({path}), "Загружено: 1. Пути вставлены");
}

TEST_F(DropsTest, ADiskThatKnowsNoUnnamedFilesWillDo) {
  struct Plain : platform::Disk {
    base::Result<platform::File> open(const platform::Place& place, platform::Open how) override {
      // Any error but a full disk makes the brain fall back to a `.part` file.
      if (how != platform::Open::Unnamed) return Disk::open(place, how);
      return base::fail(base::ErrorKind::Other, "Operation not supported");
    }
  } plain;
  platform::StandIn<platform::Disk> in_force(plain);
  EXPECT_EQ(drop({put("file", "f")}), "Загружено: 1. Пути вставлены");
  EXPECT_EQ(drop({put("file", "g")}), "Файл уже существует. Перезапись запрещена");
  // No `.part` file is left: the first was renamed. The second was made before the name was found
  // to be taken, and was removed with the refusal.
  EXPECT_EQ(arrived(), std::vector<std::string>{"file"});
}

TEST_F(DropsTest, AProgramThatTakesNoPastesIsToldBefore) {
  pane->type("cat\n");
  // What is typed takes effect a little later, so the test waits until the terminal no longer
  // takes bracketed pastes.
  pane->await_pastes(false);
  auto refused = corvel::start_space_drop(corvel::find_drop_target(pane->in_use, "here").value(),
                                          {put("file", "f")});
  // The refusal comes from the start itself, before there is any news to read.
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error(), "Включите защищённую вставку в терминале (bracketed paste)");
}

}  // namespace
}  // namespace brain
