/*
 * Turns words of a terminal's screen into absolute paths and asks the remote machine with fs.stat
 * what stands there. Answers gather in answers_, and a path that has an entry isn't asked for
 * again, so ask_ahead can fill the map in batches and the single probes then mostly read from it.
 * A word is placed by the shell's folder or the home folder first, and from the repository root
 * only where the first place is surely missing. Requests go out through stat_paths, which ends
 * early once the answers are unwanted, files can't be read or the deadline has passed.
 */
#include "corvel/files/path_probes.h"

#include <algorithm>
#include <chrono>
#include <deque>
#include <utility>
#include <vector>

#include "corvel/files/remote_path.h"

namespace corvel {

using Kind = StatOutcome::Kind;
using namespace std::chrono_literals;

PathProbes::PathProbes(std::shared_ptr<headless::MuxConnection> connection,
                       std::optional<std::string> cwd, base::Instant deadline,
                       std::function<bool()> is_wanted)
    : connection_(std::move(connection)),
      cwd_(std::move(cwd)),
      deadline_(deadline),
      is_wanted_(std::move(is_wanted)) {}

bool PathProbes::is_stopped() const {
  return !is_wanted_() || file_access_problem(*connection_);
}

void PathProbes::stat_paths(std::span<const std::string> paths) {
  // What is typed takes the same way: it must not stand behind a thousand questions.
  constexpr size_t most_at_once = 32;
  // How long it may take to see that nobody waits any more.
  constexpr auto patience = 25ms;
  struct Asked {
    // Refers into the caller's span, which has to outlive the call.
    const std::string& path;
    headless::PendingRequest request;
  };
  std::deque<Asked> asked;
  auto next = paths.begin();
  while (!is_stopped() && base::Instant::clock::now() < deadline_) {
    for (; next != paths.end() && asked.size() < most_at_once; ++next) {
      // Until the brain says more, nobody can say what is there.
      if (!answers_.try_emplace(*next).second) continue;
      auto request = connection_->start_request("fs.stat", json::Object{{"path", *next}},
                                                std::chrono::minutes(1));
      if (request) asked.push_back({*next, *std::move(request)});
    }
    // The loop above leaves nothing in flight only when all paths are used up.
    if (asked.empty()) return;
    auto reply = asked.front().request.reply.recv_until(
        std::min(base::Instant::clock::now() + patience, deadline_));
    // A slice without an answer keeps the question and goes back to the checks at the top. Any
    // other error drops it, and the default outcome stays in the map.
    if (!reply && reply.error() == base::ChannelStatus::TimedOut) continue;
    if (reply) {
      auto outcome = mux_proto::response_outcome(*std::move(reply));
      FsReply answer = std::unexpected("refused");
      if (outcome) answer = *std::move(outcome);
      answers_[asked.front().path] = parse_fs_stat_reply(asked.front().path, answer);
    }
    asked.pop_front();
  }
  for (const Asked& question : asked) connection_->forget_request(question.request.id);
}

StatOutcome PathProbes::probe_remote_path(const std::string& path) {
  stat_paths({&path, 1});
  return answers_[path];
}

std::optional<std::string> PathProbes::find_repository_root(std::string_view folder) {
  constexpr size_t most_levels = 12;
  while (folder.ends_with('/')) folder.remove_suffix(1);
  std::vector<std::string> marks;
  // "/srv/app" gives "/srv/app/.git", "/srv/.git" and "/.git", the innermost first.
  for (;;) {
    marks.push_back(std::string(folder) + "/.git");
    size_t slash = folder.rfind('/');
    if (slash == folder.npos || marks.size() == most_levels) break;
    folder = folder.substr(0, slash);
  }
  stat_paths(marks);
  for (const std::string& mark : marks) {
    Kind kind = answers_[mark].kind;
    if (kind == Kind::Missing) continue;
    // An inner mark that is unconfirmed might be the true root, so an outer one must not win over
    // it.
    if (kind == Kind::Unconfirmed) return std::nullopt;
    // The slash is kept so that "/.git" yields "/" and "C:/.git" yields "C:/"; without it neither
    // would be absolute.
    return normalize_remote_path(mark.substr(0, mark.rfind('/') + 1));
  }
  return std::nullopt;
}

// ---- Words ----

std::optional<std::string> PathProbes::place_of(std::string_view word) {
  // With no known folder, absolute words can still be placed, and relative ones come to nothing.
  std::string_view cwd = cwd_ ? *cwd_ : std::string_view();
  auto below_home = strip_tilde_prefix(cwd, word);
  if (!below_home) return resolve_against_cwd(cwd, word);
  StatOutcome home = probe_remote_path("~");
  if (home.kind != Kind::Directory) return std::nullopt;
  return join_home_path(home.path, *below_home);
}

std::optional<std::string> PathProbes::place_in_repository(std::string_view word) {
  if (!cwd_ || word.starts_with('/') || is_drive_path(word) || strip_tilde_prefix(*cwd_, word))
    return std::nullopt;
  // The outer optional says that the search was made, the inner one whether it found a root, so a
  // fruitless search isn't repeated.
  if (!repository_) repository_ = find_repository_root(*cwd_);
  return *repository_ ? join_home_path(**repository_, word) : std::nullopt;
}

StatOutcome PathProbes::probe_screen_path(std::string_view word) {
  std::optional<std::string> place = place_of(word);
  if (!place) return {};
  StatOutcome found = probe_remote_path(*place);
  if (found.kind != Kind::Missing) return found;
  std::optional<std::string> other = place_in_repository(word);
  return other ? probe_remote_path(*other) : found;
}

void PathProbes::ask_for_folders(std::span<const std::string> words) {
  auto groups = group_paths_by_parent(cwd_ ? *cwd_ : std::string_view(), words);
  // A folder with a single file in question isn't worth a question of its own.
  std::erase_if(groups, [](const auto& group) {
    // "/a.txt" is grouped under "" and "C:/a.txt" under "C:", neither of which is an absolute path
    // to ask about.
    return !group.first.contains('/') || group.second.size() == 1;
  });
  std::vector<std::string> folders;
  for (const auto& [folder, paths] : groups) folders.push_back(folder);
  stat_paths(folders);
  for (const auto& [folder, paths] : groups) {
    if (answers_[folder].kind != Kind::Missing) continue;
    // An entry made here keeps stat_paths from asking for the path; an answer that is already
    // there stays.
    for (const std::string& path : paths)
      answers_.try_emplace(path, StatOutcome{Kind::Missing, {}});
  }
}

void PathProbes::ask_ahead(std::span<const std::string> words) {
  ask_for_folders(words);
  std::vector<std::string> places;
  for (const std::string& word : words) {
    if (auto place = place_of(word)) places.push_back(*std::move(place));
  }
  stat_paths(places);

  std::vector<std::string> second_places;
  for (const std::string& word : words) {
    auto place = place_of(word);
    if (!place || answers_[*place].kind != Kind::Missing) continue;
    // The first missing relative word sets off the search for the repository root, and the later
    // ones reuse it.
    if (auto other = place_in_repository(word)) second_places.push_back(*std::move(other));
  }
  stat_paths(second_places);
}

}  // namespace corvel
