/*
 * Keeps pauses as keys of source, brain instance and id in two ordered sets, one for spaces and
 * one for tabs. A lookup finds a tab by its own key or by the key of its space, so resuming one
 * tab of a paused space means swapping the space's key for keys of the other tabs. Adding goes
 * through `insert`, and the changing methods compare or count to tell whether anything is
 * different.
 */
#include "corvel/settings/paused_tabs.h"

#include <algorithm>
#include <utility>

#include "base/trim.h"

namespace corvel {
namespace {

template <class Key>
Key key_of(std::string_view source, std::string_view instance, std::string_view id) {
  return {std::string(source), std::string(instance), std::string(id)};
}

/// Takes no blank part: with that the file would be refused when it is read again.
template <class Key>
bool insert(std::set<Key>& keys, std::string_view source, std::string_view instance,
            std::string_view id) {
  if (base::is_blank(source) || base::is_blank(instance) || base::is_blank(id)) return false;
  // A key that is already there gives false, so pausing the same tab twice counts as one change.
  return keys.insert(key_of<Key>(source, instance, id)).second;
}

// The lambda copies the views, not their text, so it may be used only while the caller's strings
// live.
auto belongs_to(std::string_view source, std::string_view instance) {
  return [=](const auto& key) { return key.source == source && key.instance_uuid == instance; };
}

template <class Key>
std::set<std::string> ids_for(const std::set<Key>& keys, std::string_view source,
                              std::string_view instance) {
  std::set<std::string> ids;
  for (const Key& key : keys) {
    if (belongs_to(source, instance)(key)) ids.insert(key.id);
  }
  return ids;
}

// Touches the keys of this source and brain alone. Blank ids drop out in `insert`: from {"s1", ""}
// only s1 is kept.
template <class Key>
void replace(std::set<Key>& keys, std::string_view source, std::string_view instance,
             const std::set<std::string>& ids) {
  std::erase_if(keys, belongs_to(source, instance));
  for (const std::string& id : ids) insert(keys, source, instance, id);
}

/// Removes the keys of a source that belong to another brain, or aren't `present` in this one.
template <class Key>
size_t erase_absent(std::set<Key>& keys, std::string_view source, std::string_view instance,
                    const std::set<std::string_view>& present) {
  // With source `local` and instance `u`, a key of `local` and `old` goes even if its id is in
  // `present`, since ids count only within their brain. Keys of other sources stay.
  return std::erase_if(keys, [&](const Key& key) {
    return key.source == source && (key.instance_uuid != instance || !present.contains(key.id));
  });
}

}  // namespace

bool PausedRegistry::find_tab(std::string_view source, std::string_view instance,
                              std::string_view space, std::string_view tab) const {
  if (empty()) return false;
  // An empty tab or space means the caller has none to ask about, so that half is skipped.
  return (!tab.empty() && tabs.contains(key_of<PausedTabKey>(source, instance, tab))) ||
         (!space.empty() && spaces.contains(key_of<PausedSpaceKey>(source, instance, space)));
}

bool PausedRegistry::find_pane_tab(std::string_view source, const PanePlace& pane) const {
  return find_tab(source, pane.instance_uuid, pane.space_id, pane.tab());
}

size_t PausedRegistry::count_for(std::string_view source, std::string_view instance) const {
  auto count = [&](const auto& keys) {
    return static_cast<size_t>(std::ranges::count_if(keys, belongs_to(source, instance)));
  };
  return count(spaces) + count(tabs);
}

size_t PausedRegistry::count_paused_tabs(std::string_view source,
                                         std::span<const PanePlace> panes) const {
  // The views point into `panes` and last for this call only. Two panes of one tab make one entry;
  // the instance is part of it because two brains may use the same tab id.
  std::set<std::pair<std::string_view, std::string_view>> paused;
  for (const PanePlace& pane : panes) {
    if (find_pane_tab(source, pane)) paused.emplace(pane.instance_uuid, pane.tab());
  }
  return paused.size();
}

std::set<std::string> PausedRegistry::tab_ids_for(std::string_view source,
                                                  std::string_view instance) const {
  return ids_for(tabs, source, instance);
}

std::set<std::string> PausedRegistry::space_ids_for(std::string_view source,
                                                    std::string_view instance) const {
  return ids_for(spaces, source, instance);
}

bool PausedRegistry::clear() {
  bool had_any = !empty();
  *this = {};
  return had_any;
}

bool PausedRegistry::pause_tab(std::string_view source, std::string_view instance,
                               std::string_view tab) {
  return insert(tabs, source, instance, tab);
}

bool PausedRegistry::resume_tab(std::string_view source, std::string_view instance,
                                std::string_view space, std::string_view tab,
                                std::span<const PanePlace> panes) {
  // The tab can be paused by itself and with its space at once. Both keys have to go, or it would
  // still be found as paused.
  bool was_paused = tabs.erase(key_of<PausedTabKey>(source, instance, tab)) > 0;
  if (spaces.erase(key_of<PausedSpaceKey>(source, instance, space)) == 0) return was_paused;
  // With the space's key gone, its other tabs need keys of their own: resuming t1 in a space with
  // t1 and t2 adds t2. Tabs that `panes` doesn't list are no longer paused. Only space ids are
  // compared here, so `panes` has to be from this brain.
  for (const PanePlace& pane : panes) {
    if (pane.space_id == space && pane.tab() != tab) pause_tab(source, instance, pane.tab());
  }
  return true;
}

bool PausedRegistry::replace_for(std::string_view source, std::string_view instance,
                                 const std::set<std::string>& tab_ids,
                                 const std::set<std::string>& space_ids) {
  // Removing and adding the same ids again is no change, so the result comes from comparing the
  // whole value before and after.
  PausedRegistry before = *this;
  replace(tabs, source, instance, tab_ids);
  replace(spaces, source, instance, space_ids);
  return *this != before;
}

bool PausedRegistry::reconcile(std::string_view source, std::string_view instance,
                               std::span<const PanePlace> panes) {
  // A blank instance would match no stored key, and `erase_absent` would then drop everything of
  // the source.
  if (empty() || base::is_blank(source) || base::is_blank(instance)) return false;
  std::set<std::string_view> present_tabs, present_spaces;
  for (const PanePlace& pane : panes) {
    present_tabs.insert(pane.tab());
    present_spaces.insert(pane.space_id);
  }
  // Empty only when `panes` is. That is taken as nothing known yet; going on would forget every
  // pause of the source.
  if (present_tabs.empty()) return false;
  // The sum runs both removals. With `||` the spaces would be left alone as soon as a tab was
  // removed.
  return erase_absent(tabs, source, instance, present_tabs) +
             erase_absent(spaces, source, instance, present_spaces) >
         0;
}

bool PausedRegistry::forget_source(std::string_view source) {
  // The slash ends the name: forgetting `far_ssh:r1` takes `fleet:far_ssh:r1/x` but not
  // `fleet:far_ssh:r10/x`.
  std::string places = "fleet:" + std::string(source) + "/";
  auto is_behind = [&](const auto& key) {
    return key.source == source || key.source.starts_with(places);
  };
  return std::erase_if(spaces, is_behind) + std::erase_if(tabs, is_behind) > 0;
}

}  // namespace corvel
