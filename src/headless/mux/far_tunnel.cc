/*
 * Joins a mux connection to the thread that carries its bytes, by one bounded queue of chunks for
 * each direction. open_far_tunnel makes the queues and gives the transport and the carrier
 * opposite ends. Both share a state with the closed flag and the first failure reason, and a wake
 * channel tells the carrier about new chunks or a close.
 */
#include "headless/mux/far_tunnel.h"

#include <algorithm>
#include <chrono>

namespace headless {

using base::ChannelStatus;

namespace {

constexpr size_t most_chunks = 256;
// With 256 chunks in the queue, up to 256 MiB of written bytes can wait for the carrier.
constexpr size_t longest_chunk = 1 << 20;
/// How often a writer that waits for room looks whether the tunnel is closed.
constexpr std::chrono::milliseconds send_patience{50};

class FarTunnelTransport : public MuxTransport {
 public:
  FarTunnelTransport(std::shared_ptr<FarTunnelState> state, base::Receiver<std::string> in,
                     base::Sender<std::string> out, base::Sender<std::monostate> waker,
                     std::shared_ptr<AttachmentStore> side)
      : state_(std::move(state)),
        in_(std::move(in)),
        out_(std::move(out)),
        waker_(std::move(waker)),
        side_(std::move(side)) {}
  ~FarTunnelTransport() override { close(); }

  std::shared_ptr<AttachmentStore> side_handle() override { return side_; }

  base::Result<size_t> read(std::span<char> buffer) override {
    // A loop, so that an empty chunk is skipped rather than returned as a read of zero bytes. The
    // closed flag isn't looked at here: a waiting read ends when recv gives nothing.
    while (taken_ == chunk_.size()) {
      auto next = in_.recv();
      if (!next) {
        return base::fail(base::ErrorKind::ConnectionAborted,
                          state_->reason().value_or("far mux tunnel closed"));
      }
      chunk_ = *std::move(next);
      taken_ = 0;
    }
    // What doesn't fit stays for later calls: a chunk of 10 bytes read into a buffer of 4 gives 4,
    // 4 and 2.
    size_t count = chunk_.copy(buffer.data(), buffer.size(), taken_);
    taken_ += count;
    return count;
  }

  base::Result<> write_all(std::string_view bytes) override {
    while (!bytes.empty()) {
      std::string chunk(bytes.substr(0, longest_chunk));
      bytes.remove_prefix(chunk.size());
      // Starts as timed out to enter the loop; on a closed tunnel nothing is sent and the write
      // fails.
      ChannelStatus status = ChannelStatus::TimedOut;
      while (status == ChannelStatus::TimedOut && !state_->is_closed()) {
        // A retry passes the same chunk again, so this counts on send_until leaving it in place on
        // a timeout.
        status = out_.send_until(std::move(chunk), base::Instant::clock::now() + send_patience);
      }
      // Earlier chunks of the same call may already be queued by now.
      if (status != ChannelStatus::Done) {
        return base::fail(base::ErrorKind::BrokenPipe, "far mux tunnel closed");
      }
      // Comes after the send, so that the woken carrier finds the chunk. If the channel is full, a
      // token is already waiting and this one can be dropped.
      waker_.try_send({});
    }
    return {};
  }

  void close() override {
    state_->close();
    waker_.try_send({});
  }

 private:
  const std::shared_ptr<FarTunnelState> state_;
  const base::Receiver<std::string> in_;
  const base::Sender<std::string> out_;
  const base::Sender<std::monostate> waker_;
  const std::shared_ptr<AttachmentStore> side_;
  // What the reader has not taken yet.
  std::string chunk_;
  // Stays at or below the size of chunk_; equal means that the next read needs a new chunk. No
  // lock guards the two, so reads must not overlap.
  size_t taken_ = 0;
};

}  // namespace

void FarTunnelState::fail(std::string reason) {
  {
    // The reason is set before the flag, so whoever sees a failed tunnel closed also finds the
    // reason.
    std::lock_guard lock(lock_);
    if (!reason_) reason_ = std::move(reason);
  }
  close();
}

std::optional<std::string> FarTunnelState::reason() const {
  std::lock_guard lock(lock_);
  return reason_;
}

std::pair<std::shared_ptr<MuxTransport>, FarTunnelCarrier> open_far_tunnel(
    std::shared_ptr<AttachmentStore> side) {
  auto state = std::make_shared<FarTunnelState>();
  auto [to_mux, in] = base::channel<std::string>(most_chunks);
  auto [out, from_mux] = base::channel<std::string>(most_chunks);
  // One token can stand for several events, so the carrier has to look for all waiting work when
  // it wakes.
  auto [waker, wake] = base::channel<std::monostate>(1);
  auto transport = std::make_shared<FarTunnelTransport>(state, std::move(in), std::move(out),
                                                        std::move(waker), std::move(side));
  return {std::move(transport),
          FarTunnelCarrier{state, std::move(to_mux), std::move(from_mux), std::move(wake)}};
}

}  // namespace headless
