/*
 * Matches a session against the typed words from the top down and adds the counts up from the
 * bottom. Each space hands its tabs the words it lacks, and they hand theirs to the panes. The
 * sizes of the growing vectors serve as numbers for the search texts, so the visits must keep the
 * session's order.
 */
#include "corvel/palette/session_match.h"

#include <algorithm>

namespace corvel {

SessionMatch::SessionMatch(const Query& query) {
  const Source& source = query.session.source;
  for (const PaneKey& pane : query.favorites) {
    // Nothing is sorted here: with target and uuid equal, the set must yield the ids in ascending
    // order for the binary search in is_favorite.
    if (pane.target == source.target && pane.instance_uuid == source.instance_uuid)
      favorites_.push_back(pane.pane_id);
  }
  spaces_.reserve(query.session.spaces.size());
  for (const SpaceNode& space : query.session.spaces) spaces_.push_back(look_at(space, query));
}

SessionMatch::Group SessionMatch::look_at(const SpaceNode& node, const Query& query) {
  Group space{.first = tabs_.size()};
  WordsLeft left = query.left;
  // The space isn't pushed yet, so spaces_.size() is its own number. With `left` at 0 the search,
  // which may be null, isn't touched.
  if (left != 0) left = query.words.left_by(query.search->space(spaces_.size()), left);
  for (const TabNode& tab_node : node.tabs) {
    const Group& tab = tabs_.emplace_back(look_at(tab_node, node, left, query));
    space.counts.panes += tab.counts.panes;
    space.counts.shown += tab.counts.shown;
    space.counts.waiting += tab.counts.waiting;
    space.counts.paused_tabs += tab.counts.paused_tabs;
    space.counts.shown_tabs += tab.is_listed;
    space.has_favorite |= tab.has_favorite;
  }
  space.is_listed = left == 0 || space.counts.shown_tabs > 0;
  return space;
}

SessionMatch::Group SessionMatch::look_at(const TabNode& node, const SpaceNode& space,
                                          WordsLeft left, const Query& query) {
  const auto count = static_cast<uint32_t>(node.panes.size());
  Group tab{.counts = {.panes = count,
                       .shown = count,
                       .waiting = node.waiting,
                       .paused_tabs = query.paused.has(space.id, node.id)},
            .first = panes_.size()};
  if (!favorites_.empty())
    tab.has_favorite =
        std::ranges::any_of(node.panes, [this](const PaneNode& pane) { return is_favorite(pane); });
  if (!query.words.empty()) panes_.resize(panes_.size() + count, true);
  if (left != 0) left = query.words.left_by(query.search->tab(tabs_.size()), left);
  // Of 3 panes with one match, `shown` goes from 3 to 1. With `left` at 0 all stay true.
  for (size_t pane = tab.first; left != 0 && pane < panes_.size(); ++pane) {
    if (query.words.left_by(query.search->pane(pane), left) == 0) continue;
    panes_[pane] = false;
    --tab.counts.shown;
  }
  tab.is_listed = left == 0 || tab.counts.shown > 0;
  return tab;
}

bool SessionMatch::is_favorite(const PaneNode& pane) const {
  return !favorites_.empty() && std::ranges::binary_search(favorites_, pane.row.pane_id);
}

}  // namespace corvel
