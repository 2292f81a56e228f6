// Finding, keeping and forgetting the speech service's key. One operation runs at a time, and ends
// without effect when the settings change meanwhile.
//
//   SpeechResult<platform::Secret> key = co_await resolve_dictation_key(app);
//
// Main thread only.
#pragma once
#include <memory>
#include <utility>

#include "corvel/dictation/voice_settings.h"
#include "vantor/platform/executor.h"

namespace corvel {

/// While one operation has it, no other begins.
class KeyLease {
 public:
  KeyLease() = default;
  KeyLease(const KeyLease&) = delete;
  KeyLease& operator=(const KeyLease&) = delete;
  ~KeyLease() { end(); }

  void take(std::shared_ptr<bool> busy) {
    busy_ = std::move(busy);
    *busy_ = true;
  }
  void end() {
    if (busy_) *std::exchange(busy_, nullptr) = false;
  }

 private:
  std::shared_ptr<bool> busy_;
};

/// The key that a dictation is to use now. Who gives that up ends the lease, so that the next one
/// can begin at once: a dropped task goes only with its next step.
vantor::TaskHandle<SpeechResult<platform::Secret>> resolve_dictation_key(
    vantor::App& app, std::shared_ptr<KeyLease> lease = std::make_shared<KeyLease>());

/// Keeps what was typed in the credential store, as the user's own.
vantor::TaskHandle<SpeechResult<>> store_own_key(platform::Secret typed, vantor::App& app);
/// Keeps what was typed until the program ends.
SpeechResult<> set_temporary_key(platform::Secret typed, vantor::App& app);
/// Forgets the key that is kept until the program ends, or where there is none, the stored one.
vantor::TaskHandle<SpeechResult<>> forget_key(vantor::App& app);

}  // namespace corvel
