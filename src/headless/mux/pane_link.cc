/*
 * Packs typed bytes, reports, sizes and flow control into frames for one pane and writes them
 * through its PaneStream. Senders hold the input lock while they build and write a batch, so
 * batches can't mix. Typed input is also recorded in the ResendStore, and write_with_retry()
 * decides whether a failed write still counts as done. Reports skip both.
 */
#include "headless/mux/pane_link.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>
#include <utility>

#include "headless/mux/connection.h"

namespace headless {

namespace {

// In bytes. Longer input is split into numbered parts: 40000 bytes go as 16384, 16384 and 7232.
constexpr size_t longest_input = 16 << 10;

// Multiplies in 64 bits and caps at 65535, since a plain cast would wrap: 300 cells of 250 pixels
// make 75000, sent as 65535.
uint16_t pixels(uint16_t cells, uint32_t cell_size) {
  uint64_t size = uint64_t{cells} * cell_size;
  return static_cast<uint16_t>(std::min<uint64_t>(size, std::numeric_limits<uint16_t>::max()));
}

}  // namespace

base::Result<> PaneLink::send_input(std::string_view bytes) {
  if (bytes.empty()) return {};
  PaneStream::InputLock input = stream_->lock_input();
  uint32_t stream = stream_->lock_state()->stream;
  ResendStore& resend = *stream_->resend();
  uint64_t first = 0;
  while (!bytes.empty()) {
    std::string_view part = bytes.substr(0, longest_input);
    bytes.remove_prefix(part.size());
    uint64_t seq = next_input_seq();
    if (first == 0) first = seq;
    // Recorded before the write, so that the store already has the part if the write fails during
    // an upgrade.
    resend.record(stream_->pane_id(), seq, part, connection_->clock().now());
    append_frame(input.batch, stream, mux_proto::Input{seq, part});
  }
  auto written = write_with_retry(input);
  if (!written) resend.give_up(stream_->pane_id(), first);
  return written;
}

base::Result<> PaneLink::send_report(std::string_view bytes) {
  PaneStream::InputLock input = stream_->lock_input();
  append_frame(input.batch, stream_->lock_state()->stream,
               mux_proto::Input{next_input_seq(), bytes});
  return stream_->write_frames(input, input.batch);
}

// Writes once. A failure is returned as success while the connection is closed but not yet known
// to be lost, or lost within the pane's upgrade window. Otherwise the error gets the pane's name
// and keeps its kind and number.
base::Result<> PaneLink::write_with_retry(const PaneStream::InputLock& input) {
  auto written = stream_->write_frames(input, input.batch);
  if (written) return {};
  const std::string& pane = stream_->pane_id();
  if (!connection_->is_open()) {
    // The word that the brain is being replaced may still be unread.
    if (!connection_->is_lost()) return {};
    if (stream_->resend()->in_upgrade_window(pane, connection_->clock().now())) return {};
  }
  return base::fail(written.error().kind,
                    fmt::format("writing to pane {}: {}", pane, written.error().text),
                    written.error().number);
}

base::Result<> PaneLink::send(const mux_proto::Message& message) {
  PaneStream::InputLock input = stream_->lock_input();
  append_frame(input.batch, stream_->lock_state()->stream, message);
  return write_with_retry(input);
}

base::Result<> PaneLink::send_flow_ack() {
  return send(mux_proto::Pause{});
}

base::Result<> PaneLink::send_value(uint64_t have_offset) {
  return send(mux_proto::Resume{have_offset});
}

// ---- Size ----

void PaneLink::remember_size(const PaneSize& size) {
  std::lock_guard lock(size_lock_);
  wanted_size_ = size;
}

mux_proto::Resize PaneLink::resize(const PaneSize& size, bool claim) {
  remember_size(size);
  return {.gen = ++resize_gen_,
          .cols = size.cols,
          .rows = size.rows,
          .px_w = pixels(size.cols, size.cell_width),
          .px_h = pixels(size.rows, size.cell_height),
          .claim = claim};
}

base::Result<> PaneLink::send_resize(const PaneSize& size) {
  force_next_resize_ = false;
  return send(resize(size, true));
}

base::Result<> PaneLink::send_pending_resize() {
  std::optional<PaneSize> size;
  {
    std::lock_guard lock(size_lock_);
    size = wanted_size_;
  }
  if (!size) return {};
  // The exchange uses up the forced claim, so just one pending resize claims, even when two
  // threads get here together.
  return send(resize(*size, force_next_resize_.exchange(false)));
}

}  // namespace headless
