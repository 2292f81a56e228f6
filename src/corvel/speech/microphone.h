// The microphones that a phrase can be spoken into, and the thread that records one.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "corvel/speech/turn_shared.h"

namespace corvel {

/// The names of all microphones, in the system's order; two may be the same. May take a moment.
SpeechResult<std::vector<std::string>> list_microphone_names();

/// The body of "voice-mic": records until the speaker has finished. Without a name it takes the
/// system's choice. The lease ends with the recording, before the turn's outcome is known.
void run_microphone(TurnShared& turn, const std::optional<std::string>& name,
                    std::optional<MicrophoneLease> lease);

}  // namespace corvel
