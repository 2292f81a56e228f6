// Fetches a file from the machine of a terminal, through that machine's brain.
#pragma once
#include <cstdint>
#include <expected>
#include <string>

#include "corvel/files/file_class.h"
#include "corvel/files/fs_request.h"

namespace corvel {

/// Of a larger file only the start is fetched, and only where it is a text.
inline constexpr uint64_t largest_whole_file = 16 << 20;

struct FileToRead {
  /// The folder that a relative path is meant from.
  std::string cwd;
  std::string path;
  /// The path comes from a link that may leave out ".md".
  bool may_lack_ending = false;
};

struct LoadedFile {
  /// As the brain names it.
  std::string path;
  std::string bytes;
  /// How large the whole file is.
  uint64_t size = 0;
  /// There is more of it than `bytes`.
  bool is_truncated = false;
  FileClass file_class = FileClass::Unknown;
};

/// All of the file as it was at one time, or why not, for the user. Waits for the brain up to
/// four times, a minute each: for a thread of its own.
std::expected<LoadedFile, std::string> read_origin_file(const FileToRead& file,
                                                        FileQuestions& brain);

}  // namespace corvel
