// The other end of a connection, in memory: a test says what the brain says, and
// looks at what it got.
//
//   ScriptedBrain brain;
//   brain.say_hello();
//   auto connection = brain.connect();
//   connection->queue_credit(2, 65'536);
//   EXPECT_EQ(brain.await<mux_proto::Credit>().bytes, 65'536);
//
// Declare a clock before the brain and the connection after it: the brain waits
// until the connection's threads have let go.
#pragma once
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "headless/mux/connection.h"
#include "headless/mux/transport.h"
#include "mux_proto/frame.h"
#include "mux_proto/hello.h"

namespace headless {

class MemoryPipe;

class ScriptedBrain {
 public:
  ScriptedBrain();
  ~ScriptedBrain();

  /// What the client's connection reads and writes.
  std::shared_ptr<MuxTransport> transport() const;
  /// The client's end of a connection to this brain, which must have said hello.
  /// What it tells its owner comes out of `notices`.
  std::shared_ptr<MuxConnection> connect(ConnectOptions options = {});
  base::Receiver<ConnectionNotice> notices;

  // ---- Speaking ----

  void say_hello(const mux_proto::ServerHello& hello = usual_hello());
  static mux_proto::ServerHello usual_hello();
  void send(uint32_t stream, const mux_proto::Message& message);
  void send_bytes(std::string_view bytes);
  /// Waits until the client has taken in what was sent.
  void await_reader();
  /// Ends the stream of bytes, as the end of the process would.
  void hang_up();
  /// The brain doesn't wait for the connection at its end: somebody else holds it for longer.
  void forget_client() { client_.reset(); }

  // ---- Listening ----

  /// What the client sent next; none when nothing comes, or it hung up. Points into
  /// memory that the next call reuses.
  struct Received {
    uint32_t stream = 0;
    mux_proto::Message message;
  };
  std::optional<Received> next(std::chrono::milliseconds patience = std::chrono::seconds(10));
  /// Skips what is of another kind. `stream` gets the number of the message's stream.
  template <class T>
  T await(uint32_t* stream = nullptr) {
    while (std::optional<Received> received = next()) {
      if (stream) *stream = received->stream;
      if (T* wanted = std::get_if<T>(&received->message)) return std::move(*wanted);
    }
    give_up(mux_proto::kind_of<T>());
  }
  /// From now on the client's writes wait once this much was not read.
  void limit_unread(size_t bytes);

 private:
  [[noreturn]] static void give_up(uint8_t kind);

  std::shared_ptr<MemoryPipe> to_client_;
  std::shared_ptr<MemoryPipe> from_client_;
  std::weak_ptr<MuxConnection> client_;
  std::string unread_;
  size_t taken_ = 0;
};

}  // namespace headless
