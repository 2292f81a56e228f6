/*
 * Draws into test windows and reads pixels back to check what is shown before and after a device
 * loss, with glass and without. A helper paints one colour and a white glyph, so a pixel in the
 * middle tells the background and one in the corner tells whether the atlas works. For failures, a
 * driver that refuses a set number of swap chains decides how far the renderer's fallback and
 * retries get.
 */
#include <gmock/gmock.h>

#include "platform/gpu/testing/screen_window.h"
#include "platform/os/testing/stand_in.h"
#include "vantor/render/window_renderer.h"

namespace vantor {
namespace {

using Pixel = gpu::ScreenWindow::Pixel;

constexpr uint32_t width = 120;
constexpr uint32_t height = 80;

/// A window of one colour with a glyph from the atlas in its corner.
void paint(Scene& scene, SpriteAtlas& atlas, const Hsla& color) {
  const Bounds window{{0, 0}, {width, height}};
  // All 64 coverages of the 8 by 8 picture are full, so the glyph is a solid square around pixel
  // (4, 4). The scene keeps the tile it got here, so after a device loss it has to be painted
  // again.
  AtlasTile tile = **atlas.get_or_insert_with(MaskKey{1, 0, 1}, [] {
    return std::optional(AtlasPicture{{8, 8}, std::vector<uint8_t>(64, 255)});
  });
  scene.clear();
  scene.insert_quad({.bounds = window, .content_mask = window, .background = color});
  scene.insert_monochrome_sprite({.bounds = {{0, 0}, {8, 8}},
                                  .content_mask = window,
                                  .color = white,
                                  .tile = tile,
                                  .transformation = {}});
  scene.finish();
}

TEST(WindowRenderer, GoesOnAfterTheDeviceWasLostWhileItDrew) {
  gpu::ScreenWindow window(width, height, 32);
  GpuDevices devices = create_gpu_devices().value();
  auto renderer = create_window_renderer(devices, {.window = window.id(), .glass = true}).value();
  ASSERT_TRUE(renderer->resize(width, height));
  EXPECT_TRUE(renderer->can_show_glass());
  Scene scene;
  paint(scene, *renderer->sprite_atlas(), Hsla(0, 1, 0.5f, 1));
  for (int frame = 0; frame < 20; ++frame) ASSERT_TRUE(renderer->draw(scene));
  // Hue 0 at full saturation and half lightness is pure red. The point (60, 40) is the middle of
  // the window, well outside the glyph.
  EXPECT_EQ(window.pixel_once_it_is({255, 0, 0, 255}, 60, 40), (Pixel{255, 0, 0, 255}));
  EXPECT_EQ(window.pixel(4, 4), (Pixel{255, 255, 255, 255}));

  // The generation has to grow during recovery: that is how a holder of tiles can tell that they
  // are gone.
  uint64_t tiles_before = renderer->sprite_atlas()->generation();
  devices->lose();
  EXPECT_FALSE(renderer->draw(scene));
  // The renderer object still exists here, so the answer comes from the health of its composition.
  EXPECT_FALSE(renderer->can_show_glass());
  renderer->recover_from_device_loss(create_gpu_devices().value());
  EXPECT_GT(renderer->sprite_atlas()->generation(), tiles_before);
  EXPECT_TRUE(renderer->draw(scene)) << "the old scene, whose glyph is gone";
  paint(scene, *renderer->sprite_atlas(), Hsla(2.0f / 3, 1, 0.5f, 0.5f));
  ASSERT_TRUE(renderer->draw(scene));
  // Hue 2/3 is blue. At half alpha the window holds premultiplied colour: 255 * 0.5 rounds to 128
  // for both blue and alpha.
  EXPECT_EQ(window.pixel_once_it_is({0, 0, 128, 128}, 60, 40), (Pixel{0, 0, 128, 128}));
  EXPECT_EQ(window.pixel(4, 4), (Pixel{255, 255, 255, 255}));

  renderer->set_opaque_backing(true);
  ASSERT_TRUE(renderer->draw(scene));
  // Over black the blue stays at 128, and only alpha rises to 255.
  EXPECT_EQ(window.pixel_once_it_is({0, 0, 128, 255}, 60, 40), (Pixel{0, 0, 128, 255}));
}

/// For a while, no window can be drawn into.
struct StubbornDriver : gpu::Driver {
  base::Result<std::unique_ptr<gpu::SwapChain>> create_swap_chain(
      GpuDevices device, const gpu::SwapChainDesc& desc) override {
    // With refusals at 1 the first call fails and the second goes through. The count then runs
    // below zero, so a test has to set it anew before it wants another refusal.
    if (refusals-- > 0) return base::fail(base::ErrorKind::Other, "not now");
    return gpu::Driver::create_swap_chain(device, desc);
  }
  int refusals = 0;
};

TEST(WindowRenderer, IsOpaqueWhereGlassCannotBeHad) {
  GpuDevices devices = create_gpu_devices().value();
  gpu::ScreenWindow no_room(width, height, 24);
  EXPECT_FALSE(create_window_renderer(devices, {.window = no_room.id(), .glass = true})
                   .value()
                   ->can_show_glass());

  gpu::ScreenWindow window(width, height, 32);
  StubbornDriver driver;
  platform::StandIn<gpu::Driver> in_force(driver);
  // The one refusal hits the try with composition; the opaque try that follows succeeds, although
  // this window has the depth for glass.
  driver.refusals = 1;
  EXPECT_FALSE(create_window_renderer(devices, {.window = window.id(), .glass = true})
                   .value()
                   ->can_show_glass());
  driver.refusals = 1;
  auto refused = create_window_renderer(devices, {.window = window.id()});
  ASSERT_FALSE(refused) << "a window that never wanted glass has no second choice";
  EXPECT_THAT(refused.error().text, testing::StartsWith("Creating DirectX renderer: "));
}

TEST(WindowRenderer, TriesAgainWhenAReplacementFailsAtFirst) {
  gpu::ScreenWindow window(width, height, 32);
  GpuDevices devices = create_gpu_devices().value();
  auto renderer = create_window_renderer(devices, {.window = window.id()}).value();
  ASSERT_TRUE(renderer->resize(width, height));
  StubbornDriver driver;
  platform::StandIn<gpu::Driver> in_force(driver);
  Scene scene;

  // A window without glass asks for one swap chain in each try, so five refusals use up all five
  // tries of the recovery.
  driver.refusals = 5;
  renderer->recover_from_device_loss(devices);
  EXPECT_FALSE(renderer->draw(scene)) << "it gave up";
  // Two tries fail and the third succeeds, which also shows that a recovery given up earlier can
  // be repeated.
  driver.refusals = 2;
  renderer->recover_from_device_loss(devices);
  paint(scene, *renderer->sprite_atlas(), black);
  EXPECT_TRUE(renderer->draw(scene));
}

}  // namespace
}  // namespace vantor
