#include "ondrel_vt/shadow.h"

#include <algorithm>
#include <charconv>

#include "ondrel_vt/byte_scan.h"
#include "ondrel_vt/osc_collector.h"
#include "ondrel_vt/osc_interpreter.h"
#include "ondrel_vt/text_unit.h"

namespace ondrel_vt {
namespace {

using parvex::Action;
using parvex::State;

constexpr size_t sequence_limit = 4096;
constexpr size_t parameter_limit = 32;

/// A digit, ':' or ';'.
bool is_number(char byte) {
  return byte >= '0' && byte <= ';';
}

void go_to_ground(Shadow& shadow) {
  shadow.state = State::Ground;
  shadow.sequence.clear();
  shadow.is_truncated = false;
  shadow.c1 = {};
}

void start_escape(Shadow& shadow) {
  shadow.state = State::Escape;
  shadow.sequence.assign(1, esc);
  shadow.mark = 1;
  shadow.is_truncated = false;
  shadow.c1.start_escape();
}

void keep(Shadow& shadow, std::string_view bytes) {
  if (shadow.is_truncated) return;
  if (shadow.sequence.size() + bytes.size() > sequence_limit) {
    shadow.sequence.resize(shadow.mark);
    shadow.is_truncated = true;
    return;
  }
  shadow.sequence += bytes;
}

/// Does `?`, numbers and a final byte switch any kind of mouse report on?
bool enables_mouse(std::string_view sequence) {
  if (!sequence.starts_with('?') || !sequence.ends_with('h')) return false;
  const char* at = sequence.data() + 1;
  const char* const end = sequence.data() + sequence.size() - 1;
  if (!std::all_of(at, end, is_number)) return false;
  bool found = false;
  bool is_sub = false;
  for (size_t count = 1; count <= parameter_limit; ++count) {
    unsigned value = 0;
    at = std::from_chars(at, end, value).ptr;
    if (!is_sub && (value == 1000 || value == 1002 || value == 1003)) found = true;
    if (at == end) return found;
    is_sub = *at++ == ':';
  }
  return false;
}

// Text.

/// The last character of the text becomes the shadow's. False where it has none.
bool note_last_char(Shadow& shadow, std::string_view text) {
  while (!text.empty()) {
    TextUnit last = last_unit(text);
    bool is_control = last.code < 0x20 || (last.code >= 0x80 && last.code <= 0x9F);
    if (!is_control) {
      shadow.last_char = last.code;
      return true;
    }
    text.remove_suffix(last.length);
  }
  return false;
}

void read_text(Shadow& shadow, std::string_view text) {
  flush_pending(shadow.output);
  shadow.c1.read(text);
  note_last_char(shadow, text);
}

/// Completes the character that the last chunk cut off. Returns the bytes used.
size_t finish_character(Shadow& shadow, std::string_view bytes) {
  size_t held = shadow.unfinished.size();
  shadow.unfinished += bytes.substr(0, 4 - held);
  if (unfinished_length(shadow.unfinished) == shadow.unfinished.size()) return bytes.size();
  size_t length = first_unit(shadow.unfinished).length;
  read_text(shadow, std::string_view(shadow.unfinished).substr(0, length));
  shadow.unfinished.clear();
  return length - held;
}

/// Reads text up to the next ESC, or begins a sequence.
const char* read_ground(Shadow& shadow, const char* at, const char* end) {
  if (*at == esc) {
    start_escape(shadow);
    return at + 1;
  }
  const char* escape = find_escape(at, end);
  std::string_view text(at, escape);
  if (escape == end) {
    shadow.unfinished = text.substr(text.size() - unfinished_length(text));
    text.remove_suffix(shadow.unfinished.size());
  }
  read_text(shadow, text);
  return escape;
}

// Sequences.

/// An event held back for the next command stays where one follows directly.
void release_pending(Shadow& shadow, char after_escape) {
  bool is_string_end = shadow.ended_osc && after_escape == '\\';
  if (after_escape != ']' && !is_string_end) flush_pending(shadow.output);
  shadow.ended_osc = false;
}

void act(Shadow& shadow, Action action, char byte) {
  switch (action) {
    case Action::DispatchEsc:
      if (shadow.state == State::Escape && byte == 'c') shadow.output.events.push_back(Reset{});
      break;
    case Action::DispatchCsi:
      keep(shadow, {&byte, 1});
      if (enables_mouse(std::string_view(shadow.sequence).substr(2))) {
        shadow.output.mouse_enabled = true;
      }
      break;
    case Action::BeginOsc: start_osc(shadow.output); break;
    case Action::EndOsc: finish_osc(shadow.output); break;
    default: break;
  }
}

/// The parser's step. Its table leaves numbers out, because it reads them in runs.
parvex::Transition step(State state, char byte) {
  if (is_number(byte)) {
    if (state == State::CsiEntry || state == State::CsiParam) {
      return {Action::Collect, State::CsiParam};
    }
    if (state == State::DcsEntry || state == State::DcsParam) {
      return {Action::Collect, State::DcsParam};
    }
  }
  return parvex::transitions[static_cast<size_t>(state)][static_cast<unsigned char>(byte)];
}

/// Introducers, and what else must stay of a sequence that is too long to keep.
bool is_marked(State state) {
  return state == State::CsiEntry || state == State::DcsEntry || state == State::OscString ||
         state == State::IgnoredString || state == State::DcsPassthrough ||
         state == State::DcsIgnore;
}

void read_sequence_byte(Shadow& shadow, char byte) {
  if (shadow.state == State::Escape) release_pending(shadow, byte);
  auto [action, next] = step(shadow.state, byte);
  act(shadow, action, byte);
  if (next == State::Ground) {
    go_to_ground(shadow);
  } else if (byte == esc) {
    start_escape(shadow);
    shadow.ended_osc = action == Action::EndOsc;
  } else if (next != shadow.state || action == Action::Collect) {
    keep(shadow, {&byte, 1});
    if (next != shadow.state && is_marked(next)) shadow.mark = shadow.sequence.size();
    shadow.state = next;
  }
}

/// The content of a string up to a byte that may end it or means nothing in it.
std::string_view string_content(State state, std::string_view bytes) {
  auto belongs = [state](char byte) {
    auto value = static_cast<unsigned char>(byte);
    if (state == State::OscString) return value >= 0x20;
    if (state == State::DcsPassthrough && value >= 0x7F) return false;
    return step(state, byte).action == Action::None;
  };
  return bytes.substr(0, std::ranges::find_if_not(bytes, belongs) - bytes.begin());
}

size_t read_sequence(Shadow& shadow, std::string_view bytes) {
  bool is_osc = shadow.state == State::OscString;
  bool is_dcs = shadow.state == State::DcsPassthrough;
  if (is_osc || is_dcs || shadow.state == State::DcsIgnore ||
      shadow.state == State::IgnoredString) {
    std::string_view content = string_content(shadow.state, bytes);
    if (is_osc || is_dcs) keep(shadow, content);
    if (is_osc) collect_osc_bytes(shadow.output, content);
    if (!content.empty()) return content.size();
  }
  read_sequence_byte(shadow, bytes.front());
  return 1;
}

// Reading ahead. ESC ends every sequence, so what lies between one and the next can be
// judged by itself, and most of it leaves no trace but its last character.

/// Would anybody miss the command or sequence that a notable ESC begins? When in doubt, yes.
/// Another ESC follows at `end` or before.
bool is_of_interest(const char* escape, const char* end, OscInterest interest) {
  using parvex::is_printable_ascii;
  switch (escape[1]) {
    case 'c': return true;
    case ']': {
      unsigned number = 0;
      const char* after = std::from_chars(escape + 2, end, number).ptr;
      return share_group(osc_groups(number), interest) || !is_printable_ascii(*after);
    }
    case '[': {
      if (escape[2] != '?') return true;
      const char* final = std::find_if_not(escape + 3, end, is_number);
      return enables_mouse({escape + 2, final + 1}) || !is_printable_ascii(*final);
    }
    default: return !is_printable_ascii(escape[1]);
  }
}

/// The text that follows the sequence from `escape` on.
std::string_view text_after(const char* escape, const char* end) {
  State state = State::Escape;
  const char* at = escape + 1;
  while (at != end && state != State::Ground) state = step(state, *at++).next;
  return {at, end};
}

/// Brings the shadow to where reading everything in [at, end) would have brought it,
/// which holds nothing of interest and is followed by ESC.
void catch_up(Shadow& shadow, const char* at, const char* end) {
  bool is_last_text = true;
  while (true) {
    const char* escape = find_last_escape(at, end);
    std::string_view text = escape ? text_after(escape, end) : std::string_view(at, end);
    if (is_last_text) {
      if (escape) shadow.c1 = {};
      shadow.c1.read(text);
      is_last_text = false;
    }
    if (note_last_char(shadow, text) || !escape) return;
    end = escape;
  }
}

/// Skips what is of no interest, except for the last sequence, which may be unfinished.
const char* skip_ahead(Shadow& shadow, const char* at, const char* end) {
  const char* last = find_last_escape(at, end);
  if (!last || shadow.output.pending) return at;
  const char* escape = find_notable_escape(at, last);
  while (escape != last && !is_of_interest(escape, last, shadow.output.interest)) {
    escape = find_notable_escape(escape + 1, last);
  }
  if (escape != at) catch_up(shadow, at, escape);
  return escape;
}

void read_piece(Shadow& shadow, std::string_view bytes) {
  if (!shadow.unfinished.empty()) bytes.remove_prefix(finish_character(shadow, bytes));
  const char* at = bytes.data();
  const char* const end = at + bytes.size();
  while (at != end) {
    if (shadow.state == State::Ground) {
      at = read_ground(shadow, skip_ahead(shadow, at, end), end);
    } else {
      at += read_sequence(shadow, {at, end});
    }
  }
}

}  // namespace

void feed_shadow_bytes(Shadow& shadow, std::string_view bytes) {
  // Reading ahead looks at all that is left, again and again: in pieces it stays quick.
  constexpr size_t piece = 16 << 10;
  for (; !bytes.empty(); bytes.remove_prefix(std::min(piece, bytes.size()))) {
    read_piece(shadow, bytes.substr(0, piece));
  }
}

ShadowTail shadow_tail(const Shadow& shadow) {
  return {.bytes = shadow.state == State::Ground ? shadow.unfinished : shadow.sequence,
          .is_truncated = shadow.is_truncated,
          .c1_pending = shadow.c1.is_active(),
          .last_char = shadow.last_char};
}

}  // namespace ondrel_vt
