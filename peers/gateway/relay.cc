#include "peers/gateway/relay.h"

#include <poll.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <string>
#include <vector>

#include "mux_proto/frame.h"

namespace gateway {

using platform::WebSocket;

namespace {

constexpr size_t read_size = 256 << 10;
/// A client that takes less leaves the rest with the brain.
constexpr size_t most_unsent = 1 << 20;
constexpr std::chrono::seconds farewell_time{1};

class Relay {
 public:
  Relay(WebSocket& client, const platform::Socket& brain, const platform::Wake& stop,
        std::atomic<base::Instant>& last_input)
      : client_(client), brain_(brain), stop_(stop), last_input_(last_input), buffer_(read_size) {}

  void run() {
    while (to_brain() && to_client() && wait()) continue;
  }

 private:
  // False at the end of either side.
  bool to_brain();
  bool to_client();
  bool wait();

  WebSocket& client_;
  const platform::Socket& brain_;
  const platform::Wake& stop_;
  std::atomic<base::Instant>& last_input_;
  InputWatch watch_;
  std::vector<char> buffer_;
  /// What the brain hasn't taken yet, from `taken_` on.
  std::string typed_;
  size_t taken_ = 0;
  /// Whether the last look at either side left more there.
  bool has_more_ = false;
};

bool is_blocked(const base::Error& error) {
  return error.kind == base::ErrorKind::WouldBlock;
}

bool Relay::to_brain() {
  has_more_ = false;
  if (taken_ == typed_.size()) {
    auto message = client_.read();
    if (!message || (*message && (*message)->kind != WebSocket::Binary)) return false;
    if (!*message) return true;
    typed_ = std::move((*message)->bytes);
    if (watch_.sees_input(typed_)) last_input_ = base::Instant::clock::now();
    taken_ = 0;
  }
  while (taken_ < typed_.size()) {
    auto count = brain_.write(std::string_view(typed_).substr(taken_));
    if (!count && is_blocked(count.error())) return true;
    // A brain that takes no more may have said why: that is still to be read.
    taken_ = count ? taken_ + *count : typed_.size();
  }
  has_more_ = true;  // the next message may have come along with this one
  return true;
}

bool Relay::to_client() {
  if (client_.unsent() < most_unsent) {
    auto count = brain_.read(buffer_);
    if (!count && !is_blocked(count.error())) return false;
    if (count && *count == 0) return false;
    if (count) {
      if (!client_.write(WebSocket::Binary, {buffer_.data(), *count})) return false;
      has_more_ = true;
    }
  }
  return client_.flush().has_value();
}

bool Relay::wait() {
  const bool is_typing = taken_ < typed_.size();
  const bool has_room = client_.unsent() < most_unsent;
  // An end that nobody can look at yet would wake us again and again.
  auto entry = [](const platform::Descriptor& descriptor, bool reads, bool writes) {
    auto events = static_cast<short>((reads ? POLLIN : 0) | (writes ? POLLOUT : 0));
    return pollfd{events ? descriptor.number() : -1, events, 0};
  };
  std::array<pollfd, 3> waiting{
      entry(client_.socket().descriptor(), !is_typing, client_.unsent() > 0),
      entry(brain_.descriptor(), has_room, is_typing),
      entry(stop_.descriptor(), true, false),
  };
  poll(waiting.data(), waiting.size(), has_more_ ? 0 : -1);
  return waiting[2].revents == 0;
}

}  // namespace

bool InputWatch::sees_input(std::string_view bytes) {
  constexpr uint8_t request = mux_proto::kind_of<mux_proto::Control>();
  bool has_input = false;
  while (!bytes.empty()) {
    if (body_left_ == 0) {
      const std::string_view part = bytes.substr(0, mux_proto::header_size - header_.size());
      header_ += part;
      bytes.remove_prefix(part.size());
      const auto frame = mux_proto::read_header(header_);
      if (!frame) break;
      header_.clear();
      body_left_ = frame->length;
      is_input_ = frame->kind == mux_proto::kind_of<mux_proto::Input>() ||
                  frame->kind == mux_proto::kind_of<mux_proto::Text>() ||
                  (frame->kind == request && has_asked_);
      has_asked_ |= frame->kind == request;
    } else {
      const size_t count = std::min(body_left_, bytes.size());
      bytes.remove_prefix(count);
      body_left_ -= count;
    }
    has_input |= is_input_;
  }
  return has_input;
}

void relay(WebSocket client, const platform::Socket& brain, const platform::Wake& stop,
           std::atomic<base::Instant>& last_input) {
  if (!brain.set_blocking(false)) return;
  Relay(client, brain, stop, last_input).run();
  brain.shut_down();
  client.finish({base::Instant::clock::now() + farewell_time, &stop});
}

}  // namespace gateway
