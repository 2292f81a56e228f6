#include "corvel/reader/code_colors.h"

#include <algorithm>
#include <chrono>
#include <mutex>
#include <optional>
#include <utility>

#include "base/log.h"
#include "base/thread.h"
#include "corvel/reader/style_runs.h"

namespace corvel {

/// One pass over the text, which two threads may take up one after the other.
struct CodeColors::Job {
  /// Keeps the text.
  std::shared_ptr<const void> owner;
  std::string_view text;
  LineHighlighter highlight;
  std::function<void()> progress;
  size_t at = 0;

  bool is_done() const { return at == text.size(); }
  /// `goes_on` is asked after each line.
  template <class F>
  Chunk next_chunk(F goes_on);
  void run(const std::weak_ptr<CodeColors>& colors);
};

template <class F>
CodeColors::Chunk CodeColors::Job::next_chunk(F goes_on) {
  constexpr size_t most_bytes = 16 << 10, most_lines = 256, longest_line = 16 << 10;
  const bool is_short = text.size() <= most_bytes;
  const size_t start = at;
  Chunk chunk;
  for (size_t lines = 0; !is_done() && at - start < most_bytes && (is_short || lines < most_lines);
       ++lines) {
    size_t feed = text.find('\n', at);
    const size_t next = feed == text.npos ? text.size() : feed + 1;
    std::string_view line = text.substr(at, std::min(feed, text.size()) - at);
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (line.size() > longest_line || !highlight(line, static_cast<uint32_t>(at), chunk.runs))
      chunk.plain.push_back({at, next});
    at = next;
    if (!goes_on()) break;
  }
  chunk.end = at;
  return chunk;
}

void CodeColors::Job::run(const std::weak_ptr<CodeColors>& colors) {
  while (!is_done()) {
    Chunk chunk = next_chunk([&] { return !colors.expired(); });
    std::shared_ptr<CodeColors> living = colors.lock();
    if (!living) return;
    {
      std::lock_guard lock(living->lock_);
      living->chunks_.push_back(std::move(chunk));
    }
    living.reset();
    if (progress) progress();
  }
}

std::shared_ptr<const CodeColors> CodeColors::start(std::shared_ptr<const void> owner,
                                                    std::string_view path, std::string_view text,
                                                    const Highlighting& highlighting) {
  if (!highlighting.choose) return nullptr;
  LineHighlighter highlight = highlighting.choose(path, text);
  if (!highlight) return nullptr;
  Job job{std::move(owner), text, std::move(highlight), highlighting.progress};

  auto colors = std::make_shared<CodeColors>();
  const base::Instant patience = base::Instant::clock::now() + std::chrono::milliseconds(200);
  colors->chunks_.push_back(job.next_chunk([&] { return base::Instant::clock::now() < patience; }));
  if (job.is_done()) return colors;
  auto thread = base::Thread::start(
      "corvel-grammar",
      [job = std::move(job), weak = std::weak_ptr(colors)]() mutable { job.run(weak); });
  if (thread) {
    thread->detach();
  } else {
    base::log(base::LogLevel::Warn, "corvel::reader", "a file keeps its colours to itself: {}",
              thread.error().text);
  }
  return colors;
}

bool CodeColors::add_runs(Range row, StyleRuns& runs) const {
  std::shared_lock lock(lock_);
  auto chunk = std::ranges::upper_bound(chunks_, row.start, {}, &Chunk::end);
  if (chunk == chunks_.end()) return false;
  auto plain = std::ranges::upper_bound(chunk->plain, row.start, {}, &Range::end);
  if (plain != chunk->plain.end() && plain->contains(row.start)) return false;
  add_runs_of_row(chunk->runs, row, runs);
  return true;
}

}  // namespace corvel
