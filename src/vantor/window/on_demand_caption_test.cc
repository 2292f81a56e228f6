/*
 * Drives the on-demand title bar by hand, without input events. One test feeds `update` a chain of
 * materials and modes and reads back the phase and the shared caption state. The other opens a
 * window on the fake platform, attaches its caption state, presses buttons and looks at what
 * became of the system's window.
 */
#include "vantor/window/on_demand_caption.h"

#include <gtest/gtest.h>

#include "vantor/elements/fake/empty_view.h"
#include "vantor/platform/fake/fake_platform.h"
#include "vantor/window/open_window.h"

namespace vantor {
namespace {

TEST(OnDemandCaption, FollowsTheWindow) {
  // The phase starts at a button rather than at `Shown`, so the check after the loop can tell that
  // new materials leave the keyboard's place alone.
  OnDemandCaption caption{.phase = OnDemandCaption::Phase::Close,
                          .state = std::make_shared<CaptionState>(HighContrast{})};
  // Set by hand because the phase was too; otherwise nothing would show that hiding clears it.
  caption.state->is_shown = true;
  const HighContrast colors{.on = true, .window_text = 0xFFFFFF};
  const HighContrast others{.on = true, .window_text = 0xFFFF00};
  // Each one differs from the one before.
  for (const Material& material :
       {Material{}, Material{.dark = true}, Material{.dark = true, .glass = true},
        Material{.solid = true}, Material{.system_colors = colors, .solid = true},
        Material{.system_colors = others, .solid = true}}) {
    // Even the plain `Material{}` counts as a change at first, since `caption.material` is still
    // empty.
    EXPECT_TRUE(caption.update(material, CaptionMode::Drawn));
    EXPECT_FALSE(caption.update(material, CaptionMode::Drawn));
  }
  EXPECT_EQ(caption.phase, OnDemandCaption::Phase::Close);

  // The window covers the screen now.
  EXPECT_TRUE(caption.update(*caption.material, CaptionMode::System));
  EXPECT_EQ(caption.phase, OnDemandCaption::Phase::Hidden);
  EXPECT_FALSE(caption.state->is_shown);
  EXPECT_FALSE(caption.update(*caption.material, CaptionMode::System));
}

TEST(OnDemandCaption, DoesWhatItsButtonsAreFor) {
  using Phase = OnDemandCaption::Phase;
  auto platform = std::make_shared<FakePlatform>();
  std::shared_ptr<App> app = App::create(platform);
  auto state = std::make_shared<CaptionState>(HighContrast{});
  WindowId id = open_window(*app, {.caption_state = state},
                            [](Window&, App& app) { return app.create_entity<EmptyView>(); })
                    .value()
                    .id;
  std::shared_ptr<FakeWindowState> system = platform->windows.back();
  OnDemandCaption caption;
  auto press = [&](Phase button) {
    app->update_window(id, [&](Window& window, App&) { caption.press_button(button, window); })
        .value();
    // Whatever the press has put off to the dispatcher runs before the checks look at the window.
    platform->fake_dispatcher->run();
  };
  auto kind = [&] { return system->window_bounds.kind; };

  app->update_window(id,
                     [&](Window& window, App&) {
                       EXPECT_EQ(caption_mode(window), CaptionMode::Drawn);
                       // `update` isn't called in this test, so the mode is handed over here.
                       caption.mode = caption_mode(window);
                       caption.attach(window.caption_state);
                     })
      .value();
  press(Phase::MaximizeOrRestore);
  EXPECT_EQ(kind(), WindowBounds::Kind::Windowed) << "it isn't shown";

  caption.show();
  EXPECT_TRUE(caption.is_shown() && state->is_shown);
  press(Phase::MaximizeOrRestore);
  EXPECT_EQ(kind(), WindowBounds::Kind::Maximized);
  EXPECT_FALSE(caption.is_shown() || state->is_shown);
  // The press before has hidden the title bar, and a hidden one ignores its buttons.
  caption.show();
  press(Phase::MaximizeOrRestore);
  EXPECT_EQ(kind(), WindowBounds::Kind::Windowed);

  // A window may refuse to close.
  bool may_close = false;
  app->update_window(id,
                     [&](Window& window, App&) {
                       // Captures `may_close` by reference, so the answer changes below without
                       // setting the callback again.
                       window.on_should_close = [&](Window&, App&) { return may_close; };
                     })
      .value();
  caption.show();
  press(Phase::Close);
  EXPECT_FALSE(system->closed);
  may_close = true;
  caption.show();
  press(Phase::Close);
  EXPECT_TRUE(system->closed);
  state->carry_out(CaptionHit::Close);  // nobody is there any more
}

}  // namespace
}  // namespace vantor
