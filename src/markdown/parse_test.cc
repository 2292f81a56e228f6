/*
 * Gives short texts to parse() and checks the events that come back. Two tables of cases go
 * through outline(), which writes the events into one string: first for CommonMark, then for what
 * goes beyond it. The other tests listen to the events themselves, to hold offsets against the
 * source and to count how deep quotes and items nest. A case that fails prints its name, and those
 * after it still run.
 */
#include "markdown/parse.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace markdown {
namespace {

/// "p(Hello em(you))", without the paragraphs.
std::string outline(std::string_view text) {
  // Indexed by Kind, so the order must be that of the enum. The empty name of Paragraph is never
  // looked up; that of Text is, and leaves just the text to be shown.
  static constexpr const char* names[] = {
      "",     "h",   "quote", "code", "html",   "list", "item", "note", "table",
      "head", "row", "cell",  "em",   "strong", "del",  "a",    "img",  "",
      "`",    "$",   "$$",    "<>",   "^",      "/",    "//",   "---",  "task"};
  std::string shown;
  parse(text, [&](const Event& event) {
    if (event.kind == Kind::Paragraph) return;
    if (event.edge == Edge::End) {
      shown += ')';
      return;
    }
    shown += names[static_cast<size_t>(event.kind)];
    if (event.level > 0) shown += std::to_string(event.level);
    if (event.first_number) shown += std::to_string(*event.first_number);
    if (event.is_checked) shown += '!';
    for (Align align : event.columns) shown += "_<^>"[static_cast<size_t>(align)];
    if (event.callout) {
      shown += fmt::format("[{}{}{}]", event.callout->type,
                           "|+-"[static_cast<size_t>(event.callout->fold)], event.callout->title);
    }
    // The letter is picked by the value of LinkType: "ar:c d(x)" is a link by reference to "c d",
    // around the text "x".
    if (event.kind == Kind::Link || event.kind == Kind::Image)
      shown += fmt::format("{}:{}", "iraew"[static_cast<size_t>(event.link_type)], event.target);
    if (event.edge == Edge::Start) {
      shown += event.text.empty() ? "(" : fmt::format("{{{}}}(", event.text);
    } else if (event.kind == Kind::Text) {
      shown += event.text;
    } else if (!event.text.empty()) {
      shown += fmt::format("{{{}}}", event.text);
    }
  });
  return shown;
}

TEST(Markdown, IsReadAsCommonMarkHasIt) {
  struct Case {
    const char* name;
    std::string text;
    std::string outline;
  };
  // In "targets may follow", both links come before the definitions. "[A  b]" finds "[a b]"
  // although case and blanks differ, and the target is "c d", not "f": the first definition of a
  // label counts.
  const Case cases[] = {
      {"emphasis within emphasis", "***a** b* _c_d_ **e*", "em(strong(a) b) em(c_d) *em(e)"},
      {"a link ends what is emphasised in it", "*[a*](b) [c [d](e)](f)",
       "*ai:b(a*) [c ai:e(d)](f)"},
      {"targets may follow", "[A  b] [x][a B]\n\n[a b]: <c d> 'e'\n[a b]: f\n",
       "ar:c d(A  b) ar:c d(x)"},
      {"code before all else", "*a `b* `` c` \\*d\\* &amp;&#1078;", "*a `{b* `` c} *d* &ж"},
      {"breaks", "a  \nb\\\nc\n d", "a//b//c/d"},
      {"headings", "# a #\nb\n===\n## c", "h1(a)h1(b)h2(c)"},
      {"lists", "3) a\n   - b\n\n     c\n* d\n+ [x] e",
       "list3(item(alist(item(bc))))list(item(d))list(item(task!e))"},
      {"tabs", "- a\n\n\t\tb", "list(item(acode(  b\n)))"},
      {"a line may leave out the signs of its quote", "> a\nb\n\nc", "quote(a/b)c"},
      {"code", "```c d\n a\n\n```\n\n    b\n\n     c\n\nd", "code{c d}( a\n\n)code(b\n\n c\n)d"},
      {"HTML", "<div>\n*a*\n\n<b>c</b> <!-- d -->",
       "html(<>{<div>\n}<>{*a*\n})<>{<b>}c<>{</b>} <>{<!-- d -->}"},
      {"addresses", "<https://a.b> <c@d.e> <f>",
       "aa:https://a.b(https://a.b) ae:c@d.e(c@d.e) <>{<f>}"},
  };
  for (const Case& test : cases) EXPECT_EQ(outline(test.text), test.outline) << test.name;
}

TEST(Markdown, HasMoreThanCommonMark) {
  struct Case {
    const char* name;
    std::string text;
    std::string outline;
  };
  // The row "|e" has one cell for two columns, and is filled up with an empty one. "[^2]" has no
  // footnote to name, so it stays text.
  const Case cases[] = {
      {"tables", "a\n|b|`c\\|d`|\n|:-:|--:|\n|e\nf|g|h\n\ni",
       "atable^>(head(cell(b)cell(`{c|d}))row(cell(e)cell())row(cell(f)cell(g)))i"},
      {"no table without as many columns", "|a|b|\n|-|", "|a|b|/|-|"},
      {"strikethrough", "~~a~~ ~b~ ~~c~ ~~~d~~~", "del(a) del(b) ~~c~ ~~~d~~~"},
      {"footnotes stay in place", "a[^1][^2]\n\n[^1]: b\n\n    c\n\nd", "a^{1}[^2]note{1}(bc)d"},
      {"ids of headings", "# a {#b .c}\n# {d}\ne {#f}\n---", "h1{b}(a)h1({d})h2{f}(e)"},
      {"formulas, but no money", "$a_b$ $$\nc\n$$ \\$d$ $5 or $6, $e $",
       "${a_b} $${c} $d$ $5 or $6, $e $"},
      {"wiki links", "[[a]] [[b#c|d *e*]] ![[f.png]] [[]] [[g]",
       "aw:a(a) aw:b#c(d *e*) imgw:f.png(f.png) [[]] [[g]"},
      {"tasks", "- [ ] a\n- b [x] c\n\n[x] d", "list(item(taska)item(b [x] c))[x] d"},
      {"callouts", "> [!Tip]- A *b*\n> c\n>> [!x]+\n\n> [!y z]\n\n> [! y]",
       "quote[Tip-A *b*](cquote[x+]())quote([!y z])quote([! y])"},
  };
  for (const Case& test : cases) EXPECT_EQ(outline(test.text), test.outline) << test.name;
}

TEST(Markdown, KnowsWhereEachPieceBegins) {
  const std::string text = "# a\r\n\r\n> b *c*\n>   d\n\n- e\n\n      f\n\n|g|\n|-|\n|h|";
  std::string found;
  parse(text, [&](const Event& event) {
    if (event.kind == Kind::Text) {
      // Text of code ends with a line feed, even where the source has none at its end. It is left
      // out on both sides: "f\n" has two signs, less one, and is compared as "f".
      EXPECT_EQ(text.substr(event.offset, event.text.size() - event.text.ends_with('\n')),
                event.text.substr(0, event.text.find('\n')));
      found += event.text[0];
    }
  });
  // Shows that each letter was told once and in order; without any events, the checks above would
  // pass unseen.
  EXPECT_EQ(found, "abcdefgh");
}

TEST(Markdown, NestsOnlySoDeep) {
  std::string quotes(300, '>'), lists;
  for (int i = 0; i < 300; ++i) lists += "- ";
  for (const std::string& text : {quotes + "a", lists + "a"}) {
    size_t depth = 0, deepest = 0;
    parse(text, [&](const Event& event) {
      // Lists aren't counted: each item stands in one, and every level would count twice.
      if (event.kind != Kind::Quote && event.kind != Kind::Item) return;
      // The -1 becomes the largest size_t, and adding it wraps around to one less.
      depth += event.edge == Edge::Start ? 1 : -1;
      deepest = std::max(deepest, depth);
    });
    // Has to be met exactly: nesting that stops too early fails as well.
    EXPECT_EQ(deepest, deepest_nesting);
  }
}

}  // namespace
}  // namespace markdown
