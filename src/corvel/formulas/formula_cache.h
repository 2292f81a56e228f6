// The formulas that a window shows or has shown, as pictures. Main thread only.
//
//   std::shared_ptr<const Formula> formula = cache.get(key);   // keep it as long as it's shown
//   if (formula->image) ...paint it in place of its source
//
// A new one waits until it's typeset in the background (typesetting.h). Who still holds it then
// finds its picture in it. One that is held is never forgotten, whatever else comes and goes.
#pragma once
#include <cstddef>
#include <cstdint>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "vantor/window/render_image.h"

namespace corvel {

/// All that the picture depends on.
struct FormulaKey {
  /// What stands between the delimiters.
  std::string source;
  /// Pixels in an em.
  float font_px = 0;
  uint32_t ink = 0;  // 0xRRGGBB
  bool is_display = false;
  /// The pixels of a row, into which a formula within a line has to fit.
  int row_height = 0;
  /// So many of them text leaves free above and below, where formulas may reach.
  int free_edge = 0;
  friend bool operator==(const FormulaKey&, const FormulaKey&) = default;
};

/// In device pixels.
struct FormulaImage {
  std::shared_ptr<const vantor::RenderImage> picture;
  uint32_t width = 0;
  uint32_t height = 0;
  /// From the top.
  uint32_t baseline = 0;
  /// A smaller picture for where there is less room: within a line, where this one would touch
  /// another formula; else for a row less. Null where nobody could read that.
  std::shared_ptr<const FormulaImage> low;
};

/// How high the formula itself is, without the picture's margins.
int ink_height(const FormulaImage& image);

struct Formula {
  const FormulaKey key;
  /// None before it's typeset, for a source that is no formula, and for one that needs more room.
  std::optional<FormulaImage> image;
};

class FormulaCache {
 public:
  std::shared_ptr<const Formula> get(FormulaKey key);

  bool has_waiting() const { return !waiting_.empty(); }
  /// The next ones to be typeset, in the order in which they were asked for; empty when there are
  /// none. Those that nobody holds any more are left out.
  std::vector<std::shared_ptr<const Formula>> take_waiting();
  void finish(const Formula& formula, std::optional<FormulaImage> image);

  /// Another number than before: there are new pictures.
  uint64_t revision() const { return revision_; }
  size_t size() const { return formulas_.size(); }
  size_t bytes() const { return bytes_; }

 private:
  using Formulas = std::list<std::shared_ptr<Formula>>;
  struct Hash {
    size_t operator()(const FormulaKey* key) const;
  };
  struct Same {
    bool operator()(const FormulaKey* a, const FormulaKey* b) const { return *a == *b; }
  };

  void forget(Formulas::iterator formula);
  void forget_old_ones();

  Formulas formulas_;  // the last used first
  std::unordered_map<const FormulaKey*, Formulas::iterator, Hash, Same> by_key_;
  std::vector<std::weak_ptr<const Formula>> waiting_;
  size_t bytes_ = 0;
  uint64_t revision_ = 0;
};

}  // namespace corvel
