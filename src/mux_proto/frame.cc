/*
 * Encodes messages into frames and decodes them again, with one list of fields for both
 * directions. Encoding walks the list and appends each field behind a header whose length is
 * filled in last. Decoding goes the other way: a frame is cut off a batch, its kind byte selects a
 * decoder from a table, and that decoder walks the same list, taking fields off the front of the
 * body. Decoded views point into the batch, so its bytes must outlive them.
 */
#include "mux_proto/frame.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <bit>
#include <concepts>
#include <cstring>
#include <limits>
#include <type_traits>

#include "base/utf8.h"

namespace mux_proto {
namespace {

// ---- The layouts ----

template <class M, class T>
concept Is = std::same_as<std::remove_const_t<M>, T>;

// Each hands the fields of a message to `f` with their names, in their order on
// the wire, until `f` says no. Numbers have the width of their type; a text or
// bytes take the rest of the body.
bool fields(Is<Hello> auto& m, auto f) {
  // `Is` ignores const, so the same list serves a const message being encoded and a mutable one
  // being decoded.
  return f("json", m.json);
}
bool fields(Is<Ping> auto& m, auto f) {
  return f("payload", m.payload);
}
bool fields(Is<Pong> auto& m, auto f) {
  return f("payload", m.payload);
}
bool fields(Is<Goodbye> auto& m, auto f) {
  return f("text", m.text);
}
bool fields(Is<Notice> auto& m, auto f) {
  return f("bytes", m.bytes);
}
bool fields(Is<Control> auto& m, auto f) {
  return f("json", m.json);
}
bool fields(Is<Output> auto& m, auto f) {
  // The && stops at the first field that fails, and later ones keep their initial values. The
  // numbers take 8 + 8 + 1 = 17 bytes, and the output is whatever follows.
  return f("offset", m.offset) && f("input_ack", m.input_ack) && f("flags", m.flags) &&
         f("bytes", m.bytes);
}
bool fields(Is<Snapshot> auto& m, auto f) {
  return f("offset", m.offset) && f("cols", m.cols) && f("rows", m.rows) &&
         f("history", m.history) && f("bytes", m.bytes);
}
bool fields(Is<Resized> auto& m, auto f) {
  // There is no text to take the rest here. Bytes after the last number are not looked at, so a
  // longer body still decodes.
  return f("gen", m.gen) && f("cols", m.cols) && f("rows", m.rows) && f("at_offset", m.at_offset);
}
bool fields(Is<Checksum> auto& m, auto f) {
  return f("offset", m.offset) && f("hash", m.hash);
}
bool fields(Is<InputAck> auto& m, auto f) {
  return f("input_seq", m.input_seq) && f("in_offset_after", m.in_offset_after);
}
bool fields(Is<ResumeAt> auto& m, auto f) {
  return f("resume_at", m.resume_at);
}
bool fields(Is<InputDropped> auto& m, auto f) {
  return f("input_seq", m.input_seq) && f("limit", m.limit) && f("text", m.text);
}
bool fields(Is<Exited> auto& m, auto f) {
  return f("at_offset", m.at_offset) && f("code", m.code) && f("how", m.how);
}
bool fields(Is<StreamEnd> auto& m, auto f) {
  return f("reason", m.reason) && f("text", m.text);
}
bool fields(Is<Open> auto& m, auto f) {
  return f("json", m.json);
}
bool fields(Is<Input> auto& m, auto f) {
  return f("input_seq", m.input_seq) && f("bytes", m.bytes);
}
bool fields(Is<Text> auto& m, auto f) {
  return f("input_seq", m.input_seq) && f("reader", m.reader) && f("text", m.text);
}
bool fields(Is<Resize> auto& m, auto f) {
  return f("gen", m.gen) && f("cols", m.cols) && f("rows", m.rows) && f("px_w", m.px_w) &&
         f("px_h", m.px_h) && f("claim", m.claim);
}
bool fields(Is<Credit> auto& m, auto f) {
  return f("bytes", m.bytes);
}
bool fields(Is<Resume> auto& m, auto f) {
  return f("have_offset", m.have_offset);
}
bool fields(Is<Extra> auto& m, auto f) {
  return f("bytes", m.bytes);
}
// Pause, Refresh and Close come here and have empty bodies. A message that has members but no list
// of its own does not match, so forgetting the list stops the build.
template <class M>
  requires std::is_empty_v<M>
bool fields(M&, auto) {
  return true;
}

// ---- Numbers ----

template <std::unsigned_integral T>
T to_little_endian(T number) {
  // Swapping twice gives the number back, so this serves loading as well as appending.
  return std::endian::native == std::endian::little ? number : std::byteswap(number);
}

template <std::unsigned_integral T>
void append(std::string& out, T number) {
  number = to_little_endian(number);
  out.append(reinterpret_cast<const char*>(&number), sizeof number);
}

// The caller must have checked that enough bytes are there. They are copied because a number in a
// body can start at any address, aligned or not.
template <std::unsigned_integral T>
T load(const char* bytes) {
  T number;
  std::memcpy(&number, bytes, sizeof number);
  return to_little_endian(number);
}

// ---- Bodies ----

void append_field(std::string& out, std::unsigned_integral auto number) {
  append(out, number);
}
void append_field(std::string& out, std::string_view bytes) {
  out += bytes;
}

// Each takes a field off the front of a body, false when it isn't wholly there.

template <std::unsigned_integral T>
bool take_field(std::string_view& body, T& number) {
  // A failed take leaves both the body and the number as they were.
  if (body.size() < sizeof number) return false;
  number = load<T>(body.data());
  body.remove_prefix(sizeof number);
  return true;
}
// The body isn't shortened, so a field listed after this one would see the same bytes again. That
// is why such a field has to come last.
bool take_field(std::string_view& body, std::string_view& bytes) {
  bytes = body;
  return true;
}
/// A text for a person is repaired, not refused.
bool take_field(std::string_view& body, std::string& text) {
  text = base::repair_utf8(body);
  return true;
}

// Fills the message in place inside `out`, and the first field that is not whole ends the walk and
// gives the error its name. A Resize body of 6 bytes yields `gen` and `cols`, then fails at
// `rows`. After an error `out` holds a half-filled message.
template <class T>
std::optional<DecodeError> decode_body(std::string_view body, Message& out) {
  T& message = out.emplace<T>();
  std::optional<DecodeError> error;
  fields(message, [&](std::string_view name, auto& field) {
    if (take_field(body, field)) return true;
    error = {.what = DecodeError::Case::EndedEarly, .kind = kind_of<T>(), .field = name};
    return false;
  });
  // This text is a view of the body, so it cannot be repaired in place as a std::string field is;
  // bad UTF-8 is refused instead.
  if constexpr (std::same_as<T, Text>) {
    if (!error && !base::is_valid_utf8(message.text)) {
      error = {.what = DecodeError::Case::NotUtf8, .kind = kind_of<T>(), .field = "text"};
    }
  }
  return error;
}

using DecodeBody = std::optional<DecodeError> (*)(std::string_view, Message&);

// The pointer is never followed; it only lets the compiler deduce the list of messages. Kinds
// without a message keep a null entry, which `decode_frame` tests for.
template <class... Messages>
constexpr std::array<DecodeBody, 256> decoders_of(std::variant<Messages...>*) {
  std::array<DecodeBody, 256> decoders{};
  ((decoders[kind_of<Messages>()] = decode_body<Messages>), ...);
  return decoders;
}
constexpr std::array<DecodeBody, 256> decoders = decoders_of(static_cast<Message*>(nullptr));

constexpr size_t length_offset = 5;

// A length beyond 32 bits is capped, not wrapped: 2^32 + 5 would otherwise announce a body of 5
// bytes. The capped value is above `longest_body`, so `take_frame` refuses it.
void append_header(std::string& out, uint32_t stream, uint8_t kind, size_t length) {
  append(out, stream);
  append(out, kind);
  append(out,
         static_cast<uint32_t>(std::min<size_t>(length, std::numeric_limits<uint32_t>::max())));
}

}  // namespace

// The length is known only once the body is written, so the header first gets 0. `start` is needed
// because `out` may hold earlier frames: with 20 bytes there already, the length goes to bytes 25
// to 28.
void append_frame(std::string& out, uint32_t stream, const Message& message) {
  size_t start = out.size();
  append_header(out, stream, kinds[message.index()], 0);
  std::visit(
      [&](const auto& body) {
        fields(body, [&](std::string_view, const auto& field) {
          append_field(out, field);
          return true;
        });
      },
      message);
  auto length = to_little_endian(static_cast<uint32_t>(
      std::min<size_t>(out.size() - start - header_size, std::numeric_limits<uint32_t>::max())));
  // The address is taken only now, since appending the body may have moved the buffer.
  std::memcpy(out.data() + start + length_offset, &length, sizeof length);
}

std::string encode_frame(const Message& message, uint32_t stream) {
  std::string frame;
  append_frame(frame, stream, message);
  return frame;
}

void append_raw_frame(std::string& out, uint32_t stream, uint8_t kind, std::string_view body) {
  append_header(out, stream, kind, body.size());
  out += body;
}

std::string encode_raw_frame(uint32_t stream, uint8_t kind, std::string_view body) {
  std::string frame;
  frame.reserve(header_size + body.size());
  append_raw_frame(frame, stream, kind, body);
  return frame;
}

Decoded decode_frame(uint8_t kind, std::string_view body) {
  DecodeBody decode = decoders[kind];
  if (!decode) {
    // The high bit marks kinds that can be skipped. An unknown 0x90 gives an empty success, while
    // an unknown 0x30 is an error.
    if (kind & 0x80) return std::nullopt;
    return std::unexpected(DecodeError{.what = DecodeError::Case::UnknownKind, .kind = kind});
  }
  // The first in_place makes the result a success, the second puts a default message into the
  // optional, so that there is something for the decoder to replace.
  Decoded decoded(std::in_place, std::in_place);
  if (auto error = decode(body, **decoded)) return std::unexpected(std::move(*error));
  return decoded;
}

std::string DecodeError::text() const {
  switch (what) {
    case Case::EndedEarly:
      return fmt::format("a record of kind 0x{:02x} ended before its {}", kind, field);
    case Case::NotUtf8:
      return fmt::format("the {} of a record of kind 0x{:02x} is not UTF-8", field, kind);
    case Case::BadJson:
      return fmt::format("the JSON of a record of kind 0x{:02x}: {}", kind, message);
    case Case::BadValue:
      return fmt::format("a record of kind 0x{:02x} has {} for its {}, which means nothing here",
                         kind, value, field);
    // Leaves the switch for the sentence below. Without a default label, the compiler can warn
    // when a new case is not handled.
    case Case::UnknownKind: break;
  }
  return fmt::format(
      "a record of kind 0x{:02x}, which this side does not know and cannot read past", kind);
}

std::optional<Header> read_header(std::string_view bytes) {
  if (bytes.size() < header_size) return {};
  return Header{load<uint32_t>(bytes.data()), load<uint8_t>(bytes.data() + 4),
                load<uint32_t>(bytes.data() + length_offset)};
}

std::optional<Frame> take_frame(std::string_view& batch) {
  std::optional<Header> header = read_header(batch);
  // The order matters: a header proves that there are at least 9 bytes, so the subtraction cannot
  // wrap. A refusal leaves `batch` untouched, and the caller can tell a clean end from a broken or
  // partial frame by whether it is empty.
  if (!header || header->length > longest_body || batch.size() - header_size < header->length) {
    return {};
  }
  Frame frame{header->stream, header->kind, batch.substr(header_size, header->length)};
  batch.remove_prefix(frame.size());
  return frame;
}

}  // namespace mux_proto
