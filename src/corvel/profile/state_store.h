// One state file that several running clients share, such as the remembered
// terminal: whoever claimed it last may write it.
//
//   store.claim_or_warn();                  // the user did something here
//   TRY(store.save_checked(terminal));      // fails if another client claimed or wrote since
//
// A claim leaves 16 random bytes in a lock file beside the state file
// (last-active-v1.lock) and remembers the state file's revision. A save compares
// both. Each step holds that lock file's lock, for at most a moment.
#pragma once
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "corvel/profile/versioned_doc.h"
#include "platform/os/clock.h"
#include "platform/os/disk.h"

namespace corvel {

/// "Не удалось открыть или сохранить состояние Corvel: " and the error's text.
base::Error state_error(const base::Error& error);

/// Any thread may use it. Errors are texts for the console.
class StateStore {
 public:
  explicit StateStore(std::string path, const platform::Clock& clock = platform::system_clock())
      : path_(std::move(path)), clock_(clock) {}

  /// What is stored; none when nothing is. Changes nothing.
  template <class T>
  base::Result<std::optional<VersionedDoc<T>>> load() const {
    platform::File lock = TRY(open_state_lock());
    std::optional<std::string> text = TRY(read_text());
    if (!text) return std::nullopt;
    return parse_doc<T>(*text);
  }

  /// Takes the right to write from whoever has it. A damaged file, which nobody
  /// could ever write again, is moved to PATH.damaged first.
  base::Result<> claim();
  /// The same; a failure is printed.
  void claim_or_warn();

  /// Writes with the claimed right and keeps it. Any failure gives it up.
  template <class T>
  base::Result<> save_checked(const T& value) {
    return save(json::to_value(value));
  }

  /// Changes a stored value in one step, claimed or not, where `change` gives a new one.
  template <class T>
  base::Result<> revise(const std::function<std::optional<T>(const T&)>& change) const {
    platform::File lock = TRY(open_state_lock());
    std::optional<std::string> text = TRY(read_text());
    if (!text) return {};
    VersionedDoc<T> doc = TRY(parse_doc<T>(*text));
    std::optional<T> changed = change(doc.value);
    return changed ? write(doc.revision, json::to_value(*changed)) : base::Result<>();
  }

 private:
  struct Claim {
    std::string token;
    uint64_t revision = 0;
  };

  base::Result<platform::File> open_state_lock() const;
  base::Result<Claim> make_claim() const;
  base::Result<> save(json::Value value);

  // Under the lock file's lock.
  base::Result<std::optional<std::string>> read_text() const;
  /// The revision, 0 where nothing is stored.
  base::Result<uint64_t> read_record() const;
  base::Result<> write(uint64_t last_revision, json::Value value) const;

  const std::string path_;
  const platform::Clock& clock_;
  std::mutex mutex_;
  std::optional<Claim> claim_;
};

}  // namespace corvel
