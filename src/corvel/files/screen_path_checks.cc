/*
 * Finds out which words on a screen name files, with the questions asked on a background thread
 * and the bookkeeping done in the window. The window owns a token for the batch under way and the
 * batch holds only a weak pointer to it, so that dropping the token stops the probing and makes
 * finish() refuse the result. Words wait in pending_ while their batch runs and move to checked_
 * when it is finished, whether or not they named a file.
 */
#include "corvel/files/screen_path_checks.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "corvel/files/path_probes.h"
#include "corvel/files/remote_path.h"

namespace corvel {

using Kind = StatOutcome::Kind;

// ---- On a background thread ----

/// "src\main.cc" on a machine without drives: a build tool of another system has written it.
static bool may_mean_slashes(std::string_view word, const std::optional<std::string>& cwd) {
  // The search for a backslash comes before word[0], which an empty word doesn't have. "x\\y.c"
  // qualifies; "\\z.c" and "~\\x" don't.
  return cwd && cwd->starts_with('/') && word.contains('\\') && !word.contains('/') &&
         word[0] != '\\' && word[0] != '~' && !is_drive_path(word);
}

FoundPaths check_screen_paths(const PathBatch& batch) {
  constexpr auto patience = std::chrono::seconds(5);
  std::optional<std::string> cwd = normalize_remote_path(batch.origin.cwd);
  // The deadline is shared by the whole batch, however many words it has.
  PathProbes probes(batch.origin.brain->connection, cwd, base::Instant::clock::now() + patience,
                    [&] { return !batch.token.expired(); });
  probes.ask_ahead(batch.words);
  FoundPaths found;
  for (const std::string& word : batch.words) {
    StatOutcome outcome = probes.probe_screen_path(word);
    // The word is tried as written first, since a backslash may belong to a name here. Only a
    // clear "missing" leads to the second try.
    if (outcome.kind == Kind::Missing && may_mean_slashes(word, cwd)) {
      std::string with_slashes = word;
      std::ranges::replace(with_slashes, '\\', '/');
      outcome = probes.probe_screen_path(with_slashes);
    }
    if (outcome.kind == Kind::File || outcome.kind == Kind::Directory)
      found[word] = std::move(outcome.path);
  }
  return probes.is_stopped() ? FoundPaths() : found;
}

// ---- In the window ----

std::optional<PathBatch> ScreenPathChecks::next_batch(
    const ActivePaneKey& pane, const std::expected<FileOrigin, std::string>& origin,
    const Words& words) {
  if (!origin || pane_ != pane || origin_ != *origin) {
    clear();
    // An empty folder passes without confirmation.
    if (!origin || (!origin->cwd_confirmed && !origin->cwd.empty())) return std::nullopt;
    pane_ = pane;
    origin_ = *origin;
  }
  // Compares the pointers, not the texts: the same list means an unchanged screen.
  if (std::exchange(words_, words) != words) forget_words_that_left();
  // Without a token pending_ is empty, so the new batch can be gathered in it.
  if (token_) return std::nullopt;
  std::ranges::copy_if(*words, std::back_inserter(pending_),
                       [&](const std::string& word) { return !checked_.contains(word); });
  if (pending_.empty()) return std::nullopt;
  token_ = std::make_shared<char>();
  return PathBatch{*origin_, pending_, token_};
}

void ScreenPathChecks::forget_words_that_left() {
  std::set<std::string_view> on_screen(words_->begin(), words_->end());
  auto has_left = [&](const std::string& word) { return !on_screen.contains(word); };
  std::erase_if(checked_, has_left);
  std::erase_if(found_, [&](const auto& file) { return has_left(file.first); });
  // One departed word voids the whole batch; its other words go into the next one.
  if (std::ranges::none_of(pending_, has_left)) return;
  // Let the brain answer for what is seen now.
  token_.reset();
  pending_.clear();
}

bool ScreenPathChecks::finish(const PathBatch& batch, FoundPaths found) {
  // An expired token locks to null, which would equal an empty token_, hence the first test.
  if (!token_ || batch.token.lock() != token_) return false;
  token_.reset();
  for (std::string& word : std::exchange(pending_, {})) checked_.insert(std::move(word));
  for (auto& [word, path] : found) found_.insert_or_assign(word, std::move(path));
  return true;
}

std::string ScreenPathChecks::file_for(std::string_view word, const ActivePaneKey& pane,
                                       const std::optional<FileOrigin>& origin) const {
  auto found = found_.find(word);
  bool is_known = found != found_.end() && pane_ == pane && origin && origin_ == origin;
  return is_known ? found->second : std::string(word);
}

}  // namespace corvel
