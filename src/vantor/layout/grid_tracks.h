// How wide a grid's columns are, or how high its rows, and where they stand.
#pragma once
#include <optional>
#include <span>

#include "vantor/layout/grid_placement.h"
#include "vantor/layout/measure.h"
#include "vantor/layout/scratch.h"

namespace vantor::layout {

struct GridTrack {
  bool shares = false;  // the room that the others leave; else it is as large as its items
  float size = 0;
  float limit = unknown;  // that its items would fill; unknown: none had a say
  float planned = 0;      // growth that a step has found so far
  float at = 0;
};

/// What an item asks of the tracks it covers.
struct TrackDemand {
  TrackRange tracks;
  float least = 0;  // so that nothing sticks out
  float most = 0;   // so that nothing breaks
};

/// The tracks of one axis.
class GridTracks {
 public:
  GridTracks() = default;
  GridTracks(const GridAxis& axis, float gap, std::optional<AlignContent> align, Scratch& scratch);

  size_t count() const { return tracks_.size(); }
  bool all_share() const;
  bool any_share() const;

  /// Sizes the tracks for their items and the room. Sorts the demands.
  void fit(std::span<TrackDemand> demands, Available room);
  /// Places them in a room of that length.
  void spread(float room);

  float length() const;
  float start(const TrackRange& range) const { return start_ + tracks_[range.first].at; }
  float length(const TrackRange& range) const;

  /// Narrows a box outside the flow to the lines that it names, as far as they
  /// exist. `origin` is where the tracks' room starts.
  void narrow(float& at, float& length, GridPlacement start, GridPlacement end, float origin) const;

 private:
  GridAxis axis_;
  float gap_ = 0;
  std::optional<AlignContent> align_;
  std::span<GridTrack> tracks_;
  float start_ = 0;  // of the first
};

}  // namespace vantor::layout
