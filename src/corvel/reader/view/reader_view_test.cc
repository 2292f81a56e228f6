// What a row is drawn with.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include "corvel/reader/view/display_text.h"
#include "corvel/reader/view/preview_row.h"
#include "corvel/reader/view/row_marks.h"

namespace corvel {
namespace {

// Checks how source bytes map to the bytes that are shown, and which marks a row gets for code,
// search, selection, target, links, callouts and dumps. The `RowMarks` fixture opens a text in a
// real `Reader`, changes its state through search, selection or `go_to`, and then writes the marks
// of a row as one line of colour names. Expected strings can so be compared as a whole, including
// the order of the marks.
TEST(DisplayTexts, HavePicturesOfWhatCannotBeSeen) {
  DisplayText tab("a\tb");
  EXPECT_EQ(tab.text(), "a    b");
  EXPECT_EQ(tab.to_display(1), 1u);
  EXPECT_EQ(tab.to_display(2), 5u);
  for (size_t place : {1, 2, 4}) EXPECT_EQ(tab.to_source(place), 1u) << "within the tab";
  EXPECT_EQ(tab.to_source(5), 2u);
  EXPECT_EQ(tab.to_source(6), 3u);
  DisplayText signs("x\r\x1B[0m\n");
  EXPECT_EQ(signs.text(), "x␍␛[0m\n");
  // The pictures of the two control characters take three bytes each: "x" is at 0, they are at 1
  // and 4, and the bracket, source byte 3, comes at 7.
  EXPECT_EQ(signs.to_display(3), 7u);
  EXPECT_EQ(DisplayText("").text(), "");

  // Two blanks go before byte 1 and one before byte 4, which is the "c", since "ж" takes two
  // bytes.
  const RowForm::Padding paddings[] = {{1, 2}, {4, 1}};
  DisplayText cells("abжc", paddings);
  EXPECT_EQ(cells.text(), "a  bж c");
  EXPECT_EQ(cells.to_display(1), 3u);
  EXPECT_EQ(cells.to_source(2), 0u) << "blanks belong to what stands before them";
  EXPECT_EQ(cells.to_source(7), 4u);
}

class RowMarks : public testing::Test {
 protected:
  void open(std::string text, ViewMode mode) {
    // The size is read first because the text is moved away within the call below.
    auto size = text.size();
    reader.open(make_document(std::make_shared<FileText>(LoadedFile{"/a.cc", std::move(text), size,
                                                                    false, FileClass::Text}),
                              mode, {}));
  }
  void search(std::string text) {
    // The job runs right here and its result is handed back, so the matches are in place when this
    // returns.
    auto job = reader.start_search({std::move(text)});
    reader.finish_search(*job, job->run({}));
  }
  /// "let:violet/-" for each mark: its text, its colour and what lies behind it.
  std::string marks(size_t index = 0) {
    const Material& m = material;
    auto name = [&](const std::optional<vantor::Hsla>& color) -> std::string {
      if (!color) return "-";
      // The first colour that is equal gives the name, so the order counts if two are the same.
      const std::pair<vantor::Hsla, const char*> names[] = {
          {m.violet(), "violet"},   {m.green(), "green"},
          {m.amber(), "amber"},     {m.accent(), "accent"},
          {m.card(), "card"},       {m.selected_fill(), "fill"},
          {m.text(), "text"},       {m.selected_text(), "chosen"},
          {m.muted_text(), "muted"}};
      for (const auto& [known, name] : names)
        if (known == *color) return name;
      return "?";
    };
    std::string buffer, shown;
    const Row row = reader.document()->row(index);
    std::string text(reader.document()->text(row.text, buffer));
    // `row_marks` expects this blank when the target is behind the end, as `render_block` adds it.
    if (reader.target() && reader.target()->offset == row.text.end) text += ' ';
    for (const RowMark& mark : row_marks(ReaderFrame(reader, material, 14), index, row, text)) {
      shown += fmt::format(
          "{}:{}/{}{} ", text.substr(mark.start, mark.end - mark.start), name(mark.style.color),
          name(mark.style.background_color),
          mark.style.underline ? fmt::format("_{}", mark.style.underline->thickness) : "");
    }
    return shown;
  }

  Material material;
  Reader reader;
};

TEST_F(RowMarks, WhatIsFoundAndSelectedLiesAboveTheColoursOfCode) {
  open("let a = \"b\"; let", ViewMode::Code);
  EXPECT_EQ(marks(), "let:violet/- \"b\":green/- let:violet/- ");
  search("let");
  // The first match is the current one: amber with a line of 2, while the other has a line of 1.
  EXPECT_EQ(marks(), "let:card/amber_2 \"b\":green/- let:text/fill_1 ");
  reader.selection.select_all(*reader.document());
  // The selection takes over fill and ink, but the lines of the matches stay. Plain text between
  // the tokens now gets marks as well.
  EXPECT_EQ(marks(),
            "let:card/accent_2  a = :card/accent \"b\":card/accent ; :card/accent "
            "let:card/accent_1 ");
}

TEST_F(RowMarks, ThePlaceThatWasAskedForIsMarkedAlsoBehindTheEnd) {
  open("a ж", ViewMode::Raw);
  reader.go_to({1, 3});
  EXPECT_EQ(marks(), "ж:card/amber_2 ");
  // Column 9 is past the end of the text, so the added blank is marked.
  reader.go_to({1, 9});
  EXPECT_EQ(marks(), " :card/amber_2 ");
  material.solid = true;
  EXPECT_NE(marks().find("/card_2"), std::string::npos) << "the row itself is filled";
}

TEST_F(RowMarks, APreviewUnderlinesItsLinks) {
  open("a [b](c)\n> [!warning] d", ViewMode::Preview);
  EXPECT_EQ(marks(), "b:accent/-_1 ");
  const Row title = reader.document()->row(1);
  const RowForm form = reader.document()->form(1);
  std::vector<RowMark> marks = row_marks(ReaderFrame(reader, material, 14), 1, title, "│ d", form);
  ASSERT_EQ(marks.size(), 1u);
  EXPECT_EQ(marks[0].style.color, material.amber());

  std::string text = "│ WARNING";
  set_in_callout(text,
                 {.callouts = {CalloutAccent::Warning}, .is_title = true, .names_type = true});
  // The bar and the blank that replaces it both take three bytes, so the length of the text is
  // unchanged.
  EXPECT_EQ(text, "\u2002 Warning");
}

TEST_F(RowMarks, InADumpOnlyBytesAreMarked) {
  open("abc", ViewMode::Hex);
  search("bc");
  auto found = marks();
  // "b" and "c" are 62 and 63 in the dump. Each digit is a mark of its own, and the blank between
  // them keeps its token colour without a fill.
  EXPECT_NE(found.find("6:card/amber_2 2:card/amber_2  :amber/- 6:card/amber_2 3:card/amber_2 "),
            std::string::npos)
      << found;
  // On the side of the characters the same bytes keep only the colour of their token.
  EXPECT_NE(found.find("b:green/- c:green/- "), std::string::npos) << found;
}

}  // namespace
}  // namespace corvel
