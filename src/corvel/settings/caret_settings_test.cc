/*
 * Tests the caret setting with a real folder and a real watching thread: a change by others is a
 * plain write to `caret.json`, followed by waiting for a message on the channel. An expected
 * message gets up to five seconds, while silence is checked for 100 milliseconds. The last test
 * has no folder and thus no watcher.
 */
#include "corvel/settings/caret_settings.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>

#include "testing/temp_folder.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using testing::read_file;
using testing::write_file;

class CaretSettingsTest : public testing::Test {
 protected:
  void start() {
    settings_ = CaretSettings::read_caret_settings(folder_.path());
    // The receiver can be taken once, so it is kept here for the whole test.
    changes_ = settings_.take_changes();
  }

  /// What a window's task does with the next message; false when none comes.
  bool follow(std::chrono::milliseconds patience = 5s) {
    // When no message comes in time, `apply_change()` isn't called at all.
    return changes_.recv_until(base::Instant::clock::now() + patience) && settings_.apply_change();
  }

  testing::TempFolder folder_;
  const std::string path_ = folder_ / "caret.json";
  CaretSettings settings_;
  base::Receiver<std::monostate> changes_;
};

TEST_F(CaretSettingsTest, FollowChangesByOthers) {
  start();
  EXPECT_EQ(settings_.motion(), Motion::Smooth);
  write_file(path_, R"({"motion":"instant"})");
  EXPECT_TRUE(follow());
  EXPECT_EQ(settings_.motion(), Motion::Instant);

  // Neither another file, nor the same motion, nor a torn text is a change.
  write_file(folder_ / "other.json", "");
  write_file(path_, R"({"motion":"instant","more":1})");
  write_file(path_, R"({"motion":)");
  EXPECT_FALSE(changes_.recv_until(base::Instant::clock::now() + 100ms));

  // A missing file stands for smooth, so removing it after instant is a change.
  std::filesystem::remove(path_);
  EXPECT_TRUE(follow());
  EXPECT_EQ(settings_.motion(), Motion::Smooth);
}

TEST_F(CaretSettingsTest, AnOwnChoiceIsSavedAndNoChangeByOthers) {
  write_file(path_, R"({"blink": true, "motion": "smooth", "note": "x"})");
  start();
  settings_.choose_caret_motion(Motion::Instant);
  EXPECT_FALSE(settings_.notice());
  EXPECT_EQ(read_file(path_),
            "{\n  \"blink\": true,\n  \"motion\": \"instant\",\n  \"note\": \"x\"\n}");
  EXPECT_FALSE(changes_.recv_until(base::Instant::clock::now() + 100ms));

  // The file already says instant, so nothing may be written; the time of the last write shows it.
  auto written = std::filesystem::last_write_time(path_);
  settings_.choose_caret_motion(Motion::Instant);
  EXPECT_EQ(std::filesystem::last_write_time(path_), written);
}

TEST_F(CaretSettingsTest, ABadFileGivesANoticeUntilItIsMended) {
  write_file(path_, R"({"motion":"fast"})");
  start();
  EXPECT_EQ(settings_.motion(), Motion::Smooth);
  EXPECT_EQ(settings_.notice(),
            "Настройка курсора не прочитана: unknown variant `fast`, expected `smooth` or "
            "`instant`");
  // The first read failed, so no motion was known and this one counts as a change; applying it
  // also clears the notice.
  write_file(path_, R"({"motion":"instant"})");
  EXPECT_TRUE(follow());
  EXPECT_EQ(settings_.motion(), Motion::Instant);
  EXPECT_FALSE(settings_.notice());

  // The save can't put a member into an array: the choice holds in memory, the notice says why and
  // the file stays.
  write_file(path_, "[]");
  settings_.choose_caret_motion(Motion::Smooth);
  EXPECT_EQ(settings_.motion(), Motion::Smooth);
  EXPECT_EQ(settings_.notice(), "Выбор действует, но не сохранён: expected a JSON object");
  EXPECT_EQ(read_file(path_), "[]");
}

TEST(CaretSettings, WorkWithoutAFolder) {
  CaretSettings settings = CaretSettings::read_caret_settings(std::nullopt);
  EXPECT_FALSE(settings.take_changes());
  settings.choose_caret_motion(Motion::Instant);
  EXPECT_EQ(settings.motion(), Motion::Instant);
  EXPECT_EQ(settings.notice(), "Выбор действует, но не сохранён: нет каталога настроек Corvel");
}

}  // namespace
}  // namespace corvel
