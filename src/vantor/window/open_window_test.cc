/*
 * Checks where a window goes when its options name no bounds: beside the active one and on its
 * display, unless they name another display.
 */
#include "vantor/window/open_window.h"

#include <gtest/gtest.h>

#include "vantor/elements/fake/empty_view.h"
#include "vantor/platform/fake/fake_platform.h"

namespace vantor {
namespace {

TEST(OpenWindow, PutsAWindowBesideTheActiveOneOnItsDisplay) {
  auto platform = std::make_shared<FakePlatform>();
  std::shared_ptr<App> app = App::create(platform);
  auto open = [&](const WindowOptions& options) {
    auto build = [](Window&, App& app) { return app.create_entity<EmptyView>(); };
    EXPECT_TRUE(open_window(*app, options, build));
    return platform->windows.back();
  };
  PlatformDisplay second{.display_id = 1, .bounds = {{1920, 0}, {1920, 1080}}};
  // There is no active window yet, so the display stays unnamed.
  std::shared_ptr<FakeWindowState> first = open({});
  EXPECT_EQ(first->options.display_id, std::nullopt);
  first->display = second;
  first->window_bounds.bounds = {{2000, 100}, {600, 400}};
  first->resize({600, 400});  // it is told where it is now

  std::shared_ptr<FakeWindowState> beside = open({});
  // 35 below the first window's y of 100, with the same x and size.
  EXPECT_EQ(beside->window_bounds.bounds, (Bounds{{2000, 135}, {600, 400}}));
  EXPECT_EQ(beside->options.display_id, 1u);
  // Display 0 is a real choice and isn't taken for an unset one.
  EXPECT_EQ(open({.display_id = 0})->options.display_id, 0u);
}

}  // namespace
}  // namespace vantor
