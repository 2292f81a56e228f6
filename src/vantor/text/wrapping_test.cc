// Characters of the fake text system are 5 pixels wide at font size 10, wide ones 10.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "vantor/platform/fake/fake_text_system.h"
#include "vantor/text/window_text_system.h"

namespace vantor {
namespace {

using testing::ElementsAre;

// Wraps text through the whole path, from `shape_text` down to the fake platform, at font size 10.
struct Wrapping : testing::Test {
  // Kept here as well as in the text system, because tests read its count of layouts. It must be
  // declared before `text_system`, which is built from it.
  std::shared_ptr<FakeTextSystem> platform = std::make_shared<FakeTextSystem>();
  WindowTextSystem text_system{std::make_shared<TextSystem>(platform, std::vector<Font>{})};

  std::vector<WrappedLine> wrap(std::string_view text, std::optional<float> width,
                                std::optional<size_t> clamp = {}) {
    // One run has to cover the whole text, and its length is in bytes: "漢字" needs 6.
    TextRun run{.len = text.size()};
    std::vector<WrappedLine> lines;
    text_system.shape_text(text, 10, {&run, 1}, width, clamp, lines);
    return lines;
  }
};

/// "|" where a line was broken, "/" between paragraphs.
std::string shown(const std::vector<WrappedLine>& lines) {
  std::string all;
  for (const WrappedLine& line : lines) {
    // Comparing addresses finds the first paragraph, which gets no "/" before it.
    if (&line != lines.data()) all += '/';
    std::string text = line.text.into_string();
    // Goes from the last boundary to the first: an inserted "|" moves only what is behind it, so
    // the byte indices still to come stay right.
    for (auto boundary = line.layout->wrap_boundaries.rbegin();
         boundary != line.layout->wrap_boundaries.rend(); ++boundary)
      text.insert(line.layout->glyph_at(*boundary).index, "|");
    all += text;
  }
  return all;
}

TEST_F(Wrapping, BreaksLines) {
  struct Case {
    const char* name;
    std::string_view text;
    std::optional<float> width;
    std::optional<size_t> clamp;
    std::string_view lines;
  };
  // At 5 pixels a character, "foo(bar)" in 20 breaks before "(", since "b" would end at 25. The
  // new line begins at 15, so ")" would end 25 pixels into it and moves too. With a clamp of 3,
  // the first paragraph uses up both breaks, and "e f" stays whole although it is 15 wide.
  const Case cases[] = {
      {"nothing to wrap to", "one two three", {}, {}, "one two three"},
      {"before a word", "a b", 14, {}, "a |b"},
      {"the whole word moves", "one two three", 35, {}, "one two |three"},
      {"a space that has no room begins no line", "one two", 15, {}, "one |two"},
      {"a word that is too long is cut", "abcdefgh", 15, {}, "abc|def|gh"},
      {"leading spaces are no place to break", "  abcd", 20, {}, "  ab|cd"},
      {"before a bracket", "foo(bar)", 20, {}, "foo|(bar|)"},
      {"not inside of a-b, x.y and 100%", "go a-b x.y 100%", 25, {}, "go |a-b |x.y |100%"},
      {"Cyrillic words stay whole", "где мой файл", 40, {}, "где мой |файл"},
      {"between any two ideographs", "漢字漢字", 25, {}, "漢字|漢字"},
      {"a width of less than one character", "ab", 3, {}, "a|b"},
      {"paragraphs", "a\n\nb\n", 50, {}, "a//b/"},
      {"a clamp counts over paragraphs", "a b c d\ne f", 9, 3, "a |b |c d/e f"},
      {"a clamp of 0 is none", "a b c d", 9, 0, "a |b |c |d"},
      {"nothing", "", 50, {}, ""},
  };
  for (const Case& c : cases) EXPECT_EQ(shown(wrap(c.text, c.width, c.clamp)), c.lines) << c.name;
}

// The clamp changes where the text is broken but not how it is shaped. Each call must get its own
// breaks, while all three share a single layout by the platform.
TEST_F(Wrapping, IsRememberedWithWhatWasLeftOfTheClamp) {
  EXPECT_EQ(shown(wrap("a b c d", 9, 2)), "a |b c d");
  EXPECT_EQ(shown(wrap("a b c d", 9)), "a |b |c |d");
  EXPECT_EQ(shown(wrap("a b c d", 9, 3)), "a |b |c d");
  EXPECT_EQ(platform->layouts, 1);
}

TEST_F(Wrapping, SharesRunsBetweenParagraphsWithoutTheirLineFeed) {
  // The first run covers "ab", the line feed and "c"; the last one covers "def". The empty run
  // between them must leave no decoration behind.
  TextRun runs[] = {{.len = 4, .color = white}, {.len = 0}, {.len = 3, .font = {.weight = 700}}};
  std::vector<WrappedLine> lines;
  text_system.shape_text("ab\ncdef", 10, runs, {}, {}, lines);
  auto lengths = [](const WrappedLine& line) {
    std::vector<uint32_t> all;
    for (const DecorationRun& run : line.decoration_runs) all.push_back(run.len);
    return all;
  };
  ASSERT_EQ(lines.size(), 2u);
  EXPECT_THAT(lengths(lines[0]), ElementsAre(2));
  EXPECT_THAT(lengths(lines[1]), ElementsAre(1, 3));
  // "c" and "def" differ in font weight, so the shaped line needs a run for each.
  EXPECT_EQ(lines[1].layout->unwrapped_layout->runs.size(), 2u);
}

TEST_F(Wrapping, FindsPlacesInWrappedLines) {
  std::vector<WrappedLine> lines = wrap("one two three", 35);  // "one two |three"
  const WrappedLineLayout& layout = *lines[0].layout;
  EXPECT_EQ(layout.width(), 35);
  EXPECT_EQ(layout.position_for_index(2, 20), (Point{10, 0}));
  // Index 8 is where the line was broken. It belongs to the upper line at x 40, not to the lower
  // one at x 0.
  EXPECT_EQ(layout.position_for_index(8, 20), (Point{40, 0}));  // the end of the first line
  EXPECT_EQ(layout.position_for_index(9, 20), (Point{5, 20}));
  EXPECT_EQ(layout.position_for_index(13, 20), (Point{25, 20}));
  EXPECT_EQ(layout.position_for_index(14, 20), std::nullopt);

  struct Case {
    Point position;
    WrappedLineLayout::Index exact;
    WrappedLineLayout::Index closest;
  };
  // On the second line x counts from 40, so {9, 20} is at 49 of the long line: inside character 9,
  // which spans 45 to 50, and nearest to boundary 10. A point left of that line gives its start,
  // 8, as an error, and one to the right gives 13.
  const Case cases[] = {
      {{0, 0}, 0, 0},
      {{9, 0}, 1, 2},
      {{-1, 0}, std::unexpected(0), std::unexpected(0)},
      {{100, 19}, std::unexpected(8), std::unexpected(8)},
      {{9, 20}, 9, 10},
      {{-1, 20}, std::unexpected(8), std::unexpected(8)},
      {{100, 20}, std::unexpected(13), std::unexpected(13)},
      {{0, 40}, std::unexpected(0), std::unexpected(0)},
      {{3, -5}, 0, 1},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(layout.index_for_position(c.position, 20), c.exact) << debug_text(c.position);
    EXPECT_EQ(layout.closest_index_for_position(c.position, 20), c.closest)
        << debug_text(c.position);
  }
}

TEST_F(Wrapping, TruncatesALineWithItsRuns) {
  struct Case {
    std::string_view text;
    float width;
    std::string_view suffix;
    std::string_view result;
    std::vector<size_t> runs;
  };
  // In 29 pixels "..." takes 15, which leaves room for "ab". The suffix joins the run in which the
  // text was cut, so the second run becomes 3 long. Lengths are bytes: "abc…" has 3 + 3, split
  // into 2 and 4. A suffix that is itself too wide is still put out whole.
  const Case cases[] = {
      {"abcdef", 30, "...", "abcdef", {2, 4}},  // fits, though the suffix would not
      {"abcdef", 29, "...", "ab...", {2, 3}},  {"abcdef", 24, "…", "abc…", {2, 4}},
      {"abcdef", 10, "...", "...", {3}},       {"abcdef", 0, "", "", {0}},
      {"яяяяяя", 20, "…", "яя…", {2, 5}},
  };
  LineWrapperHandle wrapper = text_system.line_wrapper({}, 10);
  for (const Case& c : cases) {
    std::vector<TextRun> runs = {{.len = 2}, {.len = c.text.size() - 2}};
    // Has to come before `truncate_line`, which changes the lengths in `runs`.
    auto layout = text_system.layout_line(c.text, 10, runs);
    EXPECT_EQ(wrapper->truncate_line(c.text, *layout, c.width, c.suffix, runs), c.result);
    std::vector<size_t> lengths;
    for (const TextRun& run : runs) lengths.push_back(run.len);
    EXPECT_EQ(lengths, c.runs) << c.text << " in " << c.width;
  }
}

TEST_F(Wrapping, KeepsTogetherWhatIsDrawnAsOne) {
  // Three times a letter with an accent, as fonts draw it: two glyphs for three bytes.
  const std::string_view text = "e\u0301e\u0301e\u0301";
  LineLayout layout{.width = 15, .runs = {{}}, .len = text.size()};
  // Both glyphs of a letter carry the index of its first byte: 0, 3 and 6. That shared index is
  // what marks them as one.
  for (size_t letter = 0; letter < 3; ++letter) {
    float x = 5 * static_cast<float>(letter);
    for (float offset : {0, 3})
      layout.runs[0].glyphs.push_back({.position = {x + offset, 0}, .index = 3 * letter});
  }
  // A width of 4 is less than one letter, so every letter gets its own line. The breaks fall on
  // glyphs 2 and 4, never on an accent at 1, 3 or 5.
  EXPECT_THAT(compute_wrap_boundaries(layout, text, 4, 9),
              ElementsAre(WrapBoundary{0, 2}, WrapBoundary{0, 4}));

  // The accents by themselves would be as wide as the letters.
  LineWrapperHandle wrapper = text_system.line_wrapper({}, 10);
  std::vector<TextRun> runs = {{.len = text.size()}};
  EXPECT_EQ(wrapper->truncate_line(text, layout, 15, "…", runs), text);
  // One letter and the suffix take 10 pixels; a second letter would make it 15.
  EXPECT_EQ(wrapper->truncate_line(text, layout, 14, "…", runs), "e\u0301…");
}

TEST_F(Wrapping, MeasuresEachCharacterOnce) {
  // The handle is gone at the end of the statement, so the next line can only avoid another layout
  // if the measured width outlives it.
  text_system.line_wrapper({}, 10)->width_for_char('a');
  text_system.line_wrapper({}, 10)->width_for_char('a');
  EXPECT_EQ(platform->layouts, 1);
  // Two at a time are two wrappers, and another size has its own.
  LineWrapperHandle first = text_system.line_wrapper({}, 10);
  // `first` is still held here, so its wrapper can't be handed out a second time.
  EXPECT_NE(first.get(), text_system.line_wrapper({}, 10).get());
  EXPECT_EQ(text_system.line_wrapper({}, 10.5f)->width_for_char('a'), 5.25f);
}

}  // namespace
}  // namespace vantor
