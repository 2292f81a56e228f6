/*
 * Greets the brain over a fresh transport under a time limit. talk() writes our hello, skips to
 * the first line of the wire and lets await_hello() read frames up to the answer, while a watcher
 * thread closes the transport if that takes too long. A failure travels up as a Refusal and
 * becomes one text at the end.
 */
#include "headless/mux/handshake.h"

#include <fmt/format.h>

#include <atomic>
#include <variant>

#include "base/channel.h"
#include "base/thread.h"
#include "mux_proto/frame.h"

namespace headless {
namespace {

struct Refusal {
  // A view, so it needs a literal or other text that outlives the refusal.
  std::string_view what;
  std::string why;
};
using Answer = std::expected<mux_proto::ServerHello, Refusal>;

std::unexpected<Refusal> refuse(std::string_view what, std::string why) {
  return std::unexpected(Refusal{what, std::move(why)});
}

/// Reads until the brain's hello; whatever else comes first is dropped.
Answer await_hello(FrameReader& reader) {
  while (true) {
    auto frame = reader.next();
    if (!frame) return refuse("the brain's hello did not arrive", frame.error().text);
    if (!*frame) {
      return refuse("the brain's hello did not arrive",
                    "the brain closed the pipe before saying hello");
    }
    mux_proto::Decoded message = mux_proto::decode_frame((*frame)->kind, (*frame)->body);
    if (!message) return refuse("the brain's first frame", message.error().text());
    // A frame that decodes to no message is passed over, not refused.
    if (!*message) continue;
    if (auto* goodbye = std::get_if<mux_proto::Goodbye>(&**message)) {
      return refuse("the brain refused", goodbye->text);
    }
    if (auto* hello = std::get_if<mux_proto::Hello>(&**message)) {
      auto read = mux_proto::parse_server_hello(hello->json);
      if (!read) return refuse("the brain's hello is unreadable", read.error().text);
      return *std::move(read);
    }
  }
}

Answer talk(MuxTransport& transport, FrameReader& reader, const mux_proto::ClientHello& hello) {
  std::string ours =
      mux_proto::encode_frame(mux_proto::Hello{hello.to_json()}, mux_proto::connection_stream);
  if (auto written = transport.write_all(ours); !written) {
    return refuse("the brain would not take the hello", written.error().text);
  }
  if (auto found = reader.skip_to_line(mux_proto::first_line); !found) {
    return refuse("the brain did not open the mux wire", found.error().text);
  }
  return await_hello(reader);
}

}  // namespace

std::expected<mux_proto::ServerHello, std::string> exchange_hellos(
    const std::shared_ptr<MuxTransport>& transport, FrameReader& reader,
    const mux_proto::ClientHello& hello, std::chrono::milliseconds timeout) {
  std::atomic<bool> late = false;
  // Nothing is sent through this channel; its end tells the watcher to stop.
  auto [done, watched] = base::channel<std::monostate>(1);
  auto watcher = base::Thread::start(
      "ondrel-mux-hello",
      [&late, &watched, transport, deadline = base::Instant::clock::now() + timeout] {
        if (watched.recv_until(deadline).error() != base::ChannelStatus::TimedOut) return;
        late = true;
        // Meant to get talk() out of a read or write that would otherwise go on waiting.
        transport->close();
      });
  if (!watcher) return std::unexpected("cannot watch the handshake: " + watcher.error().text);
  Answer answer = talk(*transport, reader, hello);
  done = {};
  // The watcher refers to variables on this stack, and the value of late is final once it has
  // ended.
  watcher->join();
  // A hello that came just as the time ran out is of no use, since the transport is closed.
  if (answer && !late) return *std::move(answer);
  Refusal refusal = answer ? Refusal{"the brain's hello did not arrive", ""} : answer.error();
  // Replaces the error that the closing caused. With a timeout of 500 the text ends in "it took
  // longer than 500 ms".
  if (late) refusal.why = fmt::format("it took longer than {} ms", timeout.count());
  return std::unexpected(fmt::format("{}: {}", refusal.what, refusal.why));
}

}  // namespace headless
