/*
 * Colours a text on a detached thread, chunk by chunk, while readers ask for the runs of single
 * rows. start() makes the shared object and a job that holds only a weak pointer to it, so the
 * work ends once the last reader has let go. The job cuts chunks in the order of the text and
 * hands them to add(); add_runs() looks them up under the same lock. A reader that comes too early
 * leaves its offset in missed_, and the add() that gets past it tells the job to call progress.
 */
#include "corvel/reader/code_colors.h"

#include <algorithm>
#include <chrono>
#include <mutex>
#include <string>
#include <utility>
#include <variant>

#include "base/channel.h"
#include "base/give_way.h"
#include "base/instant.h"
#include "base/log.h"
#include "base/thread.h"
#include "corvel/reader/style_runs.h"

namespace corvel {

/// What the thread works on.
struct CodeColors::Job {
  /// Keeps the text.
  std::shared_ptr<const void> owner;
  std::string path;
  std::string_view text;
  Highlighting highlighting;
  /// Once nobody has these any more, the rest isn't looked for.
  std::weak_ptr<CodeColors> colors;
  /// Dropped once there are the first colours, or can't be any.
  base::Sender<std::monostate> first;

  void run();
  Chunk next_chunk(const LineHighlighter& highlight, size_t start) const;
};

CodeColors::Chunk CodeColors::Job::next_chunk(const LineHighlighter& highlight,
                                              size_t start) const {
  constexpr size_t most_bytes = 16 << 10, most_lines = 256, longest_line = 16 << 10;
  // A text of at most 16 KiB isn't cut by its number of lines, so it can be whole in the first
  // chunk if the time is enough.
  const bool is_short = text.size() <= most_bytes;
  // Some lines take a second each: nobody has to wait for all of them.
  const base::Instant patience = base::Instant::clock::now() + std::chrono::milliseconds(100);
  auto goes_on = [&](size_t at, size_t lines) {
    return at - start < most_bytes && (is_short || lines < most_lines) && !colors.expired() &&
           base::Instant::clock::now() < patience;
  };
  Chunk chunk;
  size_t at = start;
  // The first line is taken without asking goes_on(). Each chunk therefore moves forward, and
  // run() comes to an end even where one line takes longer than the 100 ms.
  for (size_t lines = 0; at < text.size() && (lines == 0 || goes_on(at, lines)); ++lines) {
    size_t feed = text.find('\n', at);
    // For "ab\ncd" the feed is at 2, the line is "ab" and the next one starts at 3. A last line
    // without a feed ends with the text.
    const size_t next = feed == text.npos ? text.size() : feed + 1;
    std::string_view line = text.substr(at, std::min(feed, text.size()) - at);
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (line.size() > longest_line || !highlight(line, static_cast<uint32_t>(at), chunk.runs))
      chunk.plain.push_back({at, next});
    at = next;
  }
  chunk.runs.shrink_to_fit();
  chunk.end = at;
  return chunk;
}

void CodeColors::Job::run() {
  const LineHighlighter highlight = highlighting.choose(path, text);
  if (!highlight) return;
  for (size_t at = 0; at < text.size();) {
    Chunk chunk = next_chunk(highlight, at);
    at = chunk.end;
    // Held only while the chunk is added. Kept during the highlighting, it would hide from
    // expired() that nobody else has the colours.
    std::shared_ptr<CodeColors> living = colors.lock();
    if (!living) return;
    const bool is_awaited = living->add(std::move(chunk));
    living.reset();
    // Comes after add(), so that start() finds the first chunk when the dropped sender wakes it.
    // In later rounds there is no sender left, and nothing gives way.
    if (std::exchange(first, {})) base::give_way();
    if (is_awaited && highlighting.progress) highlighting.progress();
  }
}

std::shared_ptr<const CodeColors> CodeColors::start(std::shared_ptr<const void> owner,
                                                    std::string_view path, std::string_view text,
                                                    const Highlighting& highlighting) {
  if (!highlighting.choose || text.empty()) return nullptr;
  auto colors = std::make_shared<CodeColors>();
  auto [first, has_first] = base::channel<std::monostate>(1);
  Job job{std::move(owner), std::string(path), text, highlighting, colors, std::move(first)};
  auto thread =
      base::Thread::start("corvel-grammar", [job = std::move(job)]() mutable { job.run(); });
  if (!thread) {
    base::log(base::LogLevel::Warn, "corvel::reader", "no thread for the colours of a file: {}",
              thread.error().text);
    return nullptr;
  }
  thread->detach();
  // Even the first line can take long.
  (void)has_first.recv_until(base::Instant::clock::now() + std::chrono::milliseconds(200));
  return colors;
}

bool CodeColors::add(Chunk chunk) {
  std::lock_guard lock(lock_);
  // `nowhere` is the largest number, so this is false while nobody has missed anything. After a
  // miss at 5000, a chunk that ends at 16000 is awaited.
  const bool is_awaited = chunk.end > missed_;
  if (is_awaited) missed_ = nowhere;
  chunks_.push_back(std::move(chunk));
  return is_awaited;
}

bool CodeColors::add_runs(Range row, StyleRuns& runs) const {
  std::shared_lock lock(lock_);
  // Chunks are added in the order of the text, so their ends ascend. An end is exclusive: with
  // ends at 100 and 250, a row that starts at 100 is in the second chunk.
  auto chunk = std::ranges::upper_bound(chunks_, row.start, {}, &Chunk::end);
  if (chunk == chunks_.end()) {
    size_t missed = missed_;
    // Many readers can be here at once under the shared lock. The smallest offset wins; a failed
    // exchange loads the current one into `missed` and the comparison is made again.
    while (row.start < missed && !missed_.compare_exchange_weak(missed, row.start)) {
    }
    return false;
  }
  auto plain = std::ranges::upper_bound(chunk->plain, row.start, {}, &Range::end);
  if (plain != chunk->plain.end() && plain->contains(row.start)) return false;
  add_runs_of_row(chunk->runs, row, runs);
  return true;
}

}  // namespace corvel
