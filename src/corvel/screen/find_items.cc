/*
 * Finds items to open in two ways: find_items lists those of a whole line, find_screen_item
 * answers for one cell. The latter joins wrapped rows into a logical line, finds the cell's span
 * in it, and tries a hyperlink first, then a link in the text, then a path. Spans tie cells to
 * offsets in the line's text, and most helpers convert between the two. Items of hyperlinks point
 * into line.spans, so the line must outlive them unchanged.
 */
#include "corvel/screen/find_items.h"

#include <algorithm>
#include <string>
#include <utility>

#include "base/trim.h"
#include "base/utf8.h"

namespace corvel {

using brindle_terminal::Flags;
using brindle_terminal::Hyperlink;
using headless::ScreenCell;
using headless::ScreenContent;

namespace {

// Two cells without a hyperlink count as the same too. Separate hyperlink objects with an equal
// uri are joined.
bool lead_to_same_place(const Hyperlink* a, const Hyperlink* b) {
  return a == b || (a && b && a->uri == b->uri);
}

/// The neighbouring characters that carry the same hyperlink.
std::span<const CellSpan> hyperlink_run(const LogicalLine& line, size_t index) {
  const Hyperlink* link = line.spans[index].hyperlink;
  // Both ends start at index, and the cell there matches itself, so the run is never empty.
  size_t first = index, end = index;
  while (first > 0 && lead_to_same_place(line.spans[first - 1].hyperlink, link)) --first;
  while (end < line.spans.size() && lead_to_same_place(line.spans[end].hyperlink, link)) ++end;
  return {line.spans.data() + first, end - first};
}

TextRange text_range(const LogicalLine& line, std::span<const CellSpan> spans) {
  // The end is where the next span begins, which takes in all bytes of the last character: with
  // offsets 0, 1 and 4, the first two spans cover 0 to 4. After the last span there is nothing to
  // read, so the text's size is used.
  const CellSpan* next = spans.data() + spans.size();
  bool is_last = next == line.spans.data() + line.spans.size();
  return {spans.front().offset, is_last ? line.text.size() : next->offset};
}

std::string_view text_of(const LogicalLine& line, TextRange range) {
  return std::string_view(line.text).substr(range.start, range.end - range.start);
}

/// Nobody can say how a link goes on that ends where the screen does.
bool reaches_cut(const LogicalLine& line, size_t end) {
  return line.is_cut && end == line.text.size();
}

void find_hyperlinks(const LogicalLine& line, std::vector<FoundItem>& items) {
  for (size_t i = 0; i < line.spans.size(); ++i) {
    if (!line.spans[i].hyperlink) continue;
    std::span<const CellSpan> run = hyperlink_run(line, i);
    // Goes to the last cell of the run, so that each run is looked at once: from 3 with five cells
    // to 7, and the loop continues at 8.
    i += run.size() - 1;
    bool is_seen = std::ranges::any_of(run, [&](const CellSpan& span) {
      return span.has_text &&
             !base::is_white_space(
                 base::decode_char(std::string_view(line.text).substr(span.offset)).code);
    });
    if (is_seen && read_web_link(run.front().hyperlink->uri)) items.push_back({run, {}});
  }
}

}  // namespace

void find_items(const LogicalLine& line, FindPaths paths, std::vector<FoundItem>& items) {
  find_hyperlinks(line, items);
  LinkCursor links(line.text);
  while (auto found = links.next_word_link()) {
    // Tests the end of the piece, not of the link: a link may stop earlier and still have gone on,
    // if its piece touches the cut.
    if (reaches_cut(line, found->piece_end)) continue;
    auto spans = line.plain_spans(found->link);
    if (spans && read_web_link(text_of(line, found->link))) items.push_back({*spans, {}});
  }
  if (paths == FindPaths::No) return;
  PathWordCursor words(line.text, line.is_cut);
  while (auto word = words.next()) {
    if (auto spans = line.plain_spans(word->range)) items.push_back({*spans, word->location.path});
  }
}

// ---- Under a cell ----

/// The first cell of the character that a cell belongs to; none where nothing is seen.
static std::optional<ScreenCellPlace> cell_with_content(const ScreenContent& content,
                                                        ScreenCellPlace cell) {
  if (cell.row < 0 || cell.row >= std::ssize(content.rows)) return std::nullopt;
  const headless::ScreenRow& row = content.rows[cell.row];
  auto is = [&](int column, Flags flag) {
    return column >= 0 && column < std::ssize(row.cells) && any(row.cells[column].flags & flag);
  };
  // A click on the right half of a wide character counts for its left half: with one in columns 4
  // and 5, 5 becomes 4. Spacers without such a neighbour are turned away below.
  if (is(cell.column, Flags::WideSpacer) && is(cell.column - 1, Flags::Wide)) --cell.column;
  if (cell.column < 0 || cell.column >= std::ssize(row.cells)) return std::nullopt;
  const ScreenCell& found = row.cells[cell.column];
  if (found.is_spacer() || found.character == 0 || any(found.flags & Flags::Hidden))
    return std::nullopt;
  // The number in extra counts from 1, as 0 means none. A blank cell counts only if it has a
  // hyperlink.
  bool has_hyperlink = found.extra != 0 && row.extras[found.extra - 1].hyperlink;
  if (!has_hyperlink && base::is_white_space(found.character)) return std::nullopt;
  return cell;
}

static std::optional<ScreenItem> hyperlink_at(const LogicalLine& line, size_t index) {
  std::span<const CellSpan> run = hyperlink_run(line, index);
  const std::string& target = line.spans[index].hyperlink->uri;
  std::optional<std::string> url = parse_web_link(target);
  if (!url) return std::nullopt;
  TextRange range = text_range(line, run);
  // No question is needed only if the text is the target itself and a link found in the plain text
  // would have the same bounds. Text such as "docs" sets confirm, and so does a target whose
  // neighbouring characters make it read as a longer link.
  bool says_where = text_of(line, range) == target && !reaches_cut(line, range.end) &&
                    trim_link_candidate(line.text, link_bounds_at(line.text, range.start)) == range;
  ScreenLink link{.url = *std::move(url), .confirm = !says_where};
  add_ranges(run, link.ranges);
  return link;
}

static std::optional<ScreenItem> link_at(const LogicalLine& line, size_t offset, TextRange piece,
                                         TextRange range) {
  auto spans = line.plain_spans(range);
  // The offset may lie in the piece but outside the trimmed range, on a character that isn't part
  // of the link.
  if (!range.contains(offset) || reaches_cut(line, piece.end) || !spans) return std::nullopt;
  std::optional<std::string> url = parse_web_link(text_of(line, range));
  if (!url) return std::nullopt;
  ScreenLink link{.url = *std::move(url)};
  add_ranges(*spans, link.ranges);
  return link;
}

static std::optional<ScreenItem> path_at(const LogicalLine& line, size_t offset) {
  PathWordCursor words(line.text, line.is_cut);
  while (auto word = words.next()) {
    if (!word->range.contains(offset)) continue;
    if (!line.plain_spans(word->range)) return std::nullopt;
    const PathLocation& found = word->location;
    // The path gets a string of its own, since the line is local to find_screen_item.
    return ScreenPath{std::string(found.path), found.line, found.column};
  }
  return std::nullopt;
}

std::optional<ScreenItem> find_screen_item(const ScreenContent& content, ScreenCellPlace cell) {
  std::optional<ScreenCellPlace> place = cell_with_content(content, cell);
  if (!place) return std::nullopt;
  // A row that wraps goes on in the next one: if rows 3 and 4 wrap, a click in row 5 starts
  // reading at 3.
  int first_row = place->row;
  while (first_row > 0 && content.rows[first_row - 1].wraps) --first_row;
  LogicalLine line;
  read_logical_line(content.rows, first_row, line);
  // Matches the first column of a character, which is why cell_with_content had to step back from
  // a spacer.
  auto span = std::ranges::find_if(line.spans, [&](const CellSpan& span) {
    return span.row == place->row && span.first == place->column;
  });
  if (span == line.spans.end()) return std::nullopt;
  if (span->hyperlink) return hyperlink_at(line, static_cast<size_t>(span - line.spans.begin()));

  TextRange piece = link_bounds_at(line.text, span->offset);
  // Once there is a link candidate, no path is tried, even if link_at then finds nothing to open.
  if (auto link = trim_link_candidate(line.text, piece))
    return link_at(line, span->offset, piece, *link);
  return path_at(line, span->offset);
}

}  // namespace corvel
