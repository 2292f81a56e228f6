/*
 * Follows Markdown's code blocks from line to line, remembering only the mark and length that
 * opened the block.
 */
#include "corvel/formulas/code_fence.h"

#include "base/trim.h"

namespace corvel {

bool CodeFence::take(std::string_view line) {
  line = base::trim(line);
  const char first = line.empty() ? '\0' : line.front();
  const size_t count = line.empty() ? 0 : std::min(line.find_first_not_of(first), line.size());
  if (is_open()) {
    // Four marks aren't closed by three, nor by a line with words behind its marks.
    if (first == mark && count >= length && count == line.size()) *this = {};
    return true;
  }
  if ((first != '`' && first != '~') || count < 3) return false;
  *this = {first, count};
  return true;
}

}  // namespace corvel
