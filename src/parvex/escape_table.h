// What each byte does in each state of the escape parser.
//
// Text in the ground state and numbers are not in here: the parser reads them in runs.
#pragma once
#include <array>
#include <cstddef>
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
constexpr uint8_t bel = 0x07;
constexpr uint8_t can = 0x18;
constexpr uint8_t sub = 0x1A;
constexpr uint8_t esc = 0x1B;
}  // namespace detail

/// By state and byte.
extern const std::array<std::array<Transition, 256>, state_count> transitions;

}  // namespace parvex
