/*
 * Turns a region of glass into the records that the shaders read, by arithmetic alone.
 * post_sprite_of clamps the effects and packs the small ones into one word. read_back_box widens
 * the region by a margin, and post_gates_of derives from that box the blocks to scan, and from the
 * region itself the blocks to spread into. Block ranges are half-open: left, top, right, bottom.
 */
#include "vantor/render/post_records.h"

#include <algorithm>
#include <cmath>

#include "vantor/render/pixel_box.h"

namespace vantor {
namespace {

constexpr int32_t block = 8;

// A NaN becomes 0, because fmax then returns its other operand. 0.5 gives 127.5, which lround
// takes to 128.
uint32_t byte_of(float level) {
  return static_cast<uint32_t>(std::lround(std::fmin(std::fmax(level, 0), 1) * 255));
}

// Rounds up, so that a partly covered block counts: 8 pixels are 1 block, 9 are 2.
int32_t blocks_in(int32_t pixels) {
  return (pixels + block - 1) / block;
}

}  // namespace

PostSprite post_sprite_of(const PostRegion& region) {
  const PostEffects& effects = region.effects;
  // The fourth component says whether the roles are lit; the colour's own alpha is dropped.
  auto role = [&](const Rgba& color) {
    return float4{color.red, color.green, color.blue, effects.roles_lit ? 1.0f : 0.0f};
  };
  const auto& [page, chrome, tint] = std::tie(effects.page, effects.chrome, effects.shade_tint);

  PostSprite sprite;
  sprite.bounds = region.bounds;
  sprite.bloom = std::fmax(effects.bloom, 0);
  sprite.bezel = std::fmax(effects.bezel * region.scale, 0);
  // From the lowest bit: force_blur, page_lit, two bits of style, three of variant, accent, then a
  // byte each for level_a, level_b and afterglow. The limits 3 and 7 keep a large value out of its
  // neighbour's bits. Style 2 and variant 5 alone give 8 + 80 = 88.
  sprite.flags =
      static_cast<uint32_t>(effects.force_blur) | static_cast<uint32_t>(effects.page_lit) << 1 |
      std::min<uint32_t>(effects.style, 3) << 2 | std::min<uint32_t>(effects.variant, 7) << 4 |
      static_cast<uint32_t>(effects.accent) << 7 | byte_of(effects.level_a) << 8 |
      byte_of(effects.level_b) << 16 | byte_of(effects.afterglow) << 24;
  sprite.scale = region.scale;
  // Multiplied by its alpha here, whereas shade_tint below is passed on as it is.
  sprite.chrome = {chrome.red * chrome.alpha, chrome.green * chrome.alpha,
                   chrome.blue * chrome.alpha, chrome.alpha};
  sprite.page = {page.red, page.green, page.blue, 1};
  sprite.role_ok = role(effects.role_ok);
  sprite.role_warn = role(effects.role_warn);
  sprite.role_bad = role(effects.role_bad);
  sprite.shade_tint = {tint.red, tint.green, tint.blue, tint.alpha};
  return sprite;
}

platform::gpu::Box read_back_box(const PostRegion& region, uint32_t width, uint32_t height) {
  constexpr float margin = 32;
  return touched_pixels(region.bounds, margin, width, height);
}

std::optional<PostGates> post_gates_of(const PostRegion& region, uint32_t width, uint32_t height) {
  // How many blocks the blur reaches.
  constexpr float most_levels = 6;
  // A scale of 1 gives 8 / 8 + 1 = 2 blocks, and 0.5 or less gives 1. From a scale of about 7.67
  // it is 7, and there are no gates.
  float levels = std::floor((std::fmax(region.scale, 0.5f) * 6 + 2) / block) + 1;
  if (levels > most_levels) return std::nullopt;

  auto pixel_width = static_cast<int32_t>(width);
  auto pixel_height = static_cast<int32_t>(height);
  int32_t grid_width = blocks_in(pixel_width);
  int32_t grid_height = blocks_in(pixel_height);
  platform::gpu::Box read = read_back_box(region, width, height);
  // The outermost blocks of the window are left out: in a grid 240 wide the range is at most 1 to
  // 239.
  int4 scanned{std::max(1, read.left / block), std::max(1, read.top / block),
               std::min(grid_width - 1, blocks_in(read.right)),
               std::min(grid_height - 1, blocks_in(read.bottom))};
  if (scanned[0] >= scanned[2] || scanned[1] >= scanned[3]) return std::nullopt;

  auto block_at = [](float pixel, uint32_t limit) { return whole_within(pixel, limit) / block; };
  // One block more on every side, within the grid. A left edge at 100 lies in block 12 and gives
  // 11; a right edge at 300 lies in block 37 and gives the end 39. Taking the maximum before
  // subtracting keeps the start from falling below 0.
  int4 spread{std::max(1, block_at(region.bounds.left(), width)) - 1,
              std::max(1, block_at(region.bounds.top(), height)) - 1,
              std::min(grid_width, block_at(region.bounds.right(), width) + 2),
              std::min(grid_height, block_at(region.bounds.bottom(), height) + 2)};
  if (spread[0] >= spread[2] || spread[1] >= spread[3]) return std::nullopt;

  const Rgba& page = region.effects.page;
  PostGate gate{.blocks = scanned,
                .scanned = scanned,
                .grid = {grid_width, grid_height, static_cast<int32_t>(levels), 0},
                .window = {pixel_width, pixel_height, 0, 0},
                .page = {page.red, page.green, page.blue, region.effects.page_lit ? 1.0f : 0.0f}};
  PostGates gates{gate, gate};
  gates.spread.blocks = spread;
  return gates;
}

}  // namespace vantor
