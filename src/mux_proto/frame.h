// The frames that a client and a brain exchange. Each is a header of 9 bytes
// and a body whose layout follows from its kind; all numbers are little-endian:
//
//   offset 0   u32  stream: 0 for the connection itself, 1 for control messages,
//                   from 2 on one a pane, numbered by the client
//   offset 4   u8   kind
//   offset 5   u32  length of the body, at most 32 MiB
//
// Both ends encode and decode with this file. Nothing here allocates, except for
// a text that must be kept; a decoded message points into the bytes it came from.
#pragma once
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

namespace mux_proto {

inline constexpr size_t header_size = 9;
inline constexpr uint32_t longest_body = 32 << 20;

inline constexpr uint32_t connection_stream = 0;
inline constexpr uint32_t control_stream = 1;
inline constexpr uint32_t first_pane_stream = 2;

/// A frame whose body has not been looked at.
struct Frame {
  uint32_t stream = 0;
  uint8_t kind = 0;
  std::string_view body;

  size_t size() const { return header_size + body.size(); }
};

// ---- Either side, about the connection ----

struct Hello {
  std::string_view json;  // hello.h
};
struct Ping {
  std::string_view payload;
};
/// The payload of the ping that it answers.
struct Pong {
  std::string_view payload;
};
/// The brain refuses or ends the connection.
struct Goodbye {
  std::string text;
};
struct Notice {
  std::string_view bytes;
};
struct Control {
  std::string_view json;  // control.h
};

// ---- From the brain, about a pane ----

struct Output {
  uint64_t offset = 0;  // of the first byte in everything the pane wrote
  uint64_t input_ack = 0;
  uint8_t flags = 0;
  std::string_view bytes;
};
/// The whole screen, as an escape stream that draws it on an empty terminal.
struct Snapshot {
  uint64_t offset = 0;
  uint16_t cols = 0;
  uint16_t rows = 0;
  uint32_t history = 0;
  std::string_view bytes;
};
struct Resized {
  uint32_t gen = 0;
  uint16_t cols = 0;
  uint16_t rows = 0;
  uint64_t at_offset = 0;
};
struct Checksum {
  uint64_t offset = 0;
  uint64_t hash = 0;
};
/// Every input up to this number was typed.
struct InputAck {
  uint64_t input_seq = 0;
  uint64_t in_offset_after = 0;
};
struct ResumeAt {
  uint64_t resume_at = 0;
};
/// The input with this number was not typed. A limit of 0 means: for the reason in the text.
struct InputDropped {
  uint64_t input_seq = 0;
  uint32_t limit = 0;
  std::string text;
};
struct Exited {
  uint64_t at_offset = 0;
  uint32_t code = 0;
  uint8_t how = 0;
};
struct StreamEnd {
  uint8_t reason = 0;
  std::string text;

  /// The brain makes way for a newer build of itself, and its panes live on.
  bool is_upgrade() const { return reason == 2 || reason == 3; }
};

// ---- From the client, about a pane ----

struct Open {
  std::string_view json;  // OpenRecord in control.h
};
/// Typed keys.
struct Input {
  uint64_t input_seq = 0;
  std::string_view bytes;
};
/// Text with flags, such as a paste.
struct Text {
  /// Set in `reader`: typed between bracketed-paste marks or not at all.
  static constexpr uint8_t fenced = 0x80;

  uint64_t input_seq = 0;
  uint8_t reader = 0;
  std::string_view text;
};
struct Resize {
  uint32_t gen = 0;
  uint16_t cols = 0;
  uint16_t rows = 0;
  uint16_t px_w = 0;
  uint16_t px_h = 0;
  uint8_t claim = 0;
};
/// So many more bytes of output may be sent.
struct Credit {
  uint32_t bytes = 0;
};
/// No output until `Resume`.
struct Pause {};
struct Resume {
  uint64_t have_offset = 0;
};
struct Refresh {};
struct Close {};

/// Known, but sent by neither side today.
struct Extra {
  std::string_view bytes;
};

using Message = std::variant<Hello, Ping, Pong, Goodbye, Notice, Control, Output, Snapshot, Resized,
                             Checksum, InputAck, ResumeAt, InputDropped, Exited, StreamEnd, Open,
                             Input, Text, Resize, Credit, Pause, Resume, Refresh, Close, Extra>;

/// The kind byte of each message, in the order of `Message`.
inline constexpr uint8_t kinds[] = {1,  2,  3,  4,  5,  8,  16, 17, 18, 19, 20, 21, 22,
                                    23, 24, 32, 33, 34, 35, 36, 37, 38, 39, 40, 134};

template <class T, size_t index = 0>
constexpr uint8_t kind_of() {
  static_assert(std::size(kinds) == std::variant_size_v<Message>);
  if constexpr (std::is_same_v<T, std::variant_alternative_t<index, Message>>) {
    return kinds[index];
  } else {
    return kind_of<T, index + 1>();
  }
}

// ---- Encoding ----

/// Appends a whole frame, so that a caller can keep one buffer and write once.
void append_frame(std::string& out, uint32_t stream, const Message& message);
std::string encode_frame(const Message& message, uint32_t stream);

/// The same for any kind and a body that is encoded already.
void append_raw_frame(std::string& out, uint32_t stream, uint8_t kind, std::string_view body);
std::string encode_raw_frame(uint32_t stream, uint8_t kind, std::string_view body);

// ---- Decoding ----

struct DecodeError {
  enum class Case { EndedEarly, NotUtf8, BadJson, BadValue, UnknownKind };

  Case what = Case::UnknownKind;
  uint8_t kind = 0;
  std::string_view field;
  uint64_t value = 0;
  std::string message;  // the JSON reader's

  std::string text() const;
};

/// None for a kind that a newer peer may send and this side can do without.
using Decoded = std::expected<std::optional<Message>, DecodeError>;

Decoded decode_frame(uint8_t kind, std::string_view body);

/// The header at the start of `bytes`, with the length of the body that it
/// announces; none when there are fewer than 9 bytes. The length is unchecked.
struct Header {
  uint32_t stream = 0;
  uint8_t kind = 0;
  uint32_t length = 0;
};
std::optional<Header> read_header(std::string_view bytes);

/// Takes the first frame off a text of whole frames. None at its end, and where
/// what is left is no whole frame within the limit: `batch` is then not empty.
std::optional<Frame> take_frame(std::string_view& batch);

}  // namespace mux_proto
