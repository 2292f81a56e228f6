// What the user can have aimed at with a click.
//
// Rows of a list come and go by themselves, as terminals do on servers. Whoever clicks right after
// that has aimed at the row that stood there before, and must not get into another one.
//
//   aim.expect_change();      the rows have changed, and not by the user's own doing
//   aim.see(rows, now);       in each frame, as they are drawn there
//   if (aim.is_late(press.position, now)) ...
#pragma once
#include <algorithm>
#include <utility>
#include <vector>

#include "corvel/typing/sight.h"
#include "vantor/app/element_id.h"
#include "vantor/values/geometry.h"

namespace corvel {

/// A row of a list, and where it can be seen.
struct SeenRow {
  vantor::ElementId id;
  vantor::Bounds place;
  friend bool operator==(const SeenRow&, const SeenRow&) = default;
};
using SeenRows = std::vector<SeenRow>;

class Aim {
 public:
  void expect_change() { is_changing_ = true; }
  void see(SeenRows rows, vantor::Instant now) {
    const bool is_unasked = std::exchange(is_changing_, false);
    if (rows == rows_) return;
    // Whoever has scrolled, typed or unfolded something aims by what that has brought.
    std::erase_if(past_, [&](const Past& past) { return !is_unasked || !past.counts(now); });
    if (is_unasked) past_.push_back({std::move(rows_), now});
    rows_ = std::move(rows);
  }
  bool is_at_row(vantor::Point press) const { return row_at(press, rows_) != nullptr; }
  /// Another row stood there a moment ago. While rows go on changing, the user may have aimed by
  /// anything that was seen in that time.
  bool is_late(vantor::Point press, vantor::Instant now) const {
    const SeenRow* row = row_at(press, rows_);
    return row && std::ranges::any_of(past_, [&](const Past& past) {
             const SeenRow* before = row_at(press, past.rows);
             return past.counts(now) && before && before->id != row->id;
           });
  }

 private:
  struct Past {
    SeenRows rows;
    vantor::Instant until;
    bool counts(vantor::Instant now) const { return now - until < Sight::reading_time; }
  };
  static const SeenRow* row_at(vantor::Point point, const SeenRows& rows) {
    auto row = std::ranges::find_if(
        rows, [point](const SeenRow& row) { return row.place.contains(point); });
    return row == rows.end() ? nullptr : &*row;
  }

  SeenRows rows_;
  bool is_changing_ = false;
  std::vector<Past> past_;
};

}  // namespace corvel
