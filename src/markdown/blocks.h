// Puts lines together to paragraphs, lists, quotes and what else a text is built of. Nothing of it
// is kept: what is complete is told at once.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "markdown/definitions.h"
#include "markdown/inlines.h"
#include "markdown/line_cursor.h"
#include "markdown/parse.h"

namespace markdown {

class BlockReader {
 public:
  /// This reader only notes what the text defines. A second one reads the text again, and tells.
  explicit BlockReader(Definitions& definitions) : BlockReader(definitions, nullptr) {}
  BlockReader(Definitions& definitions, const EventSink& sink) : BlockReader(definitions, &sink) {}

  void read(std::string_view text);

 private:
  /// What has other blocks within.
  struct Container {
    Kind kind = Kind::Quote;
    /// How far from the edge the text of an item or a footnote stands.
    size_t indent = 0;
    /// The sign before each item of a list.
    char marker = 0;
    bool is_empty = true;
    /// How many containers there are from the outermost to the innermost quote.
    size_t quotes_end = 0;
  };
  /// What has lines within.
  enum class Leaf : uint8_t { None, Paragraph, FencedCode, IndentedCode, Html, Table };
  struct Fence {
    char sign = 0;
    size_t length = 0;
    size_t indent = 0;
  };
  struct ListMarker {
    char sign = 0;
    std::optional<uint64_t> number;
    size_t length = 0;
  };

  BlockReader(Definitions& definitions, const EventSink* sink);

  void read_line(std::string_view line, size_t offset);
  /// How many containers go on in this line. The cursor is then behind what says so.
  size_t match_containers();
  bool matches(const Container& container);

  // ---- What a line begins ----

  enum class Begun : uint8_t { Nothing, Container, Leaf };
  Begun begin_block();
  bool begin_quote();
  bool begin_footnote();
  bool begin_item();
  bool begin_heading();
  bool begin_underlined_heading();
  bool begin_rule();
  void begin_indented_code();
  bool begin_fence();
  bool begin_html();
  bool begin_table();
  void begin_paragraph();

  bool is_rule();
  std::optional<ListMarker> read_marker() const;
  /// The paragraph of the line before goes on in this one.
  bool is_in_paragraph() const {
    return leaf_ == Leaf::Paragraph && matched_ == containers_.size();
  }

  // ---- Going on with a leaf ----

  /// False where it ended before this line.
  bool continue_leaf();
  bool continue_code();
  void add_code_line();
  void add_html_line();
  void add_paragraph_line();
  bool add_row();

  // ---- Ending, and telling ----

  /// Closes the leaf, and the containers that don't go on.
  void close_unmatched();
  void close_leaf();
  void close_container();
  /// Something begins in the innermost container.
  void prepare_child(bool is_item = false);
  void open(Container container, Event event);
  void drop_definitions();

  void tell(const Event& event) const {
    if (sink_) (*sink_)(event);
  }
  void tell_end(Kind kind) const { tell({.kind = kind, .edge = Edge::End}); }
  void tell_heading(uint8_t level);
  void tell_paragraph();
  void tell_row(Kind kind, const std::vector<std::string_view>& cells, std::string_view line,
                size_t offset);

  Definitions& definitions_;
  const EventSink* const sink_;
  InlineReader inlines_;

  LineCursor line_;
  std::vector<Container> containers_;
  /// How many of them go on in this line.
  size_t matched_ = 0;
  /// How many containers are open. Lists don't count, only their items.
  size_t depth_ = 0;
  /// No rule begins before this place of the source: another sign stands here, on the same line.
  size_t no_rule_before_ = 0;

  Leaf leaf_ = Leaf::None;
  /// The text of the paragraph, or what else is read for emphasis and links. It begins at `start_`.
  LineText lines_;
  size_t start_ = 0;
  /// The paragraph opens an item.
  bool may_be_task_ = false;
  Fence fence_;
  /// Blank lines, which belong to the code only if more of it follows.
  std::string blank_code_;
  size_t blank_code_offset_ = 0;
  std::string code_line_;
  /// What ends the block of HTML; empty where a blank line does.
  std::string_view html_end_;
  std::vector<Align> columns_;
  /// How many cells the rows of all tables lack. `add_row` sets a limit to it.
  size_t missing_cells_ = 0;
};

}  // namespace markdown
