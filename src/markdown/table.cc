/*
 * Cuts table lines into cells and reads column alignments from the line of dashes, which goes
 * through the same cutting, so that both agree on what a cell is. The cells are views into the
 * caller's text and are valid only as long as it is.
 */
#include "markdown/table.h"

#include "markdown/scan.h"

namespace markdown {

static std::string_view trim_blanks(std::string_view text) {
  text.remove_prefix(skip_blanks(text, 0));
  while (!text.empty() && is_blank(text.back())) text.remove_suffix(1);
  return text;
}

std::vector<std::string_view> split_row(std::string_view line) {
  line = trim_blanks(line);
  if (line.starts_with('|')) line.remove_prefix(1);
  std::vector<std::string_view> cells;
  size_t start = 0;
  for (size_t at = 0; at < line.size(); ++at) {
    if (line.substr(at, 2) == "\\|") {
      ++at;
    } else if (line[at] == '|') {
      cells.push_back(trim_blanks(line.substr(start, at - start)));
      start = at + 1;
    }
  }
  // A closing border leaves nothing behind it, so "| a | b |" gives two cells and not a third,
  // empty one.
  if (start < line.size()) cells.push_back(trim_blanks(line.substr(start)));
  return cells;
}

std::optional<std::vector<Align>> read_alignments(std::string_view line) {
  if (line.find_first_not_of("|:- \t") != line.npos || !line.contains('-')) return std::nullopt;
  std::vector<Align> alignments;
  for (std::string_view cell : split_row(line)) {
    const bool is_left = cell.starts_with(':');
    // A lone ":" counts as the left one, so that the second removal doesn't meet an empty cell.
    const bool is_right = cell.size() > 1 && cell.ends_with(':');
    if (is_left) cell.remove_prefix(1);
    if (is_right) cell.remove_suffix(1);
    if (cell.empty() || cell.find_first_not_of('-') != cell.npos) return std::nullopt;
    alignments.push_back(is_left && is_right ? Align::Center
                         : is_left           ? Align::Left
                         : is_right          ? Align::Right
                                             : Align::None);
  }
  return alignments;
}

}  // namespace markdown
