// One client's stream of a pane: what the client has got of the pane's output, and how
// much more it takes.
#pragma once
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "base/channel.h"  // base::Instant
#include "mux_proto/frame.h"

namespace brain {

class Outbox;
class Pane;

class Attachment {
 public:
  /// The client gets the screen at once: it can't type before.
  Attachment(std::shared_ptr<Pane> pane, Outbox& outbox, uint32_t stream, uint64_t client,
             int history, base::Instant now);
  ~Attachment();
  Attachment(const Attachment&) = delete;

  // ---- From the client ----

  void take(const mux_proto::Input& input, base::Instant now);
  void take(const mux_proto::Text& text, base::Instant now);
  void take(const mux_proto::Resize& resize, base::Instant);
  void take(const mux_proto::Credit& credit, base::Instant);
  void take(const mux_proto::Pause&, base::Instant) { paused_ = true; }
  void take(const mux_proto::Resume& resume, base::Instant now);
  void take(const mux_proto::Refresh&, base::Instant);

  // ---- To the client ----

  /// Sends a little of what the client lacks. False when there is nothing to send now.
  bool send_some(base::Instant now);
  /// The stream has ended, and the client knows.
  bool is_over() const { return over_; }

  // ---- From the pane ----

  void input_typed(uint64_t seq, uint64_t offset, base::Instant now);
  void input_dropped(uint64_t seq, uint32_t limit, std::string_view reason);
  void resized();

  /// The pane should write no more before then, because this client would miss some of it. The
  /// past when it need not wait.
  base::Instant waits_until() const;
  /// When to call send_some() at the latest; none where nothing is due.
  std::optional<base::Instant> due() const;

 private:
  void send(const mux_proto::Message& message);
  void send_screen();
  void send_acks();

  const std::shared_ptr<Pane> pane_;
  Outbox& outbox_;
  const uint32_t stream_;
  const uint64_t client_;
  const int history_;

  uint64_t credit_ = 1 << 20;
  bool paused_ = false;
  bool wants_screen_ = true;
  bool over_ = false;
  uint64_t sent_ = 0;  // place in the pane's output
  base::Instant last_sent_;

  // They confirm what was typed, a moment later: together with the echo the client wakes once.
  std::vector<mux_proto::InputAck> acks_;
  base::Instant first_ack_;
  uint64_t typed_ = 0;

  uint32_t resize_gen_ = 0;
  std::deque<mux_proto::Resized> resizes_;  // that the client hasn't heard of
};

}  // namespace brain
