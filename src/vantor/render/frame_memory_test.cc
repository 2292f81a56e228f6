// What renderers keep from frame to frame, and when they let it go.
#include <gmock/gmock.h>

#include "vantor/render/gpu_devices.h"
#include "vantor/render/gpu_pipeline.h"
#include "vantor/render/window_textures.h"

namespace vantor {
namespace {

using namespace std::chrono_literals;

TEST(BufferCapacity, GrowsAtOnceAndShrinksAfterAQuietHalfMinute) {
  BufferCapacity capacity(64);
  Instant start{};
  auto need = [&](uint64_t records, Duration at) {
    // `next` only advises; the test sets the answer itself, as GpuPipeline::map does once the new
    // buffer exists.
    capacity.set(capacity.next(records, start + at));
    return capacity.records();
  };
  EXPECT_EQ(need(1, 0s), 64u);
  EXPECT_EQ(need(65, 0s), 128u);
  EXPECT_EQ(need(1000, 1s), 1024u);
  EXPECT_EQ(need(300, 20s), 1024u);
  // Thirty seconds after the growth at 1s the window ends. Its peak of 1000 still asks for 1024;
  // the next window starts with a peak of 1.
  EXPECT_EQ(need(1, 31s), 1024u) << "the largest need was 1000";
  EXPECT_EQ(need(256, 50s), 1024u);
  // The window from 31s saw 256 at most, and 256 * 4 fits in 1024.
  EXPECT_EQ(need(1, 61s), 256u);
  EXPECT_EQ(need(100, 80s), 256u);
  // The peak of 100 asks for 128, and 128 * 4 is more than 256.
  EXPECT_EQ(need(1, 91s), 256u) << "half is no reason to shrink";
  EXPECT_EQ(need(1, 121s), 64u) << "the floor";
}

TEST(WindowTextures, GoWhenNoFrameHasUsedThemForTenSeconds) {
  GpuDevices device = create_gpu_devices().value();
  Instant start{};
  WindowTextures textures(false);
  auto use = [&](WindowTexture which) { return *textures.use(which, *device, 3, 5); };
  EXPECT_EQ(use(WindowTexture::Bloom)->width(), 1u);
  EXPECT_EQ(use(WindowTexture::Bloom)->height(), 2u);
  use(WindowTexture::PathSamples);
  // `use` is given no time, so idleness is measured between calls of `release_idle`; this first
  // one sets the start.
  textures.release_idle(start);
  textures.release_idle(start + 9900ms);
  EXPECT_TRUE(textures.exists(WindowTexture::PathSamples));
  use(WindowTexture::Bloom);
  textures.release_idle(start + 10s);
  EXPECT_FALSE(textures.exists(WindowTexture::PathSamples));
  EXPECT_TRUE(textures.exists(WindowTexture::Bloom));

  ASSERT_TRUE(textures.resize(*device, 8, 8));
  // `use` still passes 3 by 5, but a texture that exists keeps its size: half of 8.
  EXPECT_EQ(use(WindowTexture::Bloom)->width(), 4u);
  EXPECT_FALSE(textures.exists(WindowTexture::PathSamples)) << "a resize makes nothing new";

  use(WindowTexture::PathSamples);
  EXPECT_FALSE(textures.resize(*device, 20'000, 8)) << "too wide for the first";
  // The failed resize dropped Bloom too, so `use` makes it anew from 3 by 5.
  EXPECT_EQ(use(WindowTexture::Bloom)->width(), 1u) << "the others don't keep the old size";

  WindowTextures kept(true);
  ASSERT_TRUE(kept.use(WindowTexture::Afterglow, *device, 1, 1));
  kept.release_idle(start);
  kept.release_idle(start + 24h);
  EXPECT_TRUE(kept.exists(WindowTexture::Afterglow));
}

}  // namespace
}  // namespace vantor
