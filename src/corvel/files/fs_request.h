// Asking a brain about the files of its machine. What it answers is outside input: it only counts
// where the brain says that it looked safely, and at the very path that was asked for.
#pragma once
#include <expected>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "headless/mux/connection.h"

namespace corvel {

/// For the user: why no files can be read through this connection. None where they can.
std::optional<std::string> file_access_problem(const headless::MuxConnection& connection);

using FsReply = std::expected<json::Value, std::string>;

/// What somebody asks who may lose interest, like a viewer whose window closes. One thread asks
/// and waits; any other may cancel.
class FileQuestions {
 public:
  explicit FileQuestions(std::shared_ptr<headless::MuxConnection> connection)
      : connection_(std::move(connection)) {}

  /// Waits for the answer, a minute at most: never call it on the main thread.
  FsReply ask(std::string_view method, json::Value params);
  /// Waits for all the answers together, so that they take no longer than one.
  std::vector<FsReply> ask_all(std::string_view method, std::vector<json::Value> params);

  /// Nobody wants the answers any more. Whoever waits for one stops at once.
  void cancel();
  /// Why nothing can be asked now.
  std::optional<std::string> problem() const;

 private:
  std::expected<headless::PendingRequest, std::string> start(std::string_view method,
                                                             json::Value params);
  FsReply await(const headless::PendingRequest& request);

  const std::shared_ptr<headless::MuxConnection> connection_;
  mutable std::mutex lock_;
  // Under the lock.
  bool is_cancelled_ = false;
  std::vector<uint64_t> waiting_;
};

/// What lies at a path.
struct StatOutcome {
  enum class Kind {
    File,
    Directory,
    Missing,
    /// Nobody can say.
    Unconfirmed,
  };
  Kind kind = Kind::Unconfirmed;
  /// A file's path as the brain named it, a folder's normalised; else empty.
  std::string path;
  friend bool operator==(const StatOutcome&, const StatOutcome&) = default;
};
/// The answer to "fs.stat". `asked` is a normalised path, or "~" for the home folder.
StatOutcome parse_fs_stat_reply(std::string_view asked, const FsReply& reply);

}  // namespace corvel
