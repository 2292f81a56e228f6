// Markdown texts as people read them: what is shown of them, what leads where, and how it is set.
#include <gtest/gtest.h>

#include "corvel/reader/preview_builder.h"
#include "corvel/reader/preview_document.h"
#include "corvel/reader/reader.h"

namespace corvel {
namespace {

// Gives the text of the preview alone, without colours. Folds are given as offsets in the source.
std::string shown(std::string_view source, const Folds& folds = {}) {
  return build_markdown_preview(source, folds, {})->text;
}

std::shared_ptr<const Document> open(std::string source, const DocumentLayout& layout = {}) {
  // The size is read first because the source is moved away in the next statement.
  const uint64_t size = source.size();
  auto file = std::make_shared<FileText>(
      LoadedFile{"/w/notes.md", std::move(source), size, false, FileClass::Markdown});
  return make_document(std::move(file), ViewMode::Preview, layout);
}

// These cases compare only the text. The depth of a list isn't in it, as indents belong to the
// form of a row.
TEST(Previews, ShowSignsInPlaceOfMarks) {
  struct Case {
    const char* name;
    std::string source;
    std::string shown;
  };
  // Both kinds of headings share their signs: "## Two" and "Three" above a line of hyphens get the
  // same one. A line break within a paragraph is kept with or without two spaces before it, while
  // empty lines between blocks go. A table row with too few cells is filled up with empty ones.
  const Case cases[] = {
      {"headings", "# One\n## Two #\nThree\n---\n#### Four", "█ One\n▌ Two\n▌ Three\n◆ Four\n"},
      {"paragraphs and their lines", "a\nb  \nc\n\n*d* **e** ~~f~~ `g`", "a\nb\nc\nd e f g\n"},
      {"lists in lists", "7. a\n8. b\n   - c\n     + [x] d\n     + [ ] e",
       "7. a\n8. b\n• c\n• ☑ d\n• ☐ e\n"},
      {"quotes have one bar, however deep", "> a\n> b\n>> c\n\n> ```\n> x\n> ```",
       "│ a\n│ b\n│ c\nx\n"},
      {"code and HTML stay as they are", "```cc\n*a*\n\n```\n<b>\n*c*\n</b>\n\n    d",
       "*a*\n\n<b>\n*c*\n</b>\nd\n"},
      {"links without a text still can be clicked", "[](a) [b](c) ![d](e) [[f|g]]", "↗ b d g\n"},
      {"footnotes stay where they are", "a[^1]\n\n[^1]: b\n\nc", "a[1]\n[1] b\nc\n"},
      {"formulas", "$x$ and $$\ny\n$$, not $5 or $6", "x and y, not $5 or $6\n"},
      {"a rule", "a\n\n***\nb", "a\n────────────────────\nb\n"},
      {"a table", "|a|b|\n|-|-|\n|1|", "│ a │ b │ \n│ 1 │  │ \n"},
  };
  for (const Case& test : cases) EXPECT_EQ(shown(test.source), test.shown) << test.name;
}

TEST(Previews, CalloutsAreFoldedByTheReader) {
  // Only a callout with a sign behind its type can be folded, and '-' has it start closed. "[!x]"
  // isn't first in its quote and "[! y]" has a space, so both stay plain text.
  const std::string source =
      "> [!WARNING] Careful\n> a\n\n> [!tip]- Hidden\n> b\n>> c\n> [!x]\n\nd\n\n> [! y] e\n";
  EXPECT_EQ(shown(source), "│ Careful\n│ a\n▸ Hidden\nd\n│ [! y] e\n");
  const size_t fold = source.find("> [!tip]");
  // Naming the offset of the closed callout opens it, with the nested quote and all else that
  // belongs to it.
  EXPECT_EQ(shown(source, {fold}), "│ Careful\n│ a\n▾ Hidden\n│ b\n│ c\n│ [!x]\nd\n│ [! y] e\n");
  // A callout without a title shows its type instead. The inner one is closed by itself, so "x" is
  // hidden but "y", which belongs to the outer one, is not.
  EXPECT_EQ(shown("> [!Note]+\n> > [!bug]- in\n> > x\n>\n> y"), "▾ Note\n▸ in\n│ y\n");

  auto document = open(source);
  // The rows are "Careful", "a", "Hidden" and "d". Only the third can be folded, and what
  // identifies it is its offset in the source, not in the preview.
  EXPECT_EQ(document->fold_at(document->row(0).text.start), std::nullopt);
  EXPECT_EQ(document->fold_at(document->row(2).text.start), fold);
  EXPECT_EQ(document->fold_at(document->row(3).text.start), std::nullopt);
  EXPECT_EQ(document->next_fold(0), fold);
  EXPECT_EQ(document->next_fold(document->row(3).text.start), std::nullopt);
  // The title and the body are rows of the same callout, but "Careful" is a title of its own, so
  // the form doesn't say that it names the type.
  const RowForm title = document->form(0), body = document->form(1);
  EXPECT_EQ(title.callouts, std::vector{CalloutAccent::Warning});
  EXPECT_TRUE(title.is_title && !title.names_type && !body.is_title);
  EXPECT_TRUE(document->form(3).callouts.empty());
}

/// "Meta(text)" for each stretch that isn't plain.
std::string styled(std::string_view source, const Highlighting& highlighting = {}) {
  // The number of a style is the index here, so the order must be that of the styles, and a style
  // that previews begin to use needs a name in this list.
  static constexpr const char* names[] = {"Keyword", "String", "Comment", "Number",
                                          "Heading", "Strong", "Link"};
  auto preview = build_markdown_preview(source, {}, highlighting);
  std::string styles;
  for (const StyleRun& run : preview->runs) {
    styles += names[static_cast<size_t>(run.style)];
    styles += "(" + preview->text.substr(run.start, run.end - run.start) + ")";
  }
  return styles;
}

TEST(Previews, HaveColours) {
  // Emphasis doesn't split the run of a heading, and plain text such as "c" has no run at all.
  EXPECT_EQ(styled("## a *b*\nc **d** `e` ~~f~~ <g>"),
            "Heading(▌ a b)Strong(d)String(e)Comment(f)Comment(<g>)");
  // The text of a quote has a style of its own, which gives way to stronger ones inside it. The
  // runs therefore follow each other without overlapping.
  EXPECT_EQ(styled("> a *b* [`c`](d)"), "Comment(│ a )Strong(b)Comment( )Link(c)");
  // Borders are coloured apart from the cells. The cell of the header is strong, while "b" in the
  // body is plain and so isn't listed.
  EXPECT_EQ(styled("|a|\n|-|\n|b|"), "Comment(│ )Strong(a)Comment( │ )Comment(│ )Comment( │ )");
  EXPECT_EQ(styled("> [!bug] a"), "Number(│ a)");

  // A fence names its language; some lines are too much for any highlighter.
  Highlighting highlighting{.choose = [](std::string_view name, std::string_view) {
    // An empty highlighter means that the language is unknown. The code block then gets the style
    // of a string, as "e" does below.
    if (name != "cc") return LineHighlighter();
    return LineHighlighter([](std::string_view line, uint32_t start, StyleRuns& runs) {
      // A line that is refused falls back to the style of a string, with its line break, and the
      // next line is highlighted again.
      if (line == "odd") return false;
      // What a language calls meta isn't to look like a link.
      runs.push_back({start, start + 1, line == "ab" ? TokenStyle::Keyword : TokenStyle::Meta});
      return true;
    });
  }};
  // Only the first word behind the fence is the language, so "cc x" finds "cc". The "c" of "cd"
  // was given as meta and comes out as a keyword.
  EXPECT_EQ(styled("```cc x\nab\nodd\ncd\n```\n~~~d\ne\n~~~", highlighting),
            "Keyword(a)String(odd\n)Keyword(c)String(e\n)");
}

/// "text>target" for each link.
std::string links_of(std::string_view source) {
  // The two ranges of a link point into different strings: the shown text, and the targets, which
  // are stored together.
  auto preview = build_markdown_preview(source, {}, {});
  std::string links;
  for (const PreviewLink& link : preview->links) {
    links += preview->text.substr(link.text.start, link.text.end - link.text.start) + ">" +
             preview->targets.substr(link.target.start, link.target.end - link.target.start) + " ";
  }
  return links;
}

TEST(Previews, LinksLeadSomewhere) {
  EXPECT_EQ(links_of("[a](b#c) ![d](e) [](f) [g][h] [[i]]\n\n[h]: j"), "a>b#c d>e ↗>f g>j i>i.md ");
  // Only names of pages get an ending: "a.txt" has one, "a:b" has a colon, "a/" has no name after
  // the slash and "#c" has no path.
  EXPECT_EQ(links_of("[[a/b#c]] [[a.txt]] [[a:b]] [[a/]] [[#c|d]] <e@f.g>"),
            "a/b#c>a/b.md#c a.txt>a.txt a:b>a:b a/>a/ d>#c e@f.g>mailto:e@f.g ");
  EXPECT_EQ(links_of("a[^1]\n\n[^1]: b"), "[1]>#fn-1 ");
  EXPECT_EQ(
      links_of("(see https://a.b/c_(d).) http://e, xhttp://f http:// https://[::1]/ \"http://g\""),
      "https://a.b/c_(d)>https://a.b/c_(d) http://e>http://e https://[::1]/>https://[::1]/ "
      "http://g>http://g ");
}

TEST(Previews, HeadingsAreFoundByTheirNames) {
  auto document = open("# Two  words!\n# x\n# X\n# x-1\n# y {#Ж z=1}\n# ...\n[^a]\n\n[^a]: b");
  // The third heading, "X", takes "x-1", so the one really called "x-1" has to be "x-1-1". An
  // explicit name replaces the text, so "y" isn't found. "..." leaves an empty slug, which is
  // never entered, and the footnote is found by "fn-" and its label.
  const std::pair<const char*, std::optional<size_t>> names[] = {
      {"two-words", 0}, {"Two words", 0}, {"x", 1}, {"x-1", 2},  {"x-1-1", 3},
      {"ж", 4},         {"y", {}},        {"", {}}, {"fn-a", 7}, {"fn-b", {}}};
  for (const auto& [name, row] : names) EXPECT_EQ(document->row_of_anchor(name), row) << name;
}

// ---- Rows ----

std::string preview_of(const Document& document) {
  // Draws rows as text: indents as spaces, paddings as dots, and the cells of a cut table row in
  // brackets.
  std::string shown, buffer;
  for (size_t i = 0; i < document.row_count(); ++i) {
    const RowForm form = document.form(i);
    shown.append(form.indent, ' ');
    for (const RowForm::Cell& cell : form.cells)
      shown += "[" + std::string(document.text(cell.text, buffer)) + "]";
    if (form.cells.empty()) {
      const Row row = document.row(i);
      std::string text(document.text(row.text, buffer));
      // Paddings go in from the last to the first, since each insertion shifts what stands behind
      // it. Their places are offsets in the document, hence the subtraction.
      for (auto padding = form.paddings.rbegin(); padding != form.paddings.rend(); ++padding)
        text.insert(padding->place - row.text.start, padding->columns, '.');
      shown += text;
    }
    shown += '\n';
  }
  return shown;
}

TEST(Previews, TablesStandInColumns) {
  const std::string table = "|a|bcd|ef|\n|-:|:-:|--|\n|123|x|ж|";
  // The columns are 3, 3 and 2 wide. Padding stands before right-aligned text, on both sides of
  // centred text and behind the rest. "ж" has two bytes but counts as one column. The last row is
  // empty because the text ends with a line break.
  EXPECT_EQ(preview_of(*open(table)), "│ ..a │ bcd │ ef │ \n│ 123 │ .x. │ ж. │ \n\n");

  // One that is too wide has its cells cut between words.
  const std::string wide = "|one two|b|\n|-|-|\n|threefour|five six seven|";
  auto narrow = open(wide, {.wrap_columns = 16, .preview = PreviewLayout{16, nullptr}});
  EXPECT_EQ(preview_of(*narrow), "[one][b]\n[two][]\n[three][five]\n[four][six]\n[][seven]\n\n");
  // "seven" is the third piece of its cell, so finding its row takes the pieces into account and
  // not just the line of the table.
  const size_t seven = std::get<Matches>(narrow->find({"seven"}, {})).ranges.at(0).start;
  EXPECT_EQ(narrow->row_at(seven), 4u);
  EXPECT_TRUE(narrow->row(4).is_continuation);
  // The same document laid out without wrapping has its table whole again, so cutting never
  // changes the text itself.
  EXPECT_EQ(preview_of(*narrow->laid_out({.preview = PreviewLayout{16, nullptr}})),
            "│ one two.. │ b............. │ \n│ threefour │ five six seven │ \n\n");
}

TEST(Previews, CalloutsAndListsTakeRoomFromTheText) {
  auto document = open("- a\n  - bcdefgh\n\n> [!x]\n> abcdefghij\n\nklmnopqrstuvw",
                       {.wrap_columns = {}, .preview = PreviewLayout{11, nullptr}});
  // Without wrapping, only the callout is cut, to keep within its frame. The list and the last
  // paragraph run on.
  EXPECT_EQ(preview_of(*document), "• a\n  • bcdefgh\n│ x\n│ abcdef\n  ghij\nklmnopqrstuvw\n\n");
  document = document->laid_out({.wrap_columns = 6, .preview = PreviewLayout{11, nullptr}});
  // Now everything is cut at six columns, and the indent and sign of a list count among them: "  •
  // bc" is full. The callout was narrow enough already.
  EXPECT_EQ(preview_of(*document),
            "• a\n  • bc\ndefgh\n│ x\n│ abcdef\n  ghij\nklmnop\nqrstuv\nw\n\n");
}

TEST(Previews, WordsAreCutOnlyWhereNoRowHasRoomForThem) {
  auto document = open("one two  three\n\n> four sevensevens\n\n```\nint main() {}\n```\nодин два",
                       {.wrap_columns = 7, .preview = PreviewLayout{7, nullptr}});
  // "sevensevens" is longer than a row and has to be cut at seven letters, but it still starts on
  // a new one. Code is cut at the column without regard to words. The Cyrillic words show that
  // columns are counted, not bytes.
  EXPECT_EQ(preview_of(*document),
            "one two\n three\n│ four\nsevense\nvens\nint mai\nn() {}\nодин\nдва\n\n");
}

TEST(Previews, AreCopiedWithoutTheBordersOfTables) {
  auto document = open("a\n\n|b|c|\n|-|-|\n|d||\n\ne");
  const std::string_view text = "a\n│ b │ c │ \n│ d │  │ \ne\n";
  auto copy = [&](std::string_view from, std::string_view to) {
    // The end is searched from the start onwards and lies behind the text that was found, so both
    // texts are part of the range.
    const size_t start = text.find(from), end = text.find(to, start) + to.size();
    return document->copy({start, end}, Side::Text);
  };
  // An empty cell keeps its tab, so the columns still line up where this is pasted. Borders at the
  // edge of a range, or alone in it, leave nothing.
  EXPECT_EQ(copy("a", "e\n"), "a\nb\tc\nd\t\ne\n");
  EXPECT_EQ(copy("c", "d"), "c\nd");
  EXPECT_EQ(copy("b", "b"), "b");
  EXPECT_EQ(copy(" │ c", "c"), "c");
  EXPECT_EQ(copy(" │ c", "│"), "");
}

TEST(Previews, ThreeClicksSelectACell) {
  auto document = open("|a b|c|\n|-|-|\n\nd e");
  ReaderSelection selection;
  auto select = [&](size_t place) {
    selection.press(*document, Hit{place, place}, 3, false);
    return selection.items() ? document->copy(*selection.items(), Side::Text) : "";
  };
  // The border takes three bytes and the space one, so "a b" begins at 4 and offset 5 is inside
  // it.
  const size_t cell = document->cell_at(5)->start;
  EXPECT_EQ(select(cell + 1), "a b");
  // Outside a table there is no cell, and three clicks take the line.
  EXPECT_EQ(select(document->row(1).text.start), "d e");
}

// ---- Reading ----

TEST(Previews, AReaderStaysAtHisPlaceInEveryForm) {
  std::string source;
  // Each heading takes four lines in the source but two rows in the preview, so "H10" is at row 40
  // of one and row 20 of the other.
  for (int i = 0; i < 50; ++i) source += "## H" + std::to_string(i) + "\n\ntext\n\n";
  Reader reader;
  reader.open(open(source));
  // Goes through all the steps of a change as the window would: ask, make, finish, then take the
  // place to scroll to.
  auto change = [&](ViewMode mode, size_t top) {
    auto change = reader.change_document(mode, {});
    EXPECT_TRUE(reader.finish(*change, change->make(), {.top_row = top}));
    return reader.take_scroll()->row;
  };
  // In the source, a heading has three more lines below it.
  EXPECT_EQ(change(ViewMode::Code, 20), 40u);
  EXPECT_EQ(change(ViewMode::Preview, 40), 20u);
  reader.go_to({41, 3});
  EXPECT_EQ(reader.target()->row, 20u);
  EXPECT_FALSE(reader.go_to({999, {}}));
}

TEST(Previews, GiveWayToTheSourceWhereTheyTakeTooMuch) {
  const Highlighting none;
  MarkdownPreviewBuilder builder(none, 4);
  builder.push_text("abc", std::nullopt);
  EXPECT_FALSE(builder.has_overflown());
  // Three bytes and two are more than the four allowed. From then on nothing is added, not even
  // "f", which would fit by itself.
  builder.push_text("de", std::nullopt);
  builder.push_text("f", std::nullopt);
  EXPECT_TRUE(builder.has_overflown());
  EXPECT_EQ(builder.take().text, "abc");
}

}  // namespace
}  // namespace corvel
