// The thread that talks to the speech service: it sends the sound of a turn, and brings back what
// was said.
#pragma once
#include <optional>
#include <string>

#include "corvel/speech/speech_service.h"
#include "corvel/speech/turn_shared.h"
#include "platform/os/secret.h"

namespace corvel {

/// The body of "voice-live". Its result is the turn's outcome.
void run_live_connection(TurnShared& turn, const SpeechService& service, platform::Secret key,
                         const std::optional<std::string>& language);

}  // namespace corvel
