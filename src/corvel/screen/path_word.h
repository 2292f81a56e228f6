// Words of a terminal's text that may name files. Whether they do, only the machine knows that
// the terminal runs on.
#pragma once
#include <optional>
#include <string_view>

#include "corvel/screen/path_location.h"
#include "corvel/screen/web_link.h"

namespace corvel {

struct PathWord {
  TextRange range;
  PathLocation location;
};

/// Gives the words of a line in turn that could be the name of a file by their form, and that
/// nobody would take for something else: an address, a command, another machine.
class PathWordCursor {
 public:
  /// The last word of a line that goes on elsewhere is no word yet.
  PathWordCursor(std::string_view line, bool is_cut);
  std::optional<PathWord> next();

 private:
  std::optional<PathWord> next_word();

  std::string_view line_;
  size_t end_ = 0;
  size_t next_ = 0;
};

}  // namespace corvel
