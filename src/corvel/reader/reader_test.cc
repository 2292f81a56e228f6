// Somebody reads files of every kind: what the rows show, and where things are found.
#include "corvel/reader/reader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "corvel/reader/columns.h"

namespace corvel {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// The path is the same for each file, which matters to the highlighting test: its `choose` looks
// for the ending ".cc".
std::shared_ptr<const FileText> file_of(std::string bytes, FileClass file_class = FileClass::Text,
                                        bool is_truncated = false) {
  // A truncated file claims 20 << 20 = 20971520 bytes, however few it holds, so that notices and
  // the status can be checked against "20.0 MiB". The size is read before the next statement moves
  // the bytes away.
  const uint64_t size = is_truncated ? 20 << 20 : bytes.size();
  return std::make_shared<FileText>(
      LoadedFile{"/w/file.cc", std::move(bytes), size, is_truncated, file_class});
}

/// "1|first", a line each; "…" in place of the number where a line goes on.
std::string rows_of(const Document& document) {
  std::string shown, buffer;
  for (size_t i = 0; i < document.row_count(); ++i) {
    Row row = document.row(i);
    shown += row.is_continuation ? "…" : std::to_string(row.line);
    shown += row.is_code ? "#" : "|";
    shown += document.text(row.text, buffer);
    shown += '\n';
  }
  return shown;
}

// ---- Rows ----

TEST(Documents, ATextIsShownInRows) {
  struct Case {
    const char* name;
    std::string text;
    std::optional<size_t> wrap;
    std::string rows;
  };
  // Widths are columns, neither bytes nor code points. With 10 columns the tab takes 4 and
  // "abcdef" the other 6, so "gh" goes on in a second row. With 1 column a wide letter still gets
  // a row to itself, since a row that took nothing would never end.
  const Case cases[] = {
      {"an empty file has a line", "", {}, "1|\n"},
      {"so does what follows a line feed", "a\nb\n", {}, "1|a\n2|b\n3|\n"},
      {"a line may end with CR LF", "x\r\ny\r", {}, "1|x\n2|y\n"},
      {"a CR within a line is a part of it", "x\ry\r\r\n", {}, "1|x\ry\r\n2|\n"},
      {"a tab takes four columns", "\tabcdefgh", 10, "1|\tabcdef\n…|gh\n"},
      {"letters count, not bytes", "привет", 4, "1|прив\n…|ет\n"},
      {"wide letters count twice", "端子文", 4, "1|端子\n…|文\n"},
      {"something always fits", "端子", 1, "1|端\n…|子\n"},
      {"marks stay with their letters", "e\u0301e\u0301e\u0301", 2,
       "1|e\u0301e\u0301\n…|e\u0301\n"},
      {"so do the parts of an emoji", "a👩‍👩‍👧b", 3, "1|a👩‍👩‍👧\n…|b\n"},
      {"a row that is just full", "abcd\nef", 4, "1|abcd\n2|ef\n"},
  };
  for (const Case& test : cases) {
    auto document = make_document(file_of(test.text), ViewMode::Raw, {test.wrap});
    EXPECT_EQ(rows_of(*document), test.rows) << test.name;
  }
  auto cut = make_document(file_of("a\nb\n", FileClass::Text, true), ViewMode::Raw, {});
  EXPECT_EQ(rows_of(*cut), "1|a\n2|b\n");
}

TEST(Documents, NoRowIsLongerThanItCanBeDrawn) {
  auto document = make_document(file_of(std::string(2000, 'x') + "\ny"), ViewMode::Raw, {});
  // The 2000 letters take four rows, of which the first three hold 1536 and the last 464; "y" is
  // the fifth.
  ASSERT_EQ(document->row_count(), 5u);
  EXPECT_EQ(document->row(3).text.size(), 464u);
  EXPECT_EQ(document->row(4).line, 2u);
  // Offset 1999 is the last "x", 2000 the line feed and 2001 the "y".
  EXPECT_EQ(document->row_at(1999), 3u);
  EXPECT_EQ(document->row_at(2001), 4u);
  // The single byte of "a" puts the end of each two-byte letter at an odd offset, so the even
  // limit falls inside a letter. The row has to stop one byte earlier.
  std::string letters = "a";
  for (int i = 0; i < 300; ++i) letters += "ж";
  auto cyrillic = make_document(file_of(letters), ViewMode::Raw, {});
  EXPECT_EQ(cyrillic->row(0).text.size(), longest_row - 1) << "no letter is cut in two";
}

TEST(Documents, TheWidestRowIsKnown) {
  auto widest = [](std::string text) {
    return make_document(file_of(std::move(text)), ViewMode::Raw, {})->widest_row();
  };
  EXPECT_EQ(widest("aaaa\nbbbbbb\ncc"), 1u);
  // Two tabs are only two bytes but eight columns, which is more than the four of "aaaa".
  EXPECT_EQ(widest("aaaa\n\t\t\ncc"), 1u);
  // Five Cyrillic letters are ten bytes but five columns, so the six of the first row win.
  EXPECT_EQ(widest("ffffff\nжжжжж"), 0u);
}

TEST(Documents, FencedCodeInAMarkdownSourceIsCode) {
  auto document = make_document(
      file_of("a\n```cc\nint x;\n````\nb\n~~\n~~~\n```\n~~~ x\n~~~\nc", FileClass::Markdown),
      ViewMode::Code, {});
  // Four marks close a fence of three, while two open nothing. Within the "~~~" block the
  // backticks are plain code, and "~~~ x" doesn't close it because something follows the marks.
  EXPECT_EQ(rows_of(*document),
            "1|a\n2#```cc\n3#int x;\n4#````\n5|b\n6|~~\n7#~~~\n8#```\n9#~~~ x\n10#~~~\n11|c\n");
}

// ---- Old encodings ----

TEST(Documents, OldEncodingsAreReadable) {
  struct Case {
    std::string bytes;
    std::string text;
    std::string_view encoding;
  };
  // Literals are split where a hex escape would otherwise swallow the next letter, and lengths are
  // given where a zero byte would end the string early. The UTF-16 text of five bytes has half a
  // unit left at its end, which becomes U+FFFD.
  const Case cases[] = {
      {"\xEF\xBB\xBF"
       "a",
       "a", " · UTF-8 BOM"},
      {std::string("\xFF\xFE"
                   "a\0\x3F\x04",
                   6),
       "aп", " · UTF-16LE"},
      {std::string("\xFE\xFF"
                   "\0a\x04\x3F",
                   6),
       "aп", " · UTF-16BE"},
      {std::string("\xFF\xFE"
                   "a\0b",
                   5),
       "a\uFFFD", " · UTF-16LE"},
      {"\xCF\xF0\xE8\xE2\xE5\xF2 \x98", "Привет \u0098", " · CP1251"},
      {"caf\xE9 \xE9t\xE9", "café été", " · ISO-8859-1 fallback"},
      {"\xC0\xC1\xC2 \xAB\xCC\xC3\xD3\xBB", "АБВ «МГУ»", " · CP1251"},
      {"plain", "plain", ""},
      {"\x80\xD0\xB8 \xFF привет", "\uFFFDи \uFFFD привет", ""},
  };
  for (const Case& test : cases) {
    auto file = file_of(test.bytes);
    EXPECT_EQ(file->text(), test.text);
    EXPECT_EQ(file->encoding(), test.encoding) << test.text;
  }
  // The end of a prefix may have cut a letter.
  EXPECT_EQ(file_of("при\xD0", FileClass::Text, true)->text(), "при");
  // The lone lead byte at the end of a prefix is dropped, and must not make the whole text pass
  // for an old encoding.
  EXPECT_EQ(file_of("при\xD0", FileClass::Text, true)->encoding(), "");
  // The same bytes as a complete file are damaged rather than cut, so the last one is replaced and
  // stays visible.
  EXPECT_EQ(file_of("при\xD0")->text(), "при\uFFFD");
}

TEST(Documents, TheStatusSaysWhatItIs) {
  auto status = [](std::shared_ptr<const FileText> file, ViewMode mode) {
    return status_text(*make_document(std::move(file), mode, {}));
  };
  EXPECT_EQ(status(file_of(""), ViewMode::Code), "Code  ·  1 line  ·  0 bytes");
  EXPECT_EQ(status(file_of("\xEF\xBB\xBF" + std::string(1021, '\n')), ViewMode::Raw),
            "Code · UTF-8 BOM  ·  1022 lines  ·  1.0 KiB (1024 bytes)");
  // Lines are counted in the part that was loaded, but the size is that of the whole file.
  EXPECT_EQ(status(file_of("a\n", FileClass::Unknown, true), ViewMode::Code),
            "Text  ·  1 line in preview  ·  20.0 MiB (20971520 bytes)");
  EXPECT_EQ(status(file_of("\xCF\xF0\xE8", FileClass::Binary), ViewMode::Hex),
            "Binary file  ·  1 line  ·  3 bytes");
}

// ---- Bytes ----

TEST(Documents, BytesAreShownAsADump) {
  // Four bytes and thirteen more make 17, one more than a row of the dump holds.
  const std::string bytes(
      "\0A\x7F\x80"
      "456789abcdefg",
      17);
  auto dump = make_document(file_of(bytes, FileClass::Binary), ViewMode::Hex, {});
  EXPECT_EQ(rows_of(*dump),
            "1|00000000  00 41 7F 80 34 35 36 37 38 39 61 62 63 64 65 66  .A..456789abcdef\n"
            "2|00000010  67                                               g               \n");
  // Digits begin at column 10 and take three columns a byte, so byte 0 is at 10 and 11, and 12 is
  // a gap. Characters begin at 59, which puts byte 15 at 74. A full row is 75 columns and a line
  // feed, hence the 76 below.
  EXPECT_EQ(dump->item_at(11), (Item{0, Side::Digits}));
  EXPECT_EQ(dump->item_at(12), std::nullopt);
  EXPECT_EQ(dump->item_at(57), std::nullopt);
  EXPECT_EQ(dump->item_at(74), (Item{15, Side::Characters}));
  EXPECT_EQ(dump->item_at(76 + 13), std::nullopt) << "behind the last byte";
  // The range counts bytes, not places in the dump, and its end is exclusive: bytes 1, 2 and 3.
  EXPECT_EQ(dump->copy({1, 4}, Side::Digits), "41 7F 80");
  EXPECT_EQ(dump->copy({1, 4}, Side::Characters), "A..");
  EXPECT_EQ(dump->row_at(dump->offset_of(16)), 1u);

  // A dump row of 75 columns breaks into four rows of at most 20, so two make eight. Row 5 is the
  // second part of the second dump row, and column 59 of that dump row lies in its third part, row
  // 6.
  auto narrow = dump->laid_out({20});
  EXPECT_EQ(narrow->row_count(), 8u);
  EXPECT_EQ(narrow->row(5).text, (Range{76 + 20, 76 + 40}));
  EXPECT_EQ(narrow->row_at(76 + 59), 6u);
  EXPECT_EQ(rows_of(*make_document(file_of(""), ViewMode::Hex, {})), "1|\n");
  EXPECT_EQ(rows_of(*make_document(file_of(""), ViewMode::Hex, {.wrap_columns = 20})), "1|\n");
}

// ---- Colours ----

std::string styles_of(const Document& document, size_t row) {
  std::string buffer, shown;
  Row place = document.row(row);
  std::string_view text = document.text(place.text, buffer);
  StyleRuns runs;
  document.add_styles(place, text, runs);
  for (const StyleRun& run : runs) {
    // The letters stand in the order of the values of `TokenStyle`; whoever reorders or inserts a
    // style has to change this string too.
    shown += "KSCNHTM"[static_cast<size_t>(run.style)];
    shown += '(';
    // Runs count from the start of the row's own text, not from the start of the document.
    shown += text.substr(run.start, run.end - run.start);
    shown += ')';
  }
  return shown;
}

TEST(Documents, CodeOfAnyLanguageHasSomeColours) {
  auto code = [](std::string text, FileClass file_class) {
    return styles_of(*make_document(file_of(std::move(text), file_class), ViewMode::Code, {}), 0);
  };
  // The escaped quote doesn't end the string, and the colon, operators and the name `a` get no
  // run.
  EXPECT_EQ(code(R"(let a = "x\"y" + 0x1F; // done)", FileClass::Text),
            R"(K(let)S("x\"y")N(0x1F)C(// done))");
  // A keyword must match as a whole word and in its case, so "Self" and "selfish" stay plain. A
  // string that is never closed runs to the end of the line.
  EXPECT_EQ(code("Self self selfish e 'open", FileClass::Text), "K(self)S('open)");
  EXPECT_EQ(code("let a", FileClass::Unknown), "");
  EXPECT_EQ(code("## Title", FileClass::Markdown), "H(## Title)");
  // The lone "**" and the last backtick have no partner and stay plain.
  EXPECT_EQ(code("- a `b` **c** ** [d](e) `", FileClass::Markdown), "M(-)S(`b`)T(**c**)M([d])");
}

TEST(Documents, ColoursOfALongFileFollowFromAnotherThread) {
  // Rows 0 to 1999 are short lines, row 2000 begins the line of 20,000 letters, and "last" is the
  // final row.
  std::string text;
  for (int i = 0; i < 2000; ++i) text += "word and a comment\n";
  text += std::string(20'000, 'x') + "\nlast";
  base::Sender<std::monostate> progress;
  auto [sender, news] = base::channel<std::monostate>(base::unbounded);
  Highlighting highlighting{
      .choose = [](std::string_view path, std::string_view) -> LineHighlighter {
        if (!path.ends_with(".cc")) return nullptr;
        return [](std::string_view line, uint32_t start, StyleRuns& runs) {
          runs.push_back({start, start + static_cast<uint32_t>(std::min<size_t>(line.size(), 4)),
                          TokenStyle::Type});
          return true;
        };
      },
      .progress = [sender = std::move(sender)] { sender.send({}); }};
  auto document = make_document(file_of(text), ViewMode::Code, {}, highlighting);
  // The first row has its colours as soon as the document is made, without waiting for any news.
  EXPECT_EQ(styles_of(*document, 0), "T(word)");
  // The document was given a copy, so this only drops the sender that the test itself still holds.
  highlighting = {};
  // A message only says that something has changed, so the row is looked at again after each one.
  // The limit of 30 seconds makes the test fail instead of hang.
  while (styles_of(*document, document->row_count() - 1) != "T(last)")
    ASSERT_TRUE(news.recv_until(base::Instant::clock::now() + std::chrono::seconds(30)));
  EXPECT_EQ(styles_of(*document, 2000), "") << "too long a line";
  // Rows of another width keep them.
  EXPECT_EQ(styles_of(*document->laid_out({2}), 1), "T(rd)");
}

TEST(Documents, NobodyWaitsForALineThatIsHardToColour) {
  std::promise<void> solved;
  auto [progress, news] = base::channel<std::monostate>(base::unbounded);
  // The future is shared because the highlighter is copied whenever `choose` returns it, and a
  // plain `std::future` can't be copied.
  LineHighlighter highlight = [solution = std::shared_future<void>(solved.get_future())](
                                  std::string_view, uint32_t start, StyleRuns& runs) {
    // Only the first line starts at 0, so only "hard" waits.
    if (start == 0) solution.wait();
    runs.push_back({start, start + 1, TokenStyle::Type});
    return true;
  };
  auto document = make_document(
      file_of("hard\neasy"), ViewMode::Code, {},
      {.choose = [highlight](std::string_view, std::string_view) { return highlight; },
       .progress = [progress = std::move(progress)] { progress.send({}); }});
  // Getting here at all shows that `make_document` came back while the highlighter was still
  // stuck. The easy line has no colours yet either.
  EXPECT_EQ(styles_of(*document, 1), "");
  solved.set_value();
  ASSERT_TRUE(news.recv_until(base::Instant::clock::now() + std::chrono::seconds(30)));
  EXPECT_EQ(styles_of(*document, 0), "T(h)");
}

// ---- Searching ----

std::vector<Range> found(const SearchOutcome& outcome) {
  // `std::get` throws if the outcome is a problem instead of matches, so a failed search can't
  // pass for an empty one.
  return std::get<Matches>(outcome).ranges;
}

TEST(Searches, AWordIsNeverAPattern) {
  EXPECT_THAT(found(find_in_text("a.b axb A.B", {"a.b"})), ElementsAre(Range{0, 3}, Range{8, 11}));
  EXPECT_THAT(found(find_in_text("a.b A.B", {"a.b", true})), ElementsAre(Range{0, 3}));
  // Matches in a text don't overlap: the search goes on behind the last one.
  EXPECT_THAT(found(find_in_text("aaaa", {"aa"})), ElementsAre(Range{0, 2}, Range{2, 4}));
  // An attempt at 0 fails only at its sixth letter, and the real match begins at 3, within what
  // was already compared. A search that skipped that part would miss it.
  EXPECT_THAT(found(find_in_text("aabaabaaab", {"aabaaab"})), ElementsAre(Range{3, 10}));
  // Ranges are bytes of the original text: six Cyrillic letters take 12, and the space puts the
  // second word at 13.
  EXPECT_THAT(found(find_in_text("ПРИвет привет", {"Привет"})),
              ElementsAre(Range{0, 12}, Range{13, 25}));
  EXPECT_THAT(found(find_in_text("1\u212A2k", {"K"})), ElementsAre(Range{1, 4}, Range{5, 6}))
      << "the sign for Kelvin is a K of three bytes";
  EXPECT_THAT(found(find_in_text("abc", {""})), IsEmpty());
}

TEST(Searches, BytesAreFoundByTheirDigits) {
  const std::string bytes("\x4D\x5A\0aAaA", 7);
  EXPECT_THAT(found(find_in_bytes(bytes, {"4d 5A", false, true})), ElementsAre(Range{0, 2}));
  // Unlike in a text, matches among bytes may overlap: "aAaA" holds the pair at 3, 4 and 5.
  EXPECT_THAT(found(find_in_bytes(bytes, {"aa"})),
              ElementsAre(Range{3, 5}, Range{4, 6}, Range{5, 7}));
  EXPECT_THAT(found(find_in_bytes(bytes, {"aA", true})), ElementsAre(Range{3, 5}, Range{5, 7}));
  // Blank input, half a pair, a "0x" prefix and other letters are each answered with a message,
  // not with an empty result.
  for (const char* text : {" ", "4d5", "0x4d", "жж"}) {
    EXPECT_EQ(std::get<std::string>(find_in_bytes(bytes, {text, false, true})), "Введите пары HEX")
        << text;
  }
}

TEST(Searches, ThereIsAnEndToWhatIsFound) {
  auto count = [](size_t letters) {
    Matches matches = std::get<Matches>(find_in_text(std::string(letters, 'a'), {"A"}));
    return std::pair(matches.ranges.size(), matches.is_capped);
  };
  // Exactly the limit isn't capped yet; one match more sets the flag while the number found stays
  // the same.
  EXPECT_EQ(count(most_matches), std::pair(most_matches, false));
  EXPECT_EQ(count(most_matches + 1), std::pair(most_matches, true));
}

// ---- Reading ----

struct Desk {
  explicit Desk(std::string text, ViewMode mode = ViewMode::Code) {
    reader.open(make_document(file_of(std::move(text)), mode, {}));
  }
  void change(ViewMode mode, DocumentLayout layout = {}, Reader::View view = {}) {
    // Goes through the whole exchange on one thread: ask, make, hand back. It asserts that there
    // is something to change, so asking for the form already shown fails the test.
    auto change = reader.change_document(mode, layout);
    ASSERT_TRUE(change);
    ASSERT_TRUE(reader.finish(*change, change->make(), view));
  }
  void search(SearchQuery query) {
    auto job = reader.start_search(std::move(query));
    ASSERT_TRUE(job);
    reader.finish_search(*job, job->run({}));
  }
  size_t scrolled_to() {
    auto place = reader.take_scroll();
    // 999 means that no place was waiting. Asking uses the place up, so a second call without a
    // new scroll gives 999.
    return place ? place->row : 999;
  }
  Reader reader;
};

// Each line ends with a line feed, so the document has one more line than `count`, an empty one.
std::string lines(int count) {
  std::string text;
  for (int i = 1; i <= count; ++i) text += "line " + std::to_string(i) + " with some words\n";
  return text;
}

TEST(Readers, ALineIsFoundAndStaysWhereItIs) {
  Desk desk(lines(300));
  EXPECT_TRUE(desk.reader.go_to({120, 8}));
  EXPECT_EQ(desk.scrolled_to(), 119u);
  EXPECT_EQ(desk.reader.target()->offset, desk.reader.document()->row(119).text.start + 7);

  // In rows of five columns the wanted character is no longer in the first row of its line. The
  // target follows the character, and since it was centred, the reader goes to it and not to row
  // 100.
  desk.change(ViewMode::Code, {5}, {.top_row = 100, .has_target_centred = true});
  EXPECT_EQ(desk.scrolled_to(), desk.reader.target()->row);
  EXPECT_EQ(desk.reader.document()->row(desk.reader.target()->row).line, 120u);
  EXPECT_TRUE(desk.reader.document()->row(desk.reader.target()->row).is_continuation);

  // Whoever has scrolled on stays there.
  const size_t top = *desk.reader.document()->row_of_line(200);
  desk.change(ViewMode::Raw, {}, {.top_row = top});
  EXPECT_EQ(desk.scrolled_to(), 199u);

  EXPECT_FALSE(desk.reader.go_to({500, {}}));
  EXPECT_EQ(desk.reader.notice(), "Requested line 500 is past the end of this file.");
  // A column behind the end of the line leads to the end of its text.
  desk.reader.go_to({3, 9999});
  EXPECT_EQ(desk.reader.target()->offset, desk.reader.document()->row(2).text.end);
}

TEST(Readers, ALineMayBeAskedForBeforeThereIsAText) {
  Reader reader;
  // The answer is false because there is no text yet, but the line is remembered and `open` looks
  // it up.
  EXPECT_FALSE(reader.go_to({2, {}}));
  reader.open(make_document(file_of("a\nb", FileClass::Text, true), ViewMode::Code, {}));
  EXPECT_EQ(reader.take_scroll()->row, 1u);
  // In a prefix a missing line may still exist in the file, so the notice calls it unavailable,
  // not past the end.
  reader.go_to({7, {}});
  EXPECT_EQ(
      reader.notice(),
      "Truncated: showing only the first 64 KiB of 20.0 MiB (20971520 bytes). Requested line 7"
      " is unavailable in this prefix.");
}

TEST(Readers, AnOlderChangeIsNotShownAnyMore) {
  Desk desk(lines(3));
  auto first = desk.reader.change_document(ViewMode::Raw, {});
  // The second request takes the place of the first, so the first result is refused even though it
  // is ready.
  auto second = desk.reader.change_document(ViewMode::Hex, {});
  EXPECT_FALSE(desk.reader.change_document(ViewMode::Hex, {})) << "it is under way";
  EXPECT_FALSE(desk.reader.finish(*first, first->make(), {}));
  EXPECT_TRUE(desk.reader.finish(*second, second->make(), {}));
  EXPECT_EQ(desk.reader.mode(), ViewMode::Hex);
  auto back = desk.reader.change_document(ViewMode::Raw, {});
  // Asking for the mode that is already shown gives no work, but it also calls off the change to
  // Raw, whose result is then refused.
  EXPECT_FALSE(desk.reader.change_document(ViewMode::Hex, {}));
  EXPECT_FALSE(desk.reader.is_preparing());
  EXPECT_FALSE(desk.reader.finish(*back, back->make(), {}));
}

TEST(Readers, MatchesAreWalkedThroughInARing) {
  Desk desk(lines(30));
  desk.search({"LINE 2"});
  const auto& search = desk.reader.search();
  ASSERT_EQ(search.matches->ranges.size(), 11u);
  EXPECT_EQ(desk.scrolled_to(), 1u);
  desk.reader.step_match(false);
  EXPECT_EQ(search.current, 10u);
  EXPECT_EQ(desk.scrolled_to(), 28u);
  // The same text in another form has them in the same places.
  desk.change(ViewMode::Raw, {6}, {.top_row = 20});
  EXPECT_EQ(search.current, 10u);
  desk.reader.step_match(true);
  EXPECT_EQ(search.current, 0u);
  desk.change(ViewMode::Hex);
  // A dump is another text, so old places mean nothing in it. The query stays, for the search to
  // be repeated.
  EXPECT_FALSE(search.current);
  EXPECT_EQ(search.query.text, "LINE 2");

  auto late = desk.reader.start_search({"a"});
  desk.reader.start_search({});
  // The empty query has ended the search for "a", so its late result must not bring matches back.
  desk.reader.finish_search(*late, late->run({}));
  EXPECT_THAT(search.matches->ranges, IsEmpty());
}

// ---- Selecting ----

TEST(Selections, FollowThePointer) {
  using Released = ReaderSelection::Released;
  auto document = make_document(file_of("один два\r\nthree"), ViewMode::Raw, {});
  ReaderSelection selection;
  auto at = [](size_t place) { return Hit{place, place}; };
  // The letters of "один" are bytes 0 to 7, the space is 8, "два" is 9 to 14, and the line end is
  // 15 and 16.
  auto text = [&] {
    return selection.items() ? document->copy(*selection.items(), selection.side()) : "-";
  };
  selection.press(*document, at(0), 1, false);
  EXPECT_EQ(selection.release(*document, at(0)), Released::Click);
  selection.press(*document, at(0), 1, false);
  EXPECT_TRUE(selection.drag(*document, at(8)));
  EXPECT_EQ(text(), "один");
  selection.drag(*document, at(0));
  // Back at the place of the press nothing is selected, though the button is still down.
  EXPECT_EQ(text(), "-");
  selection.drag(*document, std::nullopt);
  EXPECT_EQ(selection.release(*document, std::nullopt), Released::Selection);
  EXPECT_EQ(text(), "один два\r\nthree") << "below the text lies its end";
  // The last argument extends the selection: its start stays at 0 and only the end moves to 4.
  selection.press(*document, at(4), 1, true);
  EXPECT_EQ(text(), "од");
  selection.press(*document, at(11), 2, false);
  EXPECT_EQ(text(), "два");
  selection.press(*document, at(8), 2, false);
  EXPECT_EQ(text(), "один") << "the pointer is on the space behind it";
  selection.press(*document, at(11), 3, false);
  EXPECT_EQ(text(), "один два");
  selection.drag(*document, at(0));
  // After a triple press the drag goes by whole lines, so moving within the line changes nothing.
  EXPECT_EQ(text(), "один два");
  selection.press(*document, std::nullopt, 1, false);
  EXPECT_EQ(text(), "-");

  document = make_document(file_of("H₂O का"), ViewMode::Raw, {});
  selection.press(*document, at(0), 2, false);
  EXPECT_EQ(text(), "H₂O");
  selection.press(*document, at(6), 2, false);
  EXPECT_EQ(text(), "का") << "a vowel that is a sign at its consonant";
}

TEST(Selections, InADumpHaveWholeBytes) {
  auto dump = make_document(file_of("0123456789"), ViewMode::Hex, {});
  ReaderSelection selection;
  auto digits_of = [&](size_t byte) { return Hit{dump->offset_of(byte), dump->offset_of(byte)}; };
  selection.press(*dump, digits_of(5), 1, false);
  selection.drag(*dump, digits_of(2));
  // Both the byte pressed and the byte reached belong to the selection, even when dragging
  // backwards: 2 to 5, with 6 as the exclusive end.
  EXPECT_EQ(selection.items(), (Range{2, 6}));
  selection.drag(*dump, Hit{12, 12});
  EXPECT_EQ(selection.items(), (Range{2, 6})) << "between two bytes";
  EXPECT_EQ(selection.release(*dump, digits_of(2)), ReaderSelection::Released::Selection);
  selection.press(*dump, Hit{60, 60}, 1, false);
  EXPECT_EQ(selection.side(), Side::Characters);
  // Column 3 is in the offset at the start of the row, where there is no byte, so the press clears
  // the selection.
  selection.press(*dump, Hit{3, 3}, 1, false);
  EXPECT_FALSE(selection.items());
}

}  // namespace
}  // namespace corvel
