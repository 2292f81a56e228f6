/*
 * Drives a page in a fake window with clicks, keys and window events, and looks for the results in
 * the text that describes the picture. Page offers each key to the shelf first and writes down
 * those that are left, while its content counts the presses that reach it. The fixture's caption
 * state puts the buttons carried out into a list, so a test can press Close and go on. The
 * geometry of the panel is checked apart from that, without a window.
 */
#include "corvel/chrome/shelf.h"

#include <gtest/gtest.h>

#include "corvel/chrome/window_frame.h"
#include "vantor/elements/fake/shown_view.h"
#include "vantor/elements/prompt.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using vantor::CaptionHit;
using vantor::Point;

TEST(ShelfZone, FitsTheWindow) {
  struct Case {
    vantor::Size window;
    float scale;
    bool tall;
    vantor::Bounds panel;
    float bottom_band;
  };
  // In the third case the height is 50 - 16 = 34. In the last one the margins alone would need 16
  // of 10, so the panel has no size and its left is 10 - 8 - 0 = 2.
  const Case cases[] = {
      {{1000, 700}, 1, true, {{616, 8}, {376, 40}}, 4},
      {{300, 60}, 1, false, {{8, 8}, {284, 40}}, 8},
      {{1000, 50}, 1, false, {{616, 8}, {376, 34}}, 8},
      {{10, 10}, 1.5f, false, {{2, 8}, {0, 0}}, 8},
  };
  for (const Case& c : cases) {
    ShelfZone zone = shelf_zone_geometry(c.window, c.scale, c.tall);
    EXPECT_EQ(zone.panel, c.panel) << c.window.width;
    EXPECT_EQ(zone.bottom_band, c.bottom_band);
  }
  ShelfZone zone = shelf_zone_geometry({300, 200}, 1, true);
  // The right band starts at 300 - 8 = 292 and, as the window is tall, the lower one at 200 - 4 =
  // 196.
  for (Point point :
       {Point{0, 100}, Point{7, 100}, Point{292, 100}, Point{150, 0}, Point{150, 196}})
    EXPECT_TRUE(zone.is_in_band(point)) << point.x << ' ' << point.y;
  for (Point point : {Point{8, 100}, Point{291, 100}, Point{150, 195}, Point{300, 5}, Point{-1, 5}})
    EXPECT_FALSE(zone.is_in_band(point)) << point.x << ' ' << point.y;
}

/// A window that writes down the keys that are left for it.
struct Page {
  Shelf shelf{true};
  vantor::FocusHandle focus;
  std::string keys;
  int presses = 0;
  bool is_covered = false;

  Page(vantor::EntityContext<Page>& cx, vantor::Window& window)
      : focus(cx.app().new_focus_handle()) {
    window.focus(focus);
  }

  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Page>& cx) {
    auto& content = vantor::div().size_full().on_mouse_down(
        vantor::MouseButton::Left,
        cx.listener([](Page& self, const auto&, auto&, auto&) { ++self.presses; }));
    return window_frame(shelf, {.title = "Title", .is_covered = is_covered}, content, window)
        .track_focus(focus)
        .on_key_down(cx.listener(
            [](Page& self, const vantor::KeyPress& press, vantor::Window& window, auto&) {
              // Only the key's name is noted, without modifiers: ctrl-tab leaves "tab ".
              if (!self.shelf.handle_key(press, window)) self.keys += press.keystroke.key + " ";
            }));
  }
};

class ShelfTest : public testing::Test {
 protected:
  ShelfTest() {
    state->on_carry_out = [this](CaptionHit button) { carried_out.push_back(button); };
    shown.with_window([&](vantor::Window& window, vantor::App&) {
      // The window needs the state before the next frame, because Shelf::follow takes it from
      // there.
      window.caption_state = state;
      window.refresh();
    });
    shown.system->resize({600, 400});
    shown.draw();
  }
  bool sees(std::string_view text) { return shown.seen().find(text) != std::string::npos; }
  void press(std::string_view key, bool is_held = false) {
    shown.input(vantor::KeyPress{vantor::Keystroke::parse(key).value(), is_held});
  }
  std::string keys() {
    // Takes the keys and leaves none, so each call tells what came since the last one.
    return shown.update([](Page& page, auto&) { return std::exchange(page.keys, {}); });
  }

  const std::shared_ptr<vantor::CaptionState> state =
      std::make_shared<vantor::CaptionState>(vantor::HighContrast{});
  std::vector<CaptionHit> carried_out;
  vantor::ShownView<Page> shown;
};

// In the left band, which is 8 wide, and well below the panel.
constexpr Point edge{3, 200};

TEST_F(ShelfTest, AClickAtTheEdgeShowsAndHidesThePanel) {
  EXPECT_FALSE(sees("Title"));
  shown.click(edge);
  EXPECT_TRUE(sees("Title"));
  // The panel reaches from x 216 to 592. Its three buttons of 44 take the right end, so the grip
  // ends at 460 and the close button starts at 548.
  EXPECT_EQ(state->hit_test({300, 20}), CaptionHit::DragArea);
  EXPECT_EQ(state->hit_test({580, 20}), CaptionHit::Close);
  shown.click(edge);
  EXPECT_FALSE(sees("Title"));

  // A press that is dragged away, or that ends elsewhere, is no click.
  shown.press(edge);
  // This move disarms the press, and coming back to the edge doesn't arm it again.
  shown.move({3, 210}, vantor::MouseButton::Left);
  shown.move(edge, vantor::MouseButton::Left);
  shown.release(edge);
  shown.press(edge);
  // The band ends at x 8, so this release is outside it.
  shown.release({9, 200});
  EXPECT_FALSE(sees("Title"));
  EXPECT_EQ(shown.update([](Page& page, auto&) { return page.presses; }), 0);

  // A click beside the panel hides it, and is the content's, too.
  shown.click(edge);
  shown.click({300, 200});
  EXPECT_FALSE(sees("Title"));
  EXPECT_EQ(shown.update([](Page& page, auto&) { return page.presses; }), 1);
}

TEST_F(ShelfTest, ItGoesWithTheFocusAndStaysBehindAQuestion) {
  shown.click(edge);
  // The observer dismisses the panel when the window loses activation, and does nothing to show it
  // again afterwards.
  shown.system->set_active(false);
  EXPECT_FALSE(sees("Title"));
  shown.system->set_active(true);
  EXPECT_FALSE(sees("Title"));

  auto answer = shown.with_window([](vantor::Window& window, vantor::App& app) {
    return vantor::prompt_in_window(vantor::build_fallback_prompt, {.message = "Sure?"}, window,
                                    app);
  });
  // While there is a prompt, the press is stopped but not armed.
  shown.click(edge);
  EXPECT_TRUE(sees("Sure?"));
  EXPECT_FALSE(sees("Title"));
  press("escape");
  shown.click(edge);
  EXPECT_TRUE(sees("Title"));
}

TEST_F(ShelfTest, KeysReachItsButtons) {
  press("enter");
  EXPECT_EQ(keys(), "enter ");
  shown.click(edge);
  struct Step {
    const char* key;
    const char* label;
  };
  // Tab goes through the buttons from left to right, and the label of the chosen one takes the
  // place of the title. The fourth Tab comes back to the title itself, and Shift+Tab goes from
  // there to the last button.
  for (auto [key, label] :
       {Step{"tab", "Свернуть"}, Step{"tab", "Развернуть"}, Step{"tab", "Закрыть окно"},
        Step{"tab", "Title"}, Step{"shift-tab", "Закрыть окно"}}) {
    press(key);
    EXPECT_TRUE(sees(label)) << key << ' ' << label;
  }
  press("enter");
  // The panel is hidden by now; the mark in held_keys keeps this repeat from the page.
  press("enter", true);  // still held
  EXPECT_EQ(carried_out, std::vector{CaptionHit::Close});
  EXPECT_FALSE(sees("Title"));
  EXPECT_EQ(keys(), "");

  // Escape and Enter without a button only hide it; any other key is the window's, too.
  for (const char* key : {"escape", "enter", "a", "ctrl-tab"}) {
    shown.click(edge);
    press(key);
    EXPECT_FALSE(sees("Title")) << key;
  }
  EXPECT_EQ(keys(), "a tab ");
  EXPECT_EQ(carried_out.size(), 1u);
}

TEST_F(ShelfTest, LeavesTheTitleBarToTheSystemWhereItHasOne) {
  shown.click(edge);
  // The callback below reaches the observer from follow(), which works out the mode again.
  state->high_contrast.on = true;
  shown.system->callbacks->on_appearance_changed();
  EXPECT_FALSE(sees("Title"));
  shown.click(edge);
  EXPECT_FALSE(sees("Title"));
}

TEST_F(ShelfTest, TheEdgeFadesWhereTheKeysGoToAnotherWindow) {
  // The upper line of the outline, as wide as the window and one pixel high.
  const std::string edge_line = "quad 0,0 600x1 #465761";
  EXPECT_TRUE(sees(edge_line + "\n"));
  shown.system->is_active = false;
  shown.system->callbacks->on_active_status_change(false);
  EXPECT_FALSE(sees(edge_line));
}

TEST_F(ShelfTest, TheCornerClosesTheWindow) {
  const Point badge{572, 26};
  const std::string red = "#c42b36";
  shown.move({500, 100});
  EXPECT_FALSE(sees(red));
  shown.move(badge);
  EXPECT_TRUE(sees(red));
  shown.press(badge);
  EXPECT_TRUE(sees("#901c2a"));
  // A press that leaves the badge before its release carries out nothing.
  shown.move({500, 100}, vantor::MouseButton::Left);
  shown.release({500, 100});
  EXPECT_TRUE(carried_out.empty());

  // Who comes along the edge may only pass.
  shown.move({592, 30});
  shown.pass(90ms);
  // After 90 ms at this place no path has been drawn yet; after 110 ms there is one.
  EXPECT_EQ(shown.seen().find("path"), std::string::npos);
  shown.system->mouse_position = {592, 30};
  shown.pass(20ms);
  EXPECT_NE(shown.seen().find("path"), std::string::npos);

  shown.click(badge);
  EXPECT_EQ(carried_out, std::vector{CaptionHit::Close});
  // window_frame hides the badge while the page is covered.
  shown.update([](Page& page, auto& cx) { page.is_covered = true, cx.notify(); });
  EXPECT_FALSE(sees(red));
}

}  // namespace
}  // namespace corvel
