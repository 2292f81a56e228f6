/*
 * Finds links and names of files in the rows of a screen and keeps them by logical line, that is a
 * row with those it wraps into. apply_damage() notes what has changed and has to run before the
 * next query, since the queries trust their last result until then. They call update(), which
 * reads only changed lines again, and collect() joins the findings into one list. path_words()
 * hands out the words that may name files, and set_files() brings back those that do.
 */
#include "corvel/screen/screen_links.h"

#include <algorithm>
#include <functional>
#include <string_view>
#include <unordered_set>
#include <utility>

namespace corvel {

using headless::ScreenContent;
using headless::ScreenRow;

void ScreenLinks::apply_damage(const headless::ExportResult& changes, size_t row_count) {
  is_current_ = false;
  if (changes.changed_rows.empty() || lines_.size() != row_count) {
    lines_.resize(row_count);
    is_changed_.assign(row_count, 1);
    return;
  }
  auto scroll = [&](auto& rows) {
    // Findings move along with their rows: scrolled by 2, those of row 2 go to row 0. The marks
    // move too, as some may be left from an earlier call that no update() has followed.
    std::ranges::rotate(rows, rows.begin() + static_cast<std::ptrdiff_t>(changes.scrolled));
  };
  scroll(lines_);
  scroll(is_changed_);
  for (size_t row = 0; row < row_count; ++row) is_changed_[row] |= changes.changed_rows[row];
}

/// Whether a look at its text is worth while: most rows hold no "://", nor a part of one.
static bool may_hold_links(const ScreenRow& row) {
  for (const headless::ScreenExtra& extra : row.extras) {
    if (extra.hyperlink) return true;
  }
  // Beyond the end of the row anything may follow: "http:" can go on with "//" in the next one.
  auto may_be_slash = [&](size_t column) {
    return column >= row.cells.size() || row.cells[column].character == U'/';
  };
  for (size_t column = 0; column < row.cells.size(); ++column) {
    if (row.cells[column].character == U':' && may_be_slash(column + 1) && may_be_slash(column + 2))
      return true;
  }
  return false;
}

void ScreenLinks::look_through(const ScreenContent& content, int row, Line& line) {
  line.ranges.clear();
  line.paths.clear();
  line.items.clear();
  std::span<const ScreenRow> rows(content.rows.data() + row, static_cast<size_t>(line.row_count));
  // A word that names a file has no such sign, so with paths wanted every line is read.
  if (find_paths_ == FindPaths::No && std::ranges::none_of(rows, may_hold_links)) return;
  read_logical_line(content.rows, row, text_);
  found_.clear();
  find_items(text_, find_paths_, found_);
  for (const FoundItem& item : found_) {
    const size_t first = line.ranges.size();
    add_ranges(item.spans, line.ranges);
    // Counted from the line's first row, so that scrolling needn't touch them; collect() adds the
    // row again.
    for (size_t i = first; i < line.ranges.size(); ++i) line.ranges[i].row -= row;
    line.paths += item.path;
    // Only ends are kept, each item starting where the one before it ends. With the paths "a.cc",
    // none and "b.h" the path ends are 4, 4 and 7.
    line.items.push_back({line.ranges.size(), line.paths.size()});
  }
}

void ScreenLinks::update(const ScreenContent& content) {
  if (is_current_) return;
  is_current_ = true;
  const int row_count = static_cast<int>(lines_.size());
  for (int row = 0, next = 0; row < row_count; row = next) {
    next = row + 1;
    while (next < row_count && content.rows[next - 1].wraps) ++next;
    Line& line = lines_[row];
    // The length has to match too: if scrolling cuts off the first row of a line, the rest starts
    // with a count of 0 and is read again.
    bool is_same =
        line.row_count == next - row &&
        std::none_of(is_changed_.begin() + row, is_changed_.begin() + next, std::identity());
    if (is_same) continue;
    // Only the first row of a line holds its findings; a count of 0 makes the others be skipped.
    for (int i = row; i < next; ++i) lines_[i].row_count = 0;
    line.row_count = next - row;
    look_through(content, row, line);
  }
  std::ranges::fill(is_changed_, 0);
  path_words_.reset();
  collect();
}

void ScreenLinks::collect() {
  underlined_.clear();
  item_ends_.clear();
  for (int row = 0; row < std::ssize(lines_); ++row) {
    const Line& line = lines_[row];
    if (line.row_count == 0) continue;
    Item last;
    for (const Item& item : line.items) {
      std::string_view path(line.paths.data() + last.path_end, item.path_end - last.path_end);
      size_t range = std::exchange(last, item).ranges_end;
      // Words that name no known file are left out here but stay in lines_, so that set_files()
      // can bring them in without reading the text again.
      if (!path.empty() && !files_.contains(path)) continue;
      for (; range < item.ranges_end; ++range) {
        underlined_.push_back(line.ranges[range]);
        underlined_.back().row += row;
      }
      item_ends_.push_back(underlined_.size());
    }
  }
}

std::span<const LinkRange> ScreenLinks::underlined(const ScreenContent& content) {
  update(content);
  return underlined_;
}

std::optional<LinkRanges> ScreenLinks::item_at(const ScreenContent& content, ScreenCellPlace cell) {
  update(content);
  size_t first = 0;
  for (size_t end : item_ends_) {
    auto begin = underlined_.begin() + static_cast<std::ptrdiff_t>(first);
    auto past = underlined_.begin() + static_cast<std::ptrdiff_t>(end);
    bool is_here = std::any_of(begin, past, [&](const LinkRange& range) {
      return range.row == cell.row && cell.column >= range.first && cell.column < range.end;
    });
    // All ranges of the item, also those in other rows.
    if (is_here) return LinkRanges(begin, past);
    first = end;
  }
  return std::nullopt;
}

ScreenPathChecks::Words ScreenLinks::path_words(const ScreenContent& content) {
  // The first call turns the search for paths on for good, and lines read without it have to be
  // read again.
  if (std::exchange(find_paths_, FindPaths::Yes) == FindPaths::No) {
    std::ranges::fill(is_changed_, 1);
    is_current_ = false;
  }
  update(content);
  // The same list is handed out until update() has read the rows anew.
  if (path_words_) return path_words_;
  std::vector<std::string> words;
  // Its views point into the lines' paths, which don't change during the loop.
  std::unordered_set<std::string_view> seen;
  for (const Line& line : lines_) {
    if (line.row_count == 0) continue;
    size_t start = 0;
    for (const Item& item : line.items) {
      std::string_view word(line.paths.data() + start, item.path_end - start);
      start = item.path_end;
      if (!word.empty() && seen.insert(word).second) words.emplace_back(word);
    }
  }
  path_words_ = std::make_shared<const std::vector<std::string>>(std::move(words));
  return path_words_;
}

bool ScreenLinks::set_files(const FoundPaths& files) {
  if (files == files_) return false;
  files_ = files;
  collect();
  return true;
}

}  // namespace corvel
