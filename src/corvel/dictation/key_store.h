// Where the speech service's key may lie: the user's own in the system's credential store, or that
// of the sibling edition in its files. Calls may take long, and may be made on any thread.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "corvel/dictation/safe_profile.h"
#include "corvel/speech/turn_control.h"
#include "platform/os/secret.h"

namespace corvel {

inline constexpr std::string_view invalid_gemini_key =
    "Неверный ключ Gemini. Введите ключ одной строкой";

/// The key without white space around it; an error where it has some within, or is none.
SpeechResult<platform::Secret> validate_gemini_key(std::string_view text);

/// Names the own key's entry in the credential store. Each profile has its own.
std::string key_entry_name(const SafeProfileDir& profile, std::string_view settings_file);

class DictationKeyStore {
 public:
  virtual ~DictationKeyStore() = default;

  /// The sibling edition's key. It must not share the profile of this one.
  virtual SpeechResult<platform::Secret> resolve_tessaly_key(const SafeProfileDir& profile);

  /// The bytes as they were stored; none where there is no entry. Somebody else's entry under this
  /// name is an error.
  virtual SpeechResult<std::optional<platform::Secret>> read_own_key(const std::string& entry);
  virtual SpeechResult<> write_own_key(const std::string& entry, const platform::Secret& key);
  virtual SpeechResult<> delete_own_key(const std::string& entry);
};

std::shared_ptr<DictationKeyStore> system_key_store();

}  // namespace corvel
