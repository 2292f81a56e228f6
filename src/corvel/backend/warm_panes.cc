/*
 * Holds hidden session panes from oldest to newest. An entry without a deadline counts towards the
 * limit of evict(); one with a deadline only lingers, until keep_house() finds its time past or
 * keep() takes the deadline away. Entries own their panes, so erasing one lets go of its pane.
 */
#include "corvel/backend/warm_panes.h"

#include <algorithm>
#include <utility>

namespace corvel {

std::deque<WarmPanes::WarmPane>::iterator WarmPanes::find(std::string_view pane_id) {
  return std::ranges::find_if(
      entries_, [&](const WarmPane& entry) { return entry.pane->pane_id() == pane_id; });
}

void WarmPanes::push(std::unique_ptr<SessionPane> pane) {
  // Goes before push_back(), since afterwards the new entry would match its own id.
  std::erase_if(entries_,
                [&](const WarmPane& entry) { return entry.pane->pane_id() == pane->pane_id(); });
  pane->hide();
  entries_.push_back({std::move(pane), {}});
}

void WarmPanes::linger(std::unique_ptr<SessionPane> pane, base::Instant until) {
  push(std::move(pane));
  entries_.back().until = until;
}

std::unique_ptr<SessionPane> WarmPanes::take(std::string_view pane_id) {
  auto found = find(pane_id);
  if (found == entries_.end()) return nullptr;
  std::unique_ptr<SessionPane> pane = std::move(found->pane);
  entries_.erase(found);
  pane->glass().take_changes();  // what happened unseen is no news
  // An ended pane has already left the deque and goes with the local pointer.
  return pane->end_text() ? nullptr : std::move(pane);
}

bool WarmPanes::keep(std::string_view pane_id) {
  auto found = find(pane_id);
  if (found == entries_.end()) return false;
  found->until.reset();
  return true;
}

void WarmPanes::evict(size_t limit, std::span<const std::string> wanted) {
  auto is_kept = [](const WarmPane& entry) { return !entry.until; };
  auto is_unwanted = [&](const WarmPane& entry) {
    return is_kept(entry) && std::ranges::find(wanted, entry.pane->pane_id()) == wanted.end();
  };
  // Lingering panes neither count nor leave here. With a limit of 2 and A, B, C kept from old to
  // new, A being wanted, B goes.
  while (static_cast<size_t>(std::ranges::count_if(entries_, is_kept)) > limit) {
    auto leaves = std::ranges::find_if(entries_, is_unwanted);
    // Where all kept ones are wanted, the oldest goes. The loop's condition ensures that there is
    // one, so erase() never gets end().
    if (leaves == entries_.end()) leaves = std::ranges::find_if(entries_, is_kept);
    entries_.erase(leaves);
  }
}

void WarmPanes::drop_unless(const std::function<bool(SessionPane&)>& is_good) {
  std::erase_if(entries_, [&](const WarmPane& entry) {
    return entry.pane->end_text() || !is_good(*entry.pane);
  });
}

void WarmPanes::keep_house(base::Instant now) {
  std::erase_if(entries_, [&](const WarmPane& entry) {
    return entry.pane->end_text() || (entry.until && *entry.until <= now);
  });
  for (const WarmPane& entry : entries_) entry.pane->save_traffic();
}

bool WarmPanes::has_lingering() const {
  return std::ranges::any_of(entries_,
                             [](const WarmPane& entry) { return entry.until.has_value(); });
}

}  // namespace corvel
