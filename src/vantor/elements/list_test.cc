#include "vantor/elements/list.h"

#include <gtest/gtest.h>

#include <random>

#include "vantor/elements/canvas.h"
#include "vantor/elements/div.h"
#include "vantor/elements/fake/shown_view.h"
#include "vantor/elements/uniform_list.h"

namespace vantor {
namespace {

const Hsla red = color_from_rgb_hex(0xFF0000);

/// Rows that are as wide as their number says, so that it can be read from the scene.
struct Rows {
  std::function<AnyElement(EntityContext<Rows>&)> draw;
  std::function<float(size_t)> height = [](size_t) { return 20; };
  size_t made = 0;

  explicit Rows(decltype(draw) draw) : draw(std::move(draw)) {}
  AnyElement render(Window&, EntityContext<Rows>& cx) { return draw(cx); }

  static auto make(EntityContext<Rows>& cx) {
    return cx.listener([](Rows& self, const ListRows& rows, Window&, auto&) {
      for (size_t row : rows) {
        ++self.made;
        rows.add(div().w(static_cast<float>(row) + 1).h(self.height(row)).bg(red));
      }
    });
  }
};

class Lists : public testing::Test {
 protected:
  template <class F>
  void show(F draw) {
    shown.emplace(std::function<AnyElement(EntityContext<Rows>&)>(draw));
  }
  /// The rows with their upper edges: "3@-10 4@10 ...".
  std::string rows() {
    std::string text;
    std::string seen = shown->seen();
    for (size_t line = 0; line < seen.size(); line = seen.find('\n', line) + 1) {
      float x, y, width;
      if (std::sscanf(seen.c_str() + line, "quad %f,%f %fx", &x, &y, &width) == 3)
        text += fmt::format("{}@{} ", width - 1, y);
    }
    return text;
  }
  std::string rows_after(auto change) {
    change();
    shown->with_window([](Window& window, App&) { window.refresh(); });
    return rows();
  }
  void wheel(float pixels) {
    shown->input(WheelScroll{.position = {1, 50}, .delta = {.amount = {0, pixels}}});
  }

  std::optional<ShownView<Rows>> shown;
};

// ---- Rows that are all alike ----

TEST_F(Lists, uniform_ones_make_only_the_rows_on_screen) {
  UniformListScrollHandle handle;
  show([&](EntityContext<Rows>& cx) {
    return AnyElement(uniform_list("rows", 1'000'000, Rows::make(cx)).h(50).track_scroll(handle));
  });
  EXPECT_EQ(rows(), "0@0 1@20 2@40 ");
  wheel(-30);
  EXPECT_EQ(rows(), "1@-10 2@10 3@30 ");

  using enum ScrollStrategy;
  auto scroll_to = [&](size_t row, ScrollStrategy strategy) {
    return rows_after([&] { handle.scroll_to_item(row, strategy); });
  };
  EXPECT_EQ(scroll_to(50, Top), "50@0 51@20 52@40 ");
  EXPECT_EQ(scroll_to(50, Center), "49@-5 50@15 51@35 ");
  EXPECT_EQ(scroll_to(50, Bottom), "48@-10 49@10 50@30 ");
  EXPECT_EQ(scroll_to(0, Center), "0@0 1@20 2@40 ");
  EXPECT_EQ(rows_after([&] { handle.reveal_item(2, Bottom); }), "0@-10 1@10 2@30 ");
  EXPECT_EQ(rows_after([&] { handle.reveal_item(1, Top); }), "0@-10 1@10 2@30 ");  // can be seen
  EXPECT_LT(shown->update([](Rows& self, auto&) { return self.made; }), 100u);
}

TEST_F(Lists, uniform_ones_have_padding_and_may_stand_on_their_head) {
  UniformListScrollHandle handle;
  handle.set_flipped(true);
  show([&](EntityContext<Rows>& cx) {
    return AnyElement(
        uniform_list("rows", 10, Rows::make(cx))
            .h(60)
            .p(10)
            .track_scroll(handle)
            .decoration([](const UniformListDecoration& place, Window&, App&) -> AnyElement {
              return div().w(100 + static_cast<float>(place.end - place.first)).h(5).bg(red);
            }));
  });
  EXPECT_EQ(rows(), "7@50 8@30 9@10 102@10 ");
  EXPECT_EQ(rows_after([&] { handle.scroll_to_item(0, ScrollStrategy::Top); }), "0@30 1@10 2@-10 ");
}

TEST_F(Lists, uniform_ones_without_rows_or_height_show_nothing) {
  for (size_t count : {0, 5}) {
    show([&](EntityContext<Rows>& cx) {
      return AnyElement(uniform_list("rows", count, Rows::make(cx)).h(50));
    });
    shown->update([](Rows& self, auto&) { self.height = [](size_t) { return 0.0f; }; });
    EXPECT_EQ(rows_after([] {}), "");
  }
}

// ---- Rows of any height ----

TEST_F(Lists, keep_their_row_while_those_above_change) {
  ListState state(100, ListAlignment::Top, 30);
  show([&](EntityContext<Rows>& cx) { return AnyElement(list(state, Rows::make(cx)).h(50)); });
  shown->update(
      [](Rows& self, auto&) { self.height = [](size_t row) { return row % 2 ? 30.0f : 20.0f; }; });
  EXPECT_EQ(rows_after([&] { state.reset(100); }), "0@0 1@20 ");
  EXPECT_EQ(state.logical_scroll_top(), (ListOffset{0, 0}));

  wheel(-25);
  EXPECT_EQ(rows(), "1@-5 2@25 3@45 ");
  EXPECT_EQ(state.logical_scroll_top(), (ListOffset{1, 5}));
  EXPECT_EQ(state.bounds_for_item(2), (Bounds{{0, 25}, {200, 20}}));
  EXPECT_EQ(state.bounds_for_item(0), std::nullopt);
  EXPECT_EQ(state.bounds_for_item(50), std::nullopt);

  state.scroll_to({5, 12});
  state.splice(2, 4, 3);
  EXPECT_EQ(state.logical_scroll_top(), (ListOffset{6, 12}));
  state.splice(7, 9, 1);
  EXPECT_EQ(state.logical_scroll_top(), (ListOffset{6, 12}));
  state.splice(4, 8, 0);
  EXPECT_EQ(state.logical_scroll_top(), (ListOffset{4, 0}));
  state.scroll_to({500, 3});
  EXPECT_EQ(state.logical_scroll_top(), (ListOffset{96, 0}));
  EXPECT_EQ(rows_after([] {}), "94@0 95@20 ");  // the end, at the lower edge
}

TEST_F(Lists, that_begin_at_the_bottom_stay_there) {
  ListState state(3, ListAlignment::Bottom, 30);
  show([&](EntityContext<Rows>& cx) { return AnyElement(list(state, Rows::make(cx)).h(100)); });
  EXPECT_EQ(rows(), "0@40 1@60 2@80 ");
  EXPECT_EQ(rows_after([&] { state.splice(3, 3, 4); }), "2@0 3@20 4@40 5@60 6@80 ");
  wheel(30);
  EXPECT_EQ(rows(), "0@-10 1@10 2@30 3@50 4@70 5@90 ");
  // Whoever reads on isn't disturbed.
  EXPECT_EQ(rows_after([&] { state.splice(7, 7, 1); }), "0@-10 1@10 2@30 3@50 4@70 5@90 ");
  wheel(-500);  // as far as it knows its rows
  wheel(-500);
  EXPECT_EQ(rows_after([&] { state.splice(8, 8, 1); }), "4@0 5@20 6@40 7@60 8@80 ");
}

TEST_F(Lists, can_be_as_large_as_their_rows) {
  ListState state(3, ListAlignment::Top, 100);
  show([&](EntityContext<Rows>& cx) {
    return AnyElement(div()
                          .column()
                          .child(list(state, Rows::make(cx)).sized_by_content())
                          .child(div().size(8).bg(red)));
  });
  EXPECT_EQ(rows_after([] {}), "0@0 1@20 2@40 7@60 ");
}

TEST_F(Lists, scroll_to_what_asks_to_be_seen) {
  ListState state(50, ListAlignment::Top, 30);
  std::optional<size_t> wanted;
  show([&](EntityContext<Rows>&) {
    return AnyElement(list(state, [&](const ListRows& rows, Window&, App&) {
                        for (size_t row : rows) {
                          rows.add(canvas(
                                       [&, row](const Bounds& bounds, Window& window, App&) {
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
  EXPECT_EQ(rows_after([&] { wanted = 2; }), "0@-10 1@10 2@30 ");
  EXPECT_EQ(rows_after([&] { wanted = 0; }), "0@0 1@20 2@40 ");
}

TEST_F(Lists, keep_the_row_with_the_focus) {
  ListState state(50, ListAlignment::Top, 0);
  std::optional<FocusHandle> handle;
  std::string log;
  show([&](EntityContext<Rows>& cx) {
    if (!handle) handle = cx.app().new_focus_handle();
    return AnyElement(list(state, [&](const ListRows& rows, Window&, App&) {
                        for (size_t row : rows) {
                          Div& box = div().w(static_cast<float>(row) + 1).h(20).bg(red);
                          if (row == 1)
                            box.track_focus(*handle).on_key_down([&](auto&&...) { log += "key "; });
                          rows.add(box);
                        }
                      }).h(40));
  });
  state.set_focus_handle(1, *handle);
  shown->with_window([&](Window& window, App&) { window.focus(*handle); });
  EXPECT_EQ(rows_after([&] { state.scroll_to({10, 0}); }), "10@0 11@20 ");
  shown->type("a");
  EXPECT_EQ(log, "key ");
}

// ---- What is known of rows ----

TEST(RowSizes, know_as_much_as_a_plain_list_would) {
  std::mt19937 random(7);
  auto below = [&](size_t end) { return std::uniform_int_distribution<size_t>(0, end)(random); };
  std::vector<std::optional<Size>> plain;
  RowSizes rows;
  for (int step = 0; step < 3000; ++step) {
    size_t start = below(plain.size());
    size_t end = start + below(std::min<size_t>(plain.size() - start, 900));
    if (below(9) == 0) {
      size_t count = below(1000);
      rows.splice(start, end, count);
      plain.erase(plain.begin() + static_cast<ptrdiff_t>(start),
                  plain.begin() + static_cast<ptrdiff_t>(end));
      plain.insert(plain.begin() + static_cast<ptrdiff_t>(start), count, std::nullopt);
    } else {
      std::vector<Size> sizes(end - start);
      for (Size& size : sizes) size = {1, static_cast<float>(1 + below(30))};
      rows.set(start, sizes);
      std::ranges::copy(sizes, plain.begin() + static_cast<ptrdiff_t>(start));
    }
    ASSERT_EQ(rows.count(), plain.size());
    if (plain.empty()) continue;
    size_t row = below(plain.size() - 1);
    EXPECT_EQ(rows.size(row), plain[row]);
    double height = 0;
    for (size_t i = 0; i < row; ++i) height += plain[i] ? plain[i]->height : 0;
    ASSERT_EQ(rows.height_before(row), height);
    if (plain[row]) {
      ASSERT_EQ(rows.row_at(height), row);
    }
  }
}

}  // namespace
}  // namespace vantor
