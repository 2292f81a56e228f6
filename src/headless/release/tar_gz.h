// Reads a compressed archive from memory, member by member, and unpacks nothing that nobody asks
// for:
//
//   TarGzReader archive(bytes);
//   while (std::optional<TarMember> member = TRY(archive.next()))
//     while (size_t count = TRY(archive.read(buffer))) ...
//   while (TRY(archive.read_end())) {}
//
// It tells of members as their headers have them, and refuses what could change that: long names,
// names in two parts, and extensions of the format, but for those that only tell of times and the
// like.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/result.h"

namespace headless {

struct TarMember {
  enum Kind { File, Folder };
  std::string name;
  Kind kind = File;
  uint32_t mode = 0;
  uint64_t size = 0;
  /// Of the extension before it.
  uint64_t extension_size = 0;
};

class TarGzReader {
 public:
  /// The bytes stay where they are for as long as the reader lives.
  explicit TarGzReader(std::string_view bytes);
  ~TarGzReader();

  /// The next member; none at their end. What was not read of the one before is skipped.
  base::Result<std::optional<TarMember>> next();
  /// Of the member's content; 0 at its end.
  base::Result<size_t> read(std::span<char> buffer);

  /// More of what follows the last member, which may only be zeros. False at the end, where it
  /// must have been whole blocks and the last of the bytes.
  base::Result<bool> read_end();

 private:
  class Inflater;
  base::Result<> skip_rest();
  /// False where no more headers follow.
  base::Result<bool> read_header(std::span<char> block);
  void begin_content(uint64_t size);

  const std::unique_ptr<Inflater> inflater_;
  /// Of the open member, and what fills its last block.
  uint64_t left_ = 0;
  uint64_t padding_ = 0;
  uint64_t end_size_ = 0;
};

}  // namespace headless
