// What each operating-system command means. Malformed and unknown ones mean nothing.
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
