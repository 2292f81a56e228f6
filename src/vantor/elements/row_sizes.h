// How large the rows of a list are, as far as they have been looked at. Rows nobody
// has seen take no memory: a million of them cost as much as one.
#pragma once
#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "vantor/values/geometry.h"

namespace vantor {

class RowSizes {
 public:
  size_t count() const { return parts_.empty() ? 0 : parts_.back().end(); }
  /// Puts `count` unmeasured rows in the place of those from `start` to `end`.
  void splice(size_t start, size_t end, size_t count);
  /// Sets the sizes of the rows from `start` on, which must exist.
  void set(size_t start, std::span<const Size> sizes);
  void forget_all() { splice(0, count(), count()); }

  /// None for a row that wasn't measured.
  std::optional<Size> size(size_t row) const;
  /// The height of all measured rows before this one.
  double height_before(size_t row) const;

 private:
  /// Rows that follow each other and are all measured, or all not.
  struct Part {
    size_t unmeasured = 0;
    std::vector<Size> sizes;
    double height = 0;
    // What lies before it.
    size_t start = 0;
    double top = 0;

    size_t end() const { return start + unmeasured + sizes.size(); }
    double height_of_first(size_t rows) const;
    void sizes_changed() { height = height_of_first(sizes.size()); }
  };
  /// Longer parts are divided, so that looking into one stays cheap.
  static constexpr size_t longest_part = 512;

  /// The place in the list of the part that holds the row; the last one's for the count.
  size_t find(size_t row) const;
  /// Makes a part begin at the row, and gives its place.
  size_t split_at(size_t row);
  /// Puts `parts` in the place of the rows from `start` to `end`.
  void replace(size_t start, size_t end, std::vector<Part> parts);
  /// Makes one of a part and the next, if they are alike and not too long.
  void join(size_t place);
  void count_from(size_t place);

  std::vector<Part> parts_;
};

}  // namespace vantor
