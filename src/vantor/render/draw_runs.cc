/*
 * Divides records into runs in a single pass, holding back a cheap tail until it is large enough
 * to stand alone.
 */
#include "vantor/render/draw_runs.h"

#include <algorithm>

namespace vantor {

void DrawRuns::clear() {
  runs_.clear();
  tail_ = {};
}

void DrawRuns::add(uint8_t effort, float pixels) {
  uint32_t index = runs_.empty() ? 0 : runs_.back().first + runs_.back().count;
  // A run that is still small is raised to the higher effort instead of being closed.
  if (runs_.empty() || (effort > runs_.back().effort && last_pixels_ >= worthwhile_pixels)) {
    runs_.push_back({index, 1, effort});
    last_pixels_ = pixels;
    tail_ = {};
    return;
  }

  DrawRun& last = runs_.back();
  ++last.count;
  last_pixels_ += pixels;
  if (effort >= last.effort) {
    last.effort = effort;
    tail_ = {};
    return;
  }
  if (tail_.run.count == 0) tail_.run.first = index;
  ++tail_.run.count;
  tail_.run.effort = std::max(tail_.run.effort, effort);
  tail_.pixels += pixels;
  if (tail_.pixels < worthwhile_pixels) return;
  // With efforts 2, 0, 1 and 10, 20,000, 20,000 pixels, {0, 3, 2} becomes {0, 1, 2} and {1, 2, 1}.
  last.count -= tail_.run.count;
  runs_.push_back(tail_.run);
  last_pixels_ = tail_.pixels;
  tail_ = {};
}

}  // namespace vantor
