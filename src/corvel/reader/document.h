// What a mode shows of a file: rows of text, with colours, in which places are found, selected
// and copied. Each mode is a class of its own:
//
//   std::shared_ptr<const Document> document = make_document(file, ViewMode::Hex, {});
//   Row row = document->row(0);
//   std::string_view text = document->text(row.text, buffer);
//
// A document never changes, and any thread may use it.
#pragma once
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "corvel/reader/code_colors.h"
#include "corvel/reader/file_text.h"
#include "corvel/reader/markdown_preview.h"
#include "corvel/reader/row_form.h"
#include "corvel/reader/row_table.h"
#include "corvel/reader/search.h"
#include "corvel/reader/token_style.h"

namespace corvel {

/// Parts of a row that show the same things in different ways.
enum class Side : uint8_t { Text, Digits, Characters };

/// What the user selects, and searches find: in a text its bytes, in a dump those of the file.
struct Item {
  size_t index = 0;
  Side side = Side::Text;
  friend bool operator==(const Item&, const Item&) = default;
};

/// What only a preview asks for.
struct PreviewLayout {
  /// How many columns there is room for.
  size_t columns = 0;
  /// Replaced as a whole; may be null.
  std::shared_ptr<const Folds> folds;
  friend bool operator==(const PreviewLayout&, const PreviewLayout&) = default;
};

struct DocumentLayout {
  std::optional<size_t> wrap_columns;
  std::optional<PreviewLayout> preview = {};
  friend bool operator==(const DocumentLayout&, const DocumentLayout&) = default;
};

class Document {
 public:
  Document(std::shared_ptr<const FileText> file, ViewMode mode, const DocumentLayout& layout)
      : file(std::move(file)), mode(mode), layout(layout) {}
  virtual ~Document() = default;

  const std::shared_ptr<const FileText> file;
  const ViewMode mode;
  const DocumentLayout layout;

  /// The same document in another layout.
  virtual std::shared_ptr<const Document> laid_out(const DocumentLayout& layout) const = 0;

  // ---- Rows. There is at least one. ----

  virtual size_t row_count() const = 0;
  virtual size_t widest_row() const = 0;
  virtual uint32_t line_count() const = 0;
  virtual Row row(size_t index) const = 0;
  virtual size_t row_at(size_t offset) const = 0;
  virtual std::optional<size_t> row_of_line(uint64_t line) const = 0;
  /// May lie in `buffer`, which is kept from call to call.
  virtual std::string_view text(Range range, std::string& buffer) const = 0;
  /// Adds runs with offsets from the start of the row.
  virtual void add_styles(const Row& row, std::string_view text, StyleRuns& runs) const = 0;
  virtual RowForm form(size_t row) const;

  /// Why the document isn't what was asked for; empty where it is.
  virtual std::string_view problem() const { return {}; }

  // ---- Items ----

  /// Items are numbered from 0 on.
  virtual size_t item_count() const = 0;
  /// The one that is shown at an offset, if any.
  virtual std::optional<Item> item_at(size_t offset) const = 0;
  virtual size_t offset_of(size_t item) const = 0;
  virtual std::string copy(Range items, Side side) const = 0;
  virtual SearchOutcome find(const SearchQuery& query, const std::stop_token& stop) const = 0;

  /// Where the file's text is that is shown at an offset, and the other way round.
  virtual size_t source_of(size_t offset) const { return offset; }
  virtual size_t offset_from(size_t source) const { return source; }

  /// The cell of a table that shows an offset.
  virtual std::optional<Range> cell_at(size_t offset) const;
  /// What a click on the character at an offset folds or unfolds: its place in `Folds`.
  virtual std::optional<size_t> fold_at(size_t offset) const;
  /// The same for the next title that can be folded, from an offset on.
  virtual std::optional<size_t> next_fold(size_t offset) const;
  /// Where a link leads that is shown at an offset.
  virtual std::optional<std::string> link_at(size_t offset) const;
  /// The row of a heading, or another place with a name.
  virtual std::optional<size_t> row_of_anchor(std::string_view name) const;
};

/// Whether what is found and selected in one is in the other, too.
bool show_same_text(const Document& one, const Document& other);

std::shared_ptr<const Document> make_document(std::shared_ptr<const FileText> file, ViewMode mode,
                                              const DocumentLayout& layout,
                                              const Highlighting& highlighting = {});

/// "Code · UTF-8 BOM  ·  120 lines  ·  4.2 KiB (4321 bytes)"
std::string status_text(const Document& document);

}  // namespace corvel
