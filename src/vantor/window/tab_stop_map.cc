/*
 * Keeps what was entered as a flat list of focus handles and group markers, and works out the
 * walking order anew on every step. A handle is sorted by the tab indices of its open groups
 * followed by its own, so begin_group and end_group must pair up around the handles they enclose.
 */
#include "vantor/window/tab_stop_map.h"

#include <algorithm>
#include <span>

#include "base/fatal.h"

namespace vantor {

void TabStopMap::insert(FocusHandle handle) {
  entries_.emplace_back(std::move(handle));
}

void TabStopMap::begin_group(int64_t tab_index) {
  entries_.emplace_back(GroupStart{tab_index});
}

void TabStopMap::end_group() {
  entries_.emplace_back(GroupEnd{});
}

void TabStopMap::reuse(const TabStopMap& last, size_t start, size_t end) {
  if (start > end || end > last.entries_.size())
    base::fatal("no tab stops from {} to {} in the last frame", start, end);
  entries_.insert(entries_.end(), last.entries_.begin() + static_cast<ptrdiff_t>(start),
                  last.entries_.begin() + static_cast<ptrdiff_t>(end));
}

std::vector<const FocusHandle*> TabStopMap::handles_in_order(size_t start) const {
  // An element's tab index, behind those of the groups around it.
  using Path = std::vector<int64_t>;
  std::vector<std::pair<Path, const FocusHandle*>> places;
  Path groups;
  for (const auto& entry : std::span(entries_).subspan(start)) {
    if (auto* group = std::get_if<GroupStart>(&entry)) {
      groups.push_back(group->tab_index);
    } else if (auto* handle = std::get_if<FocusHandle>(&entry)) {
      places.emplace_back(groups, handle).first.push_back(handle->tab_index());
    } else if (!groups.empty()) {
      // With a `start` inside a group, its end may come without its beginning, and is then
      // ignored.
      groups.pop_back();
    }
  }
  // An element with index 5 in a group with index 2 has the path {2, 5} and so comes between {1}
  // and {3}; equal paths keep the order in which they were entered.
  std::ranges::stable_sort(places, {}, &std::pair<Path, const FocusHandle*>::first);
  std::vector<const FocusHandle*> handles;
  for (const auto& [path, handle] : places) handles.push_back(handle);
  return handles;
}

std::optional<FocusHandle> TabStopMap::step(std::optional<FocusId> from, bool forward,
                                            size_t start) const {
  std::vector<const FocusHandle*> handles = handles_in_order(start);
  if (!forward) std::ranges::reverse(handles);
  auto here = from ? std::ranges::find(handles, *from, &FocusHandle::id) : handles.end();
  // What comes behind it, and then the others from the start.
  if (here != handles.end()) std::ranges::rotate(handles, here + 1);
  for (const FocusHandle* handle : handles) {
    if (handle->is_tab_stop()) return *handle;
  }
  return std::nullopt;
}

}  // namespace vantor
