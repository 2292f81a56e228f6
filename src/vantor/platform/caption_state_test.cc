/*
 * Walks one state through hidden, shown, hidden again and high contrast, and checks at each step
 * which points the system may act on.
 */
#include "vantor/platform/caption_state.h"

#include <gtest/gtest.h>

namespace vantor {
namespace {

TEST(CaptionState, LetsTheSystemActOnlyWhereTheTitleBarShows) {
  CaptionState state{HighContrast{}};
  const Bounds strip{{40, 0}, {20, 8}};
  auto draw_frame = [&] {
    state.hover(strip);
    state.regions = {{{CaptionHit::Close, {{80, 0}, {20, 20}}}}, Bounds{{0, 0}, {100, 20}}};
  };
  // The close button's region is set, but the title bar is hidden, so only the strip answers, from
  // x 40 to 60 and y 0 to 8.
  draw_frame();
  EXPECT_EQ(state.hit_test({50, 4}), CaptionHit::DragArea) << "the strip moves the window";
  EXPECT_EQ(state.hit_test({90, 10}), CaptionHit::None);
  EXPECT_FALSE(state.is_button_at(CaptionHit::Close, {90, 10}));

  state.show();
  EXPECT_EQ(state.hit_test({50, 4}), CaptionHit::None) << "until the next frame";
  draw_frame();
  EXPECT_EQ(state.hit_test({10, 10}), CaptionHit::DragArea);
  EXPECT_TRUE(state.is_button_at(CaptionHit::Close, {90, 10}));
  EXPECT_FALSE(state.is_button_at(CaptionHit::Minimize, {90, 10}));
  EXPECT_FALSE(state.hover_area);

  state.clear_hover();
  EXPECT_EQ(state.hit_test({10, 10}), CaptionHit::None);
  // High contrast keeps both out: show() leaves the title bar hidden, and hover() stores no strip.
  state.high_contrast.on = true;
  state.show();
  EXPECT_FALSE(state.is_shown);
  state.hover(strip);
  EXPECT_EQ(state.hit_test({50, 4}), CaptionHit::None);
}

}  // namespace
}  // namespace vantor
