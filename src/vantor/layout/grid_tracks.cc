/*
 * Sizes the tracks of one axis from what its items ask, then places them in a room. fit works
 * through the demands from narrow to wide, collects growth in `planned` and folds it into `size`
 * and `limit`, then hands out the room that is left. spread turns the sizes into positions, so it
 * comes after fit and before start, length of a range, or narrow, which read those positions. The
 * tracks that the style names share the leftover room; the others follow their items.
 */
#include "vantor/layout/grid_tracks.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "vantor/layout/alignment.h"

namespace vantor::layout {
namespace {

using Tracks = std::span<GridTrack>;

Tracks below(const TrackDemand& demand, Tracks tracks) {
  return tracks.subspan(demand.tracks.first, demand.tracks.count);
}

float total(std::span<const GridTrack> tracks, float gap) {
  // Starting at -gap cancels the gap after the last track: three tracks of 10 with gaps of 5 make
  // 40.
  float sum = tracks.empty() ? 0 : -gap;
  for (const GridTrack& track : tracks) sum += track.size + gap;
  return sum;
}

/// What each track gets of `length` when none grows past its limit; no end of it
/// when all reach theirs.
float even_share(std::span<const GridTrack> tracks, float length) {
  // Raises the share until no further track fills up. Rooms of 10, 50 and 50 with a length of 90:
  // the share is 30 at first, the first track is full at 10, and the others get 80 / 2 = 40.
  float share = 0;
  while (true) {
    float left = length;
    int growing = 0;
    for (const GridTrack& track : tracks) {
      const float room = track.limit - track.size;
      if (room <= share) {
        left -= room;
      } else {
        ++growing;
      }
    }
    if (growing == 0) return std::numeric_limits<float>::infinity();
    const float more = left / static_cast<float>(growing);
    // Written as a negation so that a NaN ends the loop too.
    if (!(more > share)) return share;
    share = more;
  }
}

float growth(const GridTrack& track, float share) {
  const float room = track.limit - track.size;
  return share > room ? room : share;
}

/// Plans larger sizes for the tracks below an item: up to their limits first,
/// then past them.
void plan_size(Tracks tracks, float length) {
  if (!(length > 0)) return;
  const float share = even_share(tracks, length);
  float rest = length;
  for (const GridTrack& track : tracks) rest -= growth(track, share);
  // Something is left only when the tracks reach their limits. Rooms of 10 and 20 with a length of
  // 50 leave 20, so each track gets 10 more and the plans are 20 and 30.
  const float past = std::max(0.f, rest / static_cast<float>(tracks.size()));
  for (GridTrack& track : tracks) {
    // Items on the same track don't add up; the one that needs most decides. This also makes their
    // order irrelevant.
    track.planned = std::max(track.planned, growth(track, share) + past);
  }
}

/// The same for their limits. Those that had none so far take all of it.
void plan_limit(Tracks tracks, float length) {
  const auto has_none = [](const GridTrack& track) { return !known(track.limit); };
  const auto without = std::ranges::count_if(tracks, has_none);
  const float share = length / static_cast<float>(without > 0 ? without : std::ssize(tracks));
  for (GridTrack& track : tracks) {
    if (without == 0 || has_none(track)) track.planned = std::max(track.planned, share);
  }
}

/// Fits tracks to items that all cover the same number of them.
void fit_to_equals(Tracks tracks, std::span<const TrackDemand> demands, float gap) {
  const auto counts = [&](const TrackDemand& demand) {
    // An item that touches a sharing track has no say here, since that track takes its size from
    // the leftover room.
    return std::ranges::none_of(below(demand, tracks), &GridTrack::shares);
  };
  for (const TrackDemand& demand : demands) {
    const Tracks covered = below(demand, tracks);
    if (counts(demand)) plan_size(covered, demand.least - total(covered, gap));
  }
  for (GridTrack& track : tracks) {
    // Planned growth must be back at 0 before the limits use the same field. For one item with
    // least 20 and most 50, the size becomes 20, then the limit grows by 30 to 50.
    track.size += std::exchange(track.planned, 0);
    if (track.limit < track.size) track.limit = track.size;
  }
  for (const TrackDemand& demand : demands) {
    if (!counts(demand)) continue;
    const Tracks covered = below(demand, tracks);
    float limits = -gap;
    for (const GridTrack& track : covered) limits += known_or(track.limit, track.size) + gap;
    plan_limit(covered, demand.most - limits);
  }
  for (const TrackDemand& demand : demands) {
    // A track under several items gets its growth on the first visit; later visits add 0.
    for (GridTrack& track : below(demand, tracks)) {
      track.limit = known_or(track.limit, track.size) + std::exchange(track.planned, 0);
    }
  }
}

/// Sizes the tracks that follow their items. Items that cover few tracks have the
/// first say.
void fit_to_items(Tracks tracks, std::span<TrackDemand> demands, float gap) {
  const auto count = [](const TrackDemand& demand) { return demand.tracks.count; };
  std::ranges::sort(demands, {}, count);
  while (!demands.empty()) {
    // The end of the group that covers equally many tracks. Wider items then see the sizes that
    // narrower ones settled.
    const auto others = std::ranges::upper_bound(demands, count(demands.front()), {}, count);
    fit_to_equals(tracks, {demands.begin(), others}, gap);
    demands = {others, demands.end()};
  }
  for (GridTrack& track : tracks) track.limit = known_or(track.limit, track.size);
}

/// The size of each sharing track where only the items say how much there is to
/// share.
float share_for_items(Tracks tracks, std::span<const TrackDemand> demands, float gap) {
  float share = 0;
  for (const TrackDemand& demand : demands) {
    const Tracks covered = below(demand, tracks);
    const auto sharing = std::ranges::count_if(covered, &GridTrack::shares);
    // Sharing tracks still have size 0 here, so this is what remains for them. An item of 100 over
    // two of them with a gap of 10 leaves 90, or 45 each.
    const float left = demand.most - total(covered, gap);
    if (sharing > 0) share = std::max(share, left / static_cast<float>(sharing));
  }
  return share;
}

}  // namespace

GridTracks::GridTracks(const GridAxis& axis, float gap, std::optional<AlignContent> align,
                       Scratch& scratch)
    : axis_(axis), gap_(gap), align_(align), tracks_(scratch.take<GridTrack>(axis.count)) {}

bool GridTracks::all_share() const {
  return axis_.own.count == axis_.count;
}

bool GridTracks::any_share() const {
  return axis_.own.count > 0;
}

void GridTracks::fit(std::span<TrackDemand> demands, Available room) {
  // Starts afresh, so the same tracks can be fitted again for another room.
  std::ranges::fill(tracks_, GridTrack{});
  const Tracks own = tracks_.subspan(axis_.own.first, axis_.own.count);
  for (GridTrack& track : own) track.shares = true;
  fit_to_items(tracks_, demands, gap_);
  if (room.kind == Available::Kind::MinContent) return;
  if (room.kind == Available::Kind::MaxContent) {
    for (GridTrack& track : tracks_) track.size = track.limit;
    const float share = share_for_items(tracks_, demands, gap_);
    for (GridTrack& track : own) track.size = share;
    return;
  }
  if (const float free = room.pixels - length(); free > 0) {
    // Sharing tracks have size and limit 0 at this point, so only the others grow, up to their
    // limits.
    const float share = even_share(tracks_, free);
    for (GridTrack& track : tracks_) track.size += growth(track, share);
  }
  const float free = std::max(0.f, room.pixels - length());
  if (any_share()) {
    // Three sharing tracks with gaps of 20 in a room of 340 have a length of 40 so far, and get
    // 300 / 3 = 100 each.
    for (GridTrack& track : own) track.size = free / static_cast<float>(own.size());
  } else if (align_.value_or(AlignContent::Stretch) == AlignContent::Stretch) {
    for (GridTrack& track : tracks_) track.size += free / static_cast<float>(tracks_.size());
  }
}

void GridTracks::spread(float room) {
  const Distribution spread = distribute(align_.value_or(AlignContent::Start), room - length(),
                                         static_cast<int>(tracks_.size()), false);
  start_ = spread.before;
  float at = 0;
  for (GridTrack& track : tracks_) {
    track.at = at;
    at += track.size + gap_ + spread.between;
  }
}

float GridTracks::length() const {
  return total(tracks_, gap_);
}

float GridTracks::length(const TrackRange& range) const {
  const GridTrack& last = tracks_[range.end() - 1];
  // Taken from the positions, so it includes the gaps and the extra space that spread put between
  // the tracks.
  return last.at + last.size - tracks_[range.first].at;
}

void GridTracks::narrow(float& at, float& length, GridPlacement start, GridPlacement end,
                        float origin) const {
  // A line between two tracks is as wide as the gap.
  const auto before = [&](int line) {
    return origin + start_ + (line == 0 ? 0 : tracks_[line - 1].at + tracks_[line - 1].size);
  };
  const auto after = [&](int line) {
    // The last line has no track after it, so both sides of it are the same place.
    return line == axis_.count ? before(line) : origin + start_ + tracks_[line].at;
  };
  const GridLines lines = lines_of(start, end, axis_);
  // Must come before `at` changes, because without an end line the far edge stays where it was.
  const float far = lines.end < 0 ? at + length : before(lines.end);
  if (lines.start >= 0) at = after(lines.start);
  length = std::max(0.f, far - at);
}

}  // namespace vantor::layout
