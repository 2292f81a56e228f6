// A text as it stands in the file: raw, or with the colours of code.
#pragma once
#include "corvel/reader/document.h"

namespace corvel {

// Shows the text of a file unchanged, so items, offsets and places in the file's text are the same
// numbers. Questions about rows go to a `RowTable` built once from the text, searches go to
// `find_in_text`, and copying takes a piece of the text as it is. Its own members are constant:
// another layout means another document, from `laid_out`.
class TextDocument final : public Document {
 public:
  /// `colors` may be null. `replaces_preview`: a preview was wanted, and took too much.
  TextDocument(std::shared_ptr<const FileText> file, ViewMode mode, const DocumentLayout& layout,
               std::shared_ptr<const CodeColors> colors, bool replaces_preview = false);

  std::shared_ptr<const Document> laid_out(const DocumentLayout& layout) const override;

  size_t row_count() const override { return rows_.size(); }
  size_t widest_row() const override { return rows_.widest(); }
  uint32_t line_count() const override { return rows_.line_count(); }
  Row row(size_t index) const override { return rows_.row(index); }
  size_t row_at(size_t offset) const override { return rows_.row_at(offset); }
  std::optional<size_t> row_of_line(uint64_t line) const override {
    return rows_.row_of_line(line);
  }
  // The range is a piece of one continuous text, so a view of it is enough and the buffer stays
  // unused.
  std::string_view text(Range range, std::string&) const override {
    return text_.substr(range.start, range.size());
  }
  void add_styles(const Row& row, std::string_view text, StyleRuns& runs) const override;

  std::string_view problem() const override {
    return replaces_preview_ ? "Markdown preview exceeded available resources. Showing source."
                             : "";
  }

  size_t item_count() const override { return text_.size(); }
  // Doesn't check the offset against the size of the text.
  std::optional<Item> item_at(size_t offset) const override { return Item{offset}; }
  size_t offset_of(size_t item) const override { return item; }
  std::string copy(Range items, Side) const override {
    return std::string(text_.substr(items.start, items.size()));
  }
  SearchOutcome find(const SearchQuery& query, const std::stop_token& stop) const override {
    return find_in_text(text_, query, stop);
  }

 private:
  // Must stay ahead of `rows_`, which is built from it and keeps a view of the same characters.
  // The base class holds the file that they come from.
  const std::string_view text_;
  const RowTable rows_;
  const std::shared_ptr<const CodeColors> colors_;
  const bool replaces_preview_;
};

}  // namespace corvel
