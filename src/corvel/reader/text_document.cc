/*
 * Lays a file's text out in rows and chooses how each is coloured. The colours made for the file
 * come first, and the simple ones that look at a single row stand in where those are absent or
 * give nothing.
 */
#include "corvel/reader/text_document.h"

#include <utility>

#include "corvel/reader/simple_colors.h"

namespace corvel {

// The parameter `file` has been moved from, so the members are built from `this->file`.
TextDocument::TextDocument(std::shared_ptr<const FileText> file, ViewMode mode,
                           const DocumentLayout& layout, std::shared_ptr<const CodeColors> colors,
                           bool replaces_preview)
    : Document(std::move(file), mode, layout),
      text_(this->file->text()),
      rows_(text_, {.wrap_columns = layout.wrap_columns,
                    .is_truncated = this->file->is_truncated(),
                    .has_fences = this->file->file_class() == FileClass::Markdown}),
      colors_(std::move(colors)),
      replaces_preview_(replaces_preview) {}

// Makes a new document for the new layout; the file and its colours are shared, while the rows are
// computed again.
std::shared_ptr<const Document> TextDocument::laid_out(const DocumentLayout& layout) const {
  return std::make_shared<TextDocument>(file, mode, layout, colors_, replaces_preview_);
}

void TextDocument::add_styles(const Row& row, std::string_view text, StyleRuns& runs) const {
  if (mode != ViewMode::Code) return;
  if (colors_ && colors_->add_runs(row.text, runs)) return;
  const FileClass file_class = file->file_class();
  // `is_code` lets rows between the fences of a Markdown file be styled as code, not as Markdown.
  if (file_class == FileClass::Text || file_class == FileClass::SvgSource || row.is_code) {
    style_code_row(text, runs);
  } else if (file_class == FileClass::Markdown) {
    style_markdown_row(text, runs);
  }
}

}  // namespace corvel
