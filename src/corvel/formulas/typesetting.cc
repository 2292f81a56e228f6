/*
 * Draws formulas as pictures in the colour of their text, at a size that fits their rows, and
 * keeps lower versions for places with less room. A task on the main thread takes what waits in
 * the cache, has it drawn in the background and puts the pictures back, batch by batch, until
 * nothing waits. The typesetter travels with each batch, so one thread at a time has it.
 */
#include "corvel/formulas/typesetting.h"

#include <limits>
#include <utility>
#include <vector>

#include "math/typesetter.h"
#include "vantor/scene/glyph_gamma.h"
#include "vantor/window/window.h"

namespace corvel {
namespace {

// Each pixel becomes blue, green, red and alpha: an ink of 0x102030 gives the bytes 30, 20, 10 in
// hex. Coverage goes into alpha alone, corrected for this ink, and the colour isn't multiplied by
// it.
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

/// As large as so many pixels of height let it be; the lowest that one can read where none has
/// room.
std::optional<FormulaImage> draw(math::Typesetter& typesetter, const FormulaKey& key,
                                 int most_height) {
  // Step by step: roots and brackets have few sizes, and may need more room than before.
  constexpr int whole = 40;
  // Three quarters of the full size: 14 pixels go down to 10.5 at most.
  constexpr int smallest = 30;
  std::optional<math::FormulaPicture> lowest;
  for (int share = whole; share >= smallest; --share) {
    const float font_px = key.font_px * static_cast<float>(share) / whole;
    std::optional<math::FormulaPicture> drawn =
        typesetter.draw(key.source, {.font_px = font_px, .is_display = key.is_display});
    if (!drawn) return std::nullopt;
    // A smaller font can give a higher picture, so the lowest one so far is kept; of equal ones,
    // the larger font. If none fits, it is returned all the same, and callers have to check the
    // height where it matters.
    if (!lowest || drawn->height < lowest->height) lowest = std::move(drawn);
    if (static_cast<int>(lowest->height - 2 * math::FormulaPicture::margin) <= most_height) break;
  }
  return in_ink(*lowest, key.ink);
}

/// The same for fewer rows, a row less each time.
std::shared_ptr<const FormulaImage> draw_lower(math::Typesetter& typesetter, const FormulaKey& key,
                                               const FormulaImage& image) {
  // The most whole rows that are lower than the image. In rows of 20, a height of 45 gives 40, and
  // 40 gives 20. An image within one row gives 0, which ends the recursion below.
  const int most_height = (ink_height(image) - 1) / key.row_height * key.row_height;
  // It never shrinks by so much.
  if (3 * most_height < 2 * ink_height(image)) return nullptr;
  std::optional<FormulaImage> low = draw(typesetter, key, most_height);
  if (!low || ink_height(*low) > most_height) return nullptr;
  low->low = draw_lower(typesetter, key, *low);
  return std::make_shared<FormulaImage>(*std::move(low));
}

}  // namespace

// A displayed formula has no limit here and is drawn at full size; its `low` leads to versions
// with fewer rows. Within a line the limit is the row and its free edge, and there is one lower
// version.
std::optional<FormulaImage> typeset(math::Typesetter& typesetter, const FormulaKey& key) {
  const int most_height =
      key.is_display ? std::numeric_limits<int>::max() : key.row_height + key.free_edge;
  std::optional<FormulaImage> image = draw(typesetter, key, most_height);
  if (!image || ink_height(*image) > most_height) return std::nullopt;
  if (key.is_display) {
    image->low = draw_lower(typesetter, key, *image);
  } else {
    const int low_height = key.row_height - key.free_edge;
    // The lower version may still be higher than low_height, as draw() then gives the lowest it
    // has. An image that is low enough is copied before its own `low` is set, so it doesn't point
    // to itself.
    auto low = ink_height(*image) <= low_height ? image : draw(typesetter, key, low_height);
    if (low) image->low = std::make_shared<FormulaImage>(*std::move(low));
  }
  return image;
}

/// What goes to the other thread and comes back.
struct Typesetting::Batch {
  // `images` has the same order as `formulas`, one for each, with none where typesetting failed:
  // take() matches them by index.
  std::unique_ptr<math::Typesetter> typesetter;
  std::vector<std::shared_ptr<const Formula>> formulas;
  std::vector<std::optional<FormulaImage>> images;
};

// Defined here and not in the header, where math::Typesetter is still an incomplete type that
// unique_ptr couldn't delete.
Typesetting::Typesetting() = default;
Typesetting::~Typesetting() = default;

void Typesetting::start(vantor::WindowId window, vantor::App& app) {
  const bool is_running = task_ && !task_.is_finished();
  if (is_running || !cache.has_waiting()) return;
  // The task holds its owner weakly, so a closed window isn't kept alive by it. This needs an
  // owner in a shared_ptr; otherwise `weak` is empty and the task ends at once. What begins to
  // wait while a batch is away is taken by the next round.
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

// None ends the task: the owner is gone or nothing waits. The strong pointer lives only as long as
// this call, not across the wait for the background.
std::optional<Typesetting::Batch> Typesetting::next_batch(const std::weak_ptr<Typesetting>& weak) {
  auto self = weak.lock();
  if (!self) return std::nullopt;
  Batch batch{.formulas = self->cache.take_waiting()};
  if (batch.formulas.empty()) return std::nullopt;
  // Leaves typesetter_ empty until take() brings it back. The first batch makes a new one.
  batch.typesetter = std::move(self->typesetter_);
  if (!batch.typesetter) batch.typesetter = std::make_unique<math::Typesetter>();
  return batch;
}

// If the owner has gone, the pictures and the typesetter are dropped with the batch.
bool Typesetting::take(const std::weak_ptr<Typesetting>& weak, Batch batch) {
  auto self = weak.lock();
  if (!self) return false;
  for (size_t i = 0; i < batch.formulas.size(); ++i)
    self->cache.finish(*batch.formulas[i], std::move(batch.images[i]));
  self->typesetter_ = std::move(batch.typesetter);
  return true;
}

}  // namespace corvel
