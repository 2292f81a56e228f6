// Asking a brain about the files of its machine. What it answers is outside input: it only counts
// where the brain says that it looked safely, and at the very path that was asked for.
#pragma once
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "headless/mux/connection.h"

namespace corvel {

/// For the user: why no files can be read through this connection. None where they can.
std::optional<std::string> file_access_problem(const headless::MuxConnection& connection);

using FsReply = std::expected<json::Value, std::string>;

struct FsRequestContext {
  std::shared_ptr<headless::MuxConnection> connection;
  /// Is the viewer still open that wants the file?
  std::function<bool()> is_wanted;
};
/// Waits for the answer, a minute at most: never call it on the main thread.
FsReply send_fs_request(const FsRequestContext& context, std::string_view method,
                        json::Value params);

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
  /// Of a file as the brain named it, of a folder normalised; else empty.
  std::string path;
  friend bool operator==(const StatOutcome&, const StatOutcome&) = default;
};
/// The answer to "fs.stat". `asked` is a normalised path, or "~" for the home folder.
StatOutcome parse_fs_stat_reply(std::string_view asked, const FsReply& reply);

}  // namespace corvel
