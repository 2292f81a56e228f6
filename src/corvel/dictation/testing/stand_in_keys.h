// A credential store in memory, and an application without windows that uses it.
#pragma once
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "corvel/dictation/voice_settings.h"
#include "vantor/platform/fake/fake_platform.h"

namespace corvel {

struct StandInKeys : DictationKeyStore {
  SpeechResult<platform::Secret> resolve_tessaly_key(const SafeProfileDir&) override {
    return platform::Secret(std::string("tessaly's"));
  }
  SpeechResult<std::optional<platform::Secret>> read_own_key(const std::string& entry) override {
    if (!problem.empty()) return std::unexpected(problem);
    if (!keys.contains(entry)) return std::nullopt;
    return platform::Secret(std::string_view(keys[entry]));
  }
  SpeechResult<> write_own_key(const std::string& entry, const platform::Secret& key) override {
    keys[entry] = key.text();
    return {};
  }
  SpeechResult<> delete_own_key(const std::string& entry) override {
    keys.erase(entry);
    return {};
  }

  std::map<std::string, std::string> keys;
  /// Why nothing can be read.
  std::string_view problem;
};

}  // namespace corvel
