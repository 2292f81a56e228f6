// What a connection does with the frames that arrive, on its reader thread.
#include <fmt/format.h>

#include <exception>

#include "base/log.h"
#include "base/utf8.h"
#include "headless/mux/connection.h"
#include "headless/mux/frame_reader.h"
#include "headless/mux/trace_log.h"

namespace headless {

using mux_proto::Message;

/// Why the connection is over; none while it goes on.
using Reason = std::optional<std::string>;

void MuxConnection::read(const Weak& connection, FrameReader reader) {
  // A long frame on a slow link holds up every answer behind it. Its parts are signs of
  // life, too.
  const std::function<void()> part_came = [&connection] {
    if (auto self = connection.lock()) self->note_life();
  };
  while (true) {
    std::shared_ptr<MuxConnection> self;
    Reason reason;
    try {
      auto frame = reader.next(part_came);
      self = connection.lock();
      if (self) reason = self->handle_arrival(frame);
    } catch (const std::exception& fault) {
      // What a brain sends can ask for more memory than there is. That ends the connection, and
      // the rest of the program goes on.
      self = connection.lock();
      reason = fmt::format("the mux reader stopped: {}", fault.what());
      trace_event("mux-lost", *reason);
    }
    if (!self) return;
    if (reason) return self->end(*std::move(reason));
  }
}

Reason MuxConnection::handle_arrival(const Arrival& frame) {
  if (frame && *frame) return handle(**frame);
  if (closing_) return "this deck closed the connection";
  if (frame) return "the brain closed the connection";
  return fmt::format("the connection to the brain failed: {}", frame.error().text);
}

void MuxConnection::note_life() {
  last_life_ = clock().now();
  ++signs_of_life_;
  unanswered_since_ = base::Instant();
}

Reason MuxConnection::handle(const mux_proto::Frame& frame) {
  note_life();
  mux_proto::Decoded message = mux_proto::decode_frame(frame.kind, frame.body);
  if (!message) {
    return fmt::format("the brain sent an unreadable frame: {}", message.error().text());
  }
  if (!*message) return {};
  switch (frame.stream) {
    case mux_proto::connection_stream: return handle_connection(**message);
    case mux_proto::control_stream: return handle_control(**message);
    default: route(frame); return {};
  }
}

Reason MuxConnection::handle_connection(const Message& message) {
  if (const auto* ping = std::get_if<mux_proto::Ping>(&message)) {
    if (!closing_) mailbox_changed(mailbox_.add_pong(ping->payload));
  } else if (const auto* pong = std::get_if<mux_proto::Pong>(&message)) {
    if (auto trip = mailbox_.pong_received(pong->payload, clock().now())) trip->trace();
  } else if (const auto* goodbye = std::get_if<mux_proto::Goodbye>(&message)) {
    return fmt::format("the brain ended the connection: {}", goodbye->text);
  } else if (const auto* end = std::get_if<mux_proto::StreamEnd>(&message)) {
    if (end->is_upgrade()) upgrading_ = true;
  }
  return {};
}

Reason MuxConnection::handle_control(const Message& message) {
  const auto* control = std::get_if<mux_proto::Control>(&message);
  if (!control) return {};
  // A brain may be older than its client, and send names of folders as they are: in any bytes. One
  // of them mustn't cost the whole list.
  auto decoded = mux_proto::decode_control(base::repair_utf8(control->json));
  if (!decoded) {
    base::log(base::LogLevel::Debug, "headless::mux", "a control message was dropped: {}",
              decoded.error().text);
  } else if (auto* response = std::get_if<mux_proto::Response>(&*decoded)) {
    requests_.deliver(std::move(*response));
  } else if (auto* event = std::get_if<mux_proto::Event>(&*decoded)) {
    if (!tell_owner(std::move(*event))) return "this deck did not keep up with the brain's events";
  }
  return {};
}

/// Never waits: the owner may itself be waiting for a reply that comes next. False
/// when there is no room.
bool MuxConnection::tell_owner(ConnectionNotice notice) {
  return !notices_ || notices_.try_send(std::move(notice)) != base::ChannelStatus::TimedOut;
}

void MuxConnection::route(const mux_proto::Frame& frame) {
  std::shared_ptr<SinkEntry> entry;
  {
    std::lock_guard lock(streams_lock_);
    auto found = streams_.find(frame.stream);
    if (found == streams_.end()) return;
    entry = found->second;
    if (frame.kind == mux_proto::kind_of<mux_proto::StreamEnd>()) streams_.erase(found);
  }
  sinks_->push(entry, frame);
}

void MuxConnection::end(std::string reason) {
  reason = mark_lost(std::move(reason));
  requests_.end();
  std::unordered_map<uint32_t, std::shared_ptr<SinkEntry>> streams;
  {
    std::lock_guard lock(streams_lock_);
    streams_ended_ = true;
    streams.swap(streams_);
  }
  for (const auto& [stream, entry] : streams) sinks_->push_end(entry, reason);
  // An owner that learns of the end may open its panes again at once. By then they
  // must know whether their input is to be kept.
  sinks_->stop(std::chrono::seconds(1));
  {
    std::lock_guard lock(end_lock_);
    lost_ = true;
  }
  ended_.notify_all();
  tell_owner(ConnectionEnded{std::move(reason)});
  notices_ = {};
}

void MuxConnection::subscribe(uint32_t stream, std::shared_ptr<StreamSink> sink) {
  std::shared_ptr<SinkEntry> entry = sinks_->add(sink);
  {
    std::lock_guard lock(streams_lock_);
    if (!streams_ended_) {
      std::swap(streams_[stream], entry);
      sink = nullptr;
    }
  }
  if (sink) {
    sink->closed(failure_text());
  } else if (entry) {
    SinkPool::close(*entry);  // the one that the stream had before
  }
}

void MuxConnection::unsubscribe(uint32_t stream) {
  std::shared_ptr<SinkEntry> entry;
  {
    std::lock_guard lock(streams_lock_);
    auto found = streams_.find(stream);
    if (found == streams_.end()) return;
    entry = std::move(found->second);
    streams_.erase(found);
  }
  SinkPool::close(*entry);
}

}  // namespace headless
