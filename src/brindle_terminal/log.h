/*
 * Defines one constant log target, shared by whatever includes it.
 */
#pragma once
#include "base/log_target.h"

namespace brindle_terminal {
inline constexpr base::LogTarget log{"brindle_terminal::term"};
}
