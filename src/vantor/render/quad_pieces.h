// Prepares quads so that few of their pixels need an elaborate shader: of a large
// one with rounded corners or a border, nearly all is a plain rectangle.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "vantor/render/draw_runs.h"
#include "vantor/scene/draw_records.h"

namespace vantor {

/// What it takes to draw a quad, the cheapest first.
enum class QuadEffort : uint8_t {
  Opaque,   // one colour that hides what is there, if anything is
  Plain,    // one colour
  Rounded,  // with rounded corners, or a border that is equally wide all around
  Rich,     // gradients, patterns, dashes, uneven borders
};

QuadEffort effort_for(const Quad& quad);

class QuadPieces {
 public:
  /// Large quads are cut into a plain middle and the strips around it. `on_nothing`:
  /// the picture is still empty and transparent.
  void prepare(std::span<const Quad> quads, bool on_nothing);

  std::span<const Quad> quads() const { return quads_; }
  /// How to draw them; an effort is a QuadEffort.
  std::span<const DrawRun> runs() const { return runs_.runs(); }

 private:
  void add(const Quad& quad);
  bool lies_on_nothing(const Bounds& bounds) const;
  bool add_in_pieces(const Quad& quad);

  // Kept for their memory.
  std::vector<Quad> quads_;
  DrawRuns runs_;
  bool on_nothing_ = false;
};

}  // namespace vantor
