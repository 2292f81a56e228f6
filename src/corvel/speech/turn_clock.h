// The watch over a dictation: nobody waits for a microphone or a service that says nothing.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/channel.h"
#include "corvel/speech/speech_service.h"
#include "corvel/speech/turn_shared.h"
#include "corvel/speech/voice_turn.h"

namespace corvel {

/// Why the turn has taken too long, for the user. `finish_at` is when the speaker had finished.
std::optional<std::string_view> overdue(const TurnProgress& progress, base::Instant began,
                                        std::optional<base::Instant> finish_at, base::Instant now);

struct TurnOrder {
  platform::Secret key;
  SpeechChoice choice;
  SpeechService service;
  std::optional<MicrophoneLease> lease;
};
/// The body of "voice-clock": starts the other two threads, and tells how it goes.
void run_turn_clock(const std::shared_ptr<TurnShared>& turn, TurnOrder order,
                    const base::Sender<TurnEvent>& events);

}  // namespace corvel
