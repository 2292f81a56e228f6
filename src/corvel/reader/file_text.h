// A file that was loaded to be read, and the ways in which it can be.
#pragma once
#include <cstdint>
#include <mutex>
#include <span>
#include <string>
#include <string_view>

#include "corvel/files/read_file.h"
#include "corvel/reader/legacy_text.h"

namespace corvel {

/// Never changes; shared by all that is made of it, on any thread.
class FileText {
 public:
  explicit FileText(LoadedFile file);

  const std::string& path() const { return file_.path; }
  uint64_t size() const { return file_.size; }
  bool is_truncated() const { return file_.is_truncated; }
  FileClass file_class() const { return file_.file_class; }
  std::string_view bytes() const { return file_.bytes; }

  /// Valid UTF-8, without a byte-order mark. Bytes of an old encoding are decoded when somebody
  /// first asks.
  std::string_view text() const { return utf8_.data() ? utf8_ : decoded().text; }
  /// How the text was encoded, if that has to be said: " · CP1251".
  std::string_view encoding() const;

 private:
  const DecodedText& decoded() const;

  const LoadedFile file_;
  /// The text within the file's bytes; without data where it isn't UTF-8.
  std::string_view utf8_;
  mutable std::once_flag decodes_;
  mutable DecodedText decoded_;
};

/// `Media` is a picture or film and no document.
enum class ViewMode : uint8_t { Code, Raw, Hex, Preview, Media };

/// The modes that make sense for a file. It opens in the first one, Markdown in its preview.
std::span<const ViewMode> modes_of(FileClass file_class);

}  // namespace corvel
