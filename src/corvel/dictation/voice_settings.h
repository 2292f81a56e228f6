// How the user dictates: a small file in the configuration folder, and what holds until the program
// ends. The application keeps one `VoiceSettings` as a global:
//
//   load_voice_settings(config_dir, app);                        // at launch
//   reload_voice_settings(config_dir, app);                      // the folder has changed
//   auto prefs = read_voice_prefs(app);                          // none: no dictation
//   prefs->enabled = true;
//   if (auto problem = save_voice_prefs(*prefs, app)) show(*problem);
//
// Whoever shows them observes the global. Main thread only.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "corvel/dictation/key_store.h"
#include "corvel/dictation/safe_profile.h"
#include "corvel/dictation/voice_choices.h"
#include "platform/os/secret.h"
#include "vantor/app/app.h"

namespace corvel {

enum class Language : uint8_t { Russian, Auto, English };

struct VoicePrefs {
  bool enabled = false;
  /// Ctrl+Shift+Space in place of Ctrl+Space.
  bool shifted = false;
  KeySource source = KeySource::Own;
  Language language = Language::Russian;
  /// None is the system's choice.
  std::optional<std::string> microphone;

  friend bool operator==(const VoicePrefs&, const VoicePrefs&) = default;
};

/// The file as it was read.
struct VoiceProfile {
  std::string config_dir;
  std::string file_name;
  // None where there was none.
  std::optional<platform::FileIdentity> directory;
  std::optional<platform::FileIdentity> file;
  VoicePrefs prefs;

  friend bool operator==(const VoiceProfile&, const VoiceProfile&) = default;
};

struct VoiceSettings {
  /// None where the folder or the file can't be trusted or read: until they can there is no
  /// dictation.
  std::optional<VoiceProfile> profile;
  /// Kept until the program ends, and used before a stored one.
  platform::Secret temporary_key;
  std::shared_ptr<DictationKeyStore> key_store;
  /// Whether an operation with the key runs. Each loading makes a flag of its own.
  std::shared_ptr<bool> key_busy;
  /// Grows with each change, which ends a dictation.
  uint64_t revision = 0;
};

void load_voice_settings(const std::optional<std::string>& config_dir, vantor::App& app,
                         std::shared_ptr<DictationKeyStore> keys = system_key_store());
/// Takes over what another client has saved. What can't be read changes nothing.
void reload_voice_settings(const std::string& config_dir, vantor::App& app);

std::optional<VoicePrefs> read_voice_prefs(const vantor::App& app);
/// Saves what differs from `read_voice_prefs`; the rest stays as another client may have saved it
/// just now. Answers why that failed, for the user. They then stay as they were.
std::optional<std::string_view> save_voice_prefs(VoicePrefs prefs, vantor::App& app);

/// Whether a key is kept until the program ends.
bool dictation_key_held(const vantor::App& app);
/// 0 where nothing was loaded.
uint64_t voice_settings_revision(const vantor::App& app);

/// The settings file's name, which depends on where the program lies.
std::string voice_settings_file(std::string_view program);

// ---- For the operations with keys ----

inline constexpr std::string_view no_safe_profile =
    "Не удалось открыть безопасный профиль диктовки Corvel";

/// The folder, where neither it nor the file has changed since they were read. Any thread.
base::Result<SafeProfileDir> verify_profile_unchanged(const VoiceProfile& profile,
                                                      IfNoProfile missing);

}  // namespace corvel
