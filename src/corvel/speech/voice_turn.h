// Hears one phrase. The microphone records, the speech service writes along, and once the speaker
// has finished, the whole phrase arrives:
//
//   VoiceTurn turn = TRY(start_voice_turn(std::move(key), {.language = "ru-RU"}, service));
//   ... turn.events: Listening, Partial, Partial, ...
//   turn.handle.finish();               // nothing more is said
//   ... Partial, Final                  // or Failed, at any time
//
// Three threads work on it: "voice-clock" watches over the other two, "voice-mic" records, and
// "voice-live" talks to the service. Nobody waits for their end.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/channel.h"
#include "corvel/speech/speech_service.h"
#include "corvel/speech/turn_control.h"
#include "platform/os/secret.h"

namespace corvel {

struct TurnEvent {
  /// The microphone records. Once, before all others.
  struct Listening {};
  /// What was heard so far. It may still change.
  struct Partial {
    platform::Secret text;
  };
  /// The phrase. Nothing comes after it.
  struct Final {
    platform::Secret text;
  };
  /// Why there is none, for the user. Nothing comes after it.
  struct Failed {
    std::string_view why;
  };
  std::variant<Listening, Partial, Final, Failed> what;
};

struct VoiceTurn {
  /// Letting go of it cancels the turn: no event comes any more.
  TurnHandle handle;
  /// Closed without a last event when the turn was cancelled.
  base::Receiver<TurnEvent> events;
};

struct SpeechChoice {
  /// "ru-RU" or "en-US"; none lets the service find out.
  std::optional<std::string> language = {};
  /// By the name that `list_microphone_names()` tells; none is the system's choice.
  std::optional<std::string> microphone = {};
};

/// Returns at once. Only one turn can have the microphone.
SpeechResult<VoiceTurn> start_voice_turn(platform::Secret key, SpeechChoice choice,
                                         const SpeechService& service);

}  // namespace corvel
