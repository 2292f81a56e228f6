// A Markdown text as it is meant to be read: plain text with signs in place of the marks, and
// beside it what is where.
//
//   ▌ Plans                       a heading, which "#plans" leads to
//   • ☑ buy milk
//   ▾ Careful                     a callout, folded by a click
//   │ it spills
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/reader/code_colors.h"
#include "corvel/reader/preview_links.h"
#include "corvel/reader/row_table.h"
#include "corvel/reader/token_style.h"
#include "markdown/parse.h"

namespace corvel {

/// Places in the text of a preview; there may be millions.
struct PreviewSpan {
  uint32_t start = 0;
  uint32_t end = 0;

  bool contains(size_t place) const { return place >= start && place < end; }
};

struct PreviewLink {
  PreviewSpan text;
  /// In `MarkdownPreview::targets`.
  PreviewSpan target;
};

struct PreviewTable {
  std::vector<markdown::Align> columns;
  /// How wide each column is: as its widest cell.
  std::vector<uint32_t> widths;
  /// The cells of all rows, one row after the other.
  std::vector<PreviewSpan> cells;
  PreviewSpan text;
  /// How wide the table is with its borders.
  size_t width = 0;
};

/// What a callout is about, and so its colour.
enum class CalloutAccent : uint8_t {
  Warning = 3,
  Quote = 8,
  Problem = 9,
  Success = 10,
  Question = 11,
  Note = 12,
  Example = 13,
  Tip = 14,
};

struct PreviewCallout {
  /// The callout around this one: its index in `MarkdownPreview::callouts`.
  std::optional<uint32_t> parent;
  /// The callout's text, which begins with its title.
  PreviewSpan text;
  uint32_t title_end = 0;
  CalloutAccent accent = CalloutAccent::Note;
  /// The title is the name of the callout's type, because nobody gave it another.
  bool names_type = false;
  bool can_fold = false;
  /// Where it begins in the source: that is how folds are known.
  uint32_t source = 0;
};

struct MarkdownPreview {
  std::string text;
  StyleRuns runs;
  std::string targets;
  std::vector<PreviewLink> links;
  AnchorMap anchors;
  std::vector<PreviewSpan> code;
  struct Indent {
    uint32_t start;
    uint32_t columns;
  };
  /// How far lines are indented that begin a list item within another.
  std::vector<Indent> indents;
  std::vector<PreviewTable> tables;
  std::vector<PreviewCallout> callouts;
  struct Origin {
    uint32_t shown;
    uint32_t source;
  };
  /// For each line of the source that is seen, where it begins.
  std::vector<Origin> origins;

  /// The callouts around a place, the outermost first.
  std::vector<const PreviewCallout*> callouts_at(size_t place) const;
};

/// The callouts that the user has folded or unfolded, by their places in the source.
using Folds = std::set<size_t>;

/// Null where the preview would take more memory than there is, or than its offsets reach.
std::shared_ptr<const MarkdownPreview> build_markdown_preview(std::string_view source,
                                                              const Folds& folds,
                                                              const Highlighting& highlighting);

}  // namespace corvel
