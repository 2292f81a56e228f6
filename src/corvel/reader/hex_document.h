// The bytes of a file as people have always looked at them:
//
//   00000010  48 65 6C 6C 6F 0A                                Hello.
//
// Offsets are those in the whole dump, of which only the rows that are looked at are ever written:
// it would be five times as large as the file.
#pragma once
#include "corvel/reader/document.h"

namespace corvel {

class HexDocument final : public Document {
 public:
  static constexpr size_t bytes_per_line = 16;

  HexDocument(std::shared_ptr<const FileText> file, const DocumentLayout& layout);

  std::shared_ptr<const Document> laid_out(const DocumentLayout& layout) const override;

  size_t row_count() const override { return lines_ * parts_; }
  size_t widest_row() const override { return 0; }
  uint32_t line_count() const override { return static_cast<uint32_t>(lines_); }
  Row row(size_t index) const override;
  size_t row_at(size_t offset) const override;
  std::optional<size_t> row_of_line(uint64_t line) const override;
  std::string_view text(Range range, std::string& buffer) const override;
  void add_styles(const Row& row, std::string_view text, StyleRuns& runs) const override;

  size_t item_count() const override { return bytes_.size(); }
  std::optional<Item> item_at(size_t offset) const override;
  size_t offset_of(size_t item) const override;
  /// "48 65", or "He" from the side of the characters.
  std::string copy(Range items, Side side) const override;
  SearchOutcome find(const SearchQuery& query, const std::stop_token& stop) const override {
    return find_in_bytes(bytes_, query, stop);
  }

 private:
  const std::string_view bytes_;
  const size_t lines_;
  /// Narrow windows show a line in several rows of this many columns.
  const size_t part_columns_;
  const size_t parts_;
};

}  // namespace corvel
