#include "platform/web/websocket.h"

#include <openssl/rand.h>
#include <wslay/wslay.h>

#include <algorithm>
#include <deque>
#include <span>
#include <utility>

#include "platform/web/openssl.h"

namespace platform {

using base::ErrorKind;
using base::Result;

namespace {

constexpr size_t usual_limit = 1 << 20;
/// Memory is taken as bytes arrive, not as they are announced.
constexpr size_t first_piece = 64 << 10;
/// Pings and empty pieces, without a message between them. Who sends more wants to keep us busy.
constexpr int most_idle_frames = 4096;
/// Answers to pings and the like that the other side has yet to read.
constexpr size_t most_unread_answers = 1 << 20;

}  // namespace

struct WebSocket::State {
  State(TlsStream stream, Side side, std::string early);

  // What the library for the frames calls.
  static const wslay_event_callbacks callbacks;
  ssize_t give_bytes(std::span<uint8_t> buffer);
  void begin_frame(const wslay_event_on_frame_recv_start_arg& frame);
  void add_bytes(std::string_view bytes);
  void end_message(uint8_t opcode);

  /// Takes in what has come, up to the `end`.
  Result<> parse();
  /// Encrypts what the library has to say.
  Result<> encrypt();
  void say_goodbye(Reason reason);

  TlsStream stream;
  std::string early;
  openssl::Owned<wslay_event_context, wslay_event_context_free> frames;
  size_t limit = usual_limit;

  Message coming;
  bool is_data = false;  // and no ping or the like arrives
  int idle_frames = 0;   // since parse() was called
  /// How much of what is unsent is answers, at most.
  size_t answers = 0;
  std::deque<Message> complete;
  std::optional<base::Error> end;
  /// Frames on their way to encrypt(): a head and its message make one record.
  std::string plain;
};

const wslay_event_callbacks WebSocket::State::callbacks = {
    .recv_callback = [](wslay_event_context_ptr frames, uint8_t* buffer, size_t size, int,
                        void* state) -> ssize_t {
      ssize_t count = static_cast<State*>(state)->give_bytes({buffer, size});
      if (count > 0) return count;
      bool is_over = static_cast<State*>(state)->end.has_value();
      wslay_event_set_error(frames, is_over ? WSLAY_ERR_CALLBACK_FAILURE : WSLAY_ERR_WOULDBLOCK);
      return -1;
    },
    .send_callback = [](wslay_event_context_ptr, const uint8_t* bytes, size_t size, int,
                        void* state) -> ssize_t {
      static_cast<State*>(state)->plain.append(reinterpret_cast<const char*>(bytes), size);
      return static_cast<ssize_t>(size);
    },
    .genmask_callback = [](wslay_event_context_ptr, uint8_t* buffer, size_t size, void*) -> int {
      return RAND_bytes(buffer, static_cast<int>(size)) == 1 ? 0 : -1;
    },
    .on_frame_recv_start_callback =
        [](wslay_event_context_ptr, const wslay_event_on_frame_recv_start_arg* frame, void* state) {
          static_cast<State*>(state)->begin_frame(*frame);
        },
    .on_frame_recv_chunk_callback =
        [](wslay_event_context_ptr, const wslay_event_on_frame_recv_chunk_arg* chunk, void* state) {
          static_cast<State*>(state)->add_bytes(
              {reinterpret_cast<const char*>(chunk->data), chunk->data_length});
        },
    .on_frame_recv_end_callback = nullptr,
    .on_msg_recv_callback =
        [](wslay_event_context_ptr, const wslay_event_on_msg_recv_arg* message, void* state) {
          static_cast<State*>(state)->end_message(message->opcode);
        },
};

WebSocket::State::State(TlsStream stream, Side side, std::string early)
    : stream(std::move(stream)), early(std::move(early)) {
  wslay_event_context_ptr made = nullptr;
  auto create =
      side == Side::Client ? wslay_event_context_client_init : wslay_event_context_server_init;
  create(&made, &callbacks, this);  // fails only without memory
  frames.reset(made);
  wslay_event_config_set_no_buffering(made, 1);
}

ssize_t WebSocket::State::give_bytes(std::span<uint8_t> buffer) {
  if (!complete.empty() || end) return 0;  // one call takes in little more than one message
  auto* text = reinterpret_cast<char*>(buffer.data());
  if (!early.empty()) {
    size_t count = early.copy(text, buffer.size());
    early.erase(0, count);
    return static_cast<ssize_t>(count);
  }
  auto count = stream.read({text, buffer.size()});
  if (count && *count > 0) return static_cast<ssize_t>(*count);
  if (count) {
    end = {ErrorKind::NotConnected, 0, "the other side closed the connection"};
  } else if (count.error().kind != ErrorKind::WouldBlock) {
    end = std::move(count.error());
  }
  return 0;
}

void WebSocket::State::begin_frame(const wslay_event_on_frame_recv_start_arg& frame) {
  is_data = !wslay_is_ctrl_frame(frame.opcode);
  const bool is_idle = !is_data || frame.payload_length == 0;
  if (is_idle && ++idle_frames > most_idle_frames)
    end = {ErrorKind::InvalidData, 0, "the other side sent nothing but empty frames"};
  if (!is_data) return;
  if (frame.opcode != WSLAY_CONTINUATION_FRAME) {
    coming.kind = frame.opcode == WSLAY_TEXT_FRAME ? Text : Binary;
  }
  if (frame.payload_length > limit - coming.bytes.size()) {
    end = {ErrorKind::TooLarge, 0, "the other side sent too long a message"};
  } else {
    coming.bytes.reserve(coming.bytes.size() + std::min(frame.payload_length, first_piece));
  }
}

void WebSocket::State::add_bytes(std::string_view bytes) {
  if (is_data && !end) coming.bytes += bytes;
}

void WebSocket::State::end_message(uint8_t opcode) {
  if (opcode == WSLAY_CONNECTION_CLOSE) {
    end = {ErrorKind::NotConnected, 0, "the other side closed the connection"};
  } else if (!wslay_is_ctrl_frame(opcode) && !end) {
    complete.push_back(std::exchange(coming, {}));
  }
}

Result<> WebSocket::State::parse() {
  idle_frames = 0;
  const size_t unsent = stream.unsent();
  bool is_fine = wslay_event_recv(frames.get()) == 0 && wslay_event_get_read_enabled(frames.get());
  if (!is_fine && !end) end = {ErrorKind::InvalidData, 0, "the other side sent no valid frame"};
  Result<> answered = encrypt();  // pings, for instance
  // Who asks without end and reads nothing would fill our memory. A paste on a slow link may wait
  // there too, and what arrives meanwhile is still read.
  answers = std::min(answers, unsent) + stream.unsent() - unsent;
  if (answers > most_unread_answers && !end)
    end = {ErrorKind::InvalidData, 0, "the other side asks without end and reads no answers"};
  return end ? Result<>() : answered;
}

Result<> WebSocket::State::encrypt() {
  wslay_event_send(frames.get());
  Result<> written = stream.write(plain);
  plain.clear();
  return written;
}

WebSocket::WebSocket(TlsStream stream, Side side, std::string early)
    : state_(std::make_unique<State>(std::move(stream), side, std::move(early))) {}
WebSocket::WebSocket(WebSocket&&) noexcept = default;
WebSocket& WebSocket::operator=(WebSocket&&) noexcept = default;
WebSocket::~WebSocket() = default;

void WebSocket::limit_messages(size_t bytes) {
  state_->limit = bytes;
}

// ---- Without waiting ----

Result<std::optional<WebSocket::Message>> WebSocket::read() {
  if (state_->complete.empty() && !state_->end) TRY(state_->parse());
  if (!state_->complete.empty()) {
    Message message = std::move(state_->complete.front());
    state_->complete.pop_front();
    return message;
  }
  if (state_->end) return std::unexpected(*state_->end);
  return std::nullopt;
}

Result<> WebSocket::write(Kind kind, std::string_view bytes) {
  wslay_event_msg message{
      .opcode = static_cast<uint8_t>(kind == Text ? WSLAY_TEXT_FRAME : WSLAY_BINARY_FRAME),
      .msg = reinterpret_cast<const uint8_t*>(bytes.data()),
      .msg_length = bytes.size()};
  if (wslay_event_queue_msg(state_->frames.get(), &message) != 0)
    return base::fail(ErrorKind::BrokenPipe, "the connection is closed");
  return state_->encrypt();
}

Result<> WebSocket::write_sign() {
  const wslay_event_msg message{.opcode = WSLAY_PONG, .msg = nullptr, .msg_length = 0};
  if (wslay_event_queue_msg(state_->frames.get(), &message) != 0)
    return base::fail(ErrorKind::BrokenPipe, "the connection is closed");
  return state_->encrypt();
}

Result<> WebSocket::flush() {
  return state_->stream.flush();
}

size_t WebSocket::unsent() const {
  return state_->stream.unsent();
}

// ---- With waiting ----

Result<WebSocket::Message> WebSocket::receive(const Patience& patience) {
  while (true) {
    auto message = TRY(read());
    if (message) return *std::move(message);
    TRY(flush());
    TRY(await_change(patience));
  }
}

Result<> WebSocket::send(Kind kind, std::string_view bytes, const Patience& patience) {
  TRY(write(kind, bytes));
  return state_->stream.send({}, patience);
}

Result<> WebSocket::await_change(const Patience& patience) const {
  return state_->stream.await_change(patience);
}

// ---- The end ----

void WebSocket::State::say_goodbye(Reason reason) {
  wslay_event_queue_close(frames.get(), reason, nullptr, 0);
  (void)encrypt();
}

void WebSocket::close(Reason reason) {
  state_->say_goodbye(reason);
  state_->stream.close();
  socket().shut_down();
}

void WebSocket::finish(const Patience& patience) {
  state_->say_goodbye(Done);
  // The other side closes when it has read that far. If we closed first, what it is writing now
  // would be answered with a reset, which may overtake our own last words.
  while (receive(patience)) continue;
  close();
}

const Socket& WebSocket::socket() const {
  return state_->stream.socket();
}

}  // namespace platform
