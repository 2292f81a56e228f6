/*
 * Reads the dictation settings from a file, keeps them in an application global and writes changes
 * back. Loading, reloading and saving all end in a new revision of that global when something has
 * changed. A save takes a lock, reads the file again, merges the user's choice into it and
 * replaces it by renaming a temporary file. The identities of the folder and the file travel in
 * VoiceProfile, so that a later step can tell whether either was exchanged in between.
 */
#include "corvel/dictation/voice_settings.h"

#include <algorithm>
#include <utility>

#include "base/ascii.h"
#include "base/json/record.h"
#include "corvel/profile/profile_file.h"
#include "platform/os/program.h"
#include "platform/os/temporary.h"

namespace corvel {

using base::Result;
using platform::disk;

const json::Names& describe(json::For<KeySource>) {
  static constexpr std::string_view names[] = {"tessaly", "own"};
  static constexpr json::Names all{names};
  return all;
}

// The names stand in the order of the enumerators, since nothing else here ties the two together:
// Auto is 1, and so is "auto". A new language goes to the same place in both.
const json::Names& describe(json::For<Language>) {
  static constexpr std::string_view names[] = {"russian", "auto", "english"};
  static constexpr json::Names all{names};
  return all;
}

const json::Record& describe(json::For<VoicePrefs>) {
  static constexpr json::Field fields[] = {
      json::required<&VoicePrefs::enabled>("enabled"),
      json::required<&VoicePrefs::shifted>("shifted"),
      json::required<&VoicePrefs::source>("source"),
      json::required<&VoicePrefs::language>("language"),
      json::optional<&VoicePrefs::microphone>("microphone"),
  };
  static constexpr json::Record record{"struct VoicePrefs", json::Unknown::Refused, fields};
  return record;
}

namespace {

constexpr size_t longest_file = 64 << 10;

std::unexpected<base::Error> profile_changed() {
  return base::fail(base::ErrorKind::Other, "Профиль диктовки изменён");
}

Result<VoicePrefs> read_prefs(const platform::File& file) {
  // Asks for one byte more than is allowed: 65,536 bytes are accepted, and a 65,537th shows that
  // the file is too long without reading the rest.
  std::string text = TRY(platform::read_all(file, longest_file + 1));
  if (text.size() > longest_file) return base::fail(base::ErrorKind::TooLarge, "too long");
  return json::from_text<VoicePrefs>(text);
}

// A missing folder or file is no error: the result then has default preferences and no identity
// for what is missing. An error means that something is there but can't be opened or read.
Result<VoiceProfile> read_profile(const std::string& config_dir, const std::string& file_name) {
  VoiceProfile profile{.config_dir = config_dir, .file_name = file_name};
  auto dir = TRY(open_safe_profile_dir(config_dir));
  if (!dir) return profile;
  profile.directory = dir->identity;
  auto file = TRY(open_profile_file(*dir, file_name));
  if (!file) return profile;
  profile.file = file->identity;
  profile.prefs = TRY(read_prefs(file->file));
  return profile;
}

/// `now` with what somebody has chosen who saw `before`.
VoicePrefs with_choice(VoicePrefs now, const VoicePrefs& before, const VoicePrefs& chosen) {
  // Only fields that the user changed are taken. If `before` has dictation off and Russian,
  // `chosen` has it on and Russian, and `now` has it off and English, the result is on and
  // English.
  auto take = [&](auto member) {
    if (chosen.*member != before.*member) now.*member = chosen.*member;
  };
  take(&VoicePrefs::enabled);
  take(&VoicePrefs::shifted);
  take(&VoicePrefs::source);
  take(&VoicePrefs::language);
  take(&VoicePrefs::microphone);
  return now;
}

/// Puts the choices in place of what was read, and tells what is there then.
Result<VoiceProfile> write_prefs(const VoiceProfile& before, const VoicePrefs& prefs) {
  // Looks again before anything is written. Where `before` had no folder, this may create it.
  SafeProfileDir dir = TRY(verify_profile_unchanged(before, IfNoProfile::Create));
  auto scratch = TRY(platform::create_temporary_file(dir.path, ".tmp"));
  const platform::Place from(dir.folder, *platform::file_name(scratch.path));
  // The order matters. The contents are synced before the rename, so that the name never leads to
  // a half-written file, and the folder is checked as late as possible. If there was no file
  // before, the rename refuses to replace one that has appeared since.
  auto put_in_place = [&] -> Result<> {
    TRY(platform::write_all(scratch.file, json::write_indented(json::to_value(prefs))));
    TRY(disk().sync(scratch.file));
    if (!is_still_there(dir)) return profile_changed();
    return disk().rename(from, {dir.folder, before.file_name},
                         before.file ? platform::IfExists::Replace : platform::IfExists::Refuse);
  };
  // The temporary file goes on every failure. If removing it fails too, that is ignored, and the
  // first error is the one returned.
  if (Result<> done = put_in_place(); !done) {
    (void)disk().remove(from);
    return std::unexpected(std::move(done).error());
  }
  // Reading back yields the new file's identity, which the next verification compares with. It
  // also shows whether the folder and the preferences are the ones just written.
  VoiceProfile after = TRY(read_profile(before.config_dir, before.file_name));
  if (after.directory != dir.identity || after.prefs != prefs) return profile_changed();
  return after;
}

Result<VoiceProfile> save_choice(const VoiceProfile& known, const VoicePrefs& chosen) {
  // The lock file lies in this folder, so the folder has to exist first.
  TRY(open_safe_profile_dir(known.config_dir, IfNoProfile::Create));
  platform::File lock = TRY(lock_settings(platform::join_path(known.config_dir, "voice.lock")));
  // Read under the lock, because `known` may be older than what another client has saved. The lock
  // is held until the function returns.
  VoiceProfile now = TRY(read_profile(known.config_dir, known.file_name));
  const VoicePrefs prefs = with_choice(now.prefs, known.prefs, chosen);
  // Another client may have saved the same choice already. The fresh profile is still returned,
  // since its identity can differ from the known one.
  if (prefs == now.prefs) return now;
  return write_prefs(now, prefs);
}

/// Puts new settings in force. A key that is kept for this run goes when dictation is switched off,
/// or uses the other source.
void take_over(VoiceProfile profile, vantor::App& app) {
  app.update_global<VoiceSettings>([&](VoiceSettings& settings, vantor::App&) {
    // Only the step from on to off counts as switching off. Saving another choice while dictation
    // is already off leaves a temporary key of the user's own source alone.
    const bool was_enabled = settings.profile && settings.profile->prefs.enabled;
    const bool is_switched_off = was_enabled && !profile.prefs.enabled;
    if (profile.prefs.source == KeySource::Tessaly || is_switched_off)
      settings.temporary_key.clear();
    // Moved last, since the tests above still read `profile`.
    settings.profile = std::move(profile);
    ++settings.revision;
  });
}

std::string own_settings_file() {
  return voice_settings_file(platform::program_path().value_or(""));
}

const VoiceSettings* find_settings(const vantor::App& app) {
  return app.has_global<VoiceSettings>() ? &app.global<VoiceSettings>() : nullptr;
}

}  // namespace

Result<SafeProfileDir> verify_profile_unchanged(const VoiceProfile& profile, IfNoProfile missing) {
  // A folder that was known and has gone isn't created anew: it counts as a change. Where none was
  // known, one that exists by now is accepted, as long as the file is still missing too.
  const bool may_create = missing == IfNoProfile::Create && !profile.directory;
  auto dir = TRY(open_safe_profile_dir(profile.config_dir,
                                       may_create ? IfNoProfile::Create : IfNoProfile::Accept));
  if (!dir || (profile.directory && dir->identity != *profile.directory)) return profile_changed();
  auto file = TRY(open_profile_file(*dir, profile.file_name));
  if (file.has_value() != profile.file.has_value()) return profile_changed();
  // The identity alone isn't enough: the preferences are read again and compared as well. The
  // comparison of has_value above makes both dereferences valid here.
  if (file && (file->identity != *profile.file || TRY(read_prefs(file->file)) != profile.prefs))
    return profile_changed();
  return *std::move(dir);
}

std::string voice_settings_file(std::string_view program) {
  // Two editions on one machine may share the folder, and not the file.
  auto folder = platform::parent_path(program);
  // Only the folder directly above the program counts, and the case of ASCII letters doesn't.
  bool is_preview = folder && std::ranges::equal(platform::file_name(*folder).value_or(""),
                                                 std::string_view("ondrel-corvel-preview"), {},
                                                 base::ascii_lower);
  return is_preview ? "voice-preview.json" : "voice.json";
}

void load_voice_settings(const std::optional<std::string>& config_dir, vantor::App& app,
                         std::shared_ptr<DictationKeyStore> keys) {
  // The count goes on from the global that is about to be replaced: a first load gives 0 + 1 = 1,
  // so 0 stays free for "nothing loaded". A temporary key doesn't survive a second load.
  VoiceSettings settings{.key_store = std::move(keys),
                         .key_busy = std::make_shared<bool>(false),
                         .revision = voice_settings_revision(app) + 1};
  if (config_dir) {
    // On an error the profile stays none, and the global is set all the same, so that a later
    // reload can fill it in.
    auto profile = read_profile(*config_dir, own_settings_file());
    if (profile) settings.profile = *std::move(profile);
  }
  app.set_global(std::move(settings));
}

void reload_voice_settings(const std::string& config_dir, vantor::App& app) {
  auto now = read_profile(config_dir, own_settings_file());
  // Identities are compared along with the preferences, so a replaced file with equal contents is
  // taken over too. The program's own save has already stored its new identity and causes no
  // second revision. The global has to exist by now.
  if (now && *now != app.global<VoiceSettings>().profile) take_over(*std::move(now), app);
}

std::optional<VoicePrefs> read_voice_prefs(const vantor::App& app) {
  const VoiceSettings* settings = find_settings(app);
  if (!settings || !settings->profile) return std::nullopt;
  return settings->profile->prefs;
}

std::optional<std::string_view> save_voice_prefs(VoicePrefs prefs, vantor::App& app) {
  const VoiceSettings* settings = find_settings(app);
  if (!settings || !settings->profile) return no_safe_profile;
  // Leaves the disk and the revision untouched, so a running dictation isn't ended for nothing.
  if (settings->profile->prefs == prefs) return std::nullopt;
  // The profile in the global is what the user saw, and so the base for telling which fields were
  // changed.
  auto saved = save_choice(*settings->profile, prefs);
  if (!saved) return "Не удалось сохранить настройки диктовки. Проверьте профиль Corvel";
  take_over(*std::move(saved), app);
  return std::nullopt;
}

bool dictation_key_held(const vantor::App& app) {
  const VoiceSettings* settings = find_settings(app);
  return settings && !settings->temporary_key.empty();
}

uint64_t voice_settings_revision(const vantor::App& app) {
  const VoiceSettings* settings = find_settings(app);
  return settings ? settings->revision : 0;
}

}  // namespace corvel
