// "Select graphic rendition": how the characters that follow look.
#pragma once
#include "parvex/handler.h"
#include "parvex/params.h"

namespace parvex {

void select_graphic_rendition(const Params& params, Handler& handler);

}  // namespace parvex
