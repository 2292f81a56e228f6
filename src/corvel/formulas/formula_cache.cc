/*
 * A list holds the formulas in order of last use, and an index finds them by pointers to the keys
 * inside those same formulas. A new one also enters a queue of weak pointers, from which it's
 * handed out to be typeset, and later its picture is stored in place. Each step that may add bytes
 * ends by forgetting old formulas that nobody holds.
 */
#include "corvel/formulas/formula_cache.h"

#include <functional>
#include <utility>

#include "math/typesetter.h"

namespace corvel {

int ink_height(const FormulaImage& image) {
  return static_cast<int>(image.height) - 2 * static_cast<int>(math::FormulaPicture::margin);
}

size_t FormulaCache::Hash::operator()(const FormulaKey* key) const {
  // Row height and free edge are left out, so keys that differ only there share a hash, and Same
  // tells them apart. The shift leaves the lowest bit to is_display: ink 1 on display gives 3.
  return std::hash<std::string>()(key->source) ^ std::hash<float>()(key->font_px) ^
         (size_t{key->ink} << 1 | static_cast<size_t>(key->is_display));
}

/// The memory that a formula takes, with a byte for each pixel.
static size_t size_of(const Formula& formula) {
  constexpr size_t own = 72;
  size_t pixels = 0;
  for (const FormulaImage* image = formula.image ? &*formula.image : nullptr; image;
       image = image->low.get())
    pixels += size_t{image->width} * image->height;
  return formula.key.source.size() + pixels + own;
}

std::shared_ptr<const Formula> FormulaCache::get(FormulaKey key) {
  if (auto known = by_key_.find(&key); known != by_key_.end()) {
    formulas_.splice(formulas_.begin(), formulas_, known->second);
    return formulas_.front();
  }
  auto formula = std::make_shared<Formula>(Formula{.key = std::move(key), .image = {}});
  formulas_.push_front(formula);
  by_key_.emplace(&formula->key, formulas_.begin());
  waiting_.push_back(formula);
  bytes_ += size_of(*formula);
  forget_old_ones();
  return formula;
}

std::vector<std::shared_ptr<const Formula>> FormulaCache::take_waiting() {
  // As much as is typeset within a few frames.
  constexpr size_t most_bytes = 8 << 10;
  std::vector<std::shared_ptr<const Formula>> taken;
  size_t bytes = 0;
  size_t next = 0;
  for (; next < waiting_.size() && bytes < most_bytes; ++next) {
    std::shared_ptr<const Formula> formula = waiting_[next].lock();
    if (!formula) continue;
    // The list and this function hold one pointer each, so only a third one means that somebody
    // waits for it.
    const bool is_wanted = formula.use_count() > 2;
    if (!is_wanted) {
      auto known = by_key_.find(&formula->key);
      forget(known->second);
      continue;
    }
    bytes += formula->key.source.size();
    taken.push_back(std::move(formula));
  }
  waiting_.erase(waiting_.begin(), waiting_.begin() + static_cast<std::ptrdiff_t>(next));
  return taken;
}

void FormulaCache::finish(const Formula& formula, std::optional<FormulaImage> image) {
  auto known = by_key_.find(&formula.key);
  if (known == by_key_.end()) return;
  Formula& own = **known->second;
  bytes_ -= size_of(own);
  own.image = std::move(image);
  bytes_ += size_of(own);
  ++revision_;
  forget_old_ones();
}

void FormulaCache::forget(Formulas::iterator formula) {
  bytes_ -= size_of(**formula);
  // The key lives in the formula, so the index lets go of it before the list may destroy it.
  by_key_.erase(&(*formula)->key);
  formulas_.erase(formula);
}

void FormulaCache::forget_old_ones() {
  constexpr size_t most_formulas = 256;
  constexpr size_t most_bytes = 4 << 20;
  for (auto formula = formulas_.end();
       formula != formulas_.begin() && (formulas_.size() > most_formulas || bytes_ > most_bytes);) {
    --formula;
    const bool is_held = formula->use_count() > 1;
    // The iterator steps on before the erasure, which would leave it invalid.
    if (!is_held) forget(formula++);
  }
}

}  // namespace corvel
