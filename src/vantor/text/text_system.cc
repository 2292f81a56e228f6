/*
 * Answers questions about fonts from maps that all threads share, and asks the platform only for
 * what they lack. Look-ups take a shared lock, the platform is asked with no lock held, and the
 * answer is stored under an exclusive one. Line wrappers are lent instead of shared: each leaves
 * the idle list of its font and size, and its handle's deleter puts it back.
 */
#include "vantor/text/text_system.h"

#include <fmt/ranges.h>

#include <ranges>

#include "base/fatal.h"

namespace vantor {

TextSystem::TextSystem(std::shared_ptr<PlatformTextSystem> platform, std::vector<Font> fallbacks)
    : platform(std::move(platform)), fallbacks_(std::move(fallbacks)) {}

base::Result<FontId> TextSystem::font_id(const Font& font) {
  {
    std::shared_lock lock(font_ids_lock_);
    if (auto known = font_ids_.find(font); known != font_ids_.end()) return known->second;
  }
  // No lock is held here, so a slow platform doesn't hold up other threads. Two of them may ask
  // for the same font at once.
  base::Result<FontId> id = platform->font_id(font);
  std::unique_lock lock(font_ids_lock_);
  return font_ids_.insert_or_assign(font, std::move(id)).first->second;
}

FontId TextSystem::resolve_font(const Font& font) {
  if (auto id = font_id(font)) return *id;
  // Goes through `font_id` as well, so a missing fallback is also asked for just once.
  for (const Font& fallback : fallbacks_) {
    if (auto id = font_id(fallback)) return *id;
  }
  auto families = fallbacks_ | std::views::transform([](const Font& f) { return f.family.view(); });
  base::fatal("failed to resolve font '{}' or any of the fallbacks: {}", font.family.view(),
              fmt::join(families, ", "));
}

namespace {

/// What the map holds for `key`, or what `ask` gives for it, which is kept unless it failed.
template <class Map, class Ask>
base::Result<typename Map::mapped_type> get_or_ask(std::shared_mutex& mutex, Map& map,
                                                   const typename Map::key_type& key, Ask ask) {
  {
    std::shared_lock lock(mutex);
    if (auto known = map.find(key); known != map.end()) return known->second;
  }
  base::Result<typename Map::mapped_type> answer = ask();
  // Failures return before the map is touched, so the next call asks again.
  if (!answer) return answer;
  std::unique_lock lock(mutex);
  // If another thread was faster, its answer stays and is the one returned.
  return map.try_emplace(key, *std::move(answer)).first->second;
}

}  // namespace

Bounds TextSystem::bounding_box(FontId font, float font_size) {
  // Metrics have no way to fail; the `Result` is only there to suit `get_or_ask`, which is why it
  // is dereferenced unchecked.
  FontMetrics metrics =
      *get_or_ask(metrics_lock_, metrics_, font,
                  [&]() -> base::Result<FontMetrics> { return platform->font_metrics(font); });
  // From font units to pixels: with 1000 units per em and size 20, a height of 500 becomes 10.
  return metrics.bounding_box * (font_size / static_cast<float>(metrics.units_per_em));
}

base::Result<DeviceBounds> TextSystem::raster_bounds(const RenderGlyphParams& glyph) {
  return get_or_ask(raster_bounds_lock_, raster_bounds_, glyph,
                    [&] { return platform->glyph_raster_bounds(glyph); });
}

// ---- Line wrappers ----

LineWrapperHandle TextSystem::line_wrapper(const Font& font, float font_size) {
  FontId id = resolve_font(font);
  std::unique_ptr<LineWrapper> wrapper;
  {
    std::lock_guard lock(line_wrappers_lock_);
    // The key has the resolved font, so names that end at the same fallback share wrappers.
    auto& idle = line_wrappers_[{id, font_size}];
    if (!idle.empty()) {
      wrapper = std::move(idle.back());
      idle.pop_back();
    }
  }
  if (!wrapper) wrapper = std::make_unique<LineWrapper>(platform, id, font_size);
  // The handle's deleter keeps the text system alive until the wrapper is back. `shared_from_this`
  // needs a system that a `shared_ptr` owns, and throws otherwise.
  return {wrapper.release(), {shared_from_this()}};
}

// Takes ownership again; the widths that the wrapper has measured serve its next borrower.
void ReturnLineWrapper::operator()(LineWrapper* wrapper) const {
  std::lock_guard lock(text_system->line_wrappers_lock_);
  text_system->line_wrappers_[{wrapper->font_id, wrapper->font_size}].emplace_back(wrapper);
}

}  // namespace vantor
