// Links and paths on a real screen.
#include "corvel/screen/screen_links.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "corvel/screen/screen_view_state.h"

namespace corvel {
namespace {

// The end is the first column behind a range, so "0:2-14 " covers columns 2 to 13 of row 0. No
// ranges give an empty string.
std::string described(std::span<const LinkRange> ranges) {
  std::string text;
  for (const LinkRange& range : ranges)
    text += fmt::format("{}:{}-{} ", range.row, range.first, range.end);
  return text;
}

class ScreenLinksTest : public testing::Test {
 protected:
  // The view sees what was printed only after the sync. An empty output still syncs, which is
  // needed after the terminal itself was scrolled.
  void feed(std::string_view output) {
    terminal->lock()->feed_bytes(output, {});
    view.sync(*terminal->lock());
  }
  std::string underlined_after(std::string_view output) {
    // Cursor to the corner, screen cleared, attributes reset: each case starts in row 0, whatever
    // the one before left behind.
    feed("\x1b[H\x1b[2J\x1b[m");
    feed(output);
    return underlined();
  }
  std::string underlined() { return described(view.links.underlined(view.content)); }
  // Asks find_screen_item, not the underlined ranges, so a path is found here even while it isn't
  // underlined. A missing line or column shows as 0.
  std::string item_at(ScreenCellPlace cell) {
    std::optional<ScreenItem> item = find_screen_item(view.content, cell);
    if (!item) return "nothing";
    if (auto* path = std::get_if<ScreenPath>(&*item)) {
      return fmt::format("{} line {} column {}", path->path, path->line.value_or(0),
                         path->column.value_or(0));
    }
    auto& link = std::get<ScreenLink>(*item);
    return link.url + (link.confirm ? " asks " : " ") + described(link.ranges);
  }

  std::unique_ptr<headless::Terminal> terminal = headless::Terminal::create(20, 4).value();
  ScreenViewState view;
};

TEST_F(ScreenLinksTest, AreFoundAcrossRowsAndWideCharacters) {
  struct Case {
    const char* name;
    const char* output;
    const char* underlined;
    ScreenCellPlace cell;
    const char* item;
  };
  const Case cases[] = {
      {"a link", "a http://b.c/d. x", "0:2-14 ", {0, 5}, "http://b.c/d 0:2-14 "},
      {"its end", "a http://b.c/d. x", "0:2-14 ", {0, 14}, "nothing"},
      {"over two rows",
       "to http://b.c/defghijklm",
       "0:3-20 1:0-4 ",
       {1, 3},
       "http://b.c/defghijklm 0:3-20 1:0-4 "},
      {"a wide character", "http://b.c/漢 x", "0:0-13 ", {0, 12}, "http://b.c/%E6%BC%A2 0:0-13 "},
      {"a hidden part", "http://b.c/\x1b[8mx\x1b[my", "", {0, 2}, "nothing"},
      {"a word that leads elsewhere",
       "\x1b]8;;http://b.c\x1b\\here\x1b]8;;\x1b\\ x",
       "0:0-4 ",
       {0, 1},
       "http://b.c/ asks 0:0-4 "},
      {"a hyperlink that says where",
       "\x1b]8;;http://b.c\x1b\\http://b.c\x1b]8;;\x1b\\ x",
       "0:0-10 ",
       {0, 1},
       "http://b.c/ 0:0-10 "},
      {"another address than the text",
       "\x1b]8;;http://b.c\x1b\\http://b.d\x1b]8;;\x1b\\",
       "0:0-10 ",
       {0, 1},
       "http://b.c/ asks 0:0-10 "},
      {"a part of an address",
       "\x1b]8;;http://b.c\x1b\\http://b.c\x1b]8;;\x1b\\.evil",
       "0:0-10 ",
       {0, 1},
       "http://b.c/ asks 0:0-10 "},
      {"a hyperlink that is none",
       "\x1b]8;;javascript:x\x1b\\http://b.c\x1b]8;;\x1b\\",
       "",
       {0, 1},
       "nothing"},
      {"a blank hyperlink", "\x1b]8;;http://b.c\x1b\\   \x1b]8;;\x1b\\x", "", {0, 3}, "nothing"},
      {"a path isn't underlined before it's known",
       "a/b.txt:3:4",
       "",
       {0, 2},
       "a/b.txt line 3 column 4"},
      {"blanks", "a b", "", {0, 1}, "nothing"},
      {"outside", "a b", "", {4, 1}, "nothing"},
  };
  for (const Case& test : cases) {
    EXPECT_EQ(underlined_after(test.output), test.underlined) << test.name;
    EXPECT_EQ(item_at(test.cell), test.item) << test.name;
  }
}

TEST_F(ScreenLinksTest, EndWithTheirLineNotWithTheScreen) {
  // The two lines with links wrap into two rows each, which makes six rows with the two empty
  // ones. Two scroll away, so the second link, 21 columns long, is left in rows 2 and 3.
  feed("http://a.b/ccccccccccc\r\n\r\n\r\nx http://a.b/dddddddddd");
  EXPECT_EQ(underlined(), "2:2-20 3:0-3 ");
  // The line starts in the last row and wraps, which scrolls the screen by one. Scrolling the
  // display back by one then shows its first half in row 3 and hides the rest.
  feed("\x1b[2J\x1b[H\r\n\r\n\r\nx http://a.b/dddddddddd\x1b[A");
  terminal->lock()->term().scroll_display(1);
  feed("");
  EXPECT_EQ(underlined(), "") << "nobody can say how it goes on";
  EXPECT_EQ(item_at({3, 5}), "nothing");
}

TEST_F(ScreenLinksTest, FollowWhatTheProgramPrints) {
  // The same as a fresh look finds, whatever has changed and scrolled.
  const char* outputs[] = {"http://a.b/c\r\n",
                           "x\r\n",
                           "see http://a.b/cdefghijklmnop\r\n",
                           "\x1b[2;1Hnew",
                           "\x1b[3;1Hhttp://x.y",
                           "\x1b[K",
                           "\x1b[4;19H://ab\r\n",
                           "\r\n",
                           "http://a.b/cdefghijklmnopqrstuvwxyz",
                           "\x1b[2;3H:",
                           "\x1b[1;1H\x1b[M",
                           "\x1b[L",
                           "\x1b[4;1Hhttp:",
                           "//z\r\n\r\n"};
  // From the second round on, the same outputs meet the rows and the cursor that the round before
  // left.
  for (int round = 0; round < 3; ++round) {
    for (const char* output : outputs) {
      feed(output);
      // Holds nothing from earlier outputs, so a stale line in the view's own links shows up as a
      // difference.
      ScreenLinks fresh;
      fresh.apply_damage({}, view.content.rows.size());
      EXPECT_EQ(underlined(), described(fresh.underlined(view.content))) << output;
    }
  }
}

TEST_F(ScreenLinksTest, UnderlinePathsOnceTheyAreKnownToBeFiles) {
  // Row 0 is filled exactly: a.txt in 0-5, b.txt in 6-11, the link in 12-20. The second b.txt must
  // not be listed again.
  feed("a.txt b.txt http://c\r\nb.txt ");
  EXPECT_EQ(*view.links.path_words(view.content), (std::vector<std::string>{"a.txt", "b.txt"}));
  EXPECT_EQ(underlined(), "0:12-20 ");
  EXPECT_TRUE(view.links.set_files({{"b.txt", "/b.txt"}}));
  EXPECT_FALSE(view.links.set_files({{"b.txt", "/b.txt"}}));
  // Within row 0 the link comes before the path although it stands to its right: the ranges aren't
  // sorted by column.
  EXPECT_EQ(underlined(), "0:12-20 0:6-11 1:0-5 ");
  // hover tells whether the hovered item has changed: column 8 is still in b.txt, while a.txt at
  // column 0 isn't a known file, so moving there ends the hover.
  EXPECT_TRUE(view.hover(ScreenCellPlace{0, 7}));
  EXPECT_EQ(described(*view.hovered_link), "0:6-11 ");
  EXPECT_FALSE(view.hover(ScreenCellPlace{0, 8}));
  EXPECT_TRUE(view.hover(ScreenCellPlace{0, 0}));
  feed("\r\nc.txt");
  EXPECT_EQ(*view.links.path_words(view.content),
            (std::vector<std::string>{"a.txt", "b.txt", "c.txt"}));
}

}  // namespace
}  // namespace corvel
