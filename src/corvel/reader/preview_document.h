// A Markdown text as it is meant to be read, in rows.
#pragma once
#include <memory>
#include <vector>

#include "corvel/reader/document.h"
#include "corvel/reader/markdown_preview.h"

namespace corvel {

class PreviewDocument final : public Document {
 public:
  PreviewDocument(std::shared_ptr<const FileText> file, const DocumentLayout& layout,
                  std::shared_ptr<const MarkdownPreview> preview, const Highlighting& highlighting);

  std::shared_ptr<const Document> laid_out(const DocumentLayout& layout) const override;

  size_t row_count() const override { return rows_.size(); }
  size_t widest_row() const override { return rows_.widest(); }
  uint32_t line_count() const override { return rows_.line_count(); }
  Row row(size_t index) const override;
  size_t row_at(size_t offset) const override;
  /// Lines are those of the source.
  std::optional<size_t> row_of_line(uint64_t line) const override;
  std::string_view text(Range range, std::string&) const override {
    return std::string_view(preview_->text).substr(range.start, range.size());
  }
  void add_styles(const Row& row, std::string_view text, StyleRuns& runs) const override;
  RowForm form(size_t row) const override;

  size_t item_count() const override { return preview_->text.size(); }
  std::optional<Item> item_at(size_t offset) const override { return Item{offset}; }
  size_t offset_of(size_t item) const override { return item; }
  /// The cells of a table have tabs between them, and no borders.
  std::string copy(Range items, Side side) const override;
  SearchOutcome find(const SearchQuery& query, const std::stop_token& stop) const override {
    return find_in_text(preview_->text, query, stop);
  }

  size_t source_of(size_t offset) const override;
  size_t offset_from(size_t source) const override;
  std::optional<std::string> link_at(size_t offset) const override;
  std::optional<Range> cell_at(size_t offset) const override;
  std::optional<size_t> fold_at(size_t offset) const override;
  std::optional<size_t> next_fold(size_t offset) const override;
  std::optional<size_t> row_of_anchor(std::string_view name) const override;

 private:
  /// A line of a table that is too wide: its cells are cut into pieces, which stand below each
  /// other.
  struct CutLine {
    PreviewSpan text;
    /// Where its cells begin in `cut_cells_`.
    uint32_t first_cell;
    uint32_t cell_columns;
  };

  LineForm form_of_line(Range line);
  LineForm form_of_table_line(const PreviewTable& table, Range line, size_t width);
  /// Returns how many pieces there are.
  size_t cut_cell(PreviewSpan cell, size_t columns);
  const PreviewTable* table_at(size_t offset) const;
  std::span<const PreviewSpan> cells_of(const PreviewTable& table, Range line) const;
  const CutLine* cut_line_at(size_t offset) const;
  /// The pieces of a cell, by its number in `cut_cells_`.
  std::span<const PreviewSpan> pieces_of(size_t cell) const;
  size_t cell_count(const CutLine& line) const;

  const std::shared_ptr<const MarkdownPreview> preview_;
  /// Colours the text anew when something is folded.
  const Highlighting highlighting_;
  std::vector<CutLine> cut_lines_;
  /// Where the pieces of each cell begin.
  std::vector<uint32_t> cut_cells_;
  std::vector<PreviewSpan> pieces_;
  const RowTable rows_;
};

}  // namespace corvel
