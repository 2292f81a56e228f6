// The way to write to a pane: typed bytes, its size, and when its output pauses.
#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "headless/mux/pane_stream.h"

namespace headless {

struct PaneSize {
  uint32_t cell_width = 0;  // in pixels; 0 when it isn't known
  uint32_t cell_height = 0;
  uint16_t cols = 80;
  uint16_t rows = 24;
  friend bool operator==(const PaneSize&, const PaneSize&) = default;
};

/// Shared by whoever writes to the pane, on any thread. While the brain makes way
/// for a newer one, typed input counts as written: it is kept, and typed when the
/// pane is opened again. So does what a connection no longer takes before its panes
/// have heard why it ended: if it just broke, the ResendStore tells of the loss.
/// Otherwise an error means that it was not typed.
class PaneLink {
 public:
  PaneLink(std::shared_ptr<MuxConnection> connection, std::shared_ptr<PaneStream> stream)
      : connection_(std::move(connection)), stream_(std::move(stream)) {}

  const std::shared_ptr<PaneStream>& stream() const { return stream_; }

  /// Types bytes, however many.
  base::Result<> send_input(std::string_view bytes);

  /// Tells the pane's program where the pointer or the focus is. Nobody misses it when it is lost.
  base::Result<> send_report(std::string_view bytes);

  /// Claims a size for the pane.
  base::Result<> send_resize(const PaneSize& size);
  /// Sends the size that was remembered, if any. It is claimed after force_next_resize().
  base::Result<> send_pending_resize();
  void remember_size(const PaneSize& size);
  void force_next_resize() { force_next_resize_ = true; }
  /// The message alone, with the next generation, for a batch of the caller's.
  mux_proto::Resize resize(const PaneSize& size, bool claim);

  /// Pauses the output of a pane in the background that has sent much.
  base::Result<> send_flow_ack();
  /// Resumes it, from the offset up to which this side has it.
  base::Result<> send_value(uint64_t have_offset);

 private:
  base::Result<> send(const mux_proto::Message& message);
  base::Result<> write_with_retry(const PaneStream::InputLock& input);

  // Keeps the connection alive for as long as somebody can write to the pane.
  const std::shared_ptr<MuxConnection> connection_;
  const std::shared_ptr<PaneStream> stream_;
  std::atomic<uint32_t> resize_gen_ = 0;
  std::atomic<bool> force_next_resize_ = false;
  std::mutex size_lock_;
  std::optional<PaneSize> wanted_size_;
};

}  // namespace headless
