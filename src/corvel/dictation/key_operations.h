// Finding, keeping and forgetting the speech service's key. One operation runs at a time, and ends
// without effect when the settings change meanwhile.
//
//   SpeechResult<platform::Secret> key = co_await resolve_dictation_key(app);
//
// Main thread only.
#pragma once
#include "corvel/dictation/voice_settings.h"
#include "vantor/platform/executor.h"

namespace corvel {

/// The key that a dictation is to use now.
vantor::TaskHandle<SpeechResult<platform::Secret>> resolve_dictation_key(vantor::App& app);

/// Keeps what was typed in the credential store, as the user's own.
vantor::TaskHandle<SpeechResult<>> store_own_key(platform::Secret typed, vantor::App& app);
/// Keeps it until the program ends.
SpeechResult<> set_temporary_key(platform::Secret typed, vantor::App& app);
/// The one that is kept until the program ends, or where there is none, the stored one.
vantor::TaskHandle<SpeechResult<>> forget_key(vantor::App& app);

}  // namespace corvel
