#include "parvex/processor.h"

#include <algorithm>
#include <utility>

namespace parvex {
namespace {

constexpr std::string_view begin_marker = "\x1b[?2026h";
constexpr std::string_view end_marker = "\x1b[?2026l";

constexpr auto longest_update = std::chrono::milliseconds(150);
constexpr size_t max_withheld = (2 << 20) - 2;
/// Memory that is kept from one update to the next.
constexpr size_t kept_update = 256 << 10;

}  // namespace

void Processor::feed(Handler& handler, std::string_view bytes) {
  while (!bytes.empty()) {
    if (sync_deadline_) {
      bytes.remove_prefix(withhold(handler, bytes));
      continue;
    }
    Performer performer(controls_, handler);
    bytes.remove_prefix(parser_.advance_until_terminated(performer, bytes));
    if (performer.sync_began) sync_deadline_ = now_() + longest_update;
  }
}

/// Keeps bytes until the update ends. Returns how many it took.
size_t Processor::withhold(Handler& handler, std::string_view bytes) {
  if (withheld_.size() + bytes.size() > max_withheld) {
    stop_sync(handler);
    return 0;
  }
  size_t known = withheld_.size();
  withheld_ += bytes;
  // A marker may have begun in what was there already.
  size_t at = known - std::min(known, end_marker.size() - 1);
  while ((at = withheld_.find('\x1b', at)) != std::string::npos) {
    std::string_view sequence = std::string_view(withheld_).substr(at, end_marker.size());
    if (sequence == begin_marker) {
      sync_deadline_ = now_() + longest_update;
    } else if (sequence == end_marker) {
      // What follows the marker isn't part of this update, and may begin the next one.
      size_t end = at + end_marker.size();
      withheld_.resize(end);
      replay(handler);
      return end - known;
    }
    ++at;
  }
  return bytes.size();
}

void Processor::stop_sync(Handler& handler) {
  if (!sync_deadline_) return;
  replay(handler);
  handler.unset_private_mode(PrivateMode::SyncUpdate);
}

void Processor::replay(Handler& handler) {
  Performer performer(controls_, handler);
  parser_.advance(performer, withheld_);
  if (withheld_.capacity() > kept_update) withheld_ = {};
  withheld_.clear();
  sync_deadline_.reset();
}

}  // namespace parvex
