/*
 * Packs pictures into large textures, with one list of sheets for each kind of pixel, and
 * remembers by key where each tile lies. A new picture is built, checked for length, given a place
 * by `allocate` and copied by `upload`; a known key skips all of that. Tiles name their sheet by
 * index, so a sheet that loses its last tile leaves a gap in the list and the others stay where
 * they are. Losing the device empties everything and raises the generation.
 */
#include "vantor/render/gpu_atlas.h"

#include <fmt/format.h>

#include <algorithm>

namespace vantor {
namespace {

constexpr int32_t smallest_sheet = 1024;
constexpr int32_t largest_sheet = 16384;

size_t bytes_of(AtlasTextureKind kind, DeviceSize size) {
  size_t pixel = kind == AtlasTextureKind::Monochrome ? 1 : 4;
  return static_cast<size_t>(std::max(size.width, 0)) *
         static_cast<size_t>(std::max(size.height, 0)) * pixel;
}

gpu::Format format_of(AtlasTextureKind kind) {
  return kind == AtlasTextureKind::Monochrome ? gpu::Format::R8 : gpu::Format::Bgra8;
}

/// Too few bytes: the upload would read what lies behind them.
std::unexpected<base::Error> too_short(std::string_view what, size_t given, size_t needed) {
  return base::fail(base::ErrorKind::InvalidData,
                    fmt::format("{} of {} bytes for a tile of {}", what, given, needed));
}

}  // namespace

base::Result<std::optional<AtlasTile>> GpuAtlas::get_or_insert_with(const AtlasKey& key,
                                                                    const Build& build) {
  if (auto found = tiles_.find(key); found != tiles_.end()) return found->second;
  std::optional<AtlasPicture> picture = TRY(build());
  // No picture is a valid answer and is not stored, so the next call builds again.
  if (!picture) return std::nullopt;

  AtlasTextureKind kind = texture_kind(key);
  size_t needed = bytes_of(kind, picture->size);
  // Checked before `allocate`, so that a refusal leaves no place taken.
  if (picture->bytes.size() < needed) return too_short("a picture", picture->bytes.size(), needed);
  AtlasTile tile = TRY(allocate(kind, picture->size));
  upload(tile, picture->bytes);
  tiles_.emplace(key, tile);
  return tile;
}

base::Result<AtlasTile> GpuAtlas::allocate(AtlasTextureKind kind, DeviceSize size) {
  Sheets& sheets = this->sheets(kind);
  auto take = [&](size_t index) -> std::optional<AtlasTile> {
    std::optional<DeviceBounds> place = sheets[index]->room.allocate(size);
    if (!place) return std::nullopt;
    ++sheets[index]->live_tiles;
    return AtlasTile{{static_cast<uint32_t>(index), kind}, next_tile_id_++, 0, *place};
  };
  auto failed = base::fail(base::ErrorKind::Other, "failed to allocate");
  if (std::min(size.width, size.height) <= 0) return failed;
  for (size_t index = sheets.size(); index-- > 0;) {
    if (!sheets[index]) continue;
    if (std::optional<AtlasTile> tile = take(index)) return *tile;
  }

  // A tile of 3000 x 200 gets a sheet of 3000 x 1024. One wider than 16384 gets a sheet too small
  // for it, `take` fails, and the sheet is dropped again.
  DeviceSize sheet_size{std::clamp(size.width, smallest_sheet, largest_sheet),
                        std::clamp(size.height, smallest_sheet, largest_sheet)};
  base::Result<gpu::Texture> texture =
      device_->create_texture({static_cast<uint32_t>(sheet_size.width),
                               static_cast<uint32_t>(sheet_size.height), format_of(kind)});
  if (texture) {
    // Fills the first gap before the list grows; without a gap `find` yields the end, which is the
    // new index.
    size_t index = static_cast<size_t>(
        std::ranges::find(sheets, false, &std::optional<Sheet>::has_value) - sheets.begin());
    if (index == sheets.size()) sheets.emplace_back();
    sheets[index].emplace(std::move(*texture), RectAllocator(sheet_size));
    if (std::optional<AtlasTile> tile = take(index)) return *tile;
    sheets[index].reset();
  }
  return failed;
}

// The pointer goes on without its length, so callers must have compared that with `bytes_of`.
void GpuAtlas::upload(const AtlasTile& tile, std::span<const uint8_t> bytes) {
  const auto& [origin, size] = tile.bounds;
  gpu::Texture& texture = sheets(tile.texture_id.kind)[tile.texture_id.index]->texture;
  device_->context().update(
      texture, {origin.x, origin.y, tile.bounds.right(), tile.bounds.bottom()}, bytes.data());
}

void GpuAtlas::remove(const AtlasKey& key) {
  auto found = tiles_.find(key);
  if (found == tiles_.end()) return;
  AtlasTile tile = found->second;
  tiles_.erase(found);
  std::optional<Sheet>& sheet = sheets(tile.texture_id.kind)[tile.texture_id.index];
  // The last tile takes the whole sheet and its texture with it; otherwise only the tile's place
  // becomes free.
  if (--sheet->live_tiles == 0) {
    sheet.reset();
  } else {
    sheet->room.free(tile.bounds);
  }
}

base::Result<bool> GpuAtlas::update(const AtlasKey& key, DeviceSize size,
                                    std::span<const uint8_t> bytes) {
  auto found = tiles_.find(key);
  // A tile's place has a fixed size, so for another size the caller gets false and nothing is
  // written.
  if (found == tiles_.end() || found->second.bounds.size != size) return false;
  size_t needed = bytes_of(found->second.texture_id.kind, size);
  if (bytes.size() < needed) return too_short("an update", bytes.size(), needed);
  upload(found->second, bytes);
  return true;
}

const gpu::Texture* GpuAtlas::texture(AtlasTextureId id) const {
  const Sheets& sheets = sheets_[static_cast<size_t>(id.kind)];
  return id.index < sheets.size() && sheets[id.index] ? &sheets[id.index]->texture : nullptr;
}

void GpuAtlas::handle_device_lost(GpuDevices device) {
  device_ = std::move(device);
  // Tile ids go on counting, so the new tiles don't repeat the ids of the old ones.
  sheets_ = {};
  tiles_.clear();
  ++generation_;
}

}  // namespace vantor
