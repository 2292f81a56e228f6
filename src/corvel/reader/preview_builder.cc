/*
 * Appends the text of a preview event by event and records beside it the styles, links, anchors,
 * tables and callouts as offsets into that text. Events are split by their edge: a start opens
 * some state, an end closes it and stores the finished span, and the rest write at once. Counts of
 * open links, quotes and emphases decide how words look. Starts and ends have to be balanced,
 * since the ends take for granted what the starts left. The text grows only in `push_text`, which
 * refuses what goes beyond the limit.
 */
#include "corvel/reader/preview_builder.h"

#include <algorithm>
#include <utility>

#include "base/instant.h"
#include "corvel/reader/columns.h"
#include "corvel/reader/web_address.h"

namespace corvel {

using markdown::Edge;
using markdown::Event;
using markdown::Kind;

// ---- Text ----

bool MarkdownPreviewBuilder::has_room(size_t bytes) {
  // The subtraction can't wrap, because the text never gets longer than the limit. Once something
  // was refused, everything later is too: with a limit of 10 and 8 bytes written, 3 bytes fail,
  // and so does 1 byte after them. Otherwise the text would go on with a hole in it.
  if (bytes > limit_ - size()) has_overflown_ = true;
  return !has_overflown_;
}

void MarkdownPreviewBuilder::push_text(std::string_view text, std::optional<TokenStyle> style) {
  if (text.empty() || !has_room(text.size())) return;
  const auto start = static_cast<uint32_t>(size());
  preview_.text += text;
  if (!style) return;
  StyleRuns& runs = preview_.runs;
  const auto end = static_cast<uint32_t>(size());
  // A run that touches the last one in the same style extends it, so 0–2 and 2–5 become 0–5. Runs
  // stay sorted, without overlaps, and few.
  if (!runs.empty() && runs.back().end == start && runs.back().style == *style) {
    runs.back().end = end;
  } else {
    runs.push_back({start, end, *style});
  }
}

void MarkdownPreviewBuilder::ensure_newline() {
  // An empty text counts as the start of a line, so a preview doesn't begin with a blank one.
  if (!is_at_line_start()) push_text("\n", std::nullopt);
}

void MarkdownPreviewBuilder::push_quote_bar() {
  // One bar stands for any depth of quotes. It has to come before the first text of a line, so
  // callers ask for it before they note where a span starts.
  if (quotes_ > 0 && is_at_line_start()) push_text("│ ", TokenStyle::Comment);
}

void MarkdownPreviewBuilder::push_marked(std::string_view text, TokenStyle style) {
  push_quote_bar();
  push_text(text, style);
}

void MarkdownPreviewBuilder::push_words(std::string_view text) {
  // Within a link no addresses are looked for, because the words lead somewhere already and the
  // spans of links must not overlap.
  if (links_ > 0) return push_marked(text, TokenStyle::Meta);
  std::optional<TokenStyle> style;
  if (heading_) {
    style = TokenStyle::Heading;
  } else if (emphases_ > 0 || is_in_head_) {
    style = TokenStyle::Type;
  } else if (quotes_ > 0 || strikethroughs_ > 0) {
    style = TokenStyle::Comment;
  }
  push_quote_bar();
  size_t at = 0;
  while (std::optional<Range> address = find_web_address(text, at)) {
    push_text(text.substr(at, address->start - at), style);
    const std::string_view target = text.substr(address->start, address->size());
    const size_t start = size();
    push_text(target, TokenStyle::Meta);
    preview_.links.push_back({since(start), add_target(target)});
    at = address->end;
  }
  push_text(text.substr(at), style);
}

PreviewSpan MarkdownPreviewBuilder::add_target(std::string_view target) {
  std::string& targets = preview_.targets;
  // Targets are limited like the text, for their offsets have 32 bits as well. The empty span
  // returned here is never followed, since an overflown preview is thrown away.
  if (target.size() > limit_ - targets.size()) {
    has_overflown_ = true;
    return {};
  }
  const auto start = static_cast<uint32_t>(targets.size());
  targets += target;
  return {start, static_cast<uint32_t>(targets.size())};
}

// ---- Events ----

void MarkdownPreviewBuilder::push_event(const Event& event) {
  switch (event.edge) {
    case Edge::Start: return start(event);
    case Edge::End: return end(event.kind);
    case Edge::None: return push_alone(event);
  }
}

void MarkdownPreviewBuilder::push_alone(const Event& event) {
  const TokenStyle code_style = links_ > 0 ? TokenStyle::Meta : TokenStyle::String;
  switch (event.kind) {
    case Kind::Text:
      // Code is written bare, without bars or styles, so that `end_code` can hand clean lines to
      // the highlighter.
      if (code_) return push_text(event.text, std::nullopt);
      return push_words(event.text);
    case Kind::Code:
    case Kind::Math:
    case Kind::DisplayMath: return push_marked(event.text, code_style);
    case Kind::Html: return push_marked(event.text, TokenStyle::Comment);
    case Kind::FootnoteReference: {
      push_quote_bar();
      const size_t start = size();
      push_text("[" + std::string(event.text) + "]", TokenStyle::Meta);
      // Leads to the anchor that the footnote's start inserts as "fn-" and the label. Inside a
      // link the reference gets no link of its own.
      if (links_ == 0)
        preview_.links.push_back({since(start), add_target("#fn-" + std::string(event.text))});
      break;
    }
    case Kind::SoftBreak:
    case Kind::HardBreak: return push_text("\n", std::nullopt);
    case Kind::Rule:
      ensure_newline();
      push_marked("────────────────────", TokenStyle::Comment);
      return ensure_newline();
    case Kind::TaskMark: return push_marked(event.is_checked ? "☑ " : "☐ ", TokenStyle::Keyword);
    default: break;
  }
}

void MarkdownPreviewBuilder::start(const Event& event) {
  switch (event.kind) {
    case Kind::Heading: {
      static constexpr std::string_view markers[] = {"█ ", "▌ ", "▎ ", "◆ ", "◇ ", "· "};
      ensure_newline();
      // The anchor leads to the start of the line, while the heading's text begins behind the
      // marker. Outside a quote, a heading at 100 has its line at 100 and its text at 104, since
      // sign and blank take 4 bytes. Levels must be from 1 to 6.
      const size_t line = size();
      push_marked(markers[event.level - 1], TokenStyle::Heading);
      heading_ = {line, size(), std::string(event.text)};
      break;
    }
    case Kind::Quote:
      ensure_newline();
      ++quotes_;
      break;
    case Kind::CodeBlock: return start_code(event.text);
    case Kind::List: lists_.push_back(event.first_number); break;
    case Kind::Item: return start_item();
    case Kind::Footnote: {
      ensure_newline();
      const std::string label(event.text);
      preview_.anchors.insert_unique("fn-" + label, size());
      push_marked("[" + label + "] ", TokenStyle::Keyword);
      break;
    }
    case Kind::Table:
      ensure_newline();
      // Widths start at 0 and grow with the cells; the end of the text is filled in by
      // `end_table`.
      table_ = {.columns = {event.columns.begin(), event.columns.end()},
                .widths = std::vector<uint32_t>(event.columns.size()),
                .text = since(size())};
      break;
    case Kind::TableHead:
    case Kind::TableRow:
      ensure_newline();
      is_in_head_ = event.kind == Kind::TableHead;
      // This border also keeps `push_quote_bar` from adding a bar to the row, as the line is no
      // longer at its start.
      push_text("│ ", TokenStyle::Comment);
      break;
    // Taken behind the border, so that the cell's span holds only its own text.
    case Kind::TableCell: cell_start_ = size(); break;
    case Kind::Emphasis:
    case Kind::Strong: ++emphases_; break;
    case Kind::Strikethrough: ++strikethroughs_; break;
    case Kind::Link:
    case Kind::Image: return start_link(event);
    default: break;
  }
}

void MarkdownPreviewBuilder::end(Kind kind) {
  switch (kind) {
    case Kind::Heading: return end_heading();
    case Kind::Quote: return end_quote();
    case Kind::CodeBlock: return end_code();
    case Kind::List: lists_.pop_back(); return ensure_newline();
    case Kind::TableCell: return end_cell();
    case Kind::Table: return end_table();
    case Kind::TableHead:
    case Kind::TableRow: is_in_head_ = false; return ensure_newline();
    case Kind::Emphasis:
    case Kind::Strong: --emphases_; break;
    case Kind::Strikethrough: --strikethroughs_; break;
    case Kind::Link:
    case Kind::Image: return end_link();
    // Paragraphs, items and other blocks just end their line; nested ends don't add blank lines.
    default: return ensure_newline();
  }
}

// ---- Headings, quotes and lists ----

void MarkdownPreviewBuilder::end_heading() {
  const Heading heading = *std::exchange(heading_, std::nullopt);
  const std::string_view text = std::string_view(preview_.text).substr(heading.start);
  // A heading without an id of its own is known by its text. `text` looks into the preview's
  // string, so it must be used before the line feed is appended, which may move that string.
  preview_.anchors.insert_unique(heading.id.empty() ? text : heading.id, heading.line);
  ensure_newline();
}

void MarkdownPreviewBuilder::end_quote() {
  ensure_newline();
  // Only the quote that opened the innermost callout closes it. A plain quote inside has a higher
  // count and leaves it open. That is why the count goes down last.
  if (!callouts_.empty() && callouts_.back().quotes == quotes_) {
    preview_.callouts[callouts_.back().index].text.end = static_cast<uint32_t>(size());
    callouts_.pop_back();
  }
  --quotes_;
}

void MarkdownPreviewBuilder::open_callout(PreviewCallout callout, std::string_view marker,
                                          std::string_view title, TokenStyle style) {
  const size_t start = size();
  // Not `push_marked`: the marker takes the place of the quote bar.
  push_text(marker, style);
  push_text(title, style);
  ensure_newline();
  if (!callouts_.empty()) callout.parent = static_cast<uint32_t>(callouts_.back().index);
  // The line feed is included, so the title ends where the next line starts. The end of the text
  // is provisional until `end_quote`.
  callout.text = since(start);
  callout.title_end = callout.text.end;
  // The index is taken before the callout is added, so it is the one it is about to get.
  callouts_.push_back({preview_.callouts.size(), quotes_});
  preview_.callouts.push_back(callout);
}

void MarkdownPreviewBuilder::start_item() {
  ensure_newline();
  if (lists_.size() > 1) {
    // The text holds no blanks for nesting; the columns are noted beside it, two for each list
    // around this one. An item in a third list gets 4.
    preview_.indents.push_back(
        {static_cast<uint32_t>(size()), static_cast<uint32_t>(2 * (lists_.size() - 1))});
  }
  std::optional<uint64_t>& number = lists_.back();
  push_marked(number ? std::to_string(*number) + ". " : "• ", TokenStyle::Keyword);
  if (number) ++*number;
}

// ---- Code ----

void MarkdownPreviewBuilder::start_code(std::string_view info) {
  ensure_newline();
  code_ = {.start = size()};
  // Only the first word names the language: "cpp title=x" gives "cpp". Without one there is no
  // highlighter and the block gets a single style.
  const std::string_view language = info.substr(0, info.find_first_of(" \t"));
  if (!language.empty() && highlighting_.choose)
    code_->highlighter = highlighting_.choose(language, {});
}

void MarkdownPreviewBuilder::end_code() {
  constexpr size_t longest_line = 16 << 10;
  // Some code takes longer than anybody waits for a preview.
  constexpr std::chrono::nanoseconds patience = std::chrono::milliseconds(500);
  const Code code = *std::exchange(code_, std::nullopt);
  if (code.start == size()) return;
  preview_.code.push_back(since(code.start));
  // This view stays valid because the loop adds runs but no text; the line feed is appended only
  // after it.
  const std::string_view text = preview_.text;
  const base::Instant began = base::Instant::clock::now();
  // The patience is shared by all code blocks of the preview, not granted to each.
  bool has_time = code.highlighter && spent_ < patience;
  for (size_t at = code.start; at < text.size();) {
    const size_t feed = std::min(text.find('\n', at), text.size());
    const auto start = static_cast<uint32_t>(at);
    const size_t first_run = preview_.runs.size();
    // The highlighter gets a line without its feed and adds its runs itself. A line that is too
    // long, comes too late or is turned down is styled as `String` below.
    const bool is_coloured = has_time && feed - at <= longest_line &&
                             code.highlighter(text.substr(at, feed - at), start, preview_.runs);
    // In a preview, `Meta` is how links look.
    for (StyleRun& run : std::span(preview_.runs).subspan(first_run)) {
      if (run.style == TokenStyle::Meta) run.style = TokenStyle::Keyword;
    }
    at = std::min(feed + 1, text.size());
    const auto end = static_cast<uint32_t>(at);
    // Looked at after each line, so a single slow line can still go beyond the limit.
    if (has_time) has_time = spent_ + (base::Instant::clock::now() - began) < patience;
    if (is_coloured) continue;
    StyleRuns& runs = preview_.runs;
    // Neighbouring lines without colours share one run, so a huge block costs no more than a small
    // one.
    if (!runs.empty() && runs.back().end == start && runs.back().style == TokenStyle::String) {
      runs.back().end = end;
    } else {
      runs.push_back({start, end, TokenStyle::String});
    }
  }
  if (code.highlighter) spent_ += base::Instant::clock::now() - began;
  ensure_newline();
}

// ---- Tables ----

void MarkdownPreviewBuilder::end_cell() {
  const PreviewSpan cell = since(cell_start_);
  const size_t width = text_columns(std::string_view(preview_.text).substr(cell_start_));
  // Cells are stored row after row, so the remainder gives the column: with 3 columns, the cell
  // with index 4 is in column 1. This needs every row to have as many cells as the table has
  // columns.
  uint32_t& widest = table_->widths[table_->cells.size() % table_->widths.size()];
  widest = std::max(widest, static_cast<uint32_t>(width));
  table_->cells.push_back(cell);
  push_marked(" │ ", TokenStyle::Comment);
}

void MarkdownPreviewBuilder::end_table() {
  PreviewTable table = *std::exchange(table_, std::nullopt);
  table.text.end = static_cast<uint32_t>(size());
  // The first border takes 2 columns, and each cell is followed by 3. Two columns of width 1 make
  // 2 + 4 + 4 = 10, which is "│ a │ b │ ".
  table.width = 2;
  for (uint32_t width : table.widths) table.width += width + 3;
  preview_.tables.push_back(std::move(table));
}

// ---- Links ----

void MarkdownPreviewBuilder::start_link(const Event& event) {
  // An image within a link belongs to the outer link; only the outermost gets a span and a target.
  if (links_++ > 0) return;
  push_quote_bar();
  link_start_ = size();
  if (event.link_type != markdown::LinkType::Reference) {
    link_target_ = add_target(normalize_link_target(event.link_type, event.target));
    return;
  }
  // The key is the address of the definition's target, not its words. A long target that many
  // links name is thus stored once, and finding it costs no reading.
  auto [shared, is_new] = shared_targets_.try_emplace(event.target.data());
  if (is_new) shared->second = add_target(event.target);
  link_target_ = shared->second;
}

void MarkdownPreviewBuilder::end_link() {
  if (--links_ > 0) return;
  // A link without any text would have nothing to click on.
  if (size() == link_start_) push_marked("↗", TokenStyle::Meta);
  preview_.links.push_back({since(link_start_), link_target_});
}

}  // namespace corvel
