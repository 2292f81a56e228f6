/*
 * Chooses the class of document for a view mode, and compares and describes documents.
 * make_document() falls back to raw text where no preview can be built, and starts the colouring
 * thread only for code. The virtual methods defined here answer for documents without tables,
 * folds, links or named places.
 */
#include "corvel/reader/document.h"

#include <fmt/format.h>

#include <utility>

#include "corvel/reader/hex_document.h"
#include "corvel/reader/preview_document.h"
#include "corvel/reader/text_document.h"

namespace corvel {

RowForm Document::form(size_t) const {
  return {};
}
std::optional<Range> Document::cell_at(size_t) const {
  return std::nullopt;
}
std::optional<size_t> Document::fold_at(size_t) const {
  return std::nullopt;
}
std::optional<size_t> Document::next_fold(size_t) const {
  return std::nullopt;
}
std::optional<std::string> Document::link_at(size_t) const {
  return std::nullopt;
}
std::optional<size_t> Document::row_of_anchor(std::string_view) const {
  return std::nullopt;
}

// Files are compared by pointer, so one that was loaded twice counts as two. Code and Raw match
// each other whatever their wrapping. A dump or a preview matches only its own mode, and the folds
// must be the same object, not just equal ones.
bool show_same_text(const Document& one, const Document& other) {
  auto folds = [](const Document& document) {
    return document.layout.preview ? document.layout.preview->folds : nullptr;
  };
  auto is_either = [&](ViewMode mode) { return one.mode == mode || other.mode == mode; };
  if (one.file != other.file) return false;
  if (is_either(ViewMode::Hex) || is_either(ViewMode::Preview))
    return one.mode == other.mode && folds(one) == folds(other);
  return true;
}

std::shared_ptr<const Document> make_document(std::shared_ptr<const FileText> file, ViewMode mode,
                                              const DocumentLayout& layout,
                                              const Highlighting& highlighting) {
  switch (mode) {
    // HexDocument sets its mode to Hex itself, so a document made for Media says Hex afterwards.
    case ViewMode::Media:
    case ViewMode::Hex: return std::make_shared<HexDocument>(std::move(file), layout);
    case ViewMode::Raw:
      return std::make_shared<TextDocument>(std::move(file), mode, layout, nullptr);
    case ViewMode::Preview: {
      const Folds* folds = layout.preview ? layout.preview->folds.get() : nullptr;
      auto preview = build_markdown_preview(file->text(), folds ? *folds : Folds(), highlighting);
      if (preview) {
        return std::make_shared<PreviewDocument>(std::move(file), layout, std::move(preview),
                                                 highlighting);
      }
      // The document's mode is Raw although a preview was asked for, so show_same_text() treats it
      // like any other text of the file.
      return std::make_shared<TextDocument>(std::move(file), ViewMode::Raw, layout, nullptr, true);
    }
    case ViewMode::Code: break;
  }
  // The pointer is copied here and moved only in the next statement: the thread needs an owner for
  // the text it reads. The result may be null.
  auto colors = CodeColors::start(file, file->path(), file->text(), highlighting);
  return std::make_shared<TextDocument>(std::move(file), mode, layout, std::move(colors));
}

static std::string_view class_label(FileClass file_class) {
  switch (file_class) {
    case FileClass::Unknown: return "Text";
    case FileClass::Text: return "Code";
    case FileClass::Markdown: return "Markdown";
    case FileClass::SvgSource: return "SVG source";
    case FileClass::Image: return "Image";
    case FileClass::Video: return "Video";
    case FileClass::Binary: return "Binary file";
  }
  return "";
}

std::string status_text(const Document& document) {
  const FileText& file = *document.file;
  const uint32_t lines = document.line_count();
  // The encoding brings its own separator and is empty for plain UTF-8, hence no blank before it.
  // A dump leaves it out, and so doesn't cause old text to be decoded.
  return fmt::format("{}{}  ·  {} {}{}  ·  {}", class_label(file.file_class()),
                     document.mode == ViewMode::Hex ? "" : file.encoding(), lines,
                     lines == 1 ? "line" : "lines", file.is_truncated() ? " in preview" : "",
                     format_file_size(file.size()));
}

}  // namespace corvel
