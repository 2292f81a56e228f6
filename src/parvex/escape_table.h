// What each byte does in each state of the escape parser.
//
// Text in the ground state and numbers are not in here: the parser reads them in runs.
#pragma once
#include <array>
#include <cstdint>

namespace parvex {

enum class State : uint8_t {
  Ground,
  Escape,
  EscapeIntermediate,
  CsiEntry,
  CsiParam,
  CsiIntermediate,
  CsiIgnore,
  DcsEntry,
  DcsParam,
  DcsIntermediate,
  DcsPassthrough,
  DcsIgnore,
  OscString,
  /// Strings that mean nothing to a terminal: SOS, PM and APC.
  IgnoredString,
};
inline constexpr size_t state_count = 14;

enum class Action : uint8_t {
  None,
  Begin,    // forget the last sequence
  Execute,  // a control character
  Collect,  // an intermediate
  DispatchEsc,
  DispatchCsi,
  BeginOsc,
  EndOsc,  // EndOsc also executes or begins what the byte stands for
  Hook,
  Unhook,  // Unhook likewise
};

struct Transition {
  Action action = Action::None;
  State next = State::Ground;
};

namespace detail {

constexpr bool within(uint8_t byte, uint8_t first, uint8_t last) {
  return byte >= first && byte <= last;
}

constexpr uint8_t bel = 0x07;
constexpr uint8_t can = 0x18;
constexpr uint8_t sub = 0x1A;
constexpr uint8_t esc = 0x1B;

/// What ends a sequence in any state; other bytes change nothing.
constexpr Transition anywhere(State state, uint8_t byte) {
  if (byte == can || byte == sub) return {Action::Execute, State::Ground};
  if (byte == esc) return {Action::Begin, State::Escape};
  return {Action::None, state};
}

constexpr Transition after_escape(uint8_t byte) {
  switch (byte) {
    case 'P': return {Action::Begin, State::DcsEntry};
    case '[': return {Action::Begin, State::CsiEntry};
    case ']': return {Action::BeginOsc, State::OscString};
    case 'X':
    case '^':
    case '_': return {Action::None, State::IgnoredString};
    case '\\': return {Action::None, State::Ground};  // the end of a string
    default: return {Action::DispatchEsc, State::Ground};
  }
}

/// CSI and DCS sequences have the same form; only their names of the states differ.
struct Form {
  State param, intermediate, ignore;
  Transition final;
};
constexpr Form csi{State::CsiParam,
                   State::CsiIntermediate,
                   State::CsiIgnore,
                   {Action::DispatchCsi, State::Ground}};
constexpr Form dcs{State::DcsParam,
                   State::DcsIntermediate,
                   State::DcsIgnore,
                   {Action::Hook, State::DcsPassthrough}};

constexpr Transition in_sequence(const Form& form, State state, uint8_t byte) {
  bool at_entry = state != form.param && state != form.intermediate;
  if (within(byte, 0x20, 0x2F)) return {Action::Collect, form.intermediate};
  if (within(byte, 0x3C, 0x3F) && at_entry) return {Action::Collect, form.param};
  if (within(byte, 0x30, 0x3F)) return {Action::None, form.ignore};
  if (within(byte, 0x40, 0x7E)) return form.final;
  return anywhere(state, byte);
}

constexpr Transition transition(State state, uint8_t byte) {
  bool control = byte < 0x20 && byte != can && byte != sub && byte != esc;
  switch (state) {
    case State::Ground: return anywhere(state, byte);

    case State::Escape:
    case State::EscapeIntermediate:
      if (control) return {Action::Execute, state};
      if (within(byte, 0x20, 0x2F)) return {Action::Collect, State::EscapeIntermediate};
      if (within(byte, 0x30, 0x7E))
        return state == State::Escape ? after_escape(byte)
                                      : Transition{Action::DispatchEsc, State::Ground};
      return anywhere(state, byte);

    case State::CsiEntry:
    case State::CsiParam:
    case State::CsiIntermediate:
      return control ? Transition{Action::Execute, state} : in_sequence(csi, state, byte);
    case State::CsiIgnore:
      if (control) return {Action::Execute, state};
      if (within(byte, 0x40, 0x7E)) return {Action::None, State::Ground};
      return anywhere(state, byte);

    case State::DcsEntry:
    case State::DcsParam:
    case State::DcsIntermediate: return in_sequence(dcs, state, byte);
    case State::DcsPassthrough:
      if (byte == can || byte == sub || byte == 0x9C) return {Action::Unhook, State::Ground};
      if (byte == esc) return {Action::Unhook, State::Escape};
      return {Action::None, state};

    case State::OscString:
      if (byte == bel || byte == can || byte == sub) return {Action::EndOsc, State::Ground};
      if (byte == esc) return {Action::EndOsc, State::Escape};
      return {Action::None, state};

    case State::DcsIgnore:
    case State::IgnoredString: return anywhere(state, byte);
  }
  return {};
}

}  // namespace detail

inline constexpr auto transitions = [] {
  std::array<std::array<Transition, 256>, state_count> table{};
  for (size_t state = 0; state < state_count; ++state)
    for (size_t byte = 0; byte < 256; ++byte)
      table[state][byte] =
          detail::transition(static_cast<State>(state), static_cast<uint8_t>(byte));
  return table;
}();

}  // namespace parvex
