/*
 * Checks what arrives on a real screen by reading the window's pixels back. A helper fills the
 * back buffer, marks its top left corner and presents it; the tests then compare pixels inside and
 * outside that corner. They go through depths, alpha modes and both settings of leave_to_driver,
 * then a resize, a lost device and a window that doesn't exist.
 */
#include <gmock/gmock.h>

#include "platform/gpu/driver.h"
#include "platform/gpu/testing/screen_window.h"

namespace platform::gpu {
namespace {

using namespace std::chrono_literals;
using Pixel = ScreenWindow::Pixel;

void show(SwapChain& chain, Device& device, const Color& color, const Color& top_left) {
  Texture& picture = chain.back_buffer();
  device.context().clear(picture, color);
  constexpr Box corner{0, 0, 4, 4};
  // The corner tells top from bottom: in a picture that is upside down, pixel (3, 3) would have
  // the other colour.
  device.context().clear(picture, top_left, std::span(&corner, 1));
  base::Result<> shown = chain.present();
  EXPECT_TRUE(shown) << shown.error().text;
}

TEST(Window, ShowsThePictureUprightAndWithItsAlpha) {
  std::shared_ptr<Device> device = driver().create_device(Adapter::Default).value();
  struct Case {
    int depth;
    AlphaMode alpha_mode;
    bool leave_to_driver;
    uint8_t alpha;
  };
  // An alpha of 0.5 is 127.5 of 255 and is stored as 128. A window of depth 32 keeps it, or has
  // 255 where alpha is ignored; one of depth 24 has no alpha, which reads as 0.
  constexpr Case cases[] = {
      {32, AlphaMode::Premultiplied, false, 128}, {32, AlphaMode::Premultiplied, true, 128},
      {32, AlphaMode::Ignore, false, 255},        {32, AlphaMode::Ignore, true, 255},
      {24, AlphaMode::Premultiplied, false, 0},   {24, AlphaMode::Premultiplied, true, 0}};
  for (const Case& c : cases) {
    ScreenWindow window(40, 30, c.depth);
    auto chain = driver()
                     .create_swap_chain(device, {.window = window.id(),
                                                 .width = 40,
                                                 .height = 30,
                                                 .alpha_mode = c.alpha_mode,
                                                 .leave_to_driver = c.leave_to_driver})
                     .value();
    show(*chain, *device, {0, 0, 0.5f, 0.5f}, {0.5f, 0, 0, 0.5f});
    EXPECT_EQ(window.pixel_once_it_is({0, 0, 128, c.alpha}, 39, 29), (Pixel{0, 0, 128, c.alpha}));
    EXPECT_EQ(window.pixel(3, 3), (Pixel{128, 0, 0, c.alpha}));
    EXPECT_TRUE(chain->wait_for_frame(5s));
    EXPECT_TRUE(chain->wait_for_frame(0s)) << "the answer stays";

    window.resize(60, 50);
    ASSERT_TRUE(chain->resize(60, 50));
    // The driver learns the new size with one frame and shows it with the next.
    for (int frame = 0; frame < 2; ++frame) show(*chain, *device, {0, 1, 0, 1}, {0, 0, 1, 1});
    uint8_t solid = c.depth == 32 ? 255 : 0;
    EXPECT_EQ(window.pixel_once_it_is({0, 255, 0, solid}, 59, 49), (Pixel{0, 255, 0, solid}));
    EXPECT_EQ(window.pixel(3, 3), (Pixel{0, 0, 255, solid}));
  }
}

TEST(Window, MovesFromALostDeviceToAnother) {
  ScreenWindow window(40, 30, 32);
  SwapChainDesc desc{
      .window = window.id(), .width = 40, .height = 30, .alpha_mode = AlphaMode::Premultiplied};
  std::shared_ptr<Device> device;
  std::unique_ptr<SwapChain> chain;
  for (int round = 0; round < 8; ++round) {
    if (device) device->lose();
    std::shared_ptr<Device> next = driver().create_device(Adapter::Default).value();
    // The old chain goes before the next is made for the same window, since EGL allows a window
    // only one surface at a time.
    chain = nullptr;
    device = next;
    chain = driver().create_swap_chain(device, desc).value();
    // The levels are 0, 30 and so on up to 210, so a picture left from the round before can't
    // pass. Pixel (20, 20) is outside the corner that show clears separately.
    auto level = static_cast<uint8_t>(round * 30);
    show(*chain, *device, {static_cast<float>(level) / 255, 0, 0, 1}, {});
    EXPECT_EQ(window.pixel_once_it_is({level, 0, 0, 255}, 20, 20), (Pixel{level, 0, 0, 255}));
  }
}

TEST(Window, ThatIsNotThereIsRefused) {
  std::shared_ptr<Device> device = driver().create_device(Adapter::Software).value();
  // Only 0 means off-screen. For another number open_surface asks for the window's look, and fails
  // if there is none.
  EXPECT_FALSE(driver().create_swap_chain(device, {.window = 0x7FFFFFF}));
}

}  // namespace
}  // namespace platform::gpu
