// The colours of a program's text. The first screen has them from the start; those of the rest
// follow from a thread of their own, chunk by chunk.
#pragma once
#include <functional>
#include <memory>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/instant.h"
#include "corvel/reader/row_table.h"
#include "corvel/reader/token_style.h"

namespace corvel {

/// Colours one line after the other, and remembers what they leave open. Adds runs with offsets in
/// the text, where the line begins at `start`. False for a line that stays plain. May be called on
/// any thread, but not on two at once.
using LineHighlighter = std::function<bool(std::string_view line, uint32_t start, StyleRuns& runs)>;

/// Whoever shows code says how it is coloured.
struct Highlighting {
  /// A new highlighter for a file, at its first line; null for a language that nobody knows.
  std::function<LineHighlighter(std::string_view path, std::string_view text)> choose;
  /// There are new colours. Any thread.
  std::function<void()> progress;
};

class CodeColors : public std::enable_shared_from_this<CodeColors> {
 public:
  /// Null for plain text. `owner` keeps `text`. Takes 200 ms at most, whatever the text is.
  static std::shared_ptr<const CodeColors> start(std::shared_ptr<const void> owner,
                                                 std::string_view path, std::string_view text,
                                                 const Highlighting& highlighting);

  /// Adds the runs of a row, with offsets from its start. False where there are none yet, or the
  /// line is too much for a highlighter.
  bool add_runs(Range row, StyleRuns& runs) const;

 private:
  struct Chunk {
    StyleRuns runs;
    /// Lines that have no colours.
    std::vector<Range> plain;
    size_t end = 0;
  };
  struct Job;

  mutable std::shared_mutex lock_;
  std::vector<Chunk> chunks_;  // under the lock
};

}  // namespace corvel
