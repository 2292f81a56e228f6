// Which words of a screen name files? The brain of the pane knows. One batch of such questions
// asks for each path once, and gives up together:
//
//   PathProbes probes(connection, "/srv/app", now + 5s, [&] { return is_still_wanted; });
//   probes.ask_ahead(words);
//   StatOutcome file = probes.probe_screen_path("src/main.cc");
//
// It waits for answers: for a background thread, and one at a time.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "corvel/files/fs_request.h"

namespace corvel {

class PathProbes {
 public:
  /// `cwd` is the folder that the pane's shell works in, normalised; none where nobody knows it.
  PathProbes(std::shared_ptr<headless::MuxConnection> connection, std::optional<std::string> cwd,
             base::Instant deadline, std::function<bool()> is_wanted);

  /// Asks for many words at a time, so that they don't take a round trip each.
  void ask_ahead(std::span<const std::string> words);

  /// The file that a word names for the shell. A relative path that isn't there is looked for
  /// from the root of the repository, too: build tools name files so.
  StatOutcome probe_screen_path(std::string_view word);
  StatOutcome probe_remote_path(const std::string& path);
  /// The folder around `folder` that holds a ".git".
  std::optional<std::string> find_repository_root(std::string_view folder);

  /// Nobody wants the answers any more, or files can't be read.
  bool is_stopped() const;

 private:
  /// Asks for what wasn't asked yet, and waits for the answers.
  void stat_paths(std::span<const std::string> paths);
  /// Asks for the words' folders first: where one is missing, nobody has to ask for what is in it.
  void ask_for_folders(std::span<const std::string> words);
  /// None for what can't be a path.
  std::optional<std::string> place_of(std::string_view word);
  std::optional<std::string> place_in_repository(std::string_view word);

  const std::shared_ptr<headless::MuxConnection> connection_;
  const std::optional<std::string> cwd_;
  const base::Instant deadline_;
  const std::function<bool()> is_wanted_;
  std::map<std::string, StatOutcome, std::less<>> answers_;
  /// The root of the repository around `cwd_`, if there is one; none before it was looked for.
  std::optional<std::optional<std::string>> repository_;
};

}  // namespace corvel
