// The colours of a program's text. A thread of their own finds them, chunk by chunk: the first
// screen mostly has them from the start, those of the rest follow.
#pragma once
#include <atomic>
#include <functional>
#include <limits>
#include <memory>
#include <shared_mutex>
#include <string_view>
#include <vector>

#include "corvel/reader/row_table.h"
#include "corvel/reader/token_style.h"
#include "highlight/line_highlighter.h"

namespace corvel {

using highlight::LineHighlighter;

/// Whoever shows code says how it is coloured.
struct Highlighting {
  /// A new highlighter for a file, or for the word beside a fence, at its first line; null for a
  /// language that nobody knows. Any thread.
  std::function<LineHighlighter(std::string_view path, std::string_view text)> choose;
  /// Called when there are colours for a row that was drawn without. On any thread.
  std::function<void()> progress;
};

class CodeColors {
 public:
  /// Null where nobody can colour it. `owner` keeps `text`. Waits 200 ms at most, whatever the text
  /// is.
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
  static constexpr size_t nowhere = std::numeric_limits<size_t>::max();

  /// Whether somebody has missed the colours of this chunk.
  bool add(Chunk chunk);

  mutable std::shared_mutex lock_;
  std::vector<Chunk> chunks_;  // under the lock
  /// The first place where colours were missed.
  mutable std::atomic<size_t> missed_ = nowhere;
};

}  // namespace corvel
