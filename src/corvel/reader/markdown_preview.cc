/*
 * Builds the preview of a Markdown text in one pass and finds the callouts around a place in it.
 * The parser hands its events to `Writer`, which drops those inside folded callouts, notes where
 * lines of the source appear, and passes the rest on to the builder that writes the text. After a
 * quote that is a callout has been started there, `Writer` adds the title. The result is null if
 * the builder ran out of room or memory ran out.
 */
#include "corvel/reader/markdown_preview.h"

#include <algorithm>
#include <new>
#include <utility>

#include "base/unicode/letter_case.h"
#include "corvel/reader/preview_builder.h"

namespace corvel {

using markdown::Callout;
using markdown::Edge;
using markdown::Event;
using markdown::Kind;

// Callouts are stored in the order in which they begin, so the last one that begins at or before
// the place is either around it or has ancestors that are. With one at 0–50 and another within it
// at 10–20, place 30 leads to the inner one, which has ended, and then to its parent, which is
// kept. Climbing goes outwards, hence the reversal.
std::vector<const PreviewCallout*> MarkdownPreview::callouts_at(size_t place) const {
  auto after = std::ranges::upper_bound(
      callouts, place, {}, [](const PreviewCallout& callout) { return callout.text.start; });
  std::vector<const PreviewCallout*> around;
  if (after == callouts.begin()) return around;
  for (const PreviewCallout* callout = &after[-1];; callout = &callouts[*callout->parent]) {
    if (callout->text.end > place) around.push_back(callout);
    if (!callout->parent) break;
  }
  std::ranges::reverse(around);
  return around;
}

// Expects the type in lower case, as `add_callout` passes it. A type that isn't listed, "note"
// among them, gets `Note`.
static CalloutAccent accent_of(std::string_view type) {
  using enum CalloutAccent;
  static constexpr std::pair<std::string_view, CalloutAccent> accents[] = {
      {"tip", Tip},           {"hint", Tip},        {"tldr", Tip},          {"summary", Tip},
      {"abstract", Tip},      {"important", Tip},   {"faq", Question},      {"help", Question},
      {"question", Question}, {"bug", Problem},     {"fail", Problem},      {"failure", Problem},
      {"missing", Problem},   {"danger", Problem},  {"error", Problem},     {"done", Success},
      {"check", Success},     {"success", Success}, {"cite", Quote},        {"quote", Quote},
      {"warning", Warning},   {"caution", Warning}, {"attention", Warning}, {"example", Example}};
  auto found = std::ranges::find(accents, type, &std::pair<std::string_view, CalloutAccent>::first);
  return found == std::end(accents) ? Note : found->second;
}

static TokenStyle title_style(std::string_view type) {
  for (std::string_view good : {"tip", "done", "success"})
    if (type == good) return TokenStyle::String;
  for (std::string_view bad : {"bug", "error", "danger", "warning", "caution"})
    if (type == bad) return TokenStyle::Number;
  return TokenStyle::Heading;
}

namespace {

/// Goes through the text once, and leaves out what is folded.
class Writer {
 public:
  // Folds and highlighting are kept by reference and must outlive the writer.
  Writer(std::string_view source, const Folds& folds, const Highlighting& highlighting)
      : source_(source), folds_(folds), builder_(highlighting) {}

  void add(const Event& event) {
    if (folded_quotes_ > 0) {
      // Counts quotes, callouts or not, to find the end of the folded one. That end brings the
      // count to 0 and so falls through to the builder, which has seen the start and must close
      // it. What is dropped in between is balanced, so the builder's own counts stay right.
      if (event.kind == Kind::Quote) folded_quotes_ += event.edge == Edge::Start ? 1 : -1;
      if (folded_quotes_ > 0) return;
    }
    // Noted before the builder writes, so that the origin is where the event's text begins to
    // appear.
    if (event.edge != Edge::End) note_origin(event.offset);
    builder_.push_event(event);
    // The builder must have counted the quote by now, because `open_callout` remembers its depth.
    if (event.callout) add_callout(event);
  }

  // To be called once, as it moves the results out.
  std::shared_ptr<const MarkdownPreview> finish() {
    if (builder_.has_overflown()) return nullptr;
    auto preview = std::make_shared<MarkdownPreview>(builder_.take());
    preview->origins = std::move(origins_);
    return preview;
  }

 private:
  void note_origin(size_t offset) {
    // Only the first event of each source line makes an origin. In "a b\nc" the event at 0 sets
    // the line's end to 3, one at 2 is skipped and one at 4 is noted. Both offsets therefore never
    // go down, which the binary searches over origins rely on.
    if (!origins_.empty() && offset <= line_end_) return;
    line_end_ = std::min(source_.find('\n', offset), source_.size());
    origins_.push_back({static_cast<uint32_t>(builder_.size()), static_cast<uint32_t>(offset)});
  }

  void add_callout(const Event& event) {
    const Callout& callout = *event.callout;
    const std::string type = base::to_lower(callout.type);
    const bool can_fold = callout.fold != Callout::Fold::None;
    // `folds_` holds the callouts that were toggled, not those that are closed. One that the
    // source opens is collapsed if it is in there; one that the source collapses is then open.
    const bool is_collapsed =
        can_fold && (callout.fold == Callout::Fold::Collapsed) != folds_.contains(event.offset);
    builder_.open_callout({.accent = accent_of(type),
                           .names_type = callout.title.empty(),
                           .can_fold = can_fold,
                           .source = static_cast<uint32_t>(event.offset)},
                          !can_fold      ? "│ "
                          : is_collapsed ? "▸ "
                                         : "▾ ",
                          callout.title.empty() ? callout.type : callout.title, title_style(type));
    // Set after the title is written, which stays visible. The 1 is the callout's own quote.
    if (is_collapsed) folded_quotes_ = 1;
  }

  const std::string_view source_;
  const Folds& folds_;
  MarkdownPreviewBuilder builder_;
  /// How many quotes are open within a callout that is folded, itself among them.
  int folded_quotes_ = 0;
  std::vector<MarkdownPreview::Origin> origins_;
  size_t line_end_ = 0;
};

}  // namespace

std::shared_ptr<const MarkdownPreview> build_markdown_preview(std::string_view source,
                                                              const Folds& folds,
                                                              const Highlighting& highlighting) {
  // Callers get null for lack of memory just as for lack of room, and the half-built preview is
  // freed on the way out.
  try {
    Writer writer(source, folds, highlighting);
    markdown::parse(source, [&](const Event& event) { writer.add(event); });
    return writer.finish();
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

}  // namespace corvel
