/*
 * Keeps the user's own key in the system's credential store, and looks up the sibling edition's
 * key in its files and the environment. An own entry is found by a name hashed from its profile,
 * and a fixed user name inside marks it as written by dictation. The sibling's key is validated
 * before it is returned, while read_own_key gives raw bytes that its caller must check.
 */
#include "corvel/dictation/key_store.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/ascii.h"
#include "base/base64.h"
#include "base/sha256.h"
#include "base/trim.h"
#include "base/utf8.h"
#include "corvel/speech/speech_service.h"
#include "headless/paths/paths.h"
#include "platform/os/credentials.h"
#include "platform/os/environment.h"

namespace corvel {

using platform::Secret;

namespace {

// Written into each entry and compared on reading. With another value here, entries already stored
// would count as somebody else's.
constexpr char entry_user[] = "ondrel-corvel-voice-gemini-v1";
/// What every credential store takes.
constexpr size_t longest_key = 2'560;
constexpr size_t longest_key_file = 64 << 10;

constexpr std::string_view store_failed =
    "Системное хранилище ключей недоступно или запрос отменён";
constexpr std::string_view unsafe_tessaly_key =
    "Не удалось безопасно прочитать ключ локального Tessaly";

/// The alphabet for names, without padding.
std::string encode_for_name(std::string_view bytes) {
  std::string text = base::encode_base64(bytes);
  std::ranges::replace(text, '+', '-');
  std::ranges::replace(text, '/', '_');
  // Without padding, find gives npos, which erase would answer with an exception; size() removes
  // nothing. A digest of 32 bytes encodes to 44 characters, the last a '=', so 43 remain.
  text.erase(std::min(text.find('='), text.size()));
  return text;
}

struct FreeCredential {
  void operator()(platform::CREDENTIALW* entry) const { platform::CredFree(entry); }
};

/// A file's text; none where there is no such file or nothing in it.
SpeechResult<std::optional<Secret>> read_tessaly_key_file(const std::optional<SafeProfileDir>& dir,
                                                          std::string_view name) {
  if (!dir) return std::nullopt;
  auto file = open_profile_file(*dir, name);
  if (!file) return std::unexpected(unsafe_tessaly_key);
  if (!*file) return std::nullopt;
  // One byte more than allowed is asked for, so that a file of 65,536 bytes passes and a longer
  // one is noticed instead of being cut off.
  auto text = platform::read_all((*file)->file, longest_key_file + 1);
  if (!text) return std::unexpected(unsafe_tessaly_key);
  Secret key(*std::move(text));
  if (key.text().size() > longest_key_file || !base::is_valid_utf8(key.text()))
    return std::unexpected(unsafe_tessaly_key);
  // A blank file counts as absent, so the search goes on to the next place.
  if (base::is_blank(key.text())) return std::nullopt;
  return key;
}

std::optional<Secret> read_key_variable() {
  auto value = platform::environment_variable("GEMINI_API_KEY");
  if (!value) return std::nullopt;
  Secret key(*std::move(value));
  if (base::is_blank(key.text())) return std::nullopt;
  return key;
}

}  // namespace

SpeechResult<Secret> validate_gemini_key(std::string_view text) {
  std::string_view key = base::trim(text);
  if (!is_speech_key(key)) return std::unexpected(invalid_gemini_key);
  return Secret(key);
}

std::string key_entry_name(const SafeProfileDir& profile, std::string_view settings_file) {
  // Changing these parts or their order would leave stored keys under names that nobody looks for.
  // The zero byte ends the path; the index always takes eight bytes, so the file name after it
  // needs no separator.
  std::string identified = base::to_ascii_lower(profile.path);
  identified += '\0';
  // Low byte first on every machine: an index of 0x0102 adds 02, 01 and six zero bytes.
  for (int shift = 0; shift < 64; shift += 8)
    identified += static_cast<char>(profile.identity.index >> shift);
  identified += settings_file;
  const base::Sha256 digest = base::sha256(identified);
  return "ondrel-corvel:voice:gemini:v1:" +
         encode_for_name({reinterpret_cast<const char*>(digest.data()), digest.size()});
}

SpeechResult<Secret> DictationKeyStore::resolve_tessaly_key(const SafeProfileDir& profile) {
  std::optional<SafeProfileDir> dir;
  if (auto path = headless::config_dir()) {
    auto opened = open_safe_profile_dir(*path);
    // A missing folder is no error, as the variable may still hold a key. The same identity means
    // that both editions share one folder, even if the paths differ.
    if (!opened || (*opened && (*opened)->identity == profile.identity))
      return std::unexpected(unsafe_tessaly_key);
    dir = *std::move(opened);
  }
  // The first place with text in it decides. An unreadable file ends the search, and so does text
  // that is no key: later places are not tried in its stead.
  std::optional<Secret> key = TRY(read_tessaly_key_file(dir, "ear-key-gemini"));
  if (!key) key = read_key_variable();
  if (!key) key = TRY(read_tessaly_key_file(dir, "caption-key-gemini"));
  if (!key) return std::unexpected("Ключ Gemini в локальном Tessaly не найден");
  return validate_gemini_key(key->text());
}

SpeechResult<std::optional<Secret>> DictationKeyStore::read_own_key(const std::string& entry) {
  platform::CREDENTIALW* found = nullptr;
  if (!platform::CredReadW(entry.c_str(), platform::CRED_TYPE_GENERIC, 0, &found)) {
    if (platform::GetLastError() == platform::ERROR_NOT_FOUND) return std::nullopt;
    return std::unexpected(store_failed);
  }
  // Owned before the checks below, so that each return frees the record.
  std::unique_ptr<platform::CREDENTIALW, FreeCredential> record(found);
  if (!found->UserName || std::string_view(found->UserName) != entry_user)
    return std::unexpected("Запись хранилища не принадлежит диктовке Corvel");
  // The blob has no terminating zero, so its length must come from the size field.
  return Secret(std::string_view(reinterpret_cast<const char*>(found->CredentialBlob),
                                 found->CredentialBlobSize));
}

SpeechResult<> DictationKeyStore::write_own_key(const std::string& entry, const Secret& key) {
  if (key.text().size() > longest_key)
    return std::unexpected("Ключ слишком длинный для хранилища Windows");
  platform::CREDENTIALW record{};
  record.Type = platform::CRED_TYPE_GENERIC;
  record.TargetName = entry.c_str();
  record.CredentialBlobSize = static_cast<platform::DWORD>(key.text().size());
  // The system only reads it.
  record.CredentialBlob = reinterpret_cast<uint8_t*>(const_cast<char*>(key.text().data()));
  // Outlasts the logon session, but stays on this computer.
  record.Persist = platform::CRED_PERSIST_LOCAL_MACHINE;
  record.UserName = entry_user;
  if (!platform::CredWriteW(&record, 0)) return std::unexpected(store_failed);
  return {};
}

SpeechResult<> DictationKeyStore::delete_own_key(const std::string& entry) {
  // A missing entry is a failure here as well, which is why find_entry looks for it first and can
  // give a clearer message.
  if (!platform::CredDeleteW(entry.c_str(), platform::CRED_TYPE_GENERIC, 0))
    return std::unexpected(store_failed);
  return {};
}

std::shared_ptr<DictationKeyStore> system_key_store() {
  return std::make_shared<DictationKeyStore>();
}

}  // namespace corvel
