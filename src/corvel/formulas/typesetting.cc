#include "corvel/formulas/typesetting.h"

#include <utility>
#include <vector>

#include "math/typesetter.h"
#include "vantor/scene/glyph_gamma.h"
#include "vantor/window/window.h"

namespace corvel {
namespace {

FormulaImage in_ink(const math::FormulaPicture& drawn, uint32_t ink) {
  const std::array<uint8_t, 256> alphas =
      vantor::corrected_coverages(vantor::color_from_rgb_hex(ink));
  vantor::AtlasPicture picture{
      .size = {static_cast<int32_t>(drawn.width), static_cast<int32_t>(drawn.height)}};
  picture.bytes.reserve(drawn.pixels.size() * 4);
  for (uint8_t coverage : drawn.pixels) {
    for (int shift : {0, 8, 16}) picture.bytes.push_back(static_cast<uint8_t>(ink >> shift));
    picture.bytes.push_back(alphas[coverage]);
  }
  return {.picture = vantor::RenderImage::create({std::move(picture)}),
          .width = drawn.width,
          .height = drawn.height,
          .baseline = drawn.baseline};
}

}  // namespace

std::optional<FormulaImage> typeset(math::Typesetter& typesetter, const FormulaKey& key) {
  // Step by step: roots and brackets have few sizes, and may need more room than before.
  constexpr int whole = 40;
  constexpr int smallest = 30;  // that one can read
  for (int share = whole; share >= smallest; --share) {
    const float font_px = key.font_px * static_cast<float>(share) / whole;
    const std::optional<math::FormulaPicture> drawn =
        typesetter.draw(key.source, {.font_px = font_px, .is_display = key.is_display});
    if (!drawn) return std::nullopt;
    const int height = static_cast<int>(drawn->height - 2 * math::FormulaPicture::margin);
    if (key.most_height == 0 || height <= key.most_height) return in_ink(*drawn, key.ink);
  }
  return std::nullopt;
}

/// What goes to the other thread and comes back.
struct Typesetting::Batch {
  std::unique_ptr<math::Typesetter> typesetter;
  std::vector<std::shared_ptr<const Formula>> formulas;
  std::vector<std::optional<FormulaImage>> images;
};

Typesetting::Typesetting() = default;
Typesetting::~Typesetting() = default;

void Typesetting::start(vantor::WindowId window, vantor::App& app) {
  const bool is_running = task_ && !task_.is_finished();
  if (is_running || !cache.has_waiting()) return;
  task_ =
      app.spawn([weak = weak_from_this(), window](vantor::AsyncContext cx) -> vantor::Future<void> {
        while (auto batch = next_batch(weak)) {
          auto done = cx.background().spawn([batch = std::move(*batch)]() mutable {
            for (const auto& formula : batch.formulas)
              batch.images.push_back(typeset(*batch.typesetter, formula->key));
            return std::move(batch);
          });
          if (!take(weak, co_await done)) co_return;
          (void)cx.update_window(window,
                                 [](vantor::Window& window, vantor::App&) { window.refresh(); });
        }
      });
}

std::optional<Typesetting::Batch> Typesetting::next_batch(const std::weak_ptr<Typesetting>& weak) {
  auto self = weak.lock();
  if (!self) return std::nullopt;
  Batch batch{.formulas = self->cache.take_waiting()};
  if (batch.formulas.empty()) return std::nullopt;
  batch.typesetter = std::move(self->typesetter_);
  if (!batch.typesetter) batch.typesetter = std::make_unique<math::Typesetter>();
  return batch;
}

bool Typesetting::take(const std::weak_ptr<Typesetting>& weak, Batch batch) {
  auto self = weak.lock();
  if (!self) return false;
  for (size_t i = 0; i < batch.formulas.size(); ++i)
    self->cache.finish(*batch.formulas[i], std::move(batch.images[i]));
  self->typesetter_ = std::move(batch.typesetter);
  return true;
}

}  // namespace corvel
