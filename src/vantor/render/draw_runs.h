// Records of one kind differ in what it takes to draw them: most are simple, a few
// need an elaborate shader, which is slow where there is no graphics card.
// Changing shaders has its price too. So they change only where it pays off.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

namespace vantor {

/// A stretch of records that are drawn together, by a shader that is enough for all.
struct DrawRun {
  uint32_t first = 0;
  uint32_t count = 0;
  uint8_t effort = 0;
  friend bool operator==(const DrawRun&, const DrawRun&) = default;
};

class DrawRuns {
 public:
  void clear();
  /// The next record: the least effort that draws it, and how many pixels it has. A
  /// shader for more effort can draw it too.
  void add(uint8_t effort, float pixels);
  std::span<const DrawRun> runs() const { return runs_; }

 private:
  struct Stretch {
    DrawRun run;
    float pixels = 0;
  };

  /// So many pixels have to get cheaper before another draw pays off.
  static constexpr float worthwhile_pixels = 30'000;

  std::vector<DrawRun> runs_;
  float last_pixels_ = 0;  // of the last run
  Stretch tail_;           // its end, as far as less effort would be enough for it
};

}  // namespace vantor
