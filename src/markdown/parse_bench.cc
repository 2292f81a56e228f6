// How long a text takes, also one that was written to take long: each has 16 MiB.
#include <benchmark/benchmark.h>

#include <string>

#include "markdown/parse.h"

namespace markdown {
namespace {

// Only whole pieces are added, so the text ends a little above 16 MiB unless the piece fits
// evenly: "[a](b)" goes in 2796203 times, which gives 16777218 bytes. The piece must not be empty,
// or the loop would not end.
std::string repeat(std::string_view piece) {
  constexpr size_t size = 16 << 20;
  std::string text;
  // Leaves room for the last piece, which may run past the size by all but one of its bytes.
  text.reserve(size + piece.size());
  while (text.size() < size) text += piece;
  return text;
}

void parse_text(benchmark::State& state, std::string_view head, std::string_view piece) {
  // Put together before the loop, so that building it isn't measured.
  const std::string text = std::string(head) + repeat(piece);
  size_t events = 0;
  for (auto _ : state) parse(text, [&](const Event&) { ++events; });
  state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(text.size()));
  // The count runs over all iterations; kAvgIterations divides it by their number, which leaves
  // the events of one parse.
  state.counters["events"] =
      benchmark::Counter(static_cast<double>(events), benchmark::Counter::kAvgIterations);
}

BENCHMARK_CAPTURE(parse_text, notes, "",
                  "# Title\n\nSome *text* with a [link](a.md) and `code`,\nin two lines.\n\n"
                  "- one\n- two\n  - three\n\n| a | b |\n|---|---|\n| c | d |\n\n");
BENCHMARK_CAPTURE(parse_text, line_feeds, "", "\n");
BENCHMARK_CAPTURE(parse_text, line_feeds_in_a_list, "- - - - - - - - - - - - - a\n", "\n");
BENCHMARK_CAPTURE(parse_text, line_feeds_in_code, "    a\n", "\n");
// Beyond deepest_nesting the signs are text, so this one long line opens 100 quotes and no more.
BENCHMARK_CAPTURE(parse_text, quotes, "", ">");
BENCHMARK_CAPTURE(parse_text, quotes_in_lines, "", "> > > > > > > >\n");
BENCHMARK_CAPTURE(parse_text, lists, "", "- ");
BENCHMARK_CAPTURE(parse_text, brackets, "", "[");
// The head holds "]:", which makes parse() go over the text twice, first for the definitions
// alone. The rate still counts the bytes once.
BENCHMARK_CAPTURE(parse_text, closed_brackets, "[a]: b\n\n", "[]");
BENCHMARK_CAPTURE(parse_text, brackets_to_close, "[a]: b\n\n", "[a][");
BENCHMARK_CAPTURE(parse_text, images, "", "![");
BENCHMARK_CAPTURE(parse_text, parentheses, "", "(");
BENCHMARK_CAPTURE(parse_text, open_links, "", "[a](b");
BENCHMARK_CAPTURE(parse_text, open_titles, "", "[a](<b> \"");
BENCHMARK_CAPTURE(parse_text, links, "", "[a](b)");
BENCHMARK_CAPTURE(parse_text, bars, "", "|");
BENCHMARK_CAPTURE(parse_text, cells, "|a|\n|-|\n", "|");
BENCHMARK_CAPTURE(parse_text, rows, "|a|b|c|d|\n|-|-|-|-|\n", "|\n");
BENCHMARK_CAPTURE(parse_text, emphasis, "", "*a ");
BENCHMARK_CAPTURE(parse_text, emphases, "", "a**b c*_");
BENCHMARK_CAPTURE(parse_text, backticks, "", "`a``");
BENCHMARK_CAPTURE(parse_text, dollars, "", "$a ");
BENCHMARK_CAPTURE(parse_text, comments, "", "<!--");
BENCHMARK_CAPTURE(parse_text, comments_in_text, "a ", "<!--");
// The value of the first tag ends at the quote that opens the second one's. There scan_tag() finds
// "<" in place of a blank or ">", and gives up.
BENCHMARK_CAPTURE(parse_text, tags, "a ", "<a b='");
BENCHMARK_CAPTURE(parse_text, definitions, "", "[a]: b\n");
BENCHMARK_CAPTURE(parse_text, open_definitions, "", "[a]: b '\n");
BENCHMARK_CAPTURE(parse_text, entities, "", "&a;&");
BENCHMARK_CAPTURE(parse_text, backslashes, "", "\\");
BENCHMARK_CAPTURE(parse_text, footnotes, "", "[^a]: ");
BENCHMARK_CAPTURE(parse_text, short_lines, "", "a\n");
BENCHMARK_CAPTURE(parse_text, blanks, "- - a\n", "  ");
BENCHMARK_CAPTURE(parse_text, callouts, "", "> [!a]- b\n");
BENCHMARK_CAPTURE(parse_text, headings, "", "#\n");
BENCHMARK_CAPTURE(parse_text, underlines, "", "a\n-\n");

}  // namespace
}  // namespace markdown
