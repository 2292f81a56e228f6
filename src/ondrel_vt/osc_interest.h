// Which operating-system commands a terminal's owner wants to hear about.
#pragma once
#include <cstdint>

namespace ondrel_vt {

/// A set of groups. The client's terminals ask for `client_interest`, and the brain for Agent.
/// Nobody asks for the others: titles, the clipboard and shell marks go through `parvex`, and are
/// changed there.
enum class OscInterest : uint16_t {
  None = 0,
  Title = 0x001,
  Cwd = 0x002,
  Notify = 0x004,
  Clipboard = 0x008,
  Progress = 0x010,
  Agent = 0x020,
  Marks = 0x040,
  Pointer = 0x080,
  UserVars = 0x100,
  Peers = 0x200,
  Notes = 0x400,
  All = 0x7FF,
};

constexpr OscInterest operator|(OscInterest a, OscInterest b) {
  return static_cast<OscInterest>(static_cast<unsigned>(a) | static_cast<unsigned>(b));
}

constexpr bool share_group(OscInterest a, OscInterest b) {
  return (static_cast<unsigned>(a) & static_cast<unsigned>(b)) != 0;
}

inline constexpr OscInterest client_interest = OscInterest::Notify | OscInterest::Pointer;

}  // namespace ondrel_vt
