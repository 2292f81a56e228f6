/*
 * Keeps what a reader sees of a file: the document, the line asked for, the search and the next
 * place to scroll to. New layouts and searches are handed out as jobs that hold their document,
 * and their results are accepted only if they are still wanted. Offsets are carried from the old
 * document to the new one through the source when the mode changes. Scrolling is only noted here,
 * for the view to take.
 */
#include "corvel/reader/reader.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

namespace corvel {

// ---- The document ----

std::shared_ptr<const Document> DocumentChange::make() const {
  // In the same mode the document lays itself out anew and keeps its own highlighting; the one
  // given here serves only a change of mode.
  if (from->mode == mode) return from->laid_out(layout);
  return make_document(from->file, mode, layout, highlighting);
}

void Reader::open(std::shared_ptr<const Document> document) {
  document_ = std::move(document);
  wanted_.reset();
  selection.clear();
  // The query outlives the document, but its results don't. The line asked for stays too, and is
  // looked up in the new text.
  search_ = {.query = std::move(search_.query)};
  locate_line();
  scroll_.reset();
  scroll_to_target();
}

std::optional<ViewMode> Reader::mode() const {
  if (wanted_) return wanted_->mode;
  return document_ ? std::optional(document_->mode) : std::nullopt;
}

DocumentLayout Reader::layout() const {
  if (wanted_) return wanted_->layout;
  return document_ ? document_->layout : DocumentLayout();
}

std::optional<DocumentChange> Reader::change_document(ViewMode mode, const DocumentLayout& layout,
                                                      Highlighting highlighting) {
  // Compares with what is already on its way, so asking twice for the same form starts one job.
  if (!document_ || (this->mode() == mode && this->layout() == layout)) return std::nullopt;
  wanted_ = {mode, layout};
  if (document_->mode == mode && document_->layout == layout) {
    // With nothing wanted any more, `finish` turns down the job that was under way.
    wanted_.reset();  // back to what is still there
    return std::nullopt;
  }
  return DocumentChange{document_, mode, layout, std::move(highlighting)};
}

bool Reader::finish(const DocumentChange& change, std::shared_ptr<const Document> document,
                    View view) {
  if (document_ != change.from || wanted_ != Wanted{change.mode, change.layout}) return false;
  wanted_.reset();
  const bool was_dump = document_->mode == ViewMode::Hex;
  const bool is_dump = document->mode == ViewMode::Hex;
  // The top has to be read before the document is replaced, as the row number means nothing in the
  // new one.
  size_t top = document_->row(view.top_row).text.start;
  if (document_->mode != document->mode) top = document->offset_from(document_->source_of(top));
  // Nobody has seen the place yet that is to be shown.
  const bool is_on_its_way = scroll_.has_value();
  // Selections and matches are positions in the shown text, so they outlast a new layout but not
  // another text.
  if (!show_same_text(*document_, *document)) {
    selection.clear();
    search_ = {.query = std::move(search_.query)};
  }
  document_ = std::move(document);
  locate_line();
  if (was_dump != is_dump) {
    // Row 0 is for the case without a target; one found on leaving the dump replaces it.
    scroll_ = {.row = 0, .to_top = true};
    scroll_to_target();
  } else if (target_ && (view.has_target_centred || is_on_its_way)) {
    scroll_to_target();
    // `scroll_` is filled here, because there is a target.
    scroll_->to_middle = view.has_target_centred;
  } else {
    scroll_ = {.row = document_->row_at(top), .to_top = true};
  }
  return true;
}

// ---- The line that was asked for ----

bool Reader::go_to(Line line) {
  line_ = line;
  locate_line();
  if (!target_) return false;
  scroll_to_target();
  return true;
}

void Reader::go_to_row(size_t row) {
  // With no line to look up again, this target is gone once the document changes.
  line_.reset();
  target_ = {row, std::nullopt};
  scroll_to_target();
}

void Reader::forget_line() {
  line_.reset();
  target_.reset();
}

/// The offset of a column, and its row. A column behind the line's end is taken for that end.
std::optional<size_t> Reader::find_column(size_t row, uint64_t column, size_t& found_row) const {
  std::string buffer;
  uint64_t left = column - 1;
  for (;; ++row) {
    const Row shown = document_->row(row);
    std::string_view text = document_->text(shown.text, buffer);
    size_t at = 0;
    while (left > 0 && at < text.size()) {
      // Steps over one UTF-8 character: bytes of the form 10xxxxxx belong to the one before.
      do ++at;
      while (at < text.size() && (text[at] & 0xC0) == 0x80);
      --left;
    }
    found_row = row;
    const bool goes_on =
        row + 1 < document_->row_count() && document_->row(row + 1).is_continuation;
    // A column just behind a wrapped row belongs to the next: in rows of six letters, column 7 is
    // the start of the second row.
    if (at < text.size() || !goes_on) return shown.text.start + at;
  }
}

void Reader::locate_line() {
  target_.reset();
  if (!document_ || !line_) return;
  std::optional<size_t> row = document_->row_of_line(std::max<uint64_t>(line_->line, 1));
  // A dump has no lines to go to, so it never has a target from here.
  if (!row || document_->mode == ViewMode::Hex) return;
  target_ = {*row, std::nullopt};
  // Columns are those of the source, which a preview doesn't show, so there only the row is
  // sought. Zero is taken for one, or `column - 1` would wrap around.
  if (line_->column && document_->mode != ViewMode::Preview)
    target_->offset = find_column(*row, std::max<uint64_t>(*line_->column, 1), target_->row);
}

std::string Reader::notice() const {
  if (!document_) return {};
  const FileText& file = *document_->file;
  std::string text(document_->problem());
  if (file.is_truncated()) {
    if (!text.empty()) text += ' ';
    text += fmt::format("Truncated: showing only the first 64 KiB of {}.",
                        format_file_size(file.size()));
  }
  // A line without a target is one that wasn't found. Going to a row forgets the line, so this
  // isn't shown then.
  if (line_ && !target_ && document_->mode != ViewMode::Hex) {
    if (!text.empty()) text += ' ';
    text += fmt::format(
        "Requested line {} is {}.", line_->line,
        file.is_truncated() ? "unavailable in this prefix" : "past the end of this file");
  }
  return text;
}

void Reader::scroll_to_target() {
  if (target_) scroll_ = {.row = target_->row, .offset = target_->offset};
}

// ---- Searching ----

std::optional<SearchJob> Reader::start_search(SearchQuery query) {
  search_ = {.query = std::move(query)};
  if (!document_ || search_.query.text.empty()) return std::nullopt;
  search_.is_running = true;
  return SearchJob{document_, search_.query};
}

std::optional<SearchJob> Reader::restart_search() {
  // The query is moved into the parameter before `search_` is overwritten, so it isn't lost.
  auto job = start_search(std::move(search_.query));
  if (job) job->keeps_place = true;
  return job;
}

void Reader::finish_search(const SearchJob& job, SearchOutcome outcome) {
  // The rows may be others by now, but not what is found in them.
  const bool is_wanted = search_.is_running && search_.query == job.query && document_ &&
                         show_same_text(*document_, *job.document);
  if (!is_wanted) return;
  search_.is_running = false;
  if (auto* problem = std::get_if<std::string>(&outcome)) {
    search_.problem = std::move(*problem);
    return;
  }
  search_.matches = std::make_shared<Matches>(std::get<Matches>(std::move(outcome)));
  // A restarted search leaves the view alone. No match is current then, so the next step goes to
  // the first or the last.
  if (!job.keeps_place) step_match(true);
}

void Reader::step_match(bool forward) {
  const size_t count = search_.matches->ranges.size();
  if (count == 0 || !document_) return;
  std::optional<size_t>& current = search_.current;
  if (!current) {
    current = forward ? 0 : count - 1;
  } else {
    // Adding `count - 1` steps back without going below zero: of three matches, 0 leads to (0 + 2)
    // % 3 = 2.
    current = (*current + (forward ? 1 : count - 1)) % count;
  }
  // Matches count in items, which needn't be offsets, so they are converted before the row is
  // sought.
  const size_t offset = document_->offset_of(search_.matches->ranges[*current].start);
  scroll_ = {.row = document_->row_at(offset), .offset = offset};
}

}  // namespace corvel
