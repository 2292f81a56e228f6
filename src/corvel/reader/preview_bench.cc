// How long a Markdown text of 16 MiB takes until its first row can be drawn, also one that was
// written to take long, and then each row.
#include <benchmark/benchmark.h>

#include <string>

#include "corvel/reader/document.h"

namespace corvel {
namespace {

// `head` comes once, then `piece` until 16 MiB are reached, so the piece must not be empty. The
// last one may go a little beyond.
std::shared_ptr<const FileText> make_file(std::string_view head, std::string_view piece) {
  constexpr size_t size = 16 << 20;
  std::string text(head);
  while (text.size() < size) text += piece;
  return std::make_shared<FileText>(
      LoadedFile{"/notes.md", std::move(text), size, false, FileClass::Markdown});
}

void open_preview(benchmark::State& state, std::string_view head, std::string_view piece) {
  // Made outside the loop, so that the time holds only the opening of the document and its first
  // row.
  auto file = make_file(head, piece);
  (void)file->text();
  for (auto _ : state) {
    auto document = make_document(file, ViewMode::Preview, {.preview = PreviewLayout{100, {}}});
    benchmark::DoNotOptimize(document->row(0));
  }
}

/// Looks at as many rows as a window shows, from the middle of the text.
void look_at_rows(benchmark::State& state, std::string_view head, std::string_view piece) {
  auto document =
      make_document(make_file(head, piece), ViewMode::Preview, {.preview = PreviewLayout{100, {}}});
  const size_t middle = document->row_count() / 2;
  for (auto _ : state) {
    // Up to 40 rows, or fewer where the document is shorter.
    for (size_t row = middle; row < std::min(middle + 40, document->row_count()); ++row) {
      StyleRuns runs;
      const RowForm form = document->form(row);
      // Rows of a table that was cut bring their cells, and their text is the whole line, so
      // styles are taken only for the others.
      if (form.cells.empty()) document->add_styles(document->row(row), "", runs);
      benchmark::DoNotOptimize(document->row_at(document->row(row).text.start));
    }
  }
}

// Registers both measurements for a text: opening in milliseconds, a windowful of rows in
// microseconds.
#define BOTH(name, head, piece)                                                      \
  BENCHMARK_CAPTURE(open_preview, name, head, piece)->Unit(benchmark::kMillisecond); \
  BENCHMARK_CAPTURE(look_at_rows, name, head, piece)->Unit(benchmark::kMicrosecond)

BOTH(notes, "",
     "# Title\n\nSome *text* with a [link](a.md) and `code`,\nin two lines.\n\n"
     "- one\n- two\n  - three\n\n| a | b |\n|---|---|\n| c | d |\n\n> [!note] Callout\n> text\n\n");
BOTH(line_feeds, "", "\n");
// One line of 16,777,216 signs, as for the brackets, parentheses and bars below.
BOTH(quotes, "", ">");
BOTH(brackets, "", "[");
BOTH(parentheses, "", "(");
BOTH(bars, "", "|");
BOTH(one_row, "|a|\n|-|\n", "|a");
BOTH(one_cell, "|a|\n|-|\n|", "a ");
BOTH(rows, "|a|b|c|d|\n|-|-|-|-|\n", "|\n");
BOTH(one_line, "", "words and ");
BOTH(short_lines, "", "a\n");
BOTH(callouts, "", "> [!a] b\n\n");
// The fence is never closed, so all that follows is a single block of code.
BOTH(code, "```\n", "a\n");
BOTH(addresses, "", "http://a ");
BOTH(brackets_of_an_address, "http://a", ")");
BOTH(headings, "", "# a\n");
BOTH(links, "", "[a](b)");

}  // namespace
}  // namespace corvel
