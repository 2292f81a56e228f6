// Requests to a brain that wait for their replies.
#pragma once
#include <atomic>
#include <chrono>
#include <cstdint>
#include <expected>
#include <mutex>
#include <string>
#include <unordered_map>
#include <variant>

#include "base/channel.h"
#include "base/json/value.h"
#include "mux_proto/control.h"

namespace headless {

/// Why a request has no result.
struct RequestError {
  /// The brain's own error.
  struct Remote {
    mux_proto::CtrlError error;
  };
  /// The reply makes no sense to the caller.
  struct Unreadable {
    std::string text;
  };
  struct NotAsked {
    std::string method;
    std::string text;
  };
  struct TimedOut {
    std::string method;
    std::chrono::milliseconds timeout;
  };
  /// The connection ended first.
  struct NotAnswered {
    std::string method;
    std::string text;
  };

  std::variant<Remote, Unreadable, NotAsked, TimedOut, NotAnswered> what;

  std::string text() const;
};

using RequestResult = std::expected<json::Value, RequestError>;

/// A request that was sent. The reply arrives once, or the channel closes.
struct PendingRequest {
  uint64_t id = 0;
  std::string method;
  std::chrono::milliseconds timeout{};
  base::Instant deadline;
  base::Receiver<mux_proto::Response> reply;
};

/// Who waits for which reply. Any thread may use it.
class PendingReplies {
 public:
  /// Registers a new request, with the next number.
  PendingRequest add(std::string_view method, std::chrono::milliseconds timeout);
  void forget(uint64_t id);
  /// Dropped when nobody waits for it any more.
  void deliver(mux_proto::Response response);
  /// Closes every channel, and that of each request added later.
  void end();

 private:
  std::mutex lock_;
  uint64_t last_id_ = 0;
  std::unordered_map<uint64_t, base::Sender<mux_proto::Response>> waiting_;
  bool ended_ = false;
};

}  // namespace headless
