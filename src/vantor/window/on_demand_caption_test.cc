#include "vantor/window/on_demand_caption.h"

#include <gtest/gtest.h>

namespace vantor {
namespace {

TEST(OnDemandCaption, FollowsTheWindow) {
  OnDemandCaption caption{.phase = OnDemandCaption::Phase::Close,
                          .state = std::make_shared<CaptionState>(HighContrast{})};
  caption.state->is_shown = true;
  caption.state->hovered = CaptionHit::Close;
  const HighContrast colors{.on = true, .window_text = 0xFFFFFF};
  const HighContrast others{.on = true, .window_text = 0xFFFF00};
  // Each one differs from the one before.
  for (const Material& material :
       {Material{}, Material{.dark = true}, Material{.dark = true, .glass = true},
        Material{.solid = true}, Material{.system_colors = colors, .solid = true},
        Material{.system_colors = others, .solid = true}}) {
    EXPECT_TRUE(caption.update(material, CaptionMode::Drawn));
    EXPECT_FALSE(caption.update(material, CaptionMode::Drawn));
  }
  EXPECT_EQ(caption.phase, OnDemandCaption::Phase::Close);

  // The window covers the screen now.
  EXPECT_TRUE(caption.update(*caption.material, CaptionMode::System));
  EXPECT_EQ(caption.phase, OnDemandCaption::Phase::Hidden);
  EXPECT_FALSE(caption.state->is_shown);
  EXPECT_EQ(caption.state->hovered, CaptionHit::None);
  EXPECT_FALSE(caption.update(*caption.material, CaptionMode::System));
}

}  // namespace
}  // namespace vantor
