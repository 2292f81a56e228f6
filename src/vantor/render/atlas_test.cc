/*
 * Checks the atlas on a real graphics device: pictures go in through a builder callback, and their
 * texels are read back from the texture for comparison. The fixture counts how often the callback
 * runs, which tells a tile that was found from one that was made again. The last test needs no
 * device: it drives the rectangle allocator with random requests and keeps its own record of which
 * pixels are taken.
 */
#include <gmock/gmock.h>

#include <random>
#include <set>

#include "vantor/render/gpu_atlas.h"

namespace vantor {
namespace {

GpuDevices devices() {
  static const GpuDevices shared = create_gpu_devices().value();
  return shared;
}

class Atlas : public testing::Test {
 protected:
  base::Result<std::optional<AtlasTile>> insert(const AtlasKey& key, DeviceSize size,
                                                uint8_t value = 7) {
    // One byte a pixel suits masks and vector icons. Keys of colour pictures need four, which a
    // later test relies on to get a refusal.
    return atlas.get_or_insert_with(key, [&] {
      ++built;
      return std::optional(AtlasPicture{
          size, std::vector<uint8_t>(static_cast<size_t>(size.width * size.height), value)});
    });
  }
  std::vector<uint8_t> pixels(const AtlasTile& tile) {
    const auto& [origin, size] = tile.bounds;
    std::vector<uint8_t> bytes(static_cast<size_t>(size.width * size.height));
    // The box is given by its edges, not by origin and size.
    devices()->context().read(*atlas.texture(tile.texture_id),
                              {origin.x, origin.y, tile.bounds.right(), tile.bounds.bottom()},
                              gpu::Format::R8, bytes.data());
    return bytes;
  }

  GpuAtlas atlas{devices()};
  int built = 0;
};

TEST_F(Atlas, APictureIsMadeOnceAndFoundAgain) {
  // The first star opens the Result, the second the optional tile in it.
  AtlasTile tile = **insert(SvgKey{"icon.svg", {5, 3}}, {5, 3});
  EXPECT_EQ(tile.bounds.size, (DeviceSize{5, 3}));
  EXPECT_EQ(*insert(SvgKey{"icon.svg", {5, 3}}, {5, 3}), tile);
  EXPECT_EQ(built, 1);
  EXPECT_EQ(pixels(tile), std::vector<uint8_t>(15, 7));

  // A builder may answer that there is no picture. That is a success without a tile, not an error.
  auto nothing = [&] { return base::Result<std::optional<AtlasPicture>>(std::nullopt); };
  EXPECT_EQ(*atlas.get_or_insert_with(ImageKey{1, 0}, nothing), std::nullopt);
}

TEST_F(Atlas, PixelsCanBeReplacedByAsMany) {
  AtlasKey key = MaskKey{1, 0, 1};
  AtlasTile tile = **insert(key, {4, 2});
  std::vector<uint8_t> others{1, 2, 3, 4, 5, 6, 7, 8};
  EXPECT_EQ(atlas.update(key, {4, 2}, others), true);
  EXPECT_EQ(pixels(tile), others);
  // 2 x 4 also takes 8 bytes, so only the shape differs here.
  EXPECT_EQ(atlas.update(key, {2, 4}, others), false) << "another size";
  EXPECT_EQ(atlas.update(MaskKey{2, 0, 1}, {4, 2}, others), false) << "an unknown key";
  // A wrong number of bytes is an error, while a wrong size or key only answers false.
  auto refused = atlas.update(key, {4, 2}, std::span(others).first(7));
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().text, "an update of 7 bytes for a tile of 8");
}

TEST_F(Atlas, APictureWithTooFewBytesIsRefusedAndForgotten) {
  AtlasKey key = ImageKey{3, 0};
  ASSERT_FALSE(insert(key, {4, 4})) << "16 bytes where colours take 64";
  // The same key works now, so the refused picture left no entry behind.
  auto right = atlas.get_or_insert_with(
      key, [] { return std::optional(AtlasPicture{{4, 4}, std::vector<uint8_t>(64)}); });
  EXPECT_TRUE(right && *right);
}

TEST_F(Atlas, TexturesGrowWithWhatIsLargeAndGoWhenTheyAreEmpty) {
  // Only the side that needs it grows: the width becomes 2000, the height stays at 1024.
  AtlasTile wide = **insert(MaskKey{1, 0, 1}, {2000, 50});
  EXPECT_EQ(atlas.texture(wide.texture_id)->width(), 2000u);
  EXPECT_EQ(atlas.texture(wide.texture_id)->height(), 1024u);
  // Direct3D 11 textures have at most 16384 texels a side, so this is one too many.
  EXPECT_EQ(insert(MaskKey{2, 0, 1}, {16385, 1}).error().text, "failed to allocate");

  // Under the 50 rows in use only 974 are left, too few for 1000, so a second texture is made.
  AtlasTile other = **insert(MaskKey{3, 0, 1}, {1000, 1000});
  EXPECT_EQ(other.texture_id.index, 1u);
  atlas.remove(MaskKey{1, 0, 1});
  EXPECT_EQ(atlas.texture(wide.texture_id), nullptr);
  // The texture at index 1 has just 24 rows and columns to spare, so a new one is needed, and it
  // takes the index that was given up.
  EXPECT_EQ((**insert(MaskKey{4, 0, 1}, {1000, 1000})).texture_id.index, 0u) << "its place is free";
}

TEST_F(Atlas, ALostDeviceVoidsAllTiles) {
  insert(MaskKey{1, 0, 1}, {4, 4}).value();
  uint64_t before = atlas.generation();
  atlas.handle_device_lost(devices());
  EXPECT_EQ(atlas.generation(), before + 1);
  insert(MaskKey{1, 0, 1}, {4, 4}).value();
  EXPECT_EQ(built, 2);
}

TEST(RectAllocator, NeverGivesAPlaceTwiceAndUsesWhatWasFreed) {
  constexpr DeviceSize size{1024, 1024};
  RectAllocator allocator(size);
  // A fixed seed makes each run repeat the same requests.
  std::mt19937 random(3);
  std::vector<DeviceBounds> live;
  std::vector<int> owners(static_cast<size_t>(size.width * size.height));
  auto fill = [&](const DeviceBounds& rect, int change) {
    for (int y = rect.origin.y; y < rect.bottom(); ++y) {
      for (int x = rect.origin.x; x < rect.right(); ++x) {
        // 0 is free and 1 is taken. A 2 would mean that two rectangles overlap, a -1 that a place
        // was freed twice.
        int& owner = owners[static_cast<size_t>(y * size.width + x)];
        owner += change;
        ASSERT_TRUE(owner == 0 || owner == 1) << x << ", " << y;
      }
    }
  };
  size_t placed = 0;
  for (int round = 0; round < 3000; ++round) {
    if (live.size() < 20 || random() % 2) {
      DeviceSize wanted{1 + static_cast<int>(random() % 200), 1 + static_cast<int>(random() % 100)};
      auto rect = allocator.allocate(wanted);
      // A full allocator is no failure. The round is skipped, and later rounds free something.
      if (!rect) continue;
      ++placed;
      fill(*rect, 1);
      live.push_back(*rect);
    } else {
      std::swap(live[random() % live.size()], live.back());
      fill(live.back(), -1);
      allocator.free(live.back());
      live.pop_back();
    }
  }
  // A request averages about 5,000 pixels, so roughly 200 fit into the million at once. More than
  // 1000 need places that were freed.
  EXPECT_GT(placed, 1000u) << "far more than fit at once";
  for (const DeviceBounds& rect : live) allocator.free(rect);
  // The whole square fits only if the freed pieces have joined up again.
  EXPECT_TRUE(allocator.allocate(size)) << "everything is free again";
}

}  // namespace
}  // namespace vantor
