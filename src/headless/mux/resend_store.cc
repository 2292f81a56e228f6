/*
 * Keeps typed input for each pane until it is confirmed, and decides what a reopened pane may type
 * again. Input enters through record() and leaves when it is acknowledged, refused, given up or
 * too old; what left without a confirmation is remembered by its highest number.
 * take_unacknowledged() returns the whole queue only after an upgrade, in time and without a gap;
 * otherwise it returns nothing, and a loss waits for take_loss(). One mutex guards all entries,
 * and the entries' own methods expect it to be held.
 */
#include "headless/mux/resend_store.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <utility>

namespace headless {

uint64_t next_input_seq() {
  using std::chrono::microseconds;
  // Initialized once, even if threads race here. A clock set before 1970 gives a negative count,
  // which would become a huge unsigned number, so it is raised to 0.
  static std::atomic<uint64_t> last = std::max<int64_t>(
      0,
      std::chrono::duration_cast<microseconds>(std::chrono::system_clock::now().time_since_epoch())
          .count());
  return ++last;
}

// ---- One pane ----

void ResendStore::ResendEntry::drop_oldest(size_t count) {
  for (size_t i = 0; i < count; ++i) {
    // The maximum is taken because records stand in the order they were added, which need not be
    // that of their numbers.
    dropped = std::max(dropped, queue[i].input.seq);
    bytes -= queue[i].input.bytes.size();
  }
  queue.erase(queue.begin(), queue.begin() + count);
}

template <class Condition>
void ResendStore::ResendEntry::remove_if(Condition condition) {
  std::erase_if(queue, [&](const Record& record) {
    if (!condition(record.input.seq)) return false;
    bytes -= record.input.bytes.size();
    return true;
  });
}

void ResendStore::ResendEntry::prune(base::Instant now) {
  auto is_old = [&](const Record& record) { return now - record.written >= lifetime; };
  // Only the old records at the front are counted, up to the first younger one. With writes at 0 s
  // and 3 s, one is dropped at 10 s and none at 9 s.
  drop_oldest(std::ranges::find_if_not(queue, is_old) - queue.begin());
}

void ResendStore::ResendEntry::add(Record record) {
  prune(record.written);
  bytes += record.input.bytes.size();
  queue.push_back(std::move(record));
  size_t too_many = 0;
  // Counts how many must go from the front until both limits hold. If 5 bytes are followed by a
  // piece of most_bytes, the sum is 5 too high, and dropping the first record is enough.
  for (size_t left = bytes; left > most_bytes || queue.size() - too_many > most_inputs;
       ++too_many) {
    left -= queue[too_many].input.bytes.size();
  }
  drop_oldest(too_many);
}

bool ResendStore::ResendEntry::in_time(base::Instant now) const {
  return upgrade_mark && now - *upgrade_mark < lifetime;
}

ResendStore::Unacknowledged ResendStore::ResendEntry::take(base::Instant now) {
  if (broken) {
    // Input that was given up doesn't count here, as the person knows of it. During an upgrade it
    // does count, because the rest would be typed without it.
    if (!queue.empty() || dropped != 0) return lose();
    *this = {.untold = untold};
    return {};
  }
  prune(now);
  if (!upgrade_mark) return {};
  reopened = true;
  bool misses_some = dropped != 0 || given_up != 0;
  if (queue.empty() && !misses_some) return {};
  bool whole = !misses_some && std::ranges::all_of(queue, &Record::repeatable);
  if (!whole || !in_time(now)) return lose();
  Unacknowledged all;
  // The inputs are copied and stay in the queue, so if the new connection breaks before they are
  // confirmed, the next opening gets them again.
  for (const Record& record : queue) all.inputs.push_back(record.input);
  std::ranges::stable_sort(all.inputs, {}, &PendingInput::seq);
  return all;
}

/// It may stand in two pieces.
bool ResendStore::ResendEntry::ends_paste() const {
  std::string typed;
  for (const Record& record : queue) typed += record.input.bytes;
  return typed.contains("\x1b[201~");
}

ResendStore::Unacknowledged ResendStore::ResendEntry::lose() {
  // Must be worked out before the entry is reset, which empties the queue. The order of the Loss
  // values matters below: a paste that is still untold isn't lowered to mere typing.
  const bool cuts_paste = gave_up_paste || ends_paste();
  *this = {.untold = std::max(untold, cuts_paste ? Loss::Paste : Loss::Typing)};
  return {.lost = true};
}

/// A quick brain shows the pane before whoever opened it has taken the input, so the
/// upgrade is over only after both.
void ResendStore::ResendEntry::end_upgrade() {
  if (reopened && back) upgrade_mark.reset();
}

// ---- All panes ----

/// Under the lock.
ResendStore::ResendEntry& ResendStore::entry(std::string_view pane) {
  auto found = entries_.find(pane);
  return found == entries_.end() ? entries_[std::string(pane)] : found->second;
}

void ResendStore::record(std::string_view pane, uint64_t seq, std::string_view bytes,
                         base::Instant now) {
  // Must come before the lock, since the other method takes the same mutex, which can't be locked
  // twice.
  if (bytes.size() > most_bytes) return record_unrepeatable(pane, seq, now);
  std::lock_guard lock(lock_);
  entry(pane).add({{seq, std::string(bytes)}, now});
}

void ResendStore::record_unrepeatable(std::string_view pane, uint64_t seq, base::Instant now) {
  std::lock_guard lock(lock_);
  entry(pane).add({{seq, {}}, now, false});
}

void ResendStore::give_up(std::string_view pane, uint64_t seq) {
  std::lock_guard lock(lock_);
  ResendEntry& of = entry(pane);
  // Looks for the paste's end while the records are still there; the next line may remove them.
  of.gave_up_paste |= of.ends_paste();
  of.remove_if([&](uint64_t other) { return other >= seq; });
  of.given_up = std::max(of.given_up, seq);
}

void ResendStore::acknowledge(std::string_view pane, uint64_t seq) {
  std::lock_guard lock(lock_);
  ResendEntry& of = entry(pane);
  // This is the highest missing number, so an ack that reaches it covers all the missing ones.
  // With 2 dropped, an ack for 1 changes nothing and one for 2 closes the gap.
  if (of.dropped <= seq) of.dropped = 0;
  if (of.given_up <= seq) {
    of.given_up = 0;
    of.gave_up_paste = false;
  }
  of.remove_if([&](uint64_t other) { return other <= seq; });
}

void ResendStore::forget(std::string_view pane, uint64_t seq) {
  std::lock_guard lock(lock_);
  entry(pane).remove_if([&](uint64_t other) { return other == seq; });
}

void ResendStore::mark_upgrade(std::string_view pane, base::Instant now) {
  std::lock_guard lock(lock_);
  ResendEntry& of = entry(pane);
  of.upgrade_mark = now;
  of.reopened = false;
  of.back = false;
}

void ResendStore::mark_broken(std::string_view pane) {
  std::lock_guard lock(lock_);
  ResendEntry& of = entry(pane);
  of.broken = !of.upgrade_mark;
}

void ResendStore::mark_closed_broken(base::Instant now) {
  // A connection is given up after some time without an answer, and the question comes first.
  constexpr auto longest_silence = 2 * lifetime;
  std::lock_guard lock(lock_);
  for (auto& [pane, of] : entries_) {
    if (of.broken || of.upgrade_mark || of.queue.empty()) continue;
    // With a lifetime of 10 s the limit is 20 s. If the last input is 5 s old, its fate is unknown
    // and the pane counts as broken; at 65 s it is taken to have arrived, and the entry is emptied
    // except for a loss not yet told.
    of.broken = now - of.queue.back().written < longest_silence;
    if (!of.broken) of = {.untold = of.untold};
  }
}

void ResendStore::clear_upgrade(std::string_view pane) {
  std::lock_guard lock(lock_);
  ResendEntry& of = entry(pane);
  of.back = true;
  of.end_upgrade();
}

ResendStore::Loss ResendStore::take_loss(std::string_view pane) {
  std::lock_guard lock(lock_);
  auto found = entries_.find(pane);
  if (found == entries_.end()) return Loss::None;
  // A broken entry is settled before the time is looked at, so an empty time will do. Only the
  // loss that this leaves in the entry is of interest.
  if (found->second.broken) (void)found->second.take({});
  return std::exchange(found->second.untold, Loss::None);
}

bool ResendStore::in_upgrade_window(std::string_view pane, base::Instant now) const {
  std::lock_guard lock(lock_);
  auto found = entries_.find(pane);
  return found != entries_.end() && found->second.in_time(now) && !found->second.reopened;
}

ResendStore::Unacknowledged ResendStore::take_unacknowledged(std::string_view pane,
                                                             base::Instant now) {
  std::lock_guard lock(lock_);
  ResendEntry& of = entry(pane);
  Unacknowledged taken = of.take(now);
  of.end_upgrade();
  return taken;
}

}  // namespace headless
