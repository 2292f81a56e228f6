/*
 * Draws lists of both kinds in a fake window and compares which rows are painted and where. A test
 * gives show() a function that builds its list, then scrolls with wheel() or changes something
 * through rows_after(), and reads the new frame back as text by rows(). That works because a row's
 * number is coded in its width. The last test needs no window: it runs random changes on RowSizes
 * and on a plain vector side by side.
 */
#include "vantor/elements/list.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numeric>
#include <random>

#include "vantor/elements/canvas.h"
#include "vantor/elements/div.h"
#include "vantor/elements/fake/colors.h"
#include "vantor/elements/fake/shown_view.h"
#include "vantor/elements/uniform_list.h"

namespace vantor {
namespace {

/// Rows that are as wide as their number says, so that it can be read from the scene.
struct Rows {
  std::function<AnyElement(EntityContext<Rows>&)> draw;
  std::function<float(size_t)> height = [](size_t) { return 20; };
  // Counts rows over all frames, so a test can tell that a long list didn't make every row.
  size_t made = 0;

  explicit Rows(decltype(draw) draw) : draw(std::move(draw)) {}
  AnyElement render(Window&, EntityContext<Rows>& cx) { return draw(cx); }

  // The width is the row number plus one, so that row 0 has a width too. Lists::rows() takes the
  // one off again.
  static auto make(EntityContext<Rows>& cx) {
    return cx.listener([](Rows& self, const ListRows& rows, Window&, auto&) {
      for (size_t row : rows) {
        ++self.made;
        rows.add(div().w(static_cast<float>(row) + 1).h(self.height(row)).bg(red));
      }
    });
  }
};

// A window with one Rows view, drawn by a function that the test supplies. Those functions mostly
// hold the test's variables by reference, so a test can change them between frames.
class Lists : public testing::Test {
 protected:
  template <class F>
  void show(F draw) {
    // Calling this again within a test throws the old view away and starts with a new one.
    shown.emplace(std::function<AnyElement(EntityContext<Rows>&)>(draw));
  }
  /// The rows with their upper edges: "3@-10 4@10 ...".
  std::string rows() {
    std::string text;
    std::string seen = shown->seen();
    // The loop ends because the last line ends in a newline too: one past it is the size of the
    // text. With no newline found, npos + 1 would be 0 and the loop would begin again.
    for (size_t line = 0; line < seen.size(); line = seen.find('\n', line) + 1) {
      float x, y, width;
      // Lines of other kinds don't match and are skipped. Other red boxes do match, and read as a
      // row one less than their width.
      if (std::sscanf(seen.c_str() + line, "quad %f,%f %fx", &x, &y, &width) == 3)
        text += fmt::format("{}@{} ", std::lround(width) - 1, y);
    }
    return text;
  }
  std::string rows_after(auto change) {
    change();
    // The change happens outside the view, which isn't told of it, so a new frame is asked for
    // here.
    shown->with_window([](Window& window, App&) { window.refresh(); });
    return rows();
  }
  // Negative pixels go down the list, towards higher rows.
  void wheel(float pixels) {
    shown->input(WheelScroll{.position = {1, 30}, .delta = {.amount = {0, pixels}}});
  }

  std::optional<ShownView<Rows>> shown;
};

// ---- Rows that are all alike ----

TEST_F(Lists, UniformOnesMakeOnlyTheRowsOnScreen) {
  UniformListScrollHandle handle;
  show([&](EntityContext<Rows>& cx) {
    return AnyElement(uniform_list("rows", 1'000'000, Rows::make(cx)).h(50).track_scroll(handle));
  });
  EXPECT_EQ(rows(), "0@0 1@20 2@40 ");
  // Scrolled by 30, row 0 is gone and 10 of the 20 pixels of row 1 are cut off.
  wheel(-30);
  EXPECT_EQ(rows(), "1@-10 2@10 3@30 ");

  using enum ScrollStrategy;
  auto scroll_to = [&](size_t row, ScrollStrategy strategy) {
    return rows_after([&] { handle.scroll_to_item(row, strategy); });
  };
  EXPECT_EQ(scroll_to(50, Top), "50@0 51@20 52@40 ");
  // In the middle, a row of 20 has (50 - 20) / 2 = 15 above it. At the bottom it begins at 50 - 20
  // = 30.
  EXPECT_EQ(scroll_to(50, Center), "49@-5 50@15 51@35 ");
  EXPECT_EQ(scroll_to(50, Bottom), "48@-10 49@10 50@30 ");
  // Row 0 can't stand at 15, since nothing comes before it: the start of the list is the limit.
  EXPECT_EQ(scroll_to(0, Center), "0@0 1@20 2@40 ");
  // Row 2 reaches from 40 to 60 in a list of 50, so revealing it moves the list by just 10, and
  // row 1 stays in full view.
  EXPECT_EQ(rows_after([&] { handle.reveal_item(2, Bottom); }), "0@-10 1@10 2@30 ");
  EXPECT_EQ(rows_after([&] { handle.reveal_item(1, Top); }), "0@-10 1@10 2@30 ");  // can be seen
  EXPECT_LT(shown->update([](Rows& self, auto&) { return self.made; }), 100u);
}

TEST_F(Lists, UniformOnesStayEvenHoweverFarTheyReach) {
  UniformListScrollHandle handle;
  show([&](EntityContext<Rows>& cx) {
    return AnyElement(uniform_list("rows", 1'000'000, Rows::make(cx)).h(50).track_scroll(handle));
  });
  shown->update([](Rows& self, auto&) { self.height = [](size_t) { return 23.0f; }; });
  // Row 900001 begins at 900001 * 23 = 20700023. Above 2^24 a float holds only even whole numbers,
  // and the nearest that is taken here is 20700024, hence the -1. What counts is that the rows
  // after it still stand exactly 23 apart.
  EXPECT_EQ(rows_after([&] { handle.scroll_to_item(900'001, ScrollStrategy::Top); }),
            "900001@-1 900002@22 900003@45 ");
}

TEST_F(Lists, UniformOnesHavePaddingAndMayStandOnTheirHead) {
  UniformListScrollHandle handle;
  handle.set_flipped(true);
  show([&](EntityContext<Rows>& cx) {
    return AnyElement(
        uniform_list("rows", 10, Rows::make(cx))
            .h(60)
            .p(10)
            .track_scroll(handle)
            .decoration([](const UniformListDecoration& place, Window&, App&) -> AnyElement {
              // The width tells how many rows the decoration was given: 100 + 3 is read back as
              // 102.
              return div().w(100 + static_cast<float>(place.end - place.first)).h(5).bg(red);
            }));
  });
  // Standing on its head, the list has row 9 uppermost, right below the padding of 10. Row 7 at 50
  // lies in the lower padding and can still be seen.
  EXPECT_EQ(rows(), "7@50 8@30 9@10 102@10 ");
  // Row 0 is now the lowest and ends at 30 + 20 = 50, which leaves the padding below it. The
  // decoration has scrolled out of sight with the upper end.
  EXPECT_EQ(rows_after([&] { handle.scroll_to_item(0, ScrollStrategy::Top); }), "0@30 1@10 2@-10 ");
}

TEST_F(Lists, UniformOnesScrollAsFarAsTheirWidestRowReaches) {
  UniformListScrollHandle handle;
  show([&](EntityContext<Rows>&) {
    auto make = [](const ListRows& rows, Window&, App&) {
      for (size_t row : rows)
        rows.add(div().row().h(20).child(div().flex_none().w(row == 2 ? 250 : 30).h(20)));
    };
    return AnyElement(uniform_list("rows", 9, make)
                          .w(100)
                          .h(50)
                          .measure_item(2)
                          .scroll_horizontally()
                          .track_scroll(handle));
  });
  // Row 2 is 250 wide in a list of 100, which leaves 150 to scroll. Nine rows of 20 make 180 in a
  // height of 50, which leaves 130.
  EXPECT_EQ(handle.base().max_offset(), Size(150, 130));
}

TEST_F(Lists, UniformOnesWithoutRowsOrHeightShowNothing) {
  for (size_t count : {0, 5}) {
    show([&](EntityContext<Rows>& cx) {
      return AnyElement(uniform_list("rows", count, Rows::make(cx)).h(50));
    });
    // With a height of zero, the number of rows that fit can't be found by dividing. The list must
    // come out empty instead.
    shown->update([](Rows& self, auto&) { self.height = [](size_t) { return 0.0f; }; });
    EXPECT_EQ(rows_after([] {}), "");
  }
}

// ---- Rows of any height ----

TEST_F(Lists, KeepTheirRowWhileThoseAboveChange) {
  ListState state(100, ListAlignment::Top, 30);
  show([&](EntityContext<Rows>& cx) { return AnyElement(list(state, Rows::make(cx)).h(50)); });
  shown->update(
      [](Rows& self, auto&) { self.height = [](size_t row) { return row % 2 ? 30.0f : 20.0f; }; });
  // The first frame may have measured rows at 20, so the reset makes the list forget those sizes.
  // Row 1 then fills 20 to 50 exactly.
  EXPECT_EQ(rows_after([&] { state.reset(100); }), "0@0 1@20 ");
  EXPECT_EQ(state.logical_scroll_top(), (ListOffset{0, 0}));

  wheel(-25);
  // The wheel leaves the place at {0, 25}. Row 0 is 20 high, so the frame turns that into 5 pixels
  // inside row 1.
  EXPECT_EQ(rows(), "1@-5 2@25 3@45 ");
  EXPECT_EQ(state.logical_scroll_top(), (ListOffset{1, 5}));
  EXPECT_EQ(state.bounds_for_item(2), (Bounds{{0, 25}, {200, 20}}));
  // Row 0 lies above the place and row 50 hasn't been measured, so neither has bounds.
  EXPECT_EQ(state.bounds_for_item(0), std::nullopt);
  EXPECT_EQ(state.bounds_for_item(50), std::nullopt);

  state.scroll_to({5, 12});
  // Two rows above the place give way to three, so row 5 becomes 6 and keeps its offset.
  state.splice(2, 4, 3);
  EXPECT_EQ(state.logical_scroll_top(), (ListOffset{6, 12}));
  state.splice(7, 9, 1);
  EXPECT_EQ(state.logical_scroll_top(), (ListOffset{6, 12}));
  // Row 6 itself is among the removed ones. The place falls back to where they were, without an
  // offset.
  state.splice(4, 8, 0);
  EXPECT_EQ(state.logical_scroll_top(), (ListOffset{4, 0}));
  // By now 100 + 1 - 1 - 4 = 96 rows are left, and a row past them means the end.
  state.scroll_to({500, 3});
  EXPECT_EQ(state.logical_scroll_top(), (ListOffset{96, 0}));
  EXPECT_EQ(rows_after([] {}), "94@0 95@20 ");  // the end, at the lower edge
}

TEST_F(Lists, ThatBeginAtTheBottomStayThere) {
  ListState state(3, ListAlignment::Bottom, 30);
  show([&](EntityContext<Rows>& cx) { return AnyElement(list(state, Rows::make(cx)).h(100)); });
  // Three rows of 20 leave 40 free, and that room is above them.
  EXPECT_EQ(rows(), "0@40 1@60 2@80 ");
  // Nobody has scrolled yet, so the list follows its end: the last five of seven rows fill the
  // 100.
  EXPECT_EQ(rows_after([&] { state.splice(3, 3, 4); }), "2@0 3@20 4@40 5@60 6@80 ");
  wheel(30);
  EXPECT_EQ(rows(), "0@-10 1@10 2@30 3@50 4@70 5@90 ");
  // Whoever reads on isn't disturbed.
  EXPECT_EQ(rows_after([&] { state.splice(7, 7, 1); }), "0@-10 1@10 2@30 3@50 4@70 5@90 ");
  wheel(-500);  // as far as it knows its rows
  wheel(-500);
  // Back at the end, the list follows new rows again, and row 8 comes into view by itself.
  EXPECT_EQ(rows_after([&] { state.splice(8, 8, 1); }), "4@0 5@20 6@40 7@60 8@80 ");
}

TEST_F(Lists, ScrollThroughRowsThatNobodyHasSeen) {
  // With no overdraw, hardly a row is measured beyond those in sight; with 200 some are. The
  // results must not differ.
  for (float overdraw : {0, 200}) {
    ListState state(1000, ListAlignment::Top, overdraw);
    show([&](EntityContext<Rows>& cx) { return AnyElement(list(state, Rows::make(cx)).h(40)); });
    // Several notches before the next frame.
    auto notches = [&](int count, float pixels) {
      // The input goes to the window system directly, so that the distances add up before a frame
      // is drawn: ten times 60 is 600, or 30 rows.
      for (int i = 0; i < count; ++i)
        shown->system->input(WheelScroll{.position = {1, 1}, .delta = {.amount = {0, pixels}}});
      return rows();
    };
    EXPECT_EQ(rows(), "0@0 1@20 ");
    EXPECT_EQ(notches(10, -60), "30@0 31@20 ");
    EXPECT_EQ(rows_after([&] { state.scroll_to({500, 0}); }), "500@0 501@20 ");
    EXPECT_EQ(notches(4, 60), "488@0 489@20 ");
    // Both big leaps go far beyond the 20000 pixels of all rows and must stop at the last full
    // view and at row 0.
    EXPECT_EQ(notches(1, -30'000), "998@0 999@20 ");
    EXPECT_EQ(notches(1, 30'000), "0@0 1@20 ");
  }
}

TEST_F(Lists, GoOnWithTheNextRowWhenTheFirstOneShrinks) {
  ListState state(50, ListAlignment::Top, 100);
  show([&](EntityContext<Rows>& cx) { return AnyElement(list(state, Rows::make(cx)).h(60)); });
  auto set_height = [&](float height) {
    shown->update([&](Rows& self, auto&) {
      self.height = [height](size_t row) { return row == 5 ? height : 20; };
    });
  };
  set_height(400);
  EXPECT_EQ(rows_after([&] { state.scroll_to({5, 350}); }), "5@-350 6@50 ");
  // The place is 350 into a row that is now only 20 high. The list begins with row 6; had the
  // other 330 been carried on, it would stand in row 22.
  EXPECT_EQ(rows_after([&] { set_height(20); }), "6@0 7@20 8@40 ");
  wheel(10);
  EXPECT_EQ(rows(), "5@-10 6@10 7@30 8@50 ");
}

TEST_F(Lists, BeginAtTheStartWhenTheirFirstRowsCome) {
  ListState state(0, ListAlignment::Top, 100);
  show([&](EntityContext<Rows>& cx) { return AnyElement(list(state, Rows::make(cx)).h(40)); });
  EXPECT_EQ(rows(), "");
  // A row inserted at the place pushes the place down. For a list without rows that would mean row
  // 30, the end, so splice() forgets the place first.
  EXPECT_EQ(rows_after([&] { state.splice(0, 0, 30); }), "0@0 1@20 ");
  wheel(-100);
  EXPECT_EQ(rows_after([&] { state.splice(0, 30, 0); }), "");
  EXPECT_EQ(rows_after([&] { state.splice(0, 0, 30); }), "0@0 1@20 ");
}

TEST_F(Lists, CanBeAsLargeAsTheirRows) {
  size_t count = 3;
  std::optional<ListState> state;
  show([&](EntityContext<Rows>& cx) {
    // A new state is made only when the count differs. Made anew in each frame, it would lose its
    // place.
    if (!state || state->item_count() != count) state.emplace(count, ListAlignment::Top, 0);
    return AnyElement(div()
                          .column()
                          .h(100)
                          .child(list(*state, Rows::make(cx)).sized_by_content())
                          .child(div().size(8).flex_none().bg(red)));
  });
  // The last entry isn't row 7 but the bar under the list, which is 8 wide.
  EXPECT_EQ(rows(), "0@0 1@20 2@40 7@60 ");
  // Fifty rows would need 1000, so the list gives way and gets what the bar leaves: 100 - 8 = 92.
  EXPECT_EQ(rows_after([&] { count = 50; }), "0@0 1@20 2@40 3@60 4@80 7@92 ");
  wheel(-30);  // its place is its own, however much of it was measured
  EXPECT_EQ(rows(), "1@-10 2@10 3@30 4@50 5@70 6@90 7@92 ");
}

TEST_F(Lists, WithABorderCanBeScrolledToTheirEnd) {
  show([&](EntityContext<Rows>& cx) {
    return AnyElement(uniform_list("rows", 10, Rows::make(cx)).h(68).border(4));
  });
  wheel(-500);
  // The border takes 4 from each end of the 68. Row 9 ends at 44 + 20 = 64, just above the lower
  // border.
  EXPECT_EQ(rows(), "7@4 8@24 9@44 ");
}

TEST_F(Lists, ScrollToWhatAsksToBeSeen) {
  ListState state(50, ListAlignment::Top, 30);
  std::optional<size_t> wanted;
  show([&](EntityContext<Rows>&) {
    return AnyElement(list(state, [&](const ListRows& rows, Window&, App&) {
                        for (size_t row : rows) {
                          rows.add(canvas(
                                       [&, row](const Bounds& bounds, Window& window, App&) {
                                         // An empty wanted equals no row. A row can ask only while
                                         // it is being made, so both wanted rows are ones near the
                                         // view.
                                         if (row == wanted) window.request_autoscroll(bounds);
                                         return true;
                                       },
                                       [](const Bounds&, bool, Window&, App&) {})
                                       .w(static_cast<float>(row) + 1)
                                       .h(20)
                                       .bg(red));
                        }
                      }).h(50));
  });
  EXPECT_EQ(rows(), "0@0 1@20 2@40 ");
  // Row 2 ended at 60 in a list of 50, so the list moves by 10. Asking for row 0, which is then
  // cut off at -10, moves it back.
  EXPECT_EQ(rows_after([&] { wanted = 2; }), "0@-10 1@10 2@30 ");
  EXPECT_EQ(rows_after([&] { wanted = 0; }), "0@0 1@20 2@40 ");
}

TEST_F(Lists, OfOneViewHaveClicksOfTheirOwn) {
  ListState states[] = {{3, ListAlignment::Top, 0}, {3, ListAlignment::Top, 0}};
  std::string log;
  show([&](EntityContext<Rows>&) {
    Div& page = div();
    for (size_t side : {0, 1}) {
      page.child(list(states[side], [&log, side](const ListRows& rows, Window&, App&) {
                   for (size_t row : rows)
                     rows.add(div().h(20).on_click([&log, side, row](auto&&...) {
                       log += fmt::format("{}:{} ", side, row);
                     }));
                 }).h(50));
    }
    return AnyElement(page);
  });
  shown->click({5, 25});
  // The second list begins at 50, so 75 is 25 into it and hits its row 1. The two rows share a
  // number and a view, yet each must get its own click.
  shown->click({5, 75});
  EXPECT_EQ(log, "0:1 1:1 ");
}

TEST_F(Lists, KeepTheRowWithTheFocus) {
  // No overdraw, so row 1 isn't made merely for being near the rows in sight.
  ListState state(50, ListAlignment::Top, 0);
  std::optional<FocusHandle> handle;
  std::string log;
  show([&](EntityContext<Rows>& cx) {
    if (!handle) handle = cx.app().new_focus_handle();
    return AnyElement(list(state,
                           [&](const ListRows& rows, Window&, App&) {
                             for (size_t row : rows) {
                               Div& box = div().w(static_cast<float>(row) + 1).h(20).bg(red);
                               if (row == 1)
                                 box.track_focus(*handle).on_key_down(
                                     [&](auto&&...) { log += "key "; });
                               rows.add(box);
                             }
                           })
                          .h(40)
                          .pb(20));
  });
  // This tells the list which row to keep making. Without the row in the frame, its key handler
  // couldn't be reached.
  state.set_focus_handle(1, *handle);
  shown->with_window([&](Window& window, App&) { window.focus(*handle); });
  EXPECT_EQ(rows_after([&] { state.scroll_to({10, 0}); }), "10@0 11@20 ");
  shown->type("a");
  EXPECT_EQ(log, "key ");
  // Nor does it show in the room below the last one.
  EXPECT_EQ(rows_after([&] { state.scroll_to({49, 0}); }), "49@0 ");
}

TEST_F(Lists, HideAndFade) {
  ListState states[] = {{1, ListAlignment::Top, 0}, {1, ListAlignment::Top, 0}};
  show([&](EntityContext<Rows>& cx) {
    return AnyElement(div()
                          .child(list(states[0], Rows::make(cx)).h(20).invisible())
                          .child(list(states[1], Rows::make(cx)).h(20).opacity(0.5f)));
  });
  // The invisible list paints nothing but keeps its 20 pixels, so the other one begins at 20.
  EXPECT_EQ(shown->seen(), "quad 0,20 1x20 #ff0000 50%\n");
}

TEST_F(Lists, KnowARowByItsNameWhereverItGoes) {
  std::vector<size_t> names(50);
  std::iota(names.begin(), names.end(), 0);
  std::string log;
  auto make = [&](const ListRows& rows, Window&, App&) {
    for (size_t row : rows) {
      size_t name = names[row];
      rows.add(div()
                   .id(name)
                   .h(20)
                   .focusable()
                   .on_key_down([&, name](auto&&...) { log += fmt::format("key {} ", name); })
                   .on_click([&, name](auto&&...) { log += fmt::format("click {} ", name); }));
    }
  };
  for (bool is_uniform : {false, true}) {
    ListState state(50, ListAlignment::Top, 0);
    UniformListScrollHandle handle;
    show([&](EntityContext<Rows>&) {
      if (is_uniform)
        return AnyElement(uniform_list("rows", names.size(), make).h(100).track_scroll(handle));
      return AnyElement(list(state, make).h(100));
    });
    shown->seen();
    // This hits row 1, whose name is 1, and gives it the focus.
    shown->press({5, 25});
    // Another row comes above it, and the list goes on to where it was.
    names.insert(names.begin(), 100);
    state.splice(0, 0, 1);
    // Name 1 is now in row 2. With row 1 at the top it is under the pointer at 25 again, so press
    // and release meet the same name under two numbers.
    state.scroll_to({1, 0});
    handle.scroll_to_item(1, ScrollStrategy::Top);
    shown->with_window([](Window& window, App&) { window.refresh(); });
    shown->draw();
    shown->release({5, 25});
    shown->type("a");
    // The exchange also empties the log for the round with the other kind of list.
    EXPECT_EQ(std::exchange(log, ""), "click 1 key 1 ");
    names.erase(names.begin());
  }
}

// ---- What is known of rows ----

TEST(RowSizes, KnowAsMuchAsAPlainListWould) {
  // The fixed seed makes each run take the same steps.
  std::mt19937 random(7);
  auto below = [&](size_t end) { return std::uniform_int_distribution<size_t>(0, end)(random); };
  std::vector<std::optional<Size>> plain;
  RowSizes rows;
  for (int step = 0; step < 3000; ++step) {
    size_t start = below(plain.size());
    size_t end = start + below(std::min<size_t>(plain.size() - start, 900));
    // One step in ten replaces rows, the others measure them. Both take up to 900 rows at once,
    // and start may be one past the last row.
    if (below(9) == 0) {
      size_t count = below(1000);
      rows.splice(start, end, count);
      plain.erase(plain.begin() + static_cast<ptrdiff_t>(start),
                  plain.begin() + static_cast<ptrdiff_t>(end));
      plain.insert(plain.begin() + static_cast<ptrdiff_t>(start), count, std::nullopt);
    } else {
      std::vector<Size> sizes(end - start);
      // Whole heights add up exactly in a double, in whatever order, so the sums below can be
      // compared for equality.
      for (Size& size : sizes) size = {1, static_cast<float>(1 + below(30))};
      rows.set(start, sizes);
      std::ranges::copy(sizes, plain.begin() + static_cast<ptrdiff_t>(start));
    }
    ASSERT_EQ(rows.count(), plain.size());
    // For an empty list, size() - 1 would wrap around.
    if (plain.empty()) continue;
    size_t row = below(plain.size() - 1);
    EXPECT_EQ(rows.size(row), plain[row]);
    double height = 0;
    // A row that hasn't been measured counts as having no height.
    for (size_t i = 0; i < row; ++i) height += plain[i] ? plain[i]->height : 0;
    ASSERT_EQ(rows.height_before(row), height);
  }
}

}  // namespace
}  // namespace vantor
