// Gathers the bytes of an operating-system command, within limits, and turns
// the finished command into events.
#pragma once
#include <string_view>

#include "ondrel_vt/shadow_output.h"

namespace ondrel_vt {

void start_osc(ShadowOutput& output);
/// The next bytes of the command, number and separators included, in pieces of any size.
void collect_osc_bytes(ShadowOutput& output, std::string_view bytes);
/// The command has ended: what it says joins the events.
void finish_osc(ShadowOutput& output);
/// The stream goes on with something else than a command: lets go of the event held back.
void flush_pending(ShadowOutput& output);

}  // namespace ondrel_vt
