// A light second reader of a pane's output, beside the parser that draws it.
//
// It finds what the parser has no use for: operating-system commands, a full
// reset, the mouse switched on. And it knows what a chunk left unfinished, so that
// a screen can be written out in such a way that a fresh terminal goes on exactly
// where this one stands. It never changes the screen. It lives under its
// terminal's lock, and is replaced together with a terminal that is built anew.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "ondrel_vt/c1_watch.h"
#include "ondrel_vt/shadow_output.h"
#include "parvex/escape_table.h"

namespace ondrel_vt {

struct Shadow {
  explicit Shadow(OscInterest interest) : output(interest) {}

  ShadowOutput output;

  // What follows is for feed_shadow_bytes and shadow_tail.
  /// The parser's own states: both agree on where every sequence ends.
  parvex::State state = parvex::State::Ground;
  /// The sequence in progress, without the bytes that mean nothing in it.
  std::string sequence;
  /// Length of `sequence` up to its last introducer: what is kept when it grows too long.
  size_t mark = 0;
  bool is_truncated = false;
  /// The ESC that began this sequence also ended an operating-system command.
  bool ended_osc = false;
  /// The start of a character that the last chunk cut off, up to 3 bytes.
  std::string unfinished;
  std::optional<char32_t> last_char;
  C1Watch c1;
};

/// Reads the next chunk of output; what it finds is in `shadow.output`.
void feed_shadow_bytes(Shadow& shadow, std::string_view bytes);

/// What a fresh terminal must still be told after it got the screen.
struct ShadowTail {
  /// The start of a sequence or a character. Valid until the next bytes.
  std::string_view bytes;
  /// `bytes` lacks the end of a long sequence.
  bool is_truncated = false;
  /// An 8-bit control sequence is under way, which `bytes` can't express.
  bool c1_pending = false;
  /// The last character that was printed.
  std::optional<char32_t> last_char;
};

ShadowTail shadow_tail(const Shadow& shadow);

}  // namespace ondrel_vt
