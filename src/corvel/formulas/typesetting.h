// Typesets the formulas that a cache waits for, on another thread and one batch after the other.
// Only that takes long: where formulas are and what stands around them is found out anew for each
// frame.
#pragma once
#include <memory>
#include <optional>

#include "corvel/formulas/formula_cache.h"
#include "vantor/app/app.h"

namespace math {
class Typesetter;
}

namespace corvel {

/// None where it is no formula, or needs more room than it has.
std::optional<FormulaImage> typeset(math::Typesetter& typesetter, const FormulaKey& key);

/// Belongs to a window, for all terminals that it shows. Main thread only.
class Typesetting : public std::enable_shared_from_this<Typesetting> {
 public:
  Typesetting();
  ~Typesetting();

  FormulaCache cache;

  /// Begins with what waits, unless that has begun already. The window is drawn again when there
  /// are new pictures.
  void start(vantor::WindowId window, vantor::App& app);

 private:
  struct Batch;
  static std::optional<Batch> next_batch(const std::weak_ptr<Typesetting>& weak);
  /// False where it's gone.
  static bool take(const std::weak_ptr<Typesetting>& weak, Batch batch);

  /// Kept from batch to batch, because its fonts are open.
  std::unique_ptr<math::Typesetter> typesetter_;
  vantor::TaskHandle<void> task_;
};

}  // namespace corvel
