// The state machine that cuts a program's output into text, control characters and
// escape sequences (ECMA-48, with UTF-8 text). It knows what a sequence looks like and
// nothing of what it means: that is the consumer's part.
//
// A consumer has these functions, called in the order of the stream:
//
//   print(std::string_view)              printable ASCII, as much of it as there is; the seven
//                                        bytes behind it can be read too
//   print(std::span<const char32_t>)     other text; U+FFFD for what is no UTF-8
//   execute(uint8_t)                     a control character (C0, or C1 as a single byte)
//   csi_dispatch(const Sequence&, char final)
//   esc_dispatch(const Sequence&, char final)
//   osc_dispatch(std::span<const std::string_view> fields, bool bell_terminated)
//   hook(const Sequence&, char final), put(std::string_view), unhook()     a DCS string
//   terminated()                         true makes the parser return early
//
// Single bytes are handled by a table (escape_table.h); the runs that output consists of,
// namely text, numbers and string contents, are taken as a whole.
#pragma once
#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "base/utf8.h"
#include "parvex/digits.h"
#include "parvex/escape_table.h"
#include "parvex/osc_buffer.h"
#include "parvex/params.h"
#include "parvex/text_run.h"

namespace parvex {

/// What a sequence said before its final byte.
struct Sequence {
  Params params;
  std::array<char, 2> collected{};
  uint8_t collected_size = 0;
  /// More parameters or intermediates than fit: the consumer must not act on it.
  bool ignoring = false;

  /// Bytes between the introducer and the final byte that are no numbers: "?" or " ".
  std::string_view intermediates() const { return {collected.data(), collected_size}; }
};

class EscapeParser {
 public:
  /// Takes all bytes.
  template <class Consumer>
  void advance(Consumer& consumer, std::string_view bytes) {
    while (!bytes.empty()) bytes.remove_prefix(advance_until_terminated(consumer, bytes));
  }

  /// Stops when the consumer says so. Returns the number of bytes taken.
  template <class Consumer>
  size_t advance_until_terminated(Consumer& consumer, std::string_view bytes) {
    const char* at = bytes.data();
    const char* const end = at + bytes.size();
    do {
      at =
          state_ == State::Ground ? read_text(consumer, at, end) : read_sequence(consumer, at, end);
    } while (at != end && !consumer.terminated());
    return at - bytes.data();
  }

 private:
  template <class Consumer>
  const char* read_text(Consumer& consumer, const char* at, const char* end);
  template <class Consumer>
  const char* read_last_text(Consumer& consumer, const char* at, const char* end);
  template <class Consumer>
  const char* read_other_text(Consumer& consumer, const char* at, const char* end);
  template <class Consumer>
  const char* read_odd_character(Consumer& consumer, const char* at, const char* end);
  template <class Consumer>
  const char* complete_character(Consumer& consumer, const char* at, const char* end);
  template <class Consumer>
  const char* read_csi(Consumer& consumer, const char* at);
  template <class Consumer>
  const char* read_sequence(Consumer& consumer, const char* at, const char* end);
  template <class Consumer>
  const char* read_passthrough(Consumer& consumer, const char* at, const char* end);
  template <class Consumer>
  void act(Consumer& consumer, Action action, char byte);

  const char* read_numbers(const char* at, const char* end);
  /// Stores the parameter that was read.
  void end_number(bool joins) {
    if (sequence_.params.is_full()) {
      sequence_.ignoring = true;
    } else {
      sequence_.params.push(static_cast<uint16_t>(number_), joins);
    }
    number_ = 0;
  }
  void collect(char byte);
  void begin() {
    number_ = 0;
    sequence_.params.clear();
    sequence_.collected_size = 0;
    sequence_.ignoring = false;
  }

  State state_ = State::Ground;
  uint32_t number_ = 0;  // the parameter being read
  Sequence sequence_;
  OscBuffer osc_;
  CutCharacter cut_;
};

/// The usual road of output: some text, then a control or a sequence, and text again. Far from
/// the end of the input nothing on it needs to look out for the end.
template <class Consumer>
const char* EscapeParser::read_text(Consumer& consumer, const char* at, const char* end) {
  constexpr int text_ahead = 16;
  constexpr int sequence_ahead = 2 + 1 + digit_window + digit_block;
  if (cut_.size > 0) return complete_character(consumer, at, end);
  if (end - at < text_ahead + sequence_ahead) return read_last_text(consumer, at, end);

  const char* const last = end - sequence_ahead;
  while (last - at >= text_ahead) {
    if (is_printable_ascii(*at)) {
      size_t length = printable_run(at, last);
      consumer.print(std::string_view(at, length));
      at += length;
    }
    if (*at != detail::esc) {
      at = read_other_text(consumer, at, end);
      continue;
    }
    ++at;
    if (*at != '[') {
      begin();
      state_ = State::Escape;
      break;
    }
    at = read_csi(consumer, at + 1);
    if (state_ != State::Ground || consumer.terminated()) break;
  }
  return at;
}

template <class Consumer>
const char* EscapeParser::read_last_text(Consumer& consumer, const char* at, const char* end) {
  // Printed in copies that have enough behind them.
  std::array<char, 64 + text_slack> copy{};
  if (size_t length = std::min(printable_run(at, end), copy.size() - text_slack)) {
    std::copy_n(at, length, copy.begin());
    consumer.print(std::string_view(copy.data(), length));
    return at + length;
  }
  if (*at != detail::esc) return read_other_text(consumer, at, end);
  begin();
  state_ = State::Escape;
  return at + 1;
}

/// Reads what isn't printable ASCII.
template <class Consumer>
[[gnu::noinline]] const char* EscapeParser::read_other_text(Consumer& consumer, const char* at,
                                                            const char* end) {
  auto byte = static_cast<uint8_t>(*at);
  if (byte < 0x20) {
    consumer.execute(byte);
    return at + 1;
  }
  if (is_printable_ascii(*at)) return at;  // the text goes on near the end of the input
  std::array<char32_t, 256> characters;
  DecodedText text = decode_text(at, end, characters.begin(), characters.end());
  if (text.end == at) return read_odd_character(consumer, at, end);
  consumer.print(std::span<const char32_t>(characters.begin(), text.characters_end));
  return text.end;
}

/// Reads what the fast loops leave: controls, bytes that are no character, the last
/// characters of the input.
template <class Consumer>
const char* EscapeParser::read_odd_character(Consumer& consumer, const char* at, const char* end) {
  std::string_view rest(at, end);
  if (is_cut_character(rest)) {
    rest.copy(cut_.bytes.data(), rest.size());
    cut_.size = static_cast<uint8_t>(rest.size());
    return end;
  }
  base::DecodedChar character = base::decode_char(rest);
  auto byte = static_cast<uint8_t>(*at);
  if (byte >= 0x80 && byte < 0xA0) {
    consumer.execute(byte);
  } else if (character.code >= 0x80 && character.code < 0xA0) {
    consumer.execute(static_cast<uint8_t>(character.code));
  } else {
    consumer.print(std::span<const char32_t>(&character.code, 1));
  }
  return at + character.length;
}

/// Goes on with a character that the last input cut in two.
template <class Consumer>
const char* EscapeParser::complete_character(Consumer& consumer, const char* at, const char* end) {
  std::array<char, 4> bytes = cut_.bytes;
  size_t known = cut_.size;
  size_t added = std::string_view(at, end).copy(bytes.data() + known, bytes.size() - known);
  cut_.size = 0;
  const char* taken = read_odd_character(consumer, bytes.data(), bytes.data() + known + added);
  return at + (taken - bytes.data() - known);
}

/// Most sequences are a CSI with a few small numbers: those are taken at once. Where anything
/// else comes, the rest is left to `read_sequence`.
template <class Consumer>
[[gnu::always_inline]] inline const char* EscapeParser::read_csi(Consumer& consumer,
                                                                 const char* at) {
  static_assert(digit_window <= Params::capacity, "the parameters have room for a whole window");
  begin();
  const char* const start = at;
  if (*at >= '<' && *at <= '?') collect(*at++);
  const char* const window = at;
  for (uint32_t others = find_others(at); others != 0; others &= others - 1) {
    const char* next = window + std::countr_zero(others);
    auto digits = static_cast<int>(next - at);
    if (digits > digit_block) break;
    uint16_t number = read_number(at, digits);
    if (*next == ';') {
      sequence_.params.push(number, false);
      at = next + 1;
    } else if (*next >= 0x40 && *next < 0x7F) {
      sequence_.params.push(number, false);
      consumer.csi_dispatch(sequence_, *next);
      return next + 1;
    } else {
      break;
    }
  }
  state_ = at == start ? State::CsiEntry : State::CsiParam;
  return at;
}

/// Reads up to the end of the sequence or of the input.
template <class Consumer>
const char* EscapeParser::read_sequence(Consumer& consumer, const char* at, const char* end) {
  while (at != end && state_ != State::Ground) {
    switch (state_) {
      case State::CsiEntry:
      case State::DcsEntry: {
        const char* start = at;
        at = read_numbers(at, end);
        if (at != start) state_ = state_ == State::CsiEntry ? State::CsiParam : State::DcsParam;
        break;
      }
      case State::CsiParam:
      case State::DcsParam: at = read_numbers(at, end); break;
      case State::DcsPassthrough: at = read_passthrough(consumer, at, end); break;
      case State::OscString: at = osc_.read(at, end); break;
      default: break;
    }
    if (at == end) break;
    Transition transition = transitions[static_cast<size_t>(state_)][static_cast<uint8_t>(*at)];
    state_ = transition.next;
    act(consumer, transition.action, *at);
    ++at;
  }
  return at;
}

template <class Consumer>
const char* EscapeParser::read_passthrough(Consumer& consumer, const char* at, const char* end) {
  const char* start = at;
  while (
      at != end &&
      transitions[static_cast<size_t>(State::DcsPassthrough)][static_cast<uint8_t>(*at)].action ==
          Action::None &&
      static_cast<uint8_t>(*at) < 0x7F) {
    ++at;
  }
  if (at != start) consumer.put(std::string_view(start, at));
  return at;
}

template <class Consumer>
void EscapeParser::act(Consumer& consumer, Action action, char byte) {
  switch (action) {
    case Action::None: break;
    case Action::Begin: begin(); break;
    case Action::Execute: consumer.execute(static_cast<uint8_t>(byte)); break;
    case Action::Collect: collect(byte); break;
    case Action::DispatchEsc: consumer.esc_dispatch(sequence_, byte); break;
    case Action::DispatchCsi:
      end_number(false);
      consumer.csi_dispatch(sequence_, byte);
      break;
    case Action::Hook:
      end_number(false);
      consumer.hook(sequence_, byte);
      break;
    case Action::BeginOsc: osc_.clear(); break;
    case Action::EndOsc:
      if (auto fields = osc_.finish(); !fields.empty())
        consumer.osc_dispatch(fields, byte == detail::bel);
      osc_.clear();
      if (byte != detail::bel)
        act(consumer, transitions[0][static_cast<uint8_t>(byte)].action, byte);
      break;
    case Action::Unhook:
      consumer.unhook();
      act(consumer, transitions[0][static_cast<uint8_t>(byte)].action, byte);
      break;
  }
}

}  // namespace parvex
