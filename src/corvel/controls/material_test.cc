/*
 * Checks which colours a window's material gives and how a sheet leaves room below. The first test
 * changes what a fake system and window report and reads a new `Material` after each change. The
 * second builds materials by hand for the four mixes of dark and solid, and measures how well inks
 * and badges stand out from what lies behind them. The last one needs no window and works on plain
 * numbers.
 */
#include "corvel/controls/material.h"

#include <gtest/gtest.h>

#include "vantor/elements/fake/shown_view.h"

namespace corvel {
namespace {

struct Nothing {
  vantor::AnyElement render(vantor::Window&, vantor::EntityContext<Nothing>&) {
    return vantor::make_element<vantor::EmptyElement>();
  }
};

TEST(Material, FollowsTheWindow) {
  vantor::ShownView<Nothing> shown;
  // Makes the material anew at each call, so that each expectation sees the setting changed just
  // before it.
  auto material = [&] {
    return shown.with_window([](auto& window, auto&) { return Material::of_window(window); });
  };
  shown.system->glass_status = {.glass_on = true, .transparency_reduced = false};
  EXPECT_TRUE(material().glass);
  shown.system->glass_status.transparency_reduced = true;
  EXPECT_FALSE(material().glass);
  shown.system->glass_status.transparency_reduced = false;
  shown.system->set_active(false);
  EXPECT_FALSE(material().glass);
  shown.system->set_active(true);

  // High contrast, first without its colours.
  shown.system->glass_status.high_contrast = true;
  EXPECT_TRUE(material().solid);
  EXPECT_FALSE(material().glass);
  EXPECT_EQ(material().overlay_fill(), vantor::white);
  // Off again, so that from here on only the caption state can make the material solid.
  shown.system->glass_status.high_contrast = false;
  shown.with_window([](auto& window, auto&) {
    window.caption_state = std::make_shared<vantor::CaptionState>(
        vantor::HighContrast{.on = true, .window = 0x000080, .window_text = 0xFFFF00});
  });
  EXPECT_TRUE(material().solid);
  EXPECT_FALSE(material().glass);
  EXPECT_EQ(material().overlay_fill(), vantor::Hsla(vantor::color_from_rgb_hex(0x000080)));
  EXPECT_EQ(material().divider(), vantor::Hsla(vantor::color_from_rgb_hex(0xFFFF00)));
}

/// What has to be told apart can be told apart, and text can be read on what it stands on.
TEST(Material, KeepsTextReadable) {
  auto brightness = [](const vantor::Hsla& color) {
    auto linear = [](float part) {
      // Undoes the sRGB curve, because brightness adds up in linear light: a part of 0.5 becomes
      // about 0.214.
      return part <= 0.04045f ? part / 12.92f : std::pow((part + 0.055f) / 1.055f, 2.4f);
    };
    vantor::Rgba rgba = color.to_rgba();
    return 0.2126f * linear(rgba.red) + 0.7152f * linear(rgba.green) + 0.0722f * linear(rgba.blue);
  };
  auto contrast = [&](const vantor::Hsla& a, const vantor::Hsla& b) {
    // The braces pick the overload that returns copies; for two plain temporaries the pair would
    // hold dangling references. White and black give 1.05 / 0.05 = 21.
    auto [low, high] = std::minmax({brightness(a), brightness(b)});
    return (high + 0.05f) / (low + 0.05f);
  };
  auto opaque = [](uint32_t rgb) { return vantor::Hsla(vantor::color_from_rgb_hex(rgb)); };
  for (bool dark : {false, true}) {
    for (bool solid : {false, true}) {
      Material material{{.dark = dark, .solid = solid}};
      SCOPED_TRACE(testing::Message() << "dark " << dark << ", solid " << solid);
      for (vantor::Hsla ink :
           {material.text(), material.muted_text(), material.accent(), material.error(),
            material.amber(), material.violet(), material.green()}) {
        EXPECT_GE(contrast(ink, material.surface()), 4.5f);
        EXPECT_GE(contrast(ink, material.card()), 4.5f);
      }
      EXPECT_GE(contrast(material.selected_text(), material.selected_fill()), 4.5f);
      for (Accent accent : {Accent::Green, Accent::Violet}) {
        BadgeColors badge = material.badge_rgb(accent);
        EXPECT_GE(contrast(opaque(badge.text), opaque(badge.background)), 4.5f);
      }
    }
  }
}

TEST(SheetInsets, MakeRoomBelow) {
  SheetInsets insets{.top = 12, .side = 12, .bottom = 12};
  EXPECT_EQ(insets.with_bottom(36, 1).bottom, 36);
  EXPECT_EQ(insets.with_bottom(5, 1).bottom, 12);  // never less than at the sides
  // With 1.5 device pixels to a logical one, 10.2 is 15.3 of them, which snaps to 15 and so to 10.
  EXPECT_EQ(SheetInsets{}.with_bottom(10.2f, 1.5f).bottom, 10);
  // A height of 0 asks for no room, even though the sides have 12.
  EXPECT_EQ((SheetInsets{.side = 12}).with_bottom(0, 1).bottom, 0);
}

}  // namespace
}  // namespace corvel
