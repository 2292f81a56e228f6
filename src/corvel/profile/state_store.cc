/*
 * Guards one state file with a token and a revision number. A claim writes a new random token into
 * the lock file and remembers it with the current revision; a save goes through only if both are
 * still the same, then raises the revision by one. The mutex protects the remembered claim between
 * threads, the file lock protects the files between clients, and `claim` and `save` take them in
 * that order.
 */
#include "corvel/profile/state_store.h"

#include <fmt/format.h>

#include <limits>

#include "corvel/profile/profile_file.h"
#include "corvel/profile/warn.h"
#include "platform/os/atomic_write.h"
#include "platform/os/random.h"

namespace corvel {

using base::Result;
using platform::File;

namespace {

constexpr size_t token_size = 16;
/// A longer record is damaged: it is cut here and can't be parsed.
constexpr size_t longest_record = 1 << 20;

/// The result with its error as users read it.
template <class T>
Result<T> explained(Result<T> result) {
  // Wrap an error once only, or the prefix is repeated. Refusals for a lost right or an invalid
  // record stay without it.
  if (!result) return std::unexpected(state_error(result.error()));
  return result;
}

std::unexpected<base::Error> refuse_lost_right() {
  return base::fail(base::ErrorKind::AccessDenied, "Право записи Corvel изменилось в другом окне");
}

}  // namespace

base::Error state_error(const base::Error& error) {
  return {error.kind, error.number,
          "Не удалось открыть или сохранить состояние Corvel: " + error.text};
}

Result<File> StateStore::open_state_lock() const {
  std::string_view stem = path_;
  return explained(open_lock_file(fmt::format("{}.lock", stem.substr(0, stem.rfind('.'))), clock_));
}

Result<std::optional<std::string>> StateStore::read_text() const {
  std::optional<File> file = TRY(explained(probe_profile_file(path_)));
  if (!file) return std::nullopt;
  return explained(platform::read_all(*file, longest_record));
}

Result<uint64_t> StateStore::read_record() const {
  std::optional<std::string> text = TRY(read_text());
  // No valid record has revision 0, so it can stand for a missing file.
  if (!text) return 0;
  return TRY(parse_doc<json::Value>(*text)).revision;
}

Result<StateStore::Claim> StateStore::make_claim() const {
  File lock = TRY(open_state_lock());
  std::string token = TRY(explained(platform::random_bytes(token_size)));
  // Overwrites the previous token, which ends the other client's right. That holds even if a later
  // step fails and this claim comes to nothing.
  TRY(explained(platform::write_all(lock, token)));

  Result<uint64_t> revision = read_record();
  // Only a damaged file is moved away, and counting restarts at 0. A record of another version
  // stays where it is, and the claim fails with the invalid record error.
  if (!revision && revision.error() == invalid_record() && TRY(explained(set_aside_damaged(path_))))
    revision = 0;
  return Claim{std::move(token), TRY(std::move(revision))};
}

Result<> StateStore::claim() {
  std::lock_guard held(mutex_);
  claim_.reset();
  claim_ = TRY(make_claim());
  return {};
}

void StateStore::claim_or_warn() {
  if (Result<> claimed = claim(); !claimed) warn(claimed.error().text);
}

Result<> StateStore::save(json::Value value) {
  std::lock_guard held(mutex_);
  // Taken out first and put back only after a successful write, so every early return gives up the
  // right.
  std::optional<Claim> claim = std::exchange(claim_, std::nullopt);
  if (!claim) return refuse_lost_right();

  File lock = TRY(open_state_lock());
  std::string token = TRY(explained(platform::read_all(lock, token_size)));
  if (token.size() < token_size) {
    base::Error cut{base::ErrorKind::UnexpectedEnd, 0, "failed to fill whole buffer"};
    return std::unexpected(state_error(cut));
  }
  if (token != claim->token) return refuse_lost_right();
  // The token doesn't show a write by `revise` or a removed file, but the revision does: 2 instead
  // of 1, or 0 instead of 2.
  if (TRY(read_record()) != claim->revision) return refuse_lost_right();
  TRY(write(claim->revision, std::move(value)));
  ++claim->revision;
  claim_ = std::move(claim);
  return {};
}

Result<> StateStore::write(uint64_t last_revision, json::Value value) const {
  // One more would wrap around to 0, the mark of a missing file.
  if (last_revision == std::numeric_limits<uint64_t>::max())
    return std::unexpected(invalid_record());
  VersionedDoc<json::Value> doc{.revision = last_revision + 1, .value = std::move(value)};
  return explained(platform::write_atomic(path_, json::to_text(doc)));
}

}  // namespace corvel
