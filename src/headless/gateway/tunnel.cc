#include "headless/gateway/tunnel.h"

#include <fmt/format.h>

#include <chrono>
#include <deque>
#include <optional>
#include <string>
#include <utility>

#include "base/thread.h"
#include "headless/gateway/stall_watch.h"

namespace headless {

using base::ChannelStatus;
using base::ErrorKind;
using base::Instant;
using platform::Wake;
using platform::WebSocket;

namespace {

constexpr size_t longest_message = 16 << 20;
/// The queue to the connection holds a number of pieces, so that none may be huge.
constexpr size_t longest_piece = 64 << 10;
/// How soon a full queue is tried again.
constexpr std::chrono::milliseconds room_patience{10};
/// Neither direction keeps the other waiting for more messages or bytes than that.
constexpr int burst = 64;
constexpr size_t most_at_once = 1 << 20;

std::string reason_of(const base::Error& error) {
  if (error.kind == ErrorKind::NotConnected) return "the far deck's gateway closed the tunnel";
  bool has_gone = error.kind == ErrorKind::UnexpectedEnd;
  return fmt::format("the far deck's tunnel was cut: {}",
                     has_gone ? "the far side went without closing it" : error.text);
}

/// What the link's thread does.
class TunnelEnd {
 public:
  TunnelEnd(WebSocket socket, FarTunnelCarrier carrier, Wake news, std::chrono::seconds stall_limit)
      : socket_(std::move(socket)),
        carrier_(std::move(carrier)),
        news_(std::make_shared<Wake>(std::move(news))),
        stall_limit_(stall_limit) {
    socket_.limit_messages(longest_message);
    carrier_.wake.set_waker([news = news_] { news->set(); });
  }
  ~TunnelEnd() { socket_.close(); }

  void run() {
    while (!is_closed()) {
      news_->take();
      (void)carrier_.wake.try_recv();  // makes room for the next token
      bool has_received = receive();
      bool has_sent = send();
      if (!has_received && !has_sent && !is_closed()) wait();
    }
  }

 private:
  // Both tell whether there may be more to do at once.
  bool receive();
  bool send();
  void wait();

  bool hand_on();
  void keep(std::string bytes);
  bool is_closed() const { return carrier_.state->is_closed(); }
  void fail(std::string reason) { carrier_.state->fail(std::move(reason)); }
  std::string took_nothing() const;

  WebSocket socket_;
  FarTunnelCarrier carrier_;
  /// Set when the connection has something to send or closes, perhaps while this thread ends.
  const std::shared_ptr<Wake> news_;
  /// The first answers are short and come close together, so each gets a sign.
  int greeting_answers_ = 4;
  /// What the connection has not been given yet.
  std::deque<std::string> received_;
  /// Why nothing can be sent any more. What the gateway said before is still read.
  std::optional<std::string> write_failure_;
  const std::chrono::seconds stall_limit_;
  StallWatch stall_{stall_limit_};
};

bool TunnelEnd::receive() {
  if (!hand_on()) return false;
  size_t size = 0;
  for (int count = 0; count < burst && size < most_at_once; ++count) {
    auto message = socket_.read();
    if (!message) {
      // The connection gets all that came before; until then the next read tells the same.
      if (hand_on()) fail(reason_of(message.error()));
      return false;
    }
    if (!*message) {
      // An error is told by the next write.
      if (count > 0 && greeting_answers_ > 0) {
        --greeting_answers_;
        (void)socket_.write_sign();
      }
      return hand_on() && count > 0;
    }
    if ((*message)->kind == WebSocket::Text) {
      fail("the far deck's gateway said something that is no tunnel frame");
      return false;
    }
    size += (*message)->bytes.size();
    keep(std::move((*message)->bytes));
  }
  return hand_on();
}

/// Many short messages become one piece, and a long one becomes several.
void TunnelEnd::keep(std::string bytes) {
  if (!received_.empty() && received_.back().size() + bytes.size() <= longest_piece) {
    received_.back() += bytes;
  } else if (bytes.size() <= longest_piece) {
    if (!bytes.empty()) received_.push_back(std::move(bytes));
  } else {
    for (size_t begin = 0; begin < bytes.size(); begin += longest_piece)
      received_.push_back(bytes.substr(begin, longest_piece));
  }
}

/// Hands on what the gateway has sent. False while something is left.
bool TunnelEnd::hand_on() {
  for (; !received_.empty(); received_.pop_front()) {
    ChannelStatus status = carrier_.to_mux.try_send(std::move(received_.front()));
    if (status == ChannelStatus::Closed) carrier_.state->close();
    if (status != ChannelStatus::Done) return false;
  }
  return true;
}

bool TunnelEnd::send() {
  if (write_failure_) return false;
  const bool was_waiting = socket_.unsent() > 0;
  bool has_sent = false;
  base::Result<> written;
  for (int count = 0; written && count < burst && socket_.unsent() < most_at_once; ++count) {
    auto chunk = carrier_.from_mux.try_recv();
    if (!chunk && chunk.error() == ChannelStatus::Closed) carrier_.state->close();
    if (!chunk) break;
    written = socket_.write(WebSocket::Binary, *chunk);
    has_sent = true;
  }
  const size_t before = socket_.unsent();
  if (written) written = socket_.flush();
  const Instant now = Instant::clock::now();
  stall_.note(before, socket_.unsent(), now);
  if (stall_.is_over(now)) fail(took_nothing());
  if (written) return has_sent;
  write_failure_ =
      was_waiting ? took_nothing() : "the far deck's tunnel was cut: its socket failed on a write";
  return true;  // its last words may have come meanwhile
}

std::string TunnelEnd::took_nothing() const {
  return fmt::format("the far deck's tunnel took nothing for {} s, or its socket failed on a write",
                     stall_limit_.count());
}

void TunnelEnd::wait() {
  if (!received_.empty()) {
    (void)wait_for(news_->descriptor(), platform::Want::Read,
                   Instant::clock::now() + room_patience);
    return;
  }
  if (write_failure_) return fail(*write_failure_);
  // The next turn finds out what happened.
  (void)socket_.await_change({stall_.deadline(), news_.get()});
}

}  // namespace

std::shared_ptr<MuxTransport> start_far_tunnel(WebSocket socket, std::chrono::seconds stall_limit,
                                               FarTunnelOptions options) {
  auto [transport, carrier] = open_far_tunnel(std::move(options));
  auto news = Wake::create();
  if (!news) {
    carrier.state->fail(news.error().text);
    return transport;
  }
  auto end = std::make_unique<TunnelEnd>(std::move(socket), std::move(carrier), *std::move(news),
                                         stall_limit);
  auto thread = base::Thread::start("ondrel-far-mux-ws", [end = std::move(end)] { end->run(); });
  if (thread) thread->detach();  // without one the connection finds that its other end is gone
  return transport;
}

}  // namespace headless
