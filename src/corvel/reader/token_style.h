// What a stretch of code is. The view has a colour for each.
#pragma once
#include "highlight/token_style.h"

namespace corvel {

using highlight::StyleRun;
using highlight::StyleRuns;
using highlight::TokenStyle;

}  // namespace corvel
