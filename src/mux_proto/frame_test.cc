/*
 * Checks the frame codec in both directions. Messages are encoded and compared with bytes written
 * out by hand, then taken off a batch, decoded and encoded again, so a mistake shared by encoder
 * and decoder still shows against the fixed bytes. The other tests feed in bodies that are cut
 * short, hold bad UTF-8 or carry unknown kinds, and batches whose last frame is incomplete or too
 * long. Most of them go through reread, which turns each outcome of decoding into a string that
 * can be compared.
 */
#include "mux_proto/frame.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <limits>

namespace mux_proto {
namespace {

// Built from a list of numbers rather than a string literal, so that zero bytes count as content
// and don't end the string.
std::string bytes(std::initializer_list<int> values) {
  return std::string(values.begin(), values.end());
}

/// What a body decodes to, encoded again, or the error.
std::string reread(uint8_t kind, std::string_view body) {
  // Decoding has three outcomes: an error, an empty optional for a kind that may be skipped, and a
  // message. The stream number 7 is arbitrary, because the header that holds it is cut off again.
  Decoded decoded = decode_frame(kind, body);
  if (!decoded) return decoded.error().text();
  return *decoded ? encode_frame(**decoded, 7).substr(header_size) : "skipped";
}

// Each frame starts with four bytes of stream number, one of kind and four of body length, with
// the lowest byte first. In the Output row the length is 20: 8 for the offset, 8 for the
// input_ack, 1 for the flags and 3 for "out". Its offset 0x0102 shows the byte order, as it is
// written 2, 1.
TEST(Frame, EveryMessageHasItsKindAndLayout) {
  struct Case {
    Message message;
    std::string frame;
  };
  const Case cases[] = {
      {Hello{"{}"}, bytes({1, 0, 0, 0, 1, 2, 0, 0, 0}) + "{}"},
      {Ping{"p"}, bytes({1, 0, 0, 0, 2, 1, 0, 0, 0}) + "p"},
      {Pong{"p"}, bytes({1, 0, 0, 0, 3, 1, 0, 0, 0}) + "p"},
      {Goodbye{"bye"}, bytes({1, 0, 0, 0, 4, 3, 0, 0, 0}) + "bye"},
      {Notice{"n"}, bytes({1, 0, 0, 0, 5, 1, 0, 0, 0}) + "n"},
      {Control{"{}"}, bytes({1, 0, 0, 0, 8, 2, 0, 0, 0}) + "{}"},
      {Output{0x0102, 3, 4, "out"},
       bytes({1, 0, 0, 0, 16, 20, 0, 0, 0, 2, 1, 0, 0, 0, 0, 0, 0, 3, 0, 0, 0, 0, 0, 0, 0, 4}) +
           "out"},
      {Snapshot{1, 80, 24, 1000, "s"}, bytes({1, 0, 0, 0, 17, 17, 0,  0, 0,    1,    0, 0, 0,
                                              0, 0, 0, 0, 80, 0,  24, 0, 0xE8, 0x03, 0, 0}) +
                                           "s"},
      {Resized{1, 80, 24, 5},
       bytes({1, 0, 0, 0, 18, 16, 0, 0, 0, 1, 0, 0, 0, 80, 0, 24, 0, 5, 0, 0, 0, 0, 0, 0, 0})},
      {Checksum{1, 2},
       bytes({1, 0, 0, 0, 19, 16, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 2, 0, 0, 0, 0, 0, 0, 0})},
      {InputAck{1, 2},
       bytes({1, 0, 0, 0, 20, 16, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 2, 0, 0, 0, 0, 0, 0, 0})},
      {ResumeAt{1}, bytes({1, 0, 0, 0, 21, 8, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0})},
      {InputDropped{1, 2, "no"},
       bytes({1, 0, 0, 0, 22, 14, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 2, 0, 0, 0}) + "no"},
      {Exited{1, 2, 3},
       bytes({1, 0, 0, 0, 23, 13, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 2, 0, 0, 0, 3})},
      {StreamEnd{2, "end"}, bytes({1, 0, 0, 0, 24, 4, 0, 0, 0, 2}) + "end"},
      {Open{"{}"}, bytes({1, 0, 0, 0, 32, 2, 0, 0, 0}) + "{}"},
      {Input{1, "ls"}, bytes({1, 0, 0, 0, 33, 10, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0}) + "ls"},
      {Text{1, Text::fenced, "ж"},
       bytes({1, 0, 0, 0, 34, 11, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0x80}) + "ж"},
      {Resize{1, 80, 24, 640, 480, 1},
       bytes({1, 0, 0, 0, 35, 13, 0, 0, 0, 1, 0, 0, 0, 80, 0, 24, 0, 0x80, 2, 0xE0, 1, 1})},
      {Credit{65536}, bytes({1, 0, 0, 0, 36, 4, 0, 0, 0, 0, 0, 1, 0})},
      {Pause{}, bytes({1, 0, 0, 0, 37, 0, 0, 0, 0})},
      {Resume{9}, bytes({1, 0, 0, 0, 38, 8, 0, 0, 0, 9, 0, 0, 0, 0, 0, 0, 0})},
      {Refresh{}, bytes({1, 0, 0, 0, 39, 0, 0, 0, 0})},
      {Close{}, bytes({1, 0, 0, 0, 40, 0, 0, 0, 0})},
      {Extra{"x"}, bytes({1, 0, 0, 0, 134, 1, 0, 0, 0}) + "x"},
  };
  // A type that is added to Message without a row here fails the test at this point.
  ASSERT_EQ(std::size(cases), std::variant_size_v<Message>);
  for (const Case& c : cases) {
    std::string frame = encode_frame(c.message, 1);
    EXPECT_EQ(frame, c.frame) << "kind " << int{kinds[c.message.index()]};
    std::string_view batch = frame;
    std::optional<Frame> taken = take_frame(batch);
    // The frame has to be the whole batch: take_frame moves the view past what it took, so nothing
    // may be left. It is an ASSERT because the lines below dereference the result.
    ASSERT_TRUE(taken && batch.empty());
    EXPECT_EQ(reread(taken->kind, taken->body), frame.substr(header_size));
    EXPECT_EQ(encode_raw_frame(1, taken->kind, taken->body), frame);
  }
}

// Every row gives a body of zero bytes that stops exactly where the named field would begin, so
// the fields before it are complete and the error must name this one.
TEST(Frame, ABodyThatEndsEarlyNamesTheFieldThatIsMissing) {
  struct Case {
    int kind;
    size_t length;  // the shortest one that lacks the field
    const char* field;
  };
  const Case cases[] = {
      {16, 0, "offset"},    {16, 8, "input_ack"}, {16, 16, "flags"},
      {17, 0, "offset"},    {17, 8, "cols"},      {17, 10, "rows"},
      {17, 12, "history"},  {18, 0, "gen"},       {18, 4, "cols"},
      {18, 6, "rows"},      {18, 8, "at_offset"}, {19, 0, "offset"},
      {19, 8, "hash"},      {20, 0, "input_seq"}, {20, 8, "in_offset_after"},
      {21, 0, "resume_at"}, {22, 0, "input_seq"}, {22, 8, "limit"},
      {23, 0, "at_offset"}, {23, 8, "code"},      {23, 12, "how"},
      {24, 0, "reason"},    {33, 0, "input_seq"}, {34, 0, "input_seq"},
      {34, 8, "reader"},    {35, 0, "gen"},       {35, 4, "cols"},
      {35, 6, "rows"},      {35, 8, "px_w"},      {35, 10, "px_h"},
      {35, 12, "claim"},    {36, 0, "bytes"},     {38, 0, "have_offset"},
  };
  for (const Case& c : cases) {
    std::string expected =
        fmt::format("a record of kind 0x{:02x} ended before its {}", c.kind, c.field);
    EXPECT_EQ(reread(c.kind, std::string(c.length, '\0')), expected);
    // Half a field is no field.
    if (c.length > 0) {
      // With one byte less, the field before is the one cut short, so the error must name that
      // one. For kind 16, 8 bytes lack input_ack, but 7 bytes already lack offset. Length 0 is
      // left out, since subtracting 1 from it would wrap around.
      EXPECT_NE(reread(c.kind, std::string(c.length - 1, '\0')), expected);
    }
  }
}

// In kinds 4, 22 and 24 a byte that is not UTF-8 becomes U+FFFD, which is EF BF BD in UTF-8. Kind
// 34 carries typed text, where a replacement would change the input, so the whole record is
// refused.
TEST(Frame, TextsForPeopleAreRepairedAndTypedTextIsNot) {
  std::string seq(8, '\0');
  EXPECT_EQ(reread(4, "a\xff"), "a\xEF\xBF\xBD");
  EXPECT_EQ(reread(24, "\x01\xff"), "\x01\xEF\xBF\xBD");
  // The eight zero bytes are the input_seq and the next four the limit; the text starts after
  // them.
  EXPECT_EQ(reread(22, seq + bytes({0, 0, 0, 0}) + "\xff"),
            seq + bytes({0, 0, 0, 0}) + "\xEF\xBF\xBD");
  EXPECT_EQ(reread(34, seq + "\x01\xff"), "the text of a record of kind 0x22 is not UTF-8");
}

// A kind from 128 up may be unknown and is passed over, while an unknown one below that is an
// error. The list takes numbers from the gaps between the known kinds, and both ends of the lower
// half.
TEST(Frame, UnknownKindsAreSkippedOnlyInTheUpperHalf) {
  EXPECT_EQ(reread(200, "anything"), "skipped");
  for (int kind : {0, 6, 7, 9, 15, 25, 31, 41, 127}) {
    EXPECT_EQ(reread(kind, ""),
              fmt::format("a record of kind 0x{:02x}, which this side does not know and cannot "
                          "read past",
                          kind));
  }
  // Bytes after the last field of a known kind are ignored: Close has no fields at all, and Credit
  // reads four bytes and leaves the two nines.
  EXPECT_EQ(reread(40, "ignored"), "");
  EXPECT_EQ(reread(36, bytes({1, 0, 0, 0, 9, 9})), bytes({1, 0, 0, 0}));
}

TEST(Frame, ABatchIsTakenApartUntilSomethingIsNotWhole) {
  std::string batch = encode_frame(Close{}, 3) + encode_frame(Input{1, "ls"}, 4);
  std::string_view rest = batch;
  EXPECT_EQ(take_frame(rest)->stream, 3);
  EXPECT_EQ(take_frame(rest)->stream, 4);
  EXPECT_FALSE(take_frame(rest));
  EXPECT_TRUE(rest.empty());

  // The cuts go from one missing byte to a second frame of which a single byte is left, so they
  // fall in its body and in its header. The first frame must come out each time, and the
  // incomplete rest must stay in the view, where later bytes can complete it.
  for (size_t cut = 1; cut < header_size + 10; ++cut) {
    rest = std::string_view(batch).substr(0, batch.size() - cut);
    EXPECT_TRUE(take_frame(rest));
    EXPECT_FALSE(take_frame(rest)) << cut;
    EXPECT_FALSE(rest.empty());
  }

  // The length bytes 1, 0, 0, 2 mean 0x02000001, one more than the longest body. All those bytes
  // are present, so the frame is refused for its length and not for being incomplete.
  std::string over = bytes({1, 0, 0, 0, 5, 1, 0, 0, 2}) + std::string(longest_body + 1, 'x');
  rest = over;
  EXPECT_FALSE(take_frame(rest));
  // Byte 5 is the lowest byte of the length, after four of stream and one of kind. Clearing it
  // gives 0x02000000, which is just allowed; the one "x" too many stays behind in the view.
  over[5] = 0;
  rest = over;
  EXPECT_EQ(take_frame(rest)->body.size(), longest_body);
}

}  // namespace
}  // namespace mux_proto
