// Reads a Markdown text, and tells what it consists of in the order in which it is written:
//
//   markdown::parse("# Hello *you*", [](const markdown::Event& event) { ... });
//
//   start Heading 1, Text "Hello ", start Emphasis, Text "you", end Emphasis, end Heading
//
// It follows CommonMark, with tables, footnotes, strikethrough, task lists, heading ids
// (# Title {#id}), mathematics ($x$, $$x$$), wiki links ([[page|text]]) and callouts.
//
// Whatever the text is, the time grows with its length only. The text itself is never copied as a
// whole.
#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string_view>

namespace markdown {

/// Quotes, list items and footnotes within each other; what would be deeper is text.
inline constexpr size_t deepest_nesting = 100;

enum class Kind : uint8_t {
  // These start and end, with others between.
  Paragraph,
  Heading,
  Quote,
  CodeBlock,
  HtmlBlock,
  List,
  Item,
  Footnote,
  Table,
  TableHead,
  TableRow,
  TableCell,
  Emphasis,
  Strong,
  Strikethrough,
  Link,
  Image,
  // These stand alone.
  Text,
  Code,
  Math,
  DisplayMath,
  Html,
  FootnoteReference,
  SoftBreak,
  HardBreak,
  Rule,
  TaskMark,
};

enum class Edge : uint8_t { None, Start, End };
enum class Align : uint8_t { None, Left, Center, Right };

enum class LinkType : uint8_t {
  Inline,
  /// Names a target that is defined elsewhere.
  Reference,
  Autolink,
  Email,
  Wiki,
};

/// "> [!warning]- Careful": a quote that is set apart, under a title.
struct Callout {
  enum class Fold : uint8_t { None, Expanded, Collapsed };
  std::string_view type;
  Fold fold = Fold::None;
  /// May be empty.
  std::string_view title;
};

/// Texts last until the next event.
struct Event {
  Kind kind = Kind::Text;
  Edge edge = Edge::None;
  /// Where that begins in the source. Not set for the end of something.
  size_t offset = 0;
  /// The text to be read. A footnote has its label here, a code block the language and what else
  /// stands behind the fence, a heading the id that it was given.
  std::string_view text;

  /// The level of a heading, 1 to 6.
  uint8_t level = 0;
  /// The first number of a list that counts.
  std::optional<uint64_t> first_number;
  /// How the columns of a table are aligned.
  std::span<const Align> columns;
  /// The task is done.
  bool is_checked = false;
  std::optional<Callout> callout;

  // Of links and images. The target of a reference stays where it is until the end, for all that
  // name it.
  LinkType link_type = LinkType::Inline;
  std::string_view target;
};

using EventSink = std::function<void(const Event&)>;

/// The text is valid UTF-8 of less than 4 GiB.
void parse(std::string_view text, const EventSink& sink);

}  // namespace markdown
