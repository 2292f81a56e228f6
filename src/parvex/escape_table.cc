/*
 * Builds, at compile time, the table that maps a state and a byte to an action and the next state.
 * `transition` picks the rules for a state. CSI and DCS headers share `in_sequence`, which gets
 * its target states from a SequenceForm, and bytes without a rule of their own mostly fall through
 * to `anywhere`. The lambda at the end calls `transition` for each pair, so a lookup at run time
 * is plain indexing.
 */
#include "parvex/escape_table.h"

namespace parvex {
namespace {

using namespace detail;

constexpr bool within(uint8_t byte, uint8_t first, uint8_t last) {
  return byte >= first && byte <= last;
}

/// What ends a sequence in any state; other bytes change nothing.
constexpr Transition anywhere(State state, uint8_t byte) {
  if (byte == can || byte == sub) return {Action::Execute, State::Ground};
  if (byte == esc) return {Action::Begin, State::Escape};
  return {Action::None, state};
}

// Only for a byte directly behind ESC. After an intermediate the same 'P' or '[' is an ordinary
// final byte and goes to DispatchEsc.
constexpr Transition after_escape(uint8_t byte) {
  switch (byte) {
    case 'P': return {Action::Begin, State::DcsEntry};
    case '[': return {Action::Begin, State::CsiEntry};
    case ']': return {Action::BeginOsc, State::OscString};
    case 'X':
    case '^':
    case '_': return {Action::None, State::IgnoredString};
    // The ESC before it has already ended the string, so nothing is left to do.
    case '\\': return {Action::None, State::Ground};  // the end of a string
    default: return {Action::DispatchEsc, State::Ground};
  }
}

/// CSI and DCS sequences have the same form; only their names of the states differ.
struct SequenceForm {
  State param, intermediate, ignore;
  Transition final;
};
constexpr SequenceForm csi{State::CsiParam,
                           State::CsiIntermediate,
                           State::CsiIgnore,
                           {Action::DispatchCsi, State::Ground}};
constexpr SequenceForm dcs{State::DcsParam,
                           State::DcsIntermediate,
                           State::DcsIgnore,
                           {Action::Hook, State::DcsPassthrough}};

constexpr Transition in_sequence(const SequenceForm& form, State state, uint8_t byte) {
  // Callers pass only the entry, parameter and intermediate states, so what is neither of the last
  // two is the entry.
  bool at_entry = state != form.param && state != form.intermediate;
  if (within(byte, 0x20, 0x2F)) return {Action::Collect, form.intermediate};
  if (within(byte, 0x3C, 0x3F) && at_entry) return {Action::Collect, form.param};
  // The parser reads numbers itself, so a byte that gets this far is out of place: a second '?' in
  // "CSI ? ?", or a digit behind an intermediate.
  if (within(byte, 0x30, 0x3F)) return {Action::None, form.ignore};
  if (within(byte, 0x40, 0x7E)) return form.final;
  return anywhere(state, byte);
}

constexpr Transition transition(State state, uint8_t byte) {
  // CAN, SUB and ESC are left out because they must reach `anywhere`, which leaves the state;
  // other controls are executed and the sequence goes on.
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

    // Unlike in CSI, other control characters are dropped here: `in_sequence` hands them to
    // `anywhere`, which gives None.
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

    // BEL doesn't end these strings, though it ends an OSC.
    case State::DcsIgnore:
    case State::IgnoredString: return anywhere(state, byte);
  }
  return {};
}

}  // namespace

constexpr std::array<std::array<Transition, 256>, state_count> transitions = [] {
  std::array<std::array<Transition, 256>, state_count> table{};
  // `state_count` must match the enumerators of State, or a state has no row.
  for (size_t state = 0; state < state_count; ++state)
    for (size_t byte = 0; byte < 256; ++byte)
      table[state][byte] = transition(static_cast<State>(state), static_cast<uint8_t>(byte));
  return table;
}();

}  // namespace parvex
