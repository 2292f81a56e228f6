// A spoken phrase becomes a paste. It can hold nothing that a terminal would take for a command.
#pragma once
#include <atomic>
#include <memory>
#include <string>
#include <string_view>

#include "corvel/backend/far_command.h"
#include "corvel/backend/pane_in_use.h"
#include "corvel/speech/turn_control.h"
#include "platform/os/secret.h"

namespace corvel {

/// The phrase with "\n" for every line break and none at its end. The error says why it can't be
/// pasted, and is for nobody but developers.
SpeechResult<platform::Secret> clean_phrase(std::string_view phrase);

struct VoicePaste {
  /// For the worker of the pane's connection.
  FarCommand command;
  /// The text lasts as long as this does, and isn't typed afterwards.
  std::shared_ptr<const std::string> text;
  /// Cleared by who gives the paste up, before it was typed.
  std::shared_ptr<std::atomic<bool>> live;
  /// Gets one reply, or is closed.
  base::Receiver<TextPasteReply> reply;
};
SpeechResult<VoicePaste> prepare_voice_paste(const PaneInUse& pane, std::string_view phrase);

}  // namespace corvel
