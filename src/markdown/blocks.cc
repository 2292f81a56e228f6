// Which lines belong together, as CommonMark has it: a line first goes on with the containers that
// are open, then begins new blocks, and what is left of it is text.
#include "markdown/blocks.h"

#include <algorithm>

#include "base/ascii.h"
#include "base/decimal.h"
#include "markdown/entities.h"
#include "markdown/html_block.h"
#include "markdown/table.h"

namespace markdown {

// Without a sink the blocks are still followed and the labels of footnotes collected, but the
// inline text of headings, paragraphs and table cells is not read.
BlockReader::BlockReader(Definitions& definitions, const EventSink* sink)
    : definitions_(definitions), sink_(sink), inlines_(definitions, sink) {}

// Offsets count bytes of the whole text, with a carriage return left out of the line but not out
// of the count: in "a\r\nb" the second line starts at 3. A feed at the very end begins no further
// line.
void BlockReader::read(std::string_view text) {
  for (size_t start = 0; start < text.size();) {
    const size_t feed = std::min(text.find('\n', start), text.size());
    std::string_view line = text.substr(start, feed - start);
    if (line.ends_with('\r')) line.remove_suffix(1);
    read_line(line, start);
    start = feed + 1;
  }
  // With no container matched, the open leaf ends first and then the containers from the inside
  // out. A fence that was never closed ends here too.
  matched_ = 0;
  close_unmatched();
}

// The order matters. An open leaf gets the line before new blocks are tried, or "# x" inside a
// fence would become a heading. Unmatched containers stay open until it is known that the line
// does not just continue a paragraph.
void BlockReader::read_line(std::string_view line, size_t offset) {
  line_ = LineCursor(line, offset);
  matched_ = match_containers();
  if (continue_leaf()) return;
  for (;;) {
    const Begun begun = begin_block();
    if (begun == Begun::Leaf) return;
    if (begun == Begun::Nothing) break;
    // What has just been opened counts as matched, or the next block on the same line would close
    // it again. "> - a" goes round three times: quote, item with its list, then nothing, which
    // leaves "a" as text.
    matched_ = containers_.size();
  }
  if (line_.is_blank()) return close_unmatched();
  // When the row is refused the table has been closed, so the line begins a paragraph below.
  if (leaf_ == Leaf::Table && add_row()) return;
  // A paragraph goes on also where the signs of its containers are left out.
  if (leaf_ != Leaf::Paragraph) begin_paragraph();
  // For "> a" followed by "b" the quote is unmatched but still open, and "b" joins its paragraph.
  add_paragraph_line();
}

// ---- Containers ----

size_t BlockReader::match_containers() {
  // Returns how many containers, counted from the outside, the line goes on with. A blank line
  // needs signs only as far as the innermost quote. With a quote, a list and an item open, ">"
  // matches the quote by its sign and the other two without a look at them, while an empty line
  // matches none.
  for (size_t i = 0; i < containers_.size(); ++i) {
    if (line_.is_blank() && i >= containers_.back().quotes_end) {
      // Items go on over blank lines, unless they begin with two.
      const bool is_empty_item =
          containers_.back().kind == Kind::Item && containers_.back().is_empty;
      line_.skip_indent();
      return containers_.size() - (is_empty_item ? 1 : 0);
    }
    if (!matches(containers_[i])) return i;
  }
  return containers_.size();
}

// Takes the container's sign or indentation off the line if it matches, so that the next container
// sees only what is left. A line that does not match keeps everything. Lists have no sign of their
// own: their items decide.
bool BlockReader::matches(const Container& container) {
  switch (container.kind) {
    case Kind::List: return true;
    case Kind::Quote:
      if (line_.indent() >= 4 || !line_.rest().starts_with('>')) return false;
      line_.skip_signs(1);
      line_.skip_columns(1);
      return true;
    default:
      if (!line_.is_blank() && line_.indent() < container.indent) return false;
      line_.skip_columns(container.indent);
      return true;
  }
}

void BlockReader::prepare_child(bool is_item) {
  // A list has only items.
  while (!is_item && !containers_.empty() && containers_.back().kind == Kind::List)
    close_container();
  // Whoever needs to know whether the item was still empty must ask before this.
  if (!containers_.empty()) containers_.back().is_empty = false;
}

void BlockReader::open(Container container, Event event) {
  event.kind = container.kind;
  event.edge = Edge::Start;
  // The number of containers up to and including the innermost quote. Quote, list and item all get
  // 1, and a further quote inside them gets 4. It must be worked out before the container is
  // pushed.
  container.quotes_end = container.kind == Kind::Quote ? containers_.size() + 1
                         : containers_.empty()         ? 0
                                                       : containers_.back().quotes_end;
  // Lists don't count, as each comes with an item that does. close_container() has to make the
  // same exception.
  if (container.kind != Kind::List) ++depth_;
  containers_.push_back(container);
  tell(event);
}

void BlockReader::close_container() {
  if (containers_.back().kind != Kind::List) --depth_;
  tell_end(containers_.back().kind);
  containers_.pop_back();
}

// Blocks call this only once they are sure to begin, as a paragraph that is closed can't take
// further lines. The leaf goes first because it lies in the innermost container.
void BlockReader::close_unmatched() {
  close_leaf();
  while (containers_.size() > matched_) close_container();
}

/// "[!note]+ Title"
static std::optional<Callout> read_callout(std::string_view line) {
  auto trim = [](std::string_view text) {
    text.remove_prefix(skip_blanks(text, 0));
    while (!text.empty() && is_blank(text.back())) text.remove_suffix(1);
    return text;
  };
  const size_t end = line.find(']');
  if (!line.starts_with("[!") || end == line.npos) return std::nullopt;
  // For "[!note]+ Title" the bracket is at 6, so the type is the four bytes from 2. Blanks before
  // the bracket are dropped, but a blank at the start or inside makes it ordinary text.
  Callout callout{.type = trim(line.substr(2, end - 2))};
  const bool is_word =
      end > 2 && !is_blank(line[2]) && !callout.type.contains(' ') && !callout.type.contains('\t');
  if (!is_word) return std::nullopt;
  line.remove_prefix(end + 1);
  if (line.starts_with('+')) callout.fold = Callout::Fold::Expanded;
  if (line.starts_with('-')) callout.fold = Callout::Fold::Collapsed;
  if (callout.fold != Callout::Fold::None) line.remove_prefix(1);
  callout.title = trim(line);
  return callout;
}

bool BlockReader::begin_quote() {
  // Checked before anything is taken off the line: beyond the deepest nesting the sign stays as
  // text. begin_footnote() and begin_item() keep to the same limit.
  if (depth_ == deepest_nesting) return false;
  const size_t offset = line_.offset();
  line_.skip_signs(1);
  line_.skip_columns(1);
  // Only the line that opens a quote is asked. Later lines of the quote pass through matches(),
  // where "[!note]" is plain text.
  const std::optional<Callout> callout = read_callout(line_.rest());
  // The title of a callout is no part of the quote's text.
  if (callout) line_.skip_signs(line_.rest().size());
  close_unmatched();
  prepare_child();
  open({.kind = Kind::Quote}, {.offset = offset, .callout = callout});
  return true;
}

/// "[^label]: text"
bool BlockReader::begin_footnote() {
  const std::string_view rest = line_.rest();
  // The first bracket or blank after "[^" has to be the closing bracket with a colon behind it.
  // This rules out labels with blanks or brackets in them, and an end at 2 is an empty label.
  const size_t end = rest.find_first_of("[] \t", 2);
  if (!rest.starts_with("[^") || end == rest.npos || end == 2 ||
      !rest.substr(end).starts_with("]:") || depth_ == deepest_nesting)
    return false;
  const std::string_view label = rest.substr(2, end - 2);
  definitions_.footnotes.emplace(label);
  close_unmatched();
  prepare_child();
  open({.kind = Kind::Footnote, .indent = 4}, {.offset = line_.offset(), .text = label});
  line_.skip_signs(end + 2);
  line_.skip_indent();
  return true;
}

// Only looks, and needs a line that is not blank. "12. a" gives the sign '.', the number 12 and
// the length 3. Ten digits or more are text, and so is "-a", where no blank follows.
std::optional<BlockReader::ListMarker> BlockReader::read_marker() const {
  const std::string_view rest = line_.rest();
  ListMarker marker{.sign = rest[0], .length = 1};
  if (base::is_digit(rest[0])) {
    constexpr size_t longest = 9;
    const size_t digits = std::ranges::find_if_not(rest, base::is_digit) - rest.begin();
    if (digits > longest || digits == rest.size() || (rest[digits] != '.' && rest[digits] != ')'))
      return std::nullopt;
    marker = {rest[digits], base::decimal<uint64_t>(rest.substr(0, digits)), digits + 1};
  } else if (rest[0] != '-' && rest[0] != '*' && rest[0] != '+') {
    return std::nullopt;
  }
  if (marker.length < rest.size() && !is_blank(rest[marker.length])) return std::nullopt;
  // A number at the start of a line is rarely meant as a list.
  const bool is_text = is_in_paragraph() && (marker.number.value_or(1) != 1 ||
                                             skip_blanks(rest, marker.length) == rest.size());
  return is_text ? std::nullopt : std::optional(marker);
}

bool BlockReader::begin_item() {
  std::optional<ListMarker> marker = read_marker();
  if (!marker || depth_ == deepest_nesting) return false;
  close_unmatched();
  const Event event{.offset = line_.offset(), .first_number = marker->number};
  // The item before is closed by now, so a list at the back is the one that this item may join.
  // Another sign, such as '*' after '-', ends that list and begins a new one.
  const bool has_list = !containers_.empty() && containers_.back().kind == Kind::List;
  if (!has_list || containers_.back().marker != marker->sign) {
    prepare_child();
    open({.kind = Kind::List, .marker = marker->sign}, event);
  }
  prepare_child(true);

  // Later lines need as many columns as stand before the item's text. " -   a" gives 1 + 1 + 3 =
  // 5. With six blanks after "-" only one is counted: the indent is 2, and the five columns left
  // over begin indented code.
  const size_t before = line_.indent();
  line_.skip_signs(marker->length);
  // Further blanks belong to code.
  const bool has_code = line_.indent() >= 5 || line_.is_blank();
  const size_t blanks = has_code ? 1 : line_.indent();
  line_.skip_columns(blanks);
  open({.kind = Kind::Item, .indent = before + marker->length + blanks}, {.offset = event.offset});
  return true;
}

// ---- What a line begins ----

BlockReader::Begun BlockReader::begin_block() {
  if (line_.is_blank()) return Begun::Nothing;
  // Deep indentation inside a paragraph is just a continued line, so code can't interrupt one.
  if (line_.indent() >= 4) {
    if (leaf_ == Leaf::Paragraph) return Begun::Nothing;
    begin_indented_code();
    return Begun::Leaf;
  }
  const char sign = line_.rest()[0];
  if (sign == '>' && begin_quote()) return Begun::Container;
  if (sign == '#' && begin_heading()) return Begun::Leaf;
  if ((sign == '`' || sign == '~') && begin_fence()) return Begun::Leaf;
  if (sign == '<' && begin_html()) return Begun::Leaf;
  // The order settles what dashes mean: "---" below a paragraph underlines a heading and elsewhere
  // is a rule, and "- - -" is a rule before it can be three nested items.
  if ((sign == '=' || sign == '-') && begin_underlined_heading()) return Begun::Leaf;
  if ((sign == '*' || sign == '-' || sign == '_') && begin_rule()) return Begun::Leaf;
  if (begin_item()) return Begun::Container;
  if (sign == '[' && begin_footnote()) return Begun::Container;
  return is_in_paragraph() && begin_table() ? Begun::Leaf : Begun::Nothing;
}

/// Takes "{#id .class}" from the end of a heading.
static std::string take_id(std::string& text) {
  // "Title {#top .big}" gives "top" and leaves "Title " behind. A word that is no id, class or
  // assignment leaves the heading as it is. Of several ids the last counts, and "{.big}" is taken
  // off although it gives none.
  const size_t start = text.rfind('{');
  if (start == text.npos || !text.ends_with('}')) return {};
  std::string_view inside = std::string_view(text).substr(start + 1, text.size() - start - 2);
  std::string id;
  bool has_any = false;
  for (size_t at = skip_blanks(inside, 0); at < inside.size(); at = skip_blanks(inside, at)) {
    const size_t end = std::min(inside.find_first_of(" \t", at), inside.size());
    const std::string_view attribute = inside.substr(at, end - at);
    const bool is_id = attribute.starts_with('#'), is_class = attribute.starts_with('.');
    if (!is_id && !is_class && !attribute.contains('=')) return {};
    if (is_id) id = attribute.substr(1);
    has_any = true;
    at = end;
  }
  if (!has_any) return {};
  text.resize(start);
  return id;
}

static void drop_last_blanks(std::string& text) {
  while (!text.empty() && is_blank_or_feed(text.back())) text.pop_back();
}

void BlockReader::tell_heading(uint8_t level) {
  if (!sink_) return;
  // Blanks are dropped twice: here so that the text can end with '}', and below because those
  // before the '{' are left.
  drop_last_blanks(lines_.text);
  const std::string id = take_id(lines_.text);
  drop_last_blanks(lines_.text);
  tell({.kind = Kind::Heading,
        .edge = Edge::Start,
        .offset = lines_.offset_of(start_),
        .text = id,
        .level = level});
  inlines_.read(lines_, start_);
  tell_end(Kind::Heading);
}

bool BlockReader::begin_heading() {
  const std::string_view rest = line_.rest();
  const size_t level = std::min(rest.find_first_not_of('#'), rest.size());
  // Seven signs, or a sign with a word right behind it such as "#tag", are text.
  if (level > 6 || (level < rest.size() && !is_blank(rest[level]))) return false;
  close_unmatched();
  prepare_child();
  const size_t start = skip_blanks(rest, level);
  lines_.clear();
  start_ = 0;
  lines_.add(rest.substr(start), line_.offset() + start);
  std::string& text = lines_.text;
  drop_last_blanks(text);
  // "# Title #"
  const size_t last = text.find_last_not_of('#');
  // Closing signs go only if a blank stands before them: "Title #" becomes "Title", while "C#"
  // stays whole. If there is nothing but signs, the heading is empty.
  if (last == text.npos) {
    text.clear();
  } else if (is_blank(text[last])) {
    text.resize(last);
  }
  tell_heading(static_cast<uint8_t>(level));
  return true;
}

/// A paragraph turns out to be a heading.
bool BlockReader::begin_underlined_heading() {
  if (!is_in_paragraph()) return false;
  const std::string_view rest = line_.rest();
  const size_t end = std::min(rest.find_first_not_of(rest[0]), rest.size());
  if (skip_blanks(rest, end) != rest.size()) return false;
  // The paragraph may have consisted of link definitions alone. Then there is nothing to
  // underline, and the line is tried as a rule or an item, or becomes text.
  drop_definitions();
  if (leaf_ == Leaf::None) return false;
  tell_heading(rest[0] == '=' ? 1 : 2);
  leaf_ = Leaf::None;
  return true;
}

bool BlockReader::is_rule() {
  if (line_.offset() < no_rule_before_) return false;
  const std::string_view rest = line_.rest();
  size_t count = 0, at = 0;
  for (; at < rest.size() && (rest[at] == rest[0] || is_blank(rest[at])); ++at)
    count += rest[at] == rest[0] ? 1 : 0;
  // No rule can begin before the sign that stopped this one. In "- - a" the scan stops at 4, so
  // the item's content at 2 is turned down at once. Without this, a long line of nested markers
  // would be read again from each of them.
  if (at < rest.size()) no_rule_before_ = line_.offset() + at;
  return at == rest.size() && count >= 3;
}

bool BlockReader::begin_rule() {
  if (!is_rule()) return false;
  close_unmatched();
  prepare_child();
  tell({.kind = Kind::Rule, .offset = line_.offset()});
  return true;
}

// ---- Code ----

void BlockReader::begin_indented_code() {
  close_unmatched();
  prepare_child();
  leaf_ = Leaf::IndentedCode;
  // Only four columns mark the code. Further indentation is part of it.
  line_.skip_columns(4);
  tell({.kind = Kind::CodeBlock, .edge = Edge::Start, .offset = line_.left_offset()});
  add_code_line();
}

bool BlockReader::begin_fence() {
  const std::string_view rest = line_.rest();
  const Fence fence{rest[0], std::min(rest.find_first_not_of(rest[0]), rest.size()),
                    line_.indent()};
  std::string_view info = rest.substr(fence.length);
  // A backtick after the opening ones means code within a line, as in "```a```". Fences of tildes
  // have no such limit.
  if (fence.length < 3 || (fence.sign == '`' && info.contains('`'))) return false;
  close_unmatched();
  prepare_child();
  leaf_ = Leaf::FencedCode;
  fence_ = fence;
  info.remove_prefix(skip_blanks(info, 0));
  while (!info.empty() && is_blank(info.back())) info.remove_suffix(1);
  const std::string language = unescape(info);
  tell({.kind = Kind::CodeBlock, .edge = Edge::Start, .offset = line_.offset(), .text = language});
  return true;
}

bool BlockReader::continue_code() {
  if (leaf_ == Leaf::FencedCode) {
    const std::string_view rest = line_.rest();
    const size_t length = std::min(rest.find_first_not_of(fence_.sign), rest.size());
    // The closing fence may be longer than the opening one, but not shorter, and nothing except
    // blanks may follow it.
    if (length >= fence_.length && line_.indent() < 4 && skip_blanks(rest, length) == rest.size()) {
      close_leaf();
      return true;
    }
    // A fence that stands two columns in takes two columns off its lines: one indented by five
    // keeps three.
    line_.skip_columns(fence_.indent);
  } else if (line_.indent() >= 4) {
    line_.skip_columns(4);
  } else if (!line_.is_blank()) {
    return false;
  } else {
    line_.skip_indent();
  }
  add_code_line();
  return true;
}

void BlockReader::add_code_line() {
  if (!sink_) return;
  // Blank lines wait until more code follows. close_leaf() throws away those that are still
  // waiting, so that they don't become part of the code's end.
  if (leaf_ == Leaf::IndentedCode && line_.is_blank()) {
    if (blank_code_.empty()) blank_code_offset_ = line_.left_offset();
    blank_code_ += line_.left();
    blank_code_ += '\n';
    return;
  }
  if (!blank_code_.empty()) {
    tell({.kind = Kind::Text, .offset = blank_code_offset_, .text = blank_code_});
    blank_code_.clear();
  }
  // The line is put together anew, as it can differ from the source: blanks may be added in front,
  // and the feed is there even if the text ends without one.
  code_line_.assign(line_.tab_blanks(), ' ');
  code_line_ += line_.left();
  code_line_ += '\n';
  tell({.kind = Kind::Text, .offset = line_.left_offset(), .text = code_line_});
}

// ---- HTML ----

bool BlockReader::begin_html() {
  std::optional<std::string_view> end = html_block_end(line_.rest(), leaf_ == Leaf::Paragraph);
  if (!end) return false;
  close_unmatched();
  prepare_child();
  leaf_ = Leaf::Html;
  // If this is empty, a blank line ends the block, as continue_leaf() sees to. Otherwise blank
  // lines belong to it.
  html_end_ = *end;
  tell({.kind = Kind::HtmlBlock, .edge = Edge::Start, .offset = line_.left_offset()});
  add_html_line();
  return true;
}

void BlockReader::add_html_line() {
  code_line_.assign(line_.left());
  code_line_ += '\n';
  tell({.kind = Kind::Html, .offset = line_.left_offset(), .text = code_line_});
  // The first line comes through here too, so a block can begin and end on the same line.
  if (ends_html_block(line_.left(), html_end_)) close_leaf();
}

// ---- Tables ----

/// The line before turns out to be the head of a table.
bool BlockReader::begin_table() {
  std::optional<std::vector<Align>> columns = read_alignments(line_.rest());
  if (!columns) return false;
  // The text ends with a feed, and the search starts before it to find the one that ends the line
  // above. In "a\nx | y\n" it starts at 6 and finds 1, so the head begins at 2.
  const size_t feed = lines_.text.rfind('\n', lines_.text.size() - 2);
  const size_t start = feed == lines_.text.npos ? 0 : feed + 1;
  // A copy, because the cells point into it while the paragraph's text is cut below and then
  // reused by tell_row().
  const std::string head = lines_.text.substr(start);
  const std::vector<std::string_view> cells =
      split_row(std::string_view(head).substr(0, head.size() - 1));
  // Nothing has changed up to here, so the paragraph simply goes on if the counts differ.
  if (cells.size() != columns->size()) return false;
  const size_t offset = lines_.offset_of(start);
  // Lines above the head remain a paragraph, which close_leaf() tells. If the head was the only
  // line, the text is now empty and no paragraph is told.
  lines_.text.resize(start);
  close_leaf();

  leaf_ = Leaf::Table;
  columns_ = *std::move(columns);
  tell({.kind = Kind::Table, .edge = Edge::Start, .offset = offset, .columns = columns_});
  tell_row(Kind::TableHead, cells, head, offset);
  return true;
}

bool BlockReader::add_row() {
  const std::string_view line = line_.rest();
  const std::vector<std::string_view> cells = split_row(line);
  // A short text must not become a table that fills the memory.
  constexpr size_t most_missing = 500'000;
  // The count runs on from row to row and from table to table. With 1000 columns and one cell in
  // each row, 500 rows add 499,500, and the next one exceeds the limit and becomes a paragraph.
  missing_cells_ += columns_.size() - std::min(cells.size(), columns_.size());
  if (cells.empty() || missing_cells_ > most_missing) {
    close_leaf();
    return false;
  }
  tell_row(Kind::TableRow, cells, line, line_.offset());
  return true;
}

void BlockReader::tell_row(Kind kind, const std::vector<std::string_view>& cells,
                           std::string_view line, size_t offset) {
  if (!sink_) return;
  tell({.kind = kind, .edge = Edge::Start, .offset = offset});
  for (size_t i = 0; i < columns_.size(); ++i) {
    // A missing cell is an empty piece at the line's end, so that the subtraction below still
    // gives a valid offset. Cells beyond the last column are dropped.
    const std::string_view cell = i < cells.size() ? cells[i] : line.substr(line.size());
    const size_t cell_offset = offset + static_cast<size_t>(cell.data() - line.data());
    tell({.kind = Kind::TableCell, .edge = Edge::Start, .offset = cell_offset});
    lines_.clear();
    for (size_t at = 0; at < cell.size();) {
      // The backslash has kept the border from being one.
      const size_t border = std::min(cell.find("\\|", at), cell.size());
      // "a\|b" is added as "a" from 0, "|" from 2 and "b" from 3. The inline text reads "a|b", and
      // each piece still knows its place in the source.
      lines_.add(cell.substr(at, border - at), cell_offset + at);
      at = border + 1;
      if (border == cell.size()) break;
      lines_.add("|", cell_offset + at++);
    }
    inlines_.read(lines_);
    tell_end(Kind::TableCell);
  }
  tell_end(kind);
}

// ---- Paragraphs ----

void BlockReader::begin_paragraph() {
  close_unmatched();
  // Asked after the unmatched containers are gone and before prepare_child() marks the item as
  // filled. Thus only a paragraph that comes first in its item can be a task.
  may_be_task_ =
      !containers_.empty() && containers_.back().kind == Kind::Item && containers_.back().is_empty;
  prepare_child();
  leaf_ = Leaf::Paragraph;
  lines_.clear();
  start_ = 0;
}

void BlockReader::add_paragraph_line() {
  // Lines are only collected here. What they are is told when the paragraph closes, as a later
  // line may still turn them into a heading or the head of a table.
  lines_.add(line_.rest(), line_.offset());
  lines_.add("\n", line_.offset() + line_.rest().size());
}

void BlockReader::drop_definitions() {
  const std::string_view text = lines_.text;
  while (text.substr(start_).starts_with('[')) {
    const size_t length = definitions_.read_target(text.substr(start_));
    if (length == 0) break;
    // The definitions are stepped over, not erased. If they were the whole text, no paragraph is
    // left.
    start_ += length;
  }
  if (start_ == text.size()) leaf_ = Leaf::None;
}

void BlockReader::tell_paragraph() {
  if (!sink_) return;
  drop_last_blanks(lines_.text);
  const std::string_view text = std::string_view(lines_.text).substr(start_);
  const size_t offset = lines_.offset_of(start_);
  tell({.kind = Kind::Paragraph, .edge = Edge::Start, .offset = offset});
  const bool is_checked = text.starts_with("[x]") || text.starts_with("[X]");
  // "[x] a" is a checked task whose text starts four bytes later. "[x]" alone stays text, even
  // with blanks behind it, as those were dropped above.
  if (may_be_task_ && (is_checked || text.starts_with("[ ]")) && text.size() > 3 &&
      is_blank_or_feed(text[3])) {
    tell({.kind = Kind::TaskMark, .offset = offset, .is_checked = is_checked});
    start_ += 4;
  }
  inlines_.read(lines_, start_);
  tell_end(Kind::Paragraph);
}

// ---- Leaves ----

bool BlockReader::continue_leaf() {
  const bool goes_on = matched_ == containers_.size();
  switch (leaf_) {
    case Leaf::None:
    case Leaf::Paragraph: return false;
    case Leaf::FencedCode:
    case Leaf::IndentedCode:
      if (goes_on && continue_code()) return true;
      break;
    case Leaf::Html:
      if (goes_on && !(line_.is_blank() && html_end_.empty())) {
        add_html_line();
        return true;
      }
      break;
    case Leaf::Table:
      if (goes_on && !line_.is_blank()) return false;
      break;
  }
  close_leaf();
  return false;
}

void BlockReader::close_leaf() {
  switch (leaf_) {
    case Leaf::None: break;
    case Leaf::Paragraph:
      drop_definitions();
      // Dropping the definitions can have emptied the paragraph, and then nothing is told.
      if (leaf_ != Leaf::None) tell_paragraph();
      break;
    case Leaf::FencedCode:
    case Leaf::IndentedCode:
      blank_code_.clear();
      tell_end(Kind::CodeBlock);
      break;
    case Leaf::Html: tell_end(Kind::HtmlBlock); break;
    case Leaf::Table: tell_end(Kind::Table); break;
  }
  leaf_ = Leaf::None;
}

}  // namespace markdown
