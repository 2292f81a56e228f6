/*
 * Gives a loaded file's bytes as UTF-8 text, and lists the view modes for a class of file. Valid
 * UTF-8 is a view into the bytes; anything else is decoded once, on demand.
 */
#include "corvel/reader/file_text.h"

#include <utility>

#include "base/utf8.h"

namespace corvel {

static constexpr std::string_view byte_order_mark = "\xEF\xBB\xBF";

FileText::FileText(LoadedFile file) : file_(std::move(file)) {
  // Leaves utf8_ with a null data(), by which text() and encoding() know that they must turn to
  // decoded().
  if (!base::is_valid_utf8(file_.bytes)) return;
  utf8_ = file_.bytes;
  if (utf8_.starts_with(byte_order_mark)) utf8_.remove_prefix(byte_order_mark.size());
}

const DecodedText& FileText::decoded() const {
  // Threads that ask during the first decoding wait for it, and all get the same result.
  std::call_once(decodes_,
                 [this] { decoded_ = decode_legacy_text(file_.bytes, file_.is_truncated); });
  return decoded_;
}

std::string_view FileText::encoding() const {
  if (!utf8_.data()) return decoded().encoding;
  // The view is shorter than the bytes only where the constructor cut the mark off.
  return utf8_.size() < file_.bytes.size() ? " · UTF-8 BOM" : "";
}

std::span<const ViewMode> modes_of(FileClass file_class) {
  static constexpr ViewMode text[] = {ViewMode::Code, ViewMode::Raw, ViewMode::Hex};
  static constexpr ViewMode markdown[] = {ViewMode::Code, ViewMode::Raw, ViewMode::Hex,
                                          ViewMode::Preview};
  static constexpr ViewMode binary[] = {ViewMode::Hex, ViewMode::Raw};
  static constexpr ViewMode media[] = {ViewMode::Media, ViewMode::Hex};
  switch (file_class) {
    case FileClass::Markdown: return markdown;
    case FileClass::Binary: return binary;
    case FileClass::Image:
    case FileClass::Video: return media;
    default: return text;
  }
}

}  // namespace corvel
