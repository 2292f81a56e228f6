/*
 * Feeds the reader from a transport that cuts a text into pieces, and compares what comes out as
 * text. read_all() runs a reader until its end or first error. The tests vary the size of the
 * pieces, the point where the bytes stop, and what precedes the first line.
 */
#include "headless/mux/frame_reader.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>

namespace headless {
namespace {

using mux_proto::encode_raw_frame;

/// Gives its bytes in pieces of a size, and an interruption before each.
class Pieces : public MuxTransport {
 public:
  Pieces(std::string bytes, size_t piece) : bytes_(std::move(bytes)), piece_(piece) {}

  base::Result<size_t> read(std::span<char> buffer) override {
    // The flag flips with each call and starts as true, so the first read fails, the second
    // delivers, and so on. A reader that doesn't try again gets no bytes at all.
    if (std::exchange(interrupt_, !interrupt_)) return base::fail(base::ErrorKind::Interrupted, "");
    // Behind the last byte this copies 0 bytes, which tells the reader that the stream is over.
    size_t count = bytes_.copy(buffer.data(), std::min(buffer.size(), piece_), at_);
    at_ += count;
    largest_buffer = std::max(largest_buffer, buffer.size());
    return count;
  }
  base::Result<> write_all(std::string_view) override { return {}; }
  void close() override {}

  size_t largest_buffer = 0;

 private:
  std::string bytes_;
  size_t piece_;
  size_t at_ = 0;
  bool interrupt_ = true;
};

/// The frames of a text as "stream/kind:length", and how it ended.
std::string read_all(std::string bytes, size_t piece) {
  FrameReader reader(std::make_shared<Pieces>(std::move(bytes), piece));
  std::string seen;
  while (true) {
    auto frame = reader.next();
    if (!frame) return seen + frame.error().text;
    if (!*frame) return seen + "end";
    std::string_view body = (*frame)->body;
    EXPECT_EQ(std::ranges::count(body, 'x'), body.size());
    seen += fmt::format("{}/{}:{} ", (*frame)->stream, (*frame)->kind, body.size());
  }
}

TEST(FrameReader, FramesComeWholeHoweverTheirBytesCome) {
  std::string bytes = encode_raw_frame(7, 16, "xxx") + encode_raw_frame(8, 40, "") +
                      encode_raw_frame(9, 17, std::string(600'000, 'x')) +
                      encode_raw_frame(7, 16, std::string(100'000, 'x')) +
                      encode_raw_frame(7, 16, "x");
  // A header has 9 bytes, so a piece of 8 stops one byte short of it and one of 9 just behind it.
  // The largest piece leaves the limit to the buffer.
  for (size_t piece : {1, 8, 9, 65'536, 10'000'000}) {
    EXPECT_EQ(read_all(bytes, piece), "7/16:3 8/40:0 9/17:600000 7/16:100000 7/16:1 end") << piece;
  }
  // The last frame has 10 bytes. Losing 1 or 9 of them leaves a torn frame, losing all 10 a clean
  // end.
  for (size_t cut : {1, 9, 10}) {
    EXPECT_EQ(read_all(bytes.substr(0, bytes.size() - cut), 1000),
              cut == 10 ? "7/16:3 8/40:0 9/17:600000 7/16:100000 end"
                        : "7/16:3 8/40:0 9/17:600000 7/16:100000 the multiplexer ended mid-frame");
  }
}

TEST(FrameReader, AnAnnouncedLengthIsNotBelieved) {
  std::string longest = encode_raw_frame(2, 16, std::string(mux_proto::longest_body, 'x'));
  EXPECT_EQ(read_all(longest, 1 << 20), "2/16:33554432 end");

  auto claim = std::make_shared<Pieces>(longest.substr(0, 5000), 1 << 20);
  FrameReader reader(claim);
  EXPECT_EQ(reader.next().error().text, "the multiplexer ended mid-frame");
  // Just 5000 bytes came of a frame that announces 32 MiB, so the buffer must not have grown past
  // its first step.
  EXPECT_LE(claim->largest_buffer, 1 << 20);

  // Byte 5 is the lowest of the length, so the frame now announces one byte more than the limit.
  ++longest[5];
  EXPECT_EQ(read_all(longest, 1 << 20), "a multiplexer frame of 33554433 bytes is over the limit");
}

TEST(FrameReader, TheFirstLineMayFollowABanner) {
  for (size_t piece : {1, 5, 100'000}) {
    FrameReader reader(std::make_shared<Pieces>(
        std::string(60'000, 'x') + "ONDRELMUX\nONDRELMUX2\n" + encode_raw_frame(2, 40, ""), piece));
    EXPECT_TRUE(reader.skip_to_line("ONDRELMUX2\n"));
    EXPECT_EQ((*reader.next())->kind, 40);
  }
  // After 66 pieces 65,990 bytes are skipped, which is over the 65,536 allowed.
  FrameReader noise(std::make_shared<Pieces>(std::string(70'000, 'x'), 1000));
  EXPECT_EQ(noise.skip_to_line("ONDRELMUX2\n").error().text,
            "the multiplexer printed something else instead of its first line");
  FrameReader silence(std::make_shared<Pieces>("ONDREL", 1000));
  EXPECT_EQ(silence.skip_to_line("ONDRELMUX2\n").error().text,
            "the multiplexer ended before its first line");
}

}  // namespace
}  // namespace headless
