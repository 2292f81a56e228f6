// What each operating-system command tells the terminal's owner: notifications, directories, the
// pointer's shape, the state of an agent. Only the groups that it wants are read (OscInterest).
// Malformed and unknown ones mean nothing.
//
// What a command does to the terminal itself is the matter of the other reader, `parvex/osc.cc`.
#pragma once
#include <optional>
#include <string_view>

#include "ondrel_vt/shadow_output.h"

namespace ondrel_vt {

/// The groups that commands of this number belong to.
OscInterest osc_groups(unsigned number);
/// Reads one complete command, without its number.
std::optional<ShadowEvent> interpret_osc(ShadowOutput& output, unsigned number,
                                         std::string_view payload);

}  // namespace ondrel_vt
