// The pipe to a brain inside a distribution, over the standard streams of a program that was
// started there. Where that is the carrier, pictures can be pasted; otherwise the streams are the
// brain's own bytes.
#pragma once
#include <memory>
#include <string>

#include "headless/mux/transport.h"
#include "platform/os/pipe.h"

namespace corvel {

/// The carrier as the last argument of `wsl.exe` has it. carrier.py tells what it does.
const std::string& carrier_script_base64();

/// The link is there at once; whether a brain is behind it is told by the first read. `output` and
/// `input` are the program's own.
std::shared_ptr<headless::MuxTransport> open_wsl_link(platform::Pipe output, platform::Pipe input);

}  // namespace corvel
