// One connected client: its frames, and the streams that it opened.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/channel.h"  // base::Instant
#include "mux_proto/control.h"
#include "mux_proto/frame.h"
#include "mux_proto/hello.h"
#include "peers/brain/attachment.h"
#include "peers/brain/login.h"
#include "peers/brain/outbox.h"
#include "platform/os/socket.h"

namespace brain {

/// What clients need of the brain.
class Host {
 public:
  virtual ~Host() = default;
  virtual const mux_proto::ServerHello& hello() const = 0;
  virtual std::shared_ptr<Pane> find_pane(std::string_view id) const = 0;
  /// Answers now or later, with send().
  virtual void answer(class Client& client, mux_proto::Request request) = 0;
};

class Client {
 public:
  /// The number tells this connection from all others.
  Client(platform::Socket socket, uint64_t number, Host& host);

  const Login login;
  uint64_t number() const { return number_; }
  bool follows_session = false;

  void send(uint32_t stream, const mux_proto::Message& message) { outbox_.add(stream, message); }
  /// Whole frames.
  void send_frames(std::string_view frames) { outbox_.add_bytes(frames); }

  /// Takes no more from the client, and leaves when everything is sent. The text is for
  /// the person at the other end.
  void dismiss(std::string_view reason);
  /// Tells the client that a newer brain takes over, so that it comes back for its panes.
  void dismiss_for_upgrade();

  // ---- For the loop ----

  const platform::Descriptor& descriptor() const { return socket_.descriptor(); }
  /// Flags for poll().
  short wanted_events() const;
  void read(base::Instant now);
  /// Sends what there is, as far as the client takes it.
  void write(base::Instant now);
  /// The connection is of no more use.
  bool is_gone(base::Instant now) const;

 private:
  void take_frames(base::Instant now);
  void take(const mux_proto::Frame& frame, base::Instant now);
  void greet(std::string_view json);
  void take_control(std::string_view json);
  void open_pane(uint32_t stream, std::string_view json, base::Instant now);
  void take_for_pane(uint32_t stream, const mux_proto::Message& message, base::Instant now);
  void fill_outbox(base::Instant now);

  platform::Socket socket_;
  const uint64_t number_;
  Host& host_;

  std::string inbox_;
  Outbox outbox_;
  std::map<uint32_t, std::unique_ptr<Attachment>> streams_;
  /// Tells this program from others, also when it connects again. None before its hello.
  std::optional<uint64_t> identity_;
  base::Instant last_heard_;
  /// The client was silent for long, and has to answer this before what it sent counts. Empty: it
  /// hasn't to.
  std::string question_;
  std::optional<base::Instant> dismissed_;
  bool has_more_ = false;  // for the outbox, once there is room
  bool gone_ = false;
};

}  // namespace brain
