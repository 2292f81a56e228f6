/*
 * Keeps the rows as a list of parts without gaps, each either a bare count of unmeasured rows or a
 * run of sizes. Lookups search the parts by their first row and then add up heights within one
 * part. Changes go through replace, which splits at both ends, exchanges what lies between, joins
 * neighbors and renews the running sums. set skips this when the rows already lie in one measured
 * part.
 */
#include "vantor/elements/row_sizes.h"

#include <algorithm>

#include "base/fatal.h"

namespace vantor {
namespace {

ptrdiff_t distance(size_t places) {
  return static_cast<ptrdiff_t>(places);
}

}  // namespace

// Unmeasured rows have no sizes and add 0; more rows than there are sizes count as all of them.
double RowSizes::Part::height_of_first(size_t rows) const {
  double height = 0;
  for (size_t i = 0; i < std::min(rows, sizes.size()); ++i) height += sizes[i].height;
  return height;
}

size_t RowSizes::find(size_t row) const {
  // Finds the first part that starts behind the row and steps back one. With starts 0, 512 and
  // 600, row 512 gives place 1. An empty list gives 0, which is no valid place, so callers check
  // first.
  auto next = std::ranges::upper_bound(parts_, row, {}, &Part::start);
  return next == parts_.begin() ? 0 : static_cast<size_t>(next - parts_.begin()) - 1;
}

// Builds on the part before `place`, whose start, top and height must be right already.
void RowSizes::count_from(size_t place) {
  for (; place < parts_.size(); ++place) {
    Part& part = parts_[place];
    const Part* before = place > 0 ? &parts_[place - 1] : nullptr;
    part.start = before ? before->end() : 0;
    part.top = before ? before->top + before->height : 0;
  }
}

size_t RowSizes::split_at(size_t row) {
  if (row > count()) base::fatal("a list of {} rows has no row {}", count(), row);
  if (row == count()) return parts_.size();
  size_t place = find(row);
  Part& part = parts_[place];
  size_t first = row - part.start;
  if (first == 0) return place;
  Part rest;
  if (part.unmeasured > 0) {
    rest.unmeasured = part.unmeasured - first;
    part.unmeasured = first;
  } else {
    rest.sizes.assign(part.sizes.begin() + distance(first), part.sizes.end());
    part.sizes.resize(first);
    part.sizes_changed();
    rest.sizes_changed();
  }
  // Needed at once, since the second split in replace searches by it. The top stays wrong until
  // count_from.
  rest.start = row;
  parts_.insert(parts_.begin() + distance(place) + 1, std::move(rest));
  return place + 1;
}

void RowSizes::join(size_t place) {
  if (place + 1 >= parts_.size()) return;
  Part& part = parts_[place];
  Part& next = parts_[place + 1];
  if (part.sizes.empty() != next.sizes.empty()) return;
  // Unmeasured parts have no sizes, so they join however many rows they stand for.
  if (part.sizes.size() + next.sizes.size() > longest_part) return;
  part.unmeasured += next.unmeasured;
  part.sizes.insert(part.sizes.end(), next.sizes.begin(), next.sizes.end());
  part.height += next.height;
  parts_.erase(parts_.begin() + distance(place) + 1);
}

void RowSizes::replace(size_t start, size_t end, std::vector<Part> parts) {
  size_t first = split_at(start);
  // This split happens at or behind `first`, so that place stays valid.
  size_t last = split_at(end);
  auto place = parts_.erase(parts_.begin() + distance(first), parts_.begin() + distance(last));
  parts_.insert(place, parts.begin(), parts.end());
  size_t before = first > 0 ? first - 1 : 0;
  // Runs backwards, because join removes the part behind `i` and would shift places still to come.
  for (size_t i = first + parts.size() + 1; i-- > before;) join(i);
  count_from(before);
}

void RowSizes::splice(size_t start, size_t end, size_t count) {
  std::vector<Part> parts;
  if (count > 0) parts.push_back({.unmeasured = count});
  replace(start, end, std::move(parts));
}

void RowSizes::set(size_t start, std::span<const Size> sizes) {
  if (sizes.empty()) return;
  // Mostly the rows are known already, and lie in one part.
  if (size_t place = find(start); place < parts_.size() && !parts_[place].sizes.empty() &&
                                  start + sizes.size() <= parts_[place].end()) {
    auto known = std::span(parts_[place].sizes).subspan(start - parts_[place].start, sizes.size());
    if (std::ranges::equal(known, sizes)) return;
    std::ranges::copy(sizes, known.begin());
    parts_[place].sizes_changed();
    // The number of rows is the same, but a changed height moves the top of all parts behind.
    count_from(place + 1);
    return;
  }
  std::vector<Part> parts;
  // 1000 sizes become parts of 512 and 488.
  for (size_t i = 0; i < sizes.size(); i += longest_part) {
    auto some = sizes.subspan(i, std::min(longest_part, sizes.size() - i));
    parts.push_back({.sizes = {some.begin(), some.end()}});
    parts.back().sizes_changed();
  }
  replace(start, start + sizes.size(), std::move(parts));
}

std::optional<Size> RowSizes::size(size_t row) const {
  if (row >= count()) return std::nullopt;
  const Part& part = parts_[find(row)];
  return part.sizes.empty() ? std::nullopt : std::optional(part.sizes[row - part.start]);
}

// Unmeasured rows count as 0. For the row count itself this is the height of all measured rows.
double RowSizes::height_before(size_t row) const {
  if (parts_.empty()) return 0;
  const Part& part = parts_[find(row)];
  return part.top + part.height_of_first(row - part.start);
}

}  // namespace vantor
