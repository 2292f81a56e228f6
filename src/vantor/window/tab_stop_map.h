// The order in which the Tab key walks through a window. While a frame is
// painted, focusable elements enter themselves, group by group; a group's
// elements are walked where the group itself stands.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <variant>
#include <vector>

#include "vantor/app/focus_handle.h"

namespace vantor {

class TabStopMap {
 public:
  void insert(FocusHandle handle);
  void begin_group(int64_t tab_index);
  void end_group();
  void clear() { entries_.clear(); }

  /// How much was entered. Two such numbers name a part of the last frame's map, which
  /// `reuse` enters again.
  size_t size() const { return entries_.size(); }
  void reuse(const TabStopMap& last, size_t start, size_t end);

  /// The tab stop behind or before `from`, around the ends; without that, the first or the last
  /// one. What was entered before `start` is left out.
  std::optional<FocusHandle> step(std::optional<FocusId> from, bool forward,
                                  size_t start = 0) const;

 private:
  struct GroupStart {
    int64_t tab_index;
  };
  struct GroupEnd {};

  std::vector<const FocusHandle*> handles_in_order(size_t start) const;

  std::vector<std::variant<FocusHandle, GroupStart, GroupEnd>> entries_;
};

}  // namespace vantor
