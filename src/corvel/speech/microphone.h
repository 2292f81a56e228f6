// The microphones that a phrase can be spoken into, and the thread that records one.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "corvel/speech/turn_shared.h"

namespace corvel {

/// As the system calls them, in its order; two may have the same name. May take a moment.
SpeechResult<std::vector<std::string>> list_microphone_names();

/// The body of "voice-mic": records until the speaker has finished. Without a name it takes the
/// system's choice. The lease ends with the recording, before the turn's outcome is known.
void run_microphone(TurnShared& turn, const std::optional<std::string>& name,
                    std::optional<MicrophoneLease> lease);

}  // namespace corvel
