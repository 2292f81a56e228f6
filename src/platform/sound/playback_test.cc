/*
 * Plays through a device that writes into a file and compares the result, then checks that a
 * missing device gives an error and no output on standard error.
 */
#include "platform/sound/playback.h"

#include <gtest/gtest.h>

#include <numeric>

#include "platform/sound/testing/heard_sound.h"

namespace platform {
namespace {

TEST(SoundOutput, PlaysWhatItIsGiven) {
  HeardSound heard;
  std::vector<int16_t> values(SoundOutput::period * SoundOutput::channels * 3);
  // 6,144 values from -3000 to 3143, all different, so that a lost, doubled or swapped one shows.
  std::iota(values.begin(), values.end(), int16_t{-3000});
  {
    base::Result<SoundOutput> output = SoundOutput::open();
    ASSERT_TRUE(output) << output.error().text;
    for (std::span<const int16_t> rest = values; !rest.empty();) {
      base::Result<size_t> taken = output->write(rest);
      ASSERT_TRUE(taken) << taken.error().text;
      rest = rest.subspan(*taken);
      if (!rest.empty()) output->wait(std::chrono::milliseconds(5));
    }
  }
  // The block above has closed the device, so the file is complete.
  EXPECT_EQ(heard.values(), values);
}

TEST(SoundOutput, SaysWhenThereIsNoDevice) {
  testing::TempFolder folder;
  // Names a file that doesn't exist, so ALSA knows no "default" device.
  setenv("ALSA_CONFIG_PATH", (folder / "none.conf").c_str(), 1);
  testing::internal::CaptureStderr();
  EXPECT_FALSE(SoundOutput::open());
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  unsetenv("ALSA_CONFIG_PATH");
}

}  // namespace
}  // namespace platform
