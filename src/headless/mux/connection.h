// The client's end of one connection to a brain.
#pragma once
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <expected>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>
#include <vector>

#include "base/channel.h"
#include "base/json/value.h"
#include "base/result.h"
#include "base/thread.h"
#include "headless/mux/control_mailbox.h"
#include "headless/mux/glass_clock.h"
#include "headless/mux/link_pace.h"
#include "headless/mux/requests.h"
#include "headless/mux/sink_pool.h"
#include "headless/mux/stream_sink.h"
#include "headless/mux/transport.h"
#include "mux_proto/control.h"
#include "mux_proto/frame.h"
#include "mux_proto/hello.h"
#include "platform/os/clock.h"

namespace headless {

class FrameReader;

/// What a connection tells its owner, besides the replies to requests.
struct ConnectionEnded {
  std::string reason;
};
using ConnectionNotice = std::variant<mux_proto::Event, ConnectionEnded>;

/// Why there is no connection: no common version, or a text.
using ConnectError = std::variant<mux_proto::HelloVersionError, std::string>;
std::string hello_failure_text(const ConnectError& error);

/// When a silent link counts as down.
struct LivenessSettings {
  /// How a slow link is thought of: bytes a second, and how much of what was
  /// written may still be on its way.
  uint64_t link_rate = 65'536;
  uint64_t drain_cap = 2 << 20;
  std::chrono::milliseconds write_idle_ping{500};
  std::chrono::milliseconds read_idle_ping{5'000};
  std::chrono::milliseconds stall_limit{10'000};
};

struct ConnectOptions {
  LivenessSettings liveness;
  /// Begins the text that tells of a link that is down.
  std::string label = "Headless";
  std::chrono::milliseconds hello_timeout{5'000};
  const platform::Clock& clock = platform::system_clock();
};

/// Shared by the worker that opened it and by the panes that use it; any thread
/// may call anything here. It reads on a thread of its own, delivers each
/// stream's frames on four more, and writes on the caller's. Lost once and for
/// all when `is_lost()` turns true. Letting go of the last handle closes it.
class MuxConnection : public GlassClock::Sleeper,
                      public std::enable_shared_from_this<MuxConnection> {
  struct Private {};

 public:
  using Connected = std::expected<std::shared_ptr<MuxConnection>, ConnectError>;

  /// Says hello over an open transport and waits for the brain's. `notices` is
  /// never waited for: an owner that lets its channel fill up loses the
  /// connection, so give it room for a busy session.
  static Connected connect(std::shared_ptr<MuxTransport> transport,
                           const mux_proto::ClientHello& hello,
                           base::Sender<ConnectionNotice> notices, ConnectOptions options = {});
  MuxConnection(Private, std::shared_ptr<MuxTransport> transport, mux_proto::ServerHello hello,
                mux_proto::HelloAgreement agreement, ConnectOptions options);
  ~MuxConnection() override;

  const mux_proto::ServerHello& server_hello() const { return server_hello_; }
  const mux_proto::HelloAgreement& agreement() const { return agreement_; }
  /// The brain fences pastes itself.
  bool promises_paste_fence() const;
  bool promises_close_checked() const;
  std::shared_ptr<AttachmentStore> side_handle() const { return transport_->side_handle(); }
  const platform::Clock& clock() const { return options_.clock; }

  // ---- The end ----

  /// True once the connection ended and its panes have heard of it.
  bool is_lost() const { return lost_; }
  /// Can still be written to. Its panes hear of the end a moment later.
  bool is_open() const { return !closing_; }
  /// Why it is no longer open.
  std::string failure_text() const;
  /// Ends the connection for a reason. The first reason stays, and is returned.
  std::string mark_lost(std::string reason);
  /// Ends it without one.
  void shut_down();
  /// Waits until the connection is lost; false when that takes longer.
  bool wait_lost(std::chrono::milliseconds patience) const;
  /// The brain has announced that a newer one takes over its panes.
  bool is_upgrading() const { return upgrading_; }

  // ---- Requests ----

  /// Waits for the reply, at most for `timeout`.
  RequestResult request(std::string_view method, json::Value params,
                        std::chrono::milliseconds timeout);
  /// The same with the error as its text.
  std::expected<json::Value, std::string> request_text_error(std::string_view method,
                                                             json::Value params,
                                                             std::chrono::milliseconds timeout);
  /// Doesn't wait. Whoever gives up on the reply calls forget_request().
  std::expected<PendingRequest, RequestError> start_request(std::string_view method,
                                                            json::Value params,
                                                            std::chrono::milliseconds timeout);
  void forget_request(uint64_t id) { requests_.forget(id); }

  // ---- Streams ----

  /// A number for a new pane stream.
  uint32_t next_stream() { return next_stream_++; }
  /// From now on the sink gets the frames of that stream. On a connection that
  /// ended it is closed at once.
  void subscribe(uint32_t stream, std::shared_ptr<StreamSink> sink);
  void unsubscribe(uint32_t stream);

  /// Writes a batch of whole frames. Nobody else's frames come in between, except
  /// credit and pings. Waits while the link is full.
  base::Result<> write_frames(std::string_view batch);

  /// Allows the brain to send so many more bytes of output.
  void queue_credit(uint32_t stream, uint32_t bytes);

  struct LastInput {
    uint32_t stream = 0;  // 0: none yet
    base::Instant written;
  };
  /// Which pane was typed into last, so that other panes' credit can wait.
  void note_input_written(uint32_t stream);
  LastInput last_input() const { return {last_input_stream_, last_input_written_}; }

  // ---- Liveness ----

  /// Pings a silent brain, and ends the connection when the answer is overdue. Gives
  /// how long nobody needs to look again, unless something is written. Never waits for
  /// the link.
  base::Instant::duration check_liveness();
  /// The glass clock has it look when the next limit can have passed.
  void wake_up() override;

 private:
  using Weak = std::weak_ptr<MuxConnection>;
  using Signal = base::Receiver<std::monostate>;

  // Bodies of the threads. They hold the connection only while they work for it,
  // so that the destructor never waits for more than the end of a read.
  static void read(const Weak& connection, FrameReader reader);
  static void write_control(const Weak& connection, const Signal& wake);

  void note_life();
  // What the reader does with a frame. Each gives the reason for the end, if it is one.
  using Arrival = base::Result<std::optional<mux_proto::Frame>>;
  std::optional<std::string> handle_arrival(const Arrival& frame);
  std::optional<std::string> handle(const mux_proto::Frame& frame);
  std::optional<std::string> handle_connection(const mux_proto::Message& message);
  std::optional<std::string> handle_control(const mux_proto::Message& message);
  bool tell_owner(ConnectionNotice notice);
  void route(const mux_proto::Frame& frame);
  /// Tells everybody who waits.
  void end(std::string reason);

  base::Result<> require_open() const;
  // Under the writer lock.
  base::Result<> flush_control();
  base::Result<> write_mailbox();
  base::Result<> write_control_batch(std::optional<uint64_t> ping);
  base::Result<> write(std::string_view bytes);
  /// What is written next calls for an answer. False where one is awaited already.
  bool note_question();

  base::Instant next_ping() const;
  void ping(base::Instant now);
  base::Instant::duration give_up(const char* what);
  void look_in(base::Instant::duration rest);

  void wake_control_writer();
  /// After something was put in the mailbox, or was refused for a reason.
  void mailbox_changed(const char* refusal);

  const std::shared_ptr<MuxTransport> transport_;
  const mux_proto::ServerHello server_hello_;
  const mux_proto::HelloAgreement agreement_;
  const ConnectOptions options_;

  // The end.
  std::atomic<bool> closing_ = false;
  std::atomic<bool> lost_ = false;
  std::atomic<bool> upgrading_ = false;
  mutable std::mutex end_lock_;
  mutable std::condition_variable ended_;
  std::optional<std::string> cause_;

  PendingReplies requests_;

  // Reading.
  base::Sender<ConnectionNotice> notices_;  // the reader's
  std::atomic<uint64_t> signs_of_life_ = 0;
  std::atomic<base::Instant> last_life_;
  std::shared_ptr<SinkPool> sinks_;
  std::mutex streams_lock_;
  std::unordered_map<uint32_t, std::shared_ptr<SinkEntry>> streams_;
  bool streams_ended_ = false;
  std::atomic<uint32_t> next_stream_ = mux_proto::first_pane_stream;

  // Writing.
  std::mutex writer_lock_;
  std::string control_batch_;  // under the writer lock
  LinkPace pace_;
  ControlMailbox mailbox_;
  std::atomic<bool> control_pending_ = false;
  base::Sender<std::monostate> control_wake_;
  /// When the first question left that nothing has followed yet; the epoch for none.
  std::atomic<base::Instant> unanswered_since_;
  std::atomic<base::Instant> next_look_;
  std::atomic<uint32_t> last_input_stream_ = 0;
  std::atomic<base::Instant> last_input_written_;

  std::vector<base::Thread> threads_;
};

}  // namespace headless
