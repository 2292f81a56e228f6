/*
 * Finds, stores and forgets the dictation key, with the slow file and credential store work in the
 * background. KeyOperation copies the profile, the store and the revision out of VoiceSettings and
 * keeps the shared busy flag raised until it or its lease ends. When a background step is done,
 * the app's task compares the revision before it stores, deletes or hands out a key. A temporary
 * key lives in VoiceSettings alone and is set there directly, without a task.
 */
#include "corvel/dictation/key_operations.h"

#include <utility>

namespace corvel {

using platform::Secret;
using vantor::App;
using vantor::AsyncContext;
using vantor::Future;
using vantor::TaskHandle;

namespace {

constexpr std::string_view key_is_busy = "Дождитесь завершения операции с ключом";
constexpr std::string_view settings_changed = "Настройки диктовки изменились. Повторите действие";
constexpr std::string_view no_own_key = "Сначала сохраните свой ключ Gemini";

/// The settings as they were when an operation began. Keeps others from beginning.
class KeyOperation {
 public:
  static SpeechResult<KeyOperation> begin(
      const App& app, std::shared_ptr<KeyLease> lease = std::make_shared<KeyLease>()) {
    if (!app.has_global<VoiceSettings>()) return std::unexpected(no_safe_profile);
    const auto& settings = app.global<VoiceSettings>();
    if (!settings.profile) return std::unexpected(no_safe_profile);
    if (*settings.key_busy) return std::unexpected(key_is_busy);
    return KeyOperation(settings, std::move(lease));
  }
  KeyOperation(KeyOperation&&) noexcept = default;
  KeyOperation& operator=(KeyOperation&&) = delete;
  // A moved-from operation has a null lease and lowers nothing. Ending a lease that its owner has
  // already ended does nothing either, so a flag that a newer operation has raised since stays up.
  ~KeyOperation() {
    if (lease_) lease_->end();
  }

  const VoiceProfile& profile() const { return profile_; }
  const std::shared_ptr<DictationKeyStore>& store() const { return store_; }
  /// Whether the settings are still the same. False once the application is gone.
  bool is_current(const AsyncContext& cx) const {
    return cx.update([&](App& app) { return voice_settings_revision(app) == revision_; })
        .value_or(false);
  }
  /// Whether the settings haven't been loaded anew since.
  bool is_of(const App& app) const { return app.global<VoiceSettings>().key_busy == busy_; }

 private:
  KeyOperation(const VoiceSettings& settings, std::shared_ptr<KeyLease> lease)
      : profile_(*settings.profile),
        store_(settings.key_store),
        busy_(settings.key_busy),
        lease_(std::move(lease)),
        revision_(settings.revision) {
    // Raised in the same call that found it down, before any task is spawned, so that a second
    // call is refused as soon as it is made.
    lease_->take(busy_);
  }

  VoiceProfile profile_;
  std::shared_ptr<DictationKeyStore> store_;
  // The value tells whether an operation runs; the address tells which settings it began with, and
  // is_of compares that. Holding the old flag also keeps its address from being used again for a
  // new one.
  std::shared_ptr<bool> busy_;
  std::shared_ptr<KeyLease> lease_;
  uint64_t revision_;
};

void drop_temporary_key(App& app) {
  app.update_global<VoiceSettings>([](VoiceSettings& settings, App&) {
    settings.temporary_key.clear();
    // A resolve whose lease was ended early may still be running with a copy of the old key. The
    // new revision makes it fail is_current.
    ++settings.revision;
  });
}

// ---- In the background ----

SpeechResult<SafeProfileDir> verify(const VoiceProfile& profile, IfNoProfile missing) {
  auto dir = verify_profile_unchanged(profile, missing);
  if (!dir) return std::unexpected(no_safe_profile);
  return *std::move(dir);
}

/// Fails where the folder has been replaced meanwhile: asking the store may have taken minutes.
SpeechResult<> verify_again(const VoiceProfile& profile, const SafeProfileDir& before) {
  SafeProfileDir now = TRY(verify(profile, IfNoProfile::Accept));
  // The path alone would not show a replaced folder, since the new one has the same path.
  if (now.identity != before.identity) return std::unexpected(settings_changed);
  return {};
}

/// The name of the own key's entry, which can be changed: it is this profile's, or there is none.
SpeechResult<std::string> find_entry(const VoiceProfile& profile, DictationKeyStore& store,
                                     bool must_exist) {
  // The entry's name depends on the folder's identity, so the folder must exist before a first key
  // can be stored. Deleting needs no new folder.
  SafeProfileDir dir = TRY(verify(profile, must_exist ? IfNoProfile::Accept : IfNoProfile::Create));
  std::string entry = key_entry_name(dir, profile.file_name);
  // Read before writing too: read_own_key fails on an entry with another user name, which is then
  // neither overwritten nor deleted.
  auto stored = TRY(store.read_own_key(entry));
  if (!stored && must_exist) return std::unexpected(no_own_key);
  TRY(verify_again(profile, dir));
  return entry;
}

/// `held` is the key that is kept until the program ends, if there is one.
SpeechResult<Secret> find_key(const VoiceProfile& profile, DictationKeyStore& store, Secret held) {
  SafeProfileDir dir = TRY(verify(profile, IfNoProfile::Accept));
  Secret key;
  // With Tessaly as the source, a held key is ignored. Otherwise it wins, and the credential store
  // is not asked.
  if (profile.prefs.source == KeySource::Tessaly) {
    key = TRY(store.resolve_tessaly_key(dir));
  } else if (!held.empty()) {
    key = std::move(held);
  } else {
    auto stored = TRY(store.read_own_key(key_entry_name(dir, profile.file_name)));
    if (!stored) return std::unexpected(no_own_key);
    // read_own_key returns raw bytes, so they must pass the same check as typed text.
    key = TRY(validate_gemini_key(stored->text()));
  }
  TRY(verify_again(profile, dir));
  return key;
}

// ---- The task ----

/// Stores the key, or without one deletes what is stored.
TaskHandle<SpeechResult<>> start_key_change(std::optional<Secret> key, App& app) {
  auto begun = KeyOperation::begin(app);
  if (!begun) return TaskHandle<SpeechResult<>>::ready(std::unexpected(begun.error()));
  return app.spawn([operation = *std::move(begun),
                    key = std::move(key)](AsyncContext cx) mutable -> Future<SpeechResult<>> {
    // Touches no key yet, so that outdated settings can still stop the change. No key to store
    // means a deletion, which needs an existing entry.
    auto entry = co_await cx.background().spawn(
        [profile = operation.profile(), store = operation.store(), must_exist = !key] {
          return find_entry(profile, *store, must_exist);
        });
    // If the settings have changed, that is also why the profile looked wrong.
    if (!operation.is_current(cx)) co_return std::unexpected(settings_changed);
    if (!entry) co_return std::unexpected(entry.error());
    auto changed = co_await cx.background().spawn(
        [store = operation.store(), entry = *std::move(entry), key = std::move(key)] {
          return key ? store->write_own_key(entry, *key) : store->delete_own_key(entry);
        });
    if (!changed) co_return std::unexpected(changed.error());
    // The key has changed, whatever else did.
    auto told = cx.update([&](App& app) {
      // Compares the flag and not the revision: preferences saved during the write raise the
      // revision, but the temporary key of these settings still has to go, or it would hide the
      // new one.
      const bool is_same = operation.is_of(app);
      if (is_same) drop_temporary_key(app);
      return is_same;
    });
    if (!told.value_or(false)) co_return std::unexpected(settings_changed);
    co_return SpeechResult<>();
  });
}

}  // namespace

TaskHandle<SpeechResult<Secret>> resolve_dictation_key(App& app, std::shared_ptr<KeyLease> lease) {
  auto begun = KeyOperation::begin(app, std::move(lease));
  if (!begun) return TaskHandle<SpeechResult<Secret>>::ready(std::unexpected(begun.error()));
  // Copied on the main thread, so that the background work need not touch the settings.
  Secret held = app.global<VoiceSettings>().temporary_key.copy();
  return app.spawn([operation = *std::move(begun), held = std::move(held)](
                       AsyncContext cx) mutable -> Future<SpeechResult<Secret>> {
    auto key = co_await cx.background().spawn(
        [profile = operation.profile(), store = operation.store(),
         held = std::move(held)]() mutable { return find_key(profile, *store, std::move(held)); });
    if (!operation.is_current(cx)) co_return std::unexpected(settings_changed);
    co_return std::move(key);
  });
}

TaskHandle<SpeechResult<>> store_own_key(Secret typed, App& app) {
  auto key = validate_gemini_key(typed.text());
  if (!key) return TaskHandle<SpeechResult<>>::ready(std::unexpected(key.error()));
  return start_key_change(*std::move(key), app);
}

SpeechResult<> set_temporary_key(Secret typed, App& app) {
  auto prefs = read_voice_prefs(app);
  if (!prefs) return std::unexpected(no_safe_profile);
  // find_key would ignore a held key with any other source, so none is accepted.
  if (prefs->source != KeySource::Own) return std::unexpected(settings_changed);
  if (*app.global<VoiceSettings>().key_busy) return std::unexpected(key_is_busy);
  // Checked before the update: a text that is no key leaves the earlier temporary key in place.
  Secret key = TRY(validate_gemini_key(typed.text()));
  app.update_global<VoiceSettings>([&](VoiceSettings& settings, App&) {
    settings.temporary_key = std::move(key);
    ++settings.revision;
  });
  return {};
}

TaskHandle<SpeechResult<>> forget_key(App& app) {
  // The empty key means deletion. KeyOperation::begin checks the busy flag on this way; the other
  // way has to check it here.
  if (!dictation_key_held(app)) return start_key_change({}, app);
  if (*app.global<VoiceSettings>().key_busy)
    return TaskHandle<SpeechResult<>>::ready(std::unexpected(key_is_busy));
  drop_temporary_key(app);
  return TaskHandle<SpeechResult<>>::ready();
}

}  // namespace corvel
