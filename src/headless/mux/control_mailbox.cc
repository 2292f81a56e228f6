/*
 * Holds the control frames a connection has yet to write and encodes them when a writer asks for a
 * batch. Credits merge by stream, pongs wait in arrival order, and one ping slot steps from queued
 * through writing to written. A writer calls take, sends the bytes, then hands the ping's number
 * to ping_written; the answer may arrive before or after that, and whichever comes second yields
 * the round trip. One mutex guards this state, and is_full and Ping::round_trip expect the caller
 * to hold it.
 */
#include "headless/mux/control_mailbox.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <bit>
#include <chrono>

#include "headless/mux/trace_log.h"
#include "mux_proto/frame.h"

namespace headless {

using base::Instant;

namespace {

constexpr size_t most_entries = 4096;
// Must not exceed longest_batch, because take subtracts the pongs it wrote from that number
// without a check.
constexpr size_t most_pongs = 64;
constexpr size_t most_pong_bytes = 64 << 20;
constexpr size_t longest_batch = 64;
constexpr size_t longest_batch_bytes = 64 << 10;

/// A ping's payload: its number, which only this side reads.
using PingPayload = std::array<char, sizeof(uint64_t)>;

}  // namespace

void RoundTrip::trace() const {
  auto microseconds = [](Instant::duration duration) {
    return std::chrono::duration_cast<std::chrono::microseconds>(duration).count();
  };
  trace_event("mux-transport-round-trip",
              fmt::format("local_queue_us={} exchange_lower_us={} exchange_upper_us={} (not "
                          "one-way; remote age unknown)",
                          microseconds(local_queue), microseconds(lower), microseconds(upper)));
}

bool ControlMailbox::is_full() const {
  // Pongs and credits share this limit; the ping has its own slot and doesn't count.
  return credits_.size() + pongs_.size() >= most_entries;
}

const char* ControlMailbox::add_credit(uint32_t stream, uint32_t bytes) {
  if (bytes == 0) return nullptr;
  std::lock_guard lock(lock_);
  // A stream that already has an entry can grow even when the mailbox is full, since merging needs
  // no new one.
  auto credit = std::ranges::find(credits_, stream, &Credit::stream);
  if (credit == credits_.end()) {
    if (is_full()) return "mux control mailbox is full";
    credits_.push_back({stream, bytes});
  } else if (__builtin_add_overflow(credit->bytes, bytes, &credit->bytes)) {
    // The builtin has already stored the wrapped sum, so the entry is wrong from here on and the
    // connection has to end.
    return "mux control CREDIT overflow";
  }
  return nullptr;
}

const char* ControlMailbox::add_pong(std::string_view payload) {
  if (payload.size() > mux_proto::longest_body)
    return "mux control PONG payload is over the wire limit";
  std::lock_guard lock(lock_);
  if (is_full()) return "mux control mailbox is full";
  if (pongs_.size() >= most_pongs) return "mux control PONG record limit exceeded";
  if (pong_bytes_ + payload.size() > most_pong_bytes) return "mux control PONG byte limit exceeded";
  pong_bytes_ += payload.size();
  pongs_.emplace_back(payload);
  return nullptr;
}

bool ControlMailbox::add_ping(Instant now, uint64_t signs_of_life) {
  std::lock_guard lock(lock_);
  // A changed count means that something came since the last ping, so a new one replaces it. A
  // late pong for the old one then no longer matches the number.
  if (ping_ && ping_->signs_before == signs_of_life) return false;
  ping_ = {.number = ++pings_, .signs_before = signs_of_life, .queued = now};
  return true;
}

std::optional<uint64_t> ControlMailbox::take_ping(std::string& out, Instant now,
                                                  uint64_t signs_of_life) {
  std::lock_guard lock(lock_);
  // The step check keeps a ping from being written twice. If something came while it was queued,
  // it stays unwritten until add_ping replaces it.
  if (!ping_ || ping_->step != Ping::Step::Queued || ping_->signs_before != signs_of_life)
    return {};
  ping_->step = Ping::Step::Writing;
  ping_->write_started = now;
  auto payload = std::bit_cast<PingPayload>(ping_->number);
  append_frame(out, mux_proto::connection_stream,
               mux_proto::Ping{{payload.data(), payload.size()}});
  return ping_->number;
}

ControlMailbox::Batch ControlMailbox::take(std::string& out, Instant now, uint64_t signs_of_life) {
  // This must come before the lock below, as take_ping locks the same non-recursive mutex.
  Batch batch{.ping = take_ping(out, now, signs_of_life)};
  std::lock_guard lock(lock_);
  size_t pongs = 0;
  size_t bytes = 0;
  for (; pongs < pongs_.size(); ++pongs) {
    bytes += mux_proto::header_size + pongs_[pongs].size();
    // The first pong goes out whatever its size, or one over the limit would block the queue
    // forever. Of 2000-byte pongs at most 32 fit, since 33 hold 66,000 bytes even without headers.
    if (pongs > 0 && bytes > longest_batch_bytes) break;
    append_frame(out, mux_proto::connection_stream, mux_proto::Pong{pongs_[pongs]});
    pong_bytes_ -= pongs_[pongs].size();
  }
  pongs_.erase(pongs_.begin(), pongs_.begin() + pongs);

  // Pongs and credits together make up at most 64 frames: after 32 pongs, up to 32 credits follow.
  size_t credits = std::min(credits_.size(), longest_batch - pongs);
  for (size_t i = 0; i < credits; ++i) {
    append_frame(out, credits_[i].stream, mux_proto::Credit{credits_[i].bytes});
  }
  credits_.erase(credits_.begin(), credits_.begin() + credits);

  batch.more = !pongs_.empty() || !credits_.empty();
  return batch;
}

std::optional<RoundTrip> ControlMailbox::Ping::round_trip() const {
  if (step != Step::Written || !answered) return {};
  // The ping left somewhere between the start and the end of the write. With a write from 0 s to 1
  // s and an answer at 3 s, the bounds are 2 s and 3 s. An answer that beats the end of the write
  // would make the lower one negative, hence the zero.
  return RoundTrip{write_started - queued,
                   std::max(*answered - write_finished, Instant::duration::zero()),
                   *answered - write_started};
}

std::optional<RoundTrip> ControlMailbox::ping_written(uint64_t ping, Instant now, Instant drained) {
  std::lock_guard lock(lock_);
  // A newer ping may have taken the slot during the write.
  if (!ping_ || ping_->number != ping) return {};
  ping_->step = Ping::Step::Written;
  ping_->write_finished = now;
  ping_->drained = drained;
  return ping_->round_trip();
}

std::optional<RoundTrip> ControlMailbox::pong_received(std::string_view payload, Instant now) {
  PingPayload number;
  if (payload.size() != number.size()) return {};
  std::ranges::copy(payload, number.begin());
  std::lock_guard lock(lock_);
  // A ping still in the writing step counts too, because its answer can overtake ping_written. A
  // repeated pong is ignored, so the first time stands.
  bool is_answer = ping_ && ping_->step != Ping::Step::Queued && !ping_->answered &&
                   ping_->number == std::bit_cast<uint64_t>(number);
  if (!is_answer) return {};
  ping_->answered = now;
  return ping_->round_trip();
}

std::optional<Instant> ControlMailbox::silent_since(Instant drained, uint64_t signs_of_life) const {
  std::lock_guard lock(lock_);
  if (!ping_ || ping_->signs_before != signs_of_life) return {};
  const bool is_written = ping_->step == Ping::Step::Written;
  // For a written ping the drain time stored with it counts, so data queued later doesn't move the
  // start of the silence. Before that, the caller's current estimate is used.
  return is_written ? std::max(ping_->write_finished, ping_->drained)
                    : std::max(ping_->queued, drained);
}

}  // namespace headless
