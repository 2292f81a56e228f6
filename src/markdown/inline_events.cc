// Tells what was found in a text, in its order.
#include <algorithm>
#include <utility>

#include "markdown/inlines.h"
#include "markdown/scan.h"

namespace markdown {

// Walks the marks in order and tells the text in the gaps between them, so they must be sorted by
// start and not overlap. The mark that `read` puts first covers what stands before its start; `at`
// moves past that, and none of it is told.
void InlineReader::tell() {
  pending_ = {};
  size_t at = 0;
  for (const Mark& mark : marks_) {
    tell_text(at, mark.start);
    tell_mark(mark);
    at = mark.start + mark.length;
  }
  tell_text(at, text_.size());
  flush_text();
}

/// Plain text, in lines.
void InlineReader::tell_text(size_t start, size_t end) {
  while (start < end) {
    // Without a line feed `find` yields npos, which `min` cuts down to the end of the piece.
    const size_t feed = start + std::min(text_.substr(start, end - start).find('\n'), end - start);
    size_t last = feed;
    if (feed < end) {
      while (last > start && is_blank(text_[last - 1])) --last;
    }
    if (last > start) add_text(text_.substr(start, last - start), start);
    if (feed == end) return;
    // Two spaces right before the feed make the break hard; a single one, or a tab in the last
    // place, leaves it soft. Blanks at the end of a piece without a feed are kept, as a mark may
    // follow on the same line.
    const bool is_hard = text_.substr(last, feed - last).ends_with("  ");
    tell({.kind = is_hard ? Kind::HardBreak : Kind::SoftBreak}, feed);
    start = feed + 1;
  }
}

/// Signs that mean nothing don't cut a text in two.
void InlineReader::add_text(std::string_view text, size_t start) {
  // The first piece is kept as a view, so text that isn't cut by signs is told without a copy.
  if (pending_.empty()) {
    pending_ = text;
    pending_start_ = start;
    return;
  }
  // Once there were two pieces, `pending_` looks into `joined_`, and only the new one is added.
  // Adding may move the string, so the view is taken anew.
  if (pending_.data() != joined_.data()) joined_ = pending_;
  joined_ += text;
  pending_ = joined_;
}

void InlineReader::flush_text() {
  if (pending_.empty()) return;
  // The view may look into `joined_`, which later text overwrites, so a sink that keeps the text
  // must copy it.
  const std::string_view text = std::exchange(pending_, {});
  (*sink_)({.kind = Kind::Text, .offset = lines_->offset_of(pending_start_), .text = text});
}

// Waiting text goes out first, or it would come behind the event that follows it. An end gets no
// offset here.
void InlineReader::tell(Event event, size_t place) {
  flush_text();
  if (event.edge != Edge::End) event.offset = lines_->offset_of(place);
  (*sink_)(event);
}

// The text must have at least `2 * count` characters, or the length would wrap around.
static std::string_view without_ends(std::string_view text, size_t count) {
  return text.substr(count, text.size() - 2 * count);
}

void InlineReader::tell_wiki_link(const Mark& mark) {
  const bool is_image = mark.type == Mark::Type::WikiImage;
  std::string_view text = text_.substr(mark.start, mark.length);
  text = without_ends(text.substr(is_image ? 1 : 0), 2);
  const size_t bar = text.find('|');
  const Kind kind = is_image ? Kind::Image : Kind::Link;
  tell({.kind = kind,
        .edge = Edge::Start,
        .link_type = LinkType::Wiki,
        .target = text.substr(0, bar)},
       mark.start);
  // "[[a|b]]" has the target "a" and the text "b"; "[[a]]" has "a" for both, and "[[a|]]" has no
  // text.
  text = bar == text.npos ? text : text.substr(bar + 1);
  if (!text.empty()) tell({.kind = Kind::Text, .text = text}, mark.start);
  tell({.kind = kind, .edge = Edge::End}, mark.start);
}

void InlineReader::tell_mark(const Mark& mark) {
  using enum Mark::Type;
  const std::string_view text = text_.substr(mark.start, mark.length);
  auto tell_edge = [&](Kind kind, Edge edge) { tell({.kind = kind, .edge = edge}, mark.start); };
  switch (mark.type) {
    case Nothing: break;
    // Joins the text around it: "a&#66;c" is told as one text, "aBc".
    case Characters: add_text(characters_[mark.index], mark.start); break;
    case Code: {
      // The opening run is as long as the closing one: "``a`b``" has two signs on each side, which
      // leaves "a`b". The code is copied because its line feeds turn into spaces.
      const size_t signs = text.find_first_not_of('`');
      scratch_ = without_ends(text, signs);
      std::ranges::replace(scratch_, '\n', ' ');
      std::string_view code = scratch_;
      // A blank on both sides only keeps the backticks of the code from those around it.
      if (code.starts_with(' ') && code.ends_with(' ') && code.find_first_not_of(' ') != code.npos)
        code = without_ends(code, 1);
      tell({.kind = Kind::Code, .text = code}, mark.start);
      break;
    }
    case Math: tell({.kind = Kind::Math, .text = without_ends(text, 1)}, mark.start); break;
    case DisplayMath: {
      std::string_view formula = without_ends(text, 2);
      // If the formula is all blanks, `first` is its size: the loop then takes nothing, and an
      // empty formula is told.
      const size_t first = skip_blanks_and_feeds(formula, 0);
      while (formula.size() > first && is_blank_or_feed(formula.back())) formula.remove_suffix(1);
      tell({.kind = Kind::DisplayMath, .text = formula.substr(first)}, mark.start);
      break;
    }
    case Html: tell({.kind = Kind::Html, .text = text}, mark.start); break;
    case Autolink:
    case Email: {
      // The address is told as written, for mail too; `link_type` shows the difference. The text
      // begins behind the "<", hence the 1 added to its place.
      const std::string_view target = without_ends(text, 1);
      const LinkType type = mark.type == Email ? LinkType::Email : LinkType::Autolink;
      tell({.kind = Kind::Link, .edge = Edge::Start, .link_type = type, .target = target},
           mark.start);
      tell({.kind = Kind::Text, .text = target}, mark.start + 1);
      tell_edge(Kind::Link, Edge::End);
      break;
    }
    case WikiLink:
    case WikiImage: tell_wiki_link(mark); break;
    case Footnote:
      // "[^a]" loses its brackets, and then the "^".
      tell({.kind = Kind::FootnoteReference, .text = without_ends(text, 1).substr(1)}, mark.start);
      break;
    case HardBreak: tell({.kind = Kind::HardBreak}, mark.start); break;
    case LinkStart:
    case ImageStart: {
      // A reference link looks at the target kept in the definitions, while an inline one has its
      // own in `links_`.
      const Link& link = links_[mark.index];
      tell({.kind = mark.type == LinkStart ? Kind::Link : Kind::Image,
            .edge = Edge::Start,
            .link_type = link.type,
            .target = link.shared ? *link.shared : link.target},
           mark.start);
      break;
    }
    case LinkEnd: tell_edge(Kind::Link, Edge::End); break;
    case ImageEnd: tell_edge(Kind::Image, Edge::End); break;
    case EmphasisStart: tell_edge(Kind::Emphasis, Edge::Start); break;
    case EmphasisEnd: tell_edge(Kind::Emphasis, Edge::End); break;
    case StrongStart: tell_edge(Kind::Strong, Edge::Start); break;
    case StrongEnd: tell_edge(Kind::Strong, Edge::End); break;
    case StrikethroughStart: tell_edge(Kind::Strikethrough, Edge::Start); break;
    case StrikethroughEnd: tell_edge(Kind::Strikethrough, Edge::End); break;
  }
}

}  // namespace markdown
