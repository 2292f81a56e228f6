// Where release files come from, by their paths: "/latest", "/0.5.57/SHA256SUMS". The official ones
// lie on a web server, others in a folder of the same order. Neither leads anywhere else: no
// redirection is followed, and no link below the folder.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/result.h"
#include "platform/os/disk.h"

namespace headless {

/// The sums, their signature, and a key file.
inline constexpr size_t largest_small_file = 65'536;

struct ReleaseFile {
  /// As far as the source knows.
  std::optional<uint64_t> length;
  /// Fills the buffer from its front; 0 at the end.
  std::function<base::Result<size_t>(std::span<char> buffer)> read;
};

class ReleaseSource {
 public:
  virtual ~ReleaseSource() = default;
  /// A whole small file.
  virtual base::Result<std::string> read_small(std::string_view path) const = 0;
  virtual base::Result<ReleaseFile> open(std::string_view path) const = 0;
};

/// The folder itself may be a link.
std::unique_ptr<ReleaseSource> folder_release_source(std::string folder);

/// `origin` is "https://" with a host and maybe a port. `roots` are the authorities that may vouch
/// for it, as PEM blocks; none: those of the system. A request ends with `stop`, also while the
/// server is silent.
std::unique_ptr<ReleaseSource> https_release_source(std::string origin,
                                                    std::optional<std::string> roots,
                                                    std::stop_token stop);

// ---- Files that somebody might exchange meanwhile. Errors are texts for the user. ----

/// What lies there, unless it is a link.
base::Result<platform::FileInfo> no_link_metadata(const std::string& path);
/// A whole file that has the same length before and after.
base::Result<std::string> read_bounded_file(const std::string& path, size_t limit,
                                            const std::stop_token& stop);

}  // namespace headless
