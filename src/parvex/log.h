/*
 * Defines the log target that `osc_dispatch` writes unhandled commands to.
 */
#pragma once
#include "base/log_target.h"

namespace parvex {
inline constexpr base::LogTarget log{"parvex::ansi"};
}
