// A connection over a socket pair, beside the same bytes over the bare socket:
// how much pane output gets through, and how long a key and its echo take.
#include <benchmark/benchmark.h>
#include <sys/socket.h>

#include <array>
#include <atomic>
#include <thread>

#include "headless/mux/frame_reader.h"
#include "headless/mux/local_mux.h"
#include "headless/mux/open_pane.h"
#include "testing/allocations.h"

namespace headless {
namespace {

using namespace mux_proto;

/// Shows what the loop of a benchmark allocates, on all threads and per thing done.
class AllocationCount {
 public:
  // Frees are not subtracted. The count covers the whole span since this object was made, so the
  // quotient is an average per frame or key.
  void show(benchmark::State& state, size_t done) const {
    state.counters["allocations"] = static_cast<double>(testing::allocations() - before_) / done;
  }

 private:
  // Read at the moment of construction. Declare the object after the setup and right before the
  // loop, or opening the connection and the pane is counted too.
  size_t before_ = testing::allocations();
};

// The first must stay well above the second. The counter keeps up to 65,535 bytes to itself before
// it returns credit, and a brain with less than that to spend would wait for good.
constexpr uint32_t initial_credit = 1 << 20;
constexpr uint32_t credit_step = 1 << 16;

struct SocketPair {
  SocketPair() {
    std::array<int, 2> ends{};
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.data()) != 0) std::abort();
    client = socket_transport(platform::Socket(platform::Descriptor(ends[0])));
    brain = socket_transport(platform::Socket(platform::Descriptor(ends[1])));
  }
  std::shared_ptr<MuxTransport> client;
  std::shared_ptr<MuxTransport> brain;
};

/// The least of a brain: it floods one pane as long as there is credit, and
/// echoes typed input.
class Brain {
 public:
  // The hello is written without waiting for the client's, so it already lies in the socket when
  // connect() is called on the same thread. The output frame is encoded once and sent again and
  // again, which keeps encoding out of the measured time. `frame_size` counts the output alone,
  // without the frame's header, just as the counter does.
  Brain(std::shared_ptr<MuxTransport> transport, size_t frame_size)
      : transport_(std::move(transport)),
        output_(encode_frame(Output{.bytes = std::string(frame_size, 'x')}, first_pane_stream)),
        frame_size_(static_cast<int64_t>(frame_size)) {
    ServerHello hello{.proto = our_version};
    (void)transport_->write_all(std::string(first_line) +
                                encode_frame(mux_proto::Hello{hello.to_json()}, connection_stream));
    reader_ = std::thread([this] { read(); });
  }
  // Closing comes first: the reader may be waiting in next(), and join() would wait along with it.
  ~Brain() {
    transport_->close();
    reader_.join();
  }

  /// Sends so many bytes of output.
  void flood(int64_t bytes) {
    for (; bytes > 0; bytes -= frame_size_) {
      // Pays first and waits while in debt. With frames of 64 KiB, sixteen use up the first 1 MiB;
      // the seventeenth takes the credit to -65,536 and leaves once a credit of 65,536 brings it
      // back to 0.
      credit_ -= frame_size_;
      for (auto left = credit_.load(); left < 0; left = credit_.load()) credit_.wait(left);
      (void)transport_->write_all(output_);
    }
  }

 private:
  void read() {
    FrameReader reader(transport_);
    std::string echo;
    while (auto frame = reader.next()) {
      if (!*frame) return;
      auto message = decode_frame((*frame)->kind, (*frame)->body);
      if (auto* credit = std::get_if<Credit>(&**message)) {
        credit_ += credit->bytes;
        credit_.notify_one();
      } else if (auto* input = std::get_if<Input>(&**message)) {
        echo.clear();
        // The echo and its acknowledgement go out in one write, so a key costs the brain a single
        // call.
        append_frame(echo, (*frame)->stream, Output{.bytes = input->bytes});
        append_frame(echo, (*frame)->stream, InputAck{input->input_seq});
        (void)transport_->write_all(echo);
      }
    }
  }

  std::shared_ptr<MuxTransport> transport_;
  std::string output_;
  int64_t frame_size_;
  std::atomic<int64_t> credit_ = initial_credit;
  std::thread reader_;
};

/// Counts output and returns credit for it, as a pane's mirror does.
class Counter : public PaneMirror {
 public:
  // The mirror holds the connection weakly, so that it doesn't keep it open by itself.
  void set_stream(std::weak_ptr<MuxConnection> connection, uint32_t stream) override {
    connection_ = std::move(connection);
    stream_ = stream;
  }
  void apply_output(const Message& message) override {
    const auto* output = std::get_if<Output>(&message);
    if (!output) return;
    // Credit goes back in steps: frames of 1,024 bytes give one credit of 65,536 after 64 of them,
    // frames of 64 KiB give one each.
    owed_ += output->bytes.size();
    if (owed_ >= credit_step) {
      if (auto connection = connection_.lock())
        connection->queue_credit(stream_, std::exchange(owed_, 0));
    }
    bytes_ += output->bytes.size();
    bytes_.notify_one();
  }
  void set_end(const std::string&) override {}
  void set_input_paused(bool) override {}

  void await(size_t bytes) {
    // Counts from the start of the connection, not from the last call. If more output came after
    // `seen` was read, wait() returns at once, so no wake-up is missed.
    for (size_t seen = bytes_; seen < bytes; seen = bytes_) bytes_.wait(seen);
  }

 private:
  std::weak_ptr<MuxConnection> connection_;
  uint32_t stream_ = 0;
  uint32_t owed_ = 0;
  std::atomic<size_t> bytes_ = 0;
};

struct Client {
  explicit Client(const std::shared_ptr<MuxTransport>& transport) {
    // The empty sender stands for an owner that listens to nothing: tell_owner() then drops its
    // notices and can't run out of room.
    auto connection = MuxConnection::connect(transport, ClientHello::create("main"), {});
    PaneHost host{*connection, std::make_shared<PaneRegistry>(), std::make_shared<ResendStore>()};
    pane = open_pane(host, mirror, "p1", {}, 1, OpenSize::Remember).value();
  }
  std::shared_ptr<Counter> mirror = std::make_shared<Counter>();
  OpenedPane pane;
};

// ---- Output ----

constexpr int64_t flood_size = 64 << 20;

void OutputThroughConnection(benchmark::State& state) {
  SocketPair sockets;
  Brain brain(sockets.brain, state.range(0));
  Client client(sockets.client);
  size_t total = 0;
  AllocationCount count;
  for (auto _ : state) {
    brain.flood(flood_size);
    // The total grows by a round before it is awaited, because the counter isn't reset. The flood
    // divides evenly into each of the frame sizes below, so exactly that much arrives.
    client.mirror->await(total += flood_size);
  }
  count.show(state, total / state.range(0));
  state.SetBytesProcessed(total);
}
// Much of the work is done on other threads, which the CPU time of this one would miss.
BENCHMARK(OutputThroughConnection)->Arg(1024)->Arg(16 << 10)->Arg(64 << 10)->UseRealTime();

void OutputThroughBareSocket(benchmark::State& state) {
  SocketPair sockets;
  size_t total = 0;
  std::string bytes(state.range(0), 'x');
  std::string buffer(256 << 10, '\0');
  for (auto _ : state) {
    // The writer needs a thread of its own: a socket doesn't buffer 64 MiB, and a single thread
    // would block in its write before it came to read.
    std::thread brain([&] {
      for (int64_t sent = 0; sent < flood_size; sent += state.range(0))
        (void)sockets.brain->write_all(bytes);
    });
    for (int64_t got = 0; got < flood_size;) got += sockets.client->read(buffer).value();
    brain.join();
    total += flood_size;
  }
  state.SetBytesProcessed(total);
}
BENCHMARK(OutputThroughBareSocket)->Arg(1024)->Arg(16 << 10)->Arg(64 << 10)->UseRealTime();

// ---- Keys ----

void KeyAndEchoThroughConnection(benchmark::State& state) {
  SocketPair sockets;
  Brain brain(sockets.brain, 1);
  Client client(sockets.client);
  size_t total = 0;
  AllocationCount count;
  for (auto _ : state) {
    (void)client.pane.link->send_input("a");
    // A key is echoed as one byte, so the number of keys is also the number of bytes to wait for.
    client.mirror->await(++total);
  }
  count.show(state, total);
}
BENCHMARK(KeyAndEchoThroughConnection)->UseRealTime();

void KeyAndEchoThroughBareSocket(benchmark::State& state) {
  SocketPair sockets;
  std::thread brain([&] {
    std::array<char, 100> buffer;
    while (true) {
      auto count = sockets.brain->read(buffer);
      if (!count || *count == 0) return;
      (void)sockets.brain->write_all({buffer.data(), *count});
    }
  });
  std::string key = encode_frame(Input{1, "a"}, first_pane_stream);
  std::array<char, 100> buffer;
  for (auto _ : state) {
    (void)sockets.client->write_all(key);
    benchmark::DoNotOptimize(sockets.client->read(buffer));
  }
  // Ends the brain's read, without which join() would not return.
  sockets.client->close();
  brain.join();
}
BENCHMARK(KeyAndEchoThroughBareSocket)->UseRealTime();

/// What typing adds to the write itself. Nobody answers.
void WriteKey(benchmark::State& state) {
  struct Sink : MuxTransport {
    base::Result<size_t> read(std::span<char> buffer) override {
      // Hands out the hello, in pieces if the buffer is small. After that a read blocks until
      // close() and then gives 0, the end of the stream.
      size_t count = hello.copy(buffer.data(), buffer.size());
      hello.erase(0, count);
      if (count == 0) closed.wait(false);
      return count;
    }
    base::Result<> write_all(std::string_view) override { return {}; }
    void close() override {
      closed = true;
      closed.notify_all();
    }
    std::string hello = std::string(first_line) +
                        encode_frame(mux_proto::Hello{R"({"proto":[1,0]})"}, connection_stream);
    std::atomic<bool> closed = false;
  };
  Client client(std::make_shared<Sink>());
  uint64_t typed = 0;
  for (auto _ : state) {
    (void)client.pane.link->send_input("a");
    // With no brain to acknowledge them, the keys would pile up in the resend store. The highest
    // possible number covers whatever was sent, and doing it once in sixteen keys spreads the
    // cost.
    if (++typed % 16 == 0) client.pane.stream->resend()->acknowledge("p1", ~uint64_t{0});
  }
}
BENCHMARK(WriteKey);

}  // namespace
}  // namespace headless
