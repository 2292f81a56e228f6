#include "peers/brain/client.h"

#include <fmt/format.h>
#include <poll.h>

#include <array>
#include <chrono>
#include <functional>

#include "peers/brain/pane.h"

namespace brain {

using base::Instant;
using mux_proto::Message;

namespace {

/// Output goes out in small portions, so that an echo never waits behind much of it.
constexpr size_t usual_waiting = 128 << 10;
/// A client that doesn't read its replies isn't given more of them.
constexpr size_t most_unread = 4 << 20;
/// What happens in the session is told unasked; this is where it ends.
constexpr size_t most_waiting = 128 << 20;
constexpr std::chrono::seconds farewell_time{2};
/// Clients ask every few seconds whether we live, and give up after ten without an answer.
constexpr std::chrono::seconds longest_silence{10};

bool has_answer(std::string_view frames, std::string_view question) {
  while (auto frame = mux_proto::take_frame(frames)) {
    const mux_proto::Decoded message = mux_proto::decode_frame(frame->kind, frame->body);
    const auto* pong = message && *message ? std::get_if<mux_proto::Pong>(&**message) : nullptr;
    if (pong && pong->payload == question) return true;
  }
  return false;
}

}  // namespace

Client::Client(platform::Socket socket, uint64_t number, Host& host)
    : login(login_of(socket)), socket_(std::move(socket)), number_(number), host_(host) {
  outbox_.add_bytes(mux_proto::first_line);
}

// ---- The end ----

void Client::dismiss(std::string_view reason) {
  if (dismissed_) return;
  streams_.clear();
  send(mux_proto::connection_stream, mux_proto::Goodbye{std::string(reason)});
  dismissed_ = Instant::clock::now();
}

void Client::dismiss_for_upgrade() {
  if (dismissed_) return;
  const mux_proto::StreamEnd upgrade{.reason = 2, .text = "the mux was upgraded"};
  send(mux_proto::connection_stream, upgrade);
  for (const auto& [stream, attachment] : streams_) send(stream, upgrade);
  streams_.clear();
  dismissed_ = Instant::clock::now();
}

bool Client::is_gone(Instant now) const {
  return gone_ || (dismissed_ && (outbox_.empty() || now > *dismissed_ + farewell_time));
}

// ---- Reading ----

short Client::wanted_events() const {
  bool reads = !dismissed_ && outbox_.size() < most_unread;
  bool writes = has_more_ || !outbox_.empty();
  return static_cast<short>((reads ? POLLIN : 0) | (writes ? POLLOUT : 0));
}

void Client::read(Instant now) {
  std::array<char, 64 << 10> buffer;
  auto count = socket_.read(buffer);
  if (!count && count.error().kind == base::ErrorKind::WouldBlock) return;
  if (!count || *count == 0) {
    gone_ = true;
    return;
  }
  inbox_.append(buffer.data(), *count);
  // After a break in the network, or where an SSH server was frozen, there comes what a client had
  // sent before it gave the connection up. Its user was told that it is lost, and may have typed it
  // again, so it must not run. Such a client doesn't answer, and the connection ends.
  const bool was_silent = identity_ && now - last_heard_ >= longest_silence;
  last_heard_ = now;
  if (was_silent) {
    // With its time, as the answer to an earlier question may have waited with the rest.
    question_ = fmt::format("are you there? {}", now.time_since_epoch().count());
    send(mux_proto::connection_stream, mux_proto::Ping{question_});
  }
  if (!question_.empty() && !has_answer(inbox_, question_)) return;
  question_.clear();
  take_frames(now);
}

void Client::take_frames(Instant now) {
  std::string_view rest = inbox_;
  while (!dismissed_) {
    auto frame = mux_proto::take_frame(rest);
    if (!frame) break;
    take(*frame, now);
  }
  auto header = mux_proto::read_header(rest);
  if (header && header->length > mux_proto::longest_body) {
    dismiss(fmt::format("a frame of {} bytes is over the limit", header->length));
  }
  inbox_.erase(0, inbox_.size() - rest.size());
  if (inbox_.empty() && inbox_.capacity() > most_unread) inbox_.shrink_to_fit();
}

void Client::take(const mux_proto::Frame& frame, Instant now) {
  mux_proto::Decoded decoded = mux_proto::decode_frame(frame.kind, frame.body);
  if (!decoded) return dismiss("unreadable frame: " + decoded.error().text());
  if (!*decoded) return;  // of a newer client, and not needed
  const Message& message = **decoded;
  if (const auto* hello = std::get_if<mux_proto::Hello>(&message)) return greet(hello->json);
  if (!identity_) return dismiss("a frame came before the hello");

  if (frame.stream == mux_proto::connection_stream) {
    const auto* ping = std::get_if<mux_proto::Ping>(&message);
    if (ping) send(mux_proto::connection_stream, mux_proto::Pong{ping->payload});
  } else if (frame.stream == mux_proto::control_stream) {
    if (const auto* control = std::get_if<mux_proto::Control>(&message))
      take_control(control->json);
  } else if (const auto* open = std::get_if<mux_proto::Open>(&message)) {
    open_pane(frame.stream, open->json, now);
  } else {
    take_for_pane(frame.stream, message, now);
  }
}

void Client::greet(std::string_view json) {
  if (identity_) return;
  auto hello = mux_proto::parse_client_hello(json);
  if (!hello) return dismiss("unreadable hello: " + hello.error().text);
  const mux_proto::ServerHello& ours = host_.hello();
  auto agreement =
      mux_proto::negotiate_hello(*ours.proto, ours.features, hello->proto, hello->features);
  if (!agreement) return dismiss(agreement.error().text());
  identity_ = hello->client_id.empty() ? number_ : std::hash<std::string>()(hello->client_id);
  send(mux_proto::connection_stream, mux_proto::Hello{ours.to_json()});
}

void Client::take_control(std::string_view json) {
  auto message = mux_proto::decode_control(json);
  auto* request = message ? std::get_if<mux_proto::Request>(&*message) : nullptr;
  if (request) host_.answer(*this, std::move(*request));
}

void Client::open_pane(uint32_t stream, std::string_view json, Instant now) {
  auto record = json::from_text<mux_proto::OpenRecord>(json);
  std::shared_ptr<Pane> pane = record ? host_.find_pane(record->pane) : nullptr;
  if (!pane) {
    std::string reason = record ? fmt::format("there is no pane `{}`", record->pane)
                                : "unreadable request for a pane: " + record.error().text;
    return send(stream, mux_proto::StreamEnd{.reason = 1, .text = std::move(reason)});
  }
  if (pane->info().dormant) {
    std::string reason = fmt::format("the pane `{}` sleeps", record->pane);
    return send(stream, mux_proto::StreamEnd{.reason = 1, .text = std::move(reason)});
  }
  int history = static_cast<int>(std::min<uint64_t>(record->history, 100'000));
  streams_.erase(stream);
  streams_.emplace(stream, std::make_unique<Attachment>(std::move(pane), outbox_, stream,
                                                        *identity_, history, now));
}

void Client::take_for_pane(uint32_t stream, const Message& message, Instant now) {
  auto found = streams_.find(stream);
  if (std::holds_alternative<mux_proto::Close>(message)) {
    if (found != streams_.end()) streams_.erase(found);
    return;
  }
  std::visit(
      [&](const auto& known) {
        if (found != streams_.end()) {
          if constexpr (requires { found->second->take(known, now); })
            found->second->take(known, now);
        } else if constexpr (requires { known.input_seq; }) {
          send(stream, mux_proto::InputDropped{known.input_seq, 0, "the pane is not open"});
        }
      },
      message);
}

// ---- Writing ----

void Client::fill_outbox(Instant now) {
  has_more_ = true;
  while (outbox_.size() < usual_waiting && has_more_) {
    has_more_ = false;
    for (const auto& [stream, attachment] : streams_) has_more_ |= attachment->send_some(now);
  }
  std::erase_if(streams_, [](const auto& entry) { return entry.second->is_over(); });
}

void Client::write(Instant now) {
  if (!dismissed_) fill_outbox(now);
  if (!outbox_.write_to(socket_) || outbox_.size() > most_waiting) gone_ = true;
}

}  // namespace brain
