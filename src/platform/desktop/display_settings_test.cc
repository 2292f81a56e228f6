/*
 * Builds settings byte by byte in their published form and feeds them to read_published_settings,
 * so no X server is needed. One test cuts the data at different lengths, the other checks the
 * returned factor.
 */
#include "platform/desktop/display_settings.h"

#include <gtest/gtest.h>

namespace platform {
namespace {

template <class T>
std::string number(T value) {
  return std::string(reinterpret_cast<const char*>(&value), sizeof value);
}

// Rounds up to a multiple of four with zeros: 13 characters become 16.
std::string padded(std::string text) {
  text.resize((text.size() + 3) / 4 * 4);
  return text;
}

// One setting as the reader expects it: type, a filler byte, the name's length without padding,
// the padded name, a number that the reader skips, and the value.
std::string setting(char type, const std::string& name, const std::string& value) {
  return std::string{type, '\0'} + number(static_cast<uint16_t>(name.size())) + padded(name) +
         number(uint32_t{7}) + value;
}

TEST(DisplaySettings, AreReadAsPublishedAndNeverBeyondTheirEnd) {
  // The colour comes first: if its eight bytes weren't skipped exactly, the settings after it
  // would be misread.
  std::string all = number(uint32_t{0}) + number(uint32_t{1}) + number(uint32_t{4}) +
                    setting(2, "Net/Color", number(uint64_t{5})) +
                    setting(1, "Net/ThemeName", number(uint32_t{5}) + padded("Night")) +
                    setting(0, "Xft/DPI", number(int32_t{144 * 1024})) +
                    setting(0, "Net/DoubleClickTime", number(int32_t{250}));
  DisplaySettings settings;
  read_published_settings(all, settings);
  EXPECT_EQ(settings.theme, "Night");
  EXPECT_EQ(settings.dpi, 144u);
  EXPECT_EQ(settings.double_click_ms, 250u);
  // The double click time is last, so a shorter copy lacks at least its final byte and the default
  // of 400 has to remain.
  for (size_t size = 0; size < all.size(); ++size) {
    DisplaySettings part;
    read_published_settings(std::string(all, 0, size), part);
    EXPECT_EQ(part.double_click_ms, 400u);
  }
}

TEST(DisplaySettings, EnlargeWindowsOnlyWhereTheDpiDoesNot) {
  const std::string twice = number(uint32_t{0}) + number(uint32_t{1}) + number(uint32_t{2}) +
                            setting(0, "Gdk/WindowScalingFactor", number(int32_t{2}));
  const std::string dpi_before = setting(0, "Gdk/UnscaledDPI", number(int32_t{96 * 1024}));
  DisplaySettings settings;
  // The header promises two settings but one follows, so reading ends early and still returns the
  // factor. Appending the second completes the data.
  EXPECT_EQ(read_published_settings(twice, settings), 2u);
  EXPECT_EQ(read_published_settings(twice + dpi_before, settings), 1u);
}

}  // namespace
}  // namespace platform
