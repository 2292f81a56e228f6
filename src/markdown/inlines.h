// What stands within a line of text or a paragraph: emphasis, links, code.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "markdown/definitions.h"
#include "markdown/parse.h"

namespace markdown {

/// A text that was put together from lines of the source.
struct LineText {
  std::string text;

  void clear();
  void add(std::string_view piece, size_t offset);
  /// Where a place of the text stands in the source.
  size_t offset_of(size_t place) const;

 private:
  /// From this place of the text on, and up to the next shift, places differ from those of the
  /// source by the same amount.
  struct Shift {
    uint32_t place;
    uint32_t offset;
  };
  std::vector<Shift> shifts_;
};

/// Keeps its buffers from text to text.
class InlineReader {
 public:
  /// Without a sink there is nothing to read.
  InlineReader(const Definitions& definitions, const EventSink* sink)
      : definitions_(definitions), sink_(sink) {}

  void read(const LineText& text, size_t start = 0);

 private:
  /// Something that isn't plain text. They may be found in any order.
  struct Mark {
    enum class Type : uint8_t {
      /// Isn't shown: a backslash.
      Nothing,
      Characters,
      Code,
      Math,
      DisplayMath,
      Html,
      Autolink,
      Email,
      WikiLink,
      WikiImage,
      Footnote,
      HardBreak,
      LinkStart,
      LinkEnd,
      ImageStart,
      ImageEnd,
      EmphasisStart,
      EmphasisEnd,
      StrongStart,
      StrongEnd,
      StrikethroughStart,
      StrikethroughEnd,
    };
    uint32_t start = 0;
    uint32_t length = 0;
    Type type = Type::Nothing;
    /// The place in `characters_` of `Characters`, and in `links_` of `LinkStart`.
    uint32_t index = 0;
  };
  /// Stars, underscores or tildes that may emphasise something.
  struct Delimiters {
    uint32_t start = 0;
    uint32_t count = 0;
    /// What `count` was before some were used.
    uint32_t whole = 0;
    char sign = 0;
    bool opens = false;
    bool closes = false;
  };
  struct Bracket {
    uint32_t start = 0;
    bool is_image = false;
    /// Another one follows before it is closed.
    bool has_inner = false;
    /// How many delimiters stand before it.
    size_t delimiters = 0;
  };
  struct Link {
    LinkType type = LinkType::Inline;
    std::string target = {};
    /// A target from the definitions, in place of `target`.
    const std::string* shared = nullptr;
  };
  /// Signs that close what the same ones open.
  struct Closer {
    uint32_t length;
    uint32_t start;
    friend auto operator<=>(const Closer&, const Closer&) = default;
  };

  // ---- Finding ----

  // Each reads the mark at a place, and returns where to go on.
  size_t read_mark(size_t at);
  size_t read_backslash(size_t at);
  size_t read_code(size_t at);
  size_t read_math(size_t at);
  size_t read_angle(size_t at);
  size_t read_delimiters(size_t at);
  size_t open_bracket(size_t at);
  size_t close_bracket(size_t at);
  size_t read_text_in_brackets(size_t at);

  size_t add(Mark::Type type, size_t start, size_t end, size_t index = 0);
  size_t count_signs(size_t at) const;
  static const Closer* find_closer(const std::vector<Closer>& closers, size_t length, size_t from);
  void list_backticks();
  void list_dollars();
  std::optional<size_t> scan_html(size_t at);
  std::optional<size_t> read_link(const Bracket& opener, size_t at, Link& link);
  void match_delimiters(size_t first);

  // ---- Telling ----

  void tell();
  void tell_text(size_t start, size_t end);
  void add_text(std::string_view text, size_t start);
  void flush_text();
  void tell(Event event, size_t place);
  void tell_mark(const Mark& mark);
  void tell_wiki_link(const Mark& mark);

  const Definitions& definitions_;
  const EventSink* const sink_;
  const LineText* lines_ = nullptr;
  std::string_view text_;

  std::vector<Mark> marks_;
  std::vector<Delimiters> delimiters_;
  std::vector<Bracket> brackets_;
  /// None of the brackets before this one opens a link any more.
  size_t closed_brackets_ = 0;
  std::vector<Link> links_;
  std::vector<std::string> characters_;
  // Where code and mathematics can end. Listed once the first backtick or dollar is found.
  std::vector<Closer> backticks_, dollars_;
  bool has_backticks_ = false, has_dollars_ = false;
  /// There are no more "-->", "?>", ">" and "]]>".
  bool is_gone_[4] = {};

  /// Text that wasn't told yet: it may go on.
  std::string_view pending_;
  size_t pending_start_ = 0;
  std::string joined_;
  std::string scratch_;
};

}  // namespace markdown
