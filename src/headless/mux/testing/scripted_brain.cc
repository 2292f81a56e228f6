/*
 * Plays the brain's side of a connection inside the test process, over two memory pipes, one for
 * each direction. What the script sends is encoded into one pipe, which the client's transport
 * reads; what the client writes lands in the other, where next() decodes it frame by frame.
 * Because sent bytes wait in the pipe, say_hello() can come before connect(), which then finds the
 * greeting there.
 */
#include "headless/mux/testing/scripted_brain.h"

#include <condition_variable>
#include <limits>
#include <mutex>
#include <thread>

#include "base/fatal.h"

namespace headless {

/// Bytes on their way in one direction.
class MemoryPipe {
 public:
  // The limit is checked before the bytes are added, not after. With a limit of 10 and 9 unread, a
  // write of 100 still goes in whole, and the next one waits.
  bool write(std::string_view bytes) {
    std::unique_lock lock(lock_);
    changed_.wait(lock, [&] { return closed_ || bytes_.size() - begin_ < limit_; });
    if (closed_) return false;
    bytes_ += bytes;
    changed_.notify_all();
    return true;
  }

  /// Empty at the end, or when nothing came in time.
  std::string read(size_t most, std::chrono::milliseconds patience) {
    std::unique_lock lock(lock_);
    // Announced before the wait, so that await_reader() can tell a reader that came back for more
    // from one still busy with the last part.
    reader_waits_ = true;
    changed_.notify_all();
    // Read bytes stay in front of begin_ until all are read and the text is cleared, so text that
    // isn't empty always has something unread. Bytes left at closing are therefore still delivered
    // before the empty result.
    changed_.wait_for(lock, patience, [&] { return closed_ || !bytes_.empty(); });
    reader_waits_ = false;
    std::string part = bytes_.substr(begin_, most);
    begin_ += part.size();
    if (begin_ == bytes_.size()) {
      bytes_.clear();
      begin_ = 0;
    }
    changed_.notify_all();
    return part;
  }

  void await_reader() {
    std::unique_lock lock(lock_);
    // An empty pipe alone isn't enough: the reader may have taken the bytes and not yet returned
    // for more.
    changed_.wait(lock, [&] { return closed_ || (reader_waits_ && bytes_.empty()); });
  }

  void close() {
    std::lock_guard lock(lock_);
    closed_ = true;
    changed_.notify_all();
  }

  void set_limit(size_t bytes) {
    std::lock_guard lock(lock_);
    limit_ = bytes;
  }

 private:
  std::mutex lock_;
  std::condition_variable changed_;
  std::string bytes_;
  size_t begin_ = 0;  // of what was not read
  size_t limit_ = std::numeric_limits<size_t>::max();
  bool reader_waits_ = false;
  bool closed_ = false;
};

namespace {

class MemoryTransport : public MuxTransport {
 public:
  MemoryTransport(std::shared_ptr<MemoryPipe> in, std::shared_ptr<MemoryPipe> out)
      : in_(std::move(in)), out_(std::move(out)) {}

  base::Result<size_t> read(std::span<char> buffer) override {
    // The hour stands for waiting without end; an empty part would look like the end of the
    // stream.
    std::string part = in_->read(buffer.size(), std::chrono::hours(1));
    part.copy(buffer.data(), part.size());
    return part.size();
  }
  base::Result<> write_all(std::string_view bytes) override {
    if (out_->write(bytes)) return {};
    return base::fail(base::ErrorKind::BrokenPipe, "Broken pipe");
  }
  // Both directions close, so a blocked read and a write held by the limit both return.
  void close() override {
    in_->close();
    out_->close();
  }

 private:
  std::shared_ptr<MemoryPipe> in_;
  std::shared_ptr<MemoryPipe> out_;
};

}  // namespace

ScriptedBrain::ScriptedBrain()
    : to_client_(std::make_shared<MemoryPipe>()), from_client_(std::make_shared<MemoryPipe>()) {}

// Closing both pipes releases the connection's threads. The loop then waits about a second at most
// for the last owner to let go; with no client, or a forgotten one, the weak pointer is already
// expired and it doesn't wait.
ScriptedBrain::~ScriptedBrain() {
  hang_up();
  from_client_->close();
  for (int i = 0; i < 1000 && !client_.expired(); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

std::shared_ptr<MuxTransport> ScriptedBrain::transport() const {
  return std::make_shared<MemoryTransport>(to_client_, from_client_);
}

std::shared_ptr<MuxConnection> ScriptedBrain::connect(ConnectOptions options) {
  auto [sender, receiver] = base::channel<ConnectionNotice>(base::unbounded);
  notices = std::move(receiver);
  auto connection = MuxConnection::connect(transport(), mux_proto::ClientHello::create("main"),
                                           std::move(sender), std::move(options));
  if (!connection)
    base::fatal("the client did not connect: {}", hello_failure_text(connection.error()));
  // Takes the client's own hello out of the way, so a test's first next() sees what follows it.
  await<mux_proto::Hello>();
  // Held weakly, or the brain itself would keep the connection alive and the destructor would wait
  // in vain.
  client_ = *connection;
  return *connection;
}

mux_proto::ServerHello ScriptedBrain::usual_hello() {
  return {.proto = mux_proto::our_version,
          .features = {"paste-fence", "session-close-checked-v1"},
          .instance = "main",
          .instance_uuid = "0123456789abcdef",
          .boot_id = "boot"};
}

void ScriptedBrain::say_hello(const mux_proto::ServerHello& hello) {
  send_bytes(mux_proto::first_line);
  send(mux_proto::connection_stream, mux_proto::Hello{hello.to_json()});
}

void ScriptedBrain::send(uint32_t stream, const mux_proto::Message& message) {
  send_bytes(mux_proto::encode_frame(message, stream));
}

void ScriptedBrain::send_bytes(std::string_view bytes) {
  to_client_->write(bytes);
}

void ScriptedBrain::await_reader() {
  to_client_->await_reader();
}

void ScriptedBrain::hang_up() {
  to_client_->close();
}

std::optional<ScriptedBrain::Received> ScriptedBrain::next(std::chrono::milliseconds patience) {
  // The previous frame is dropped only now, because the message handed out may point into it.
  // Resetting the count keeps a call that returns none from making the next one erase again.
  unread_.erase(0, std::exchange(taken_, 0));
  while (true) {
    std::string_view rest = unread_;
    if (auto frame = mux_proto::take_frame(rest)) {
      taken_ = frame->size();
      mux_proto::Decoded message = mux_proto::decode_frame(frame->kind, frame->body);
      if (!message || !*message) base::fatal("the client sent an unreadable frame");
      return Received{frame->stream, std::move(**message)};
    }
    // The patience applies to each read, so a frame that arrives in pieces can take longer in
    // total.
    std::string more = from_client_->read(1 << 20, patience);
    if (more.empty()) return {};
    unread_ += more;
  }
}

void ScriptedBrain::limit_unread(size_t bytes) {
  from_client_->set_limit(bytes);
}

void ScriptedBrain::give_up(uint8_t kind) {
  base::fatal("the client sent no message of kind {}", kind);
}

}  // namespace headless
