// Frames: when they are drawn, in what order, and who hears of it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "vantor/elements/canvas.h"
#include "vantor/elements/div.h"
#include "vantor/elements/fake/colors.h"
#include "vantor/elements/fake/shown_view.h"
#include "vantor/platform/frame_pacing.h"

namespace vantor {
namespace {

using namespace std::chrono_literals;

// A view whose content each test gives as a function. It is called at each render, so what it
// captures by reference must outlive the `ShownView`; the tests declare such locals first.
struct DrawnPage {
  std::function<AnyElement(Window&, App&)> draw;
  explicit DrawnPage(decltype(draw) draw) : draw(std::move(draw)) {}
  AnyElement render(Window& window, EntityContext<DrawnPage>& cx) { return draw(window, cx); }
};

AnyElement empty(Window&, App&) {
  return div();
}

// `frame_pacing` is shared by all tests in the process. Input left from an earlier test would let
// frames through at once, and a refresh interval left behind would change the timing of the next
// test.
class Frames : public testing::Test {
 protected:
  Frames() { frame_pacing.last_input.set({}); }
  ~Frames() override { frame_pacing.vsync_interval_us = 0; }
};

TEST_F(Frames, AreDrawnNoFasterThanTheScreenShowsThem) {
  struct Case {
    uint64_t refresh_us;
    Duration since_last;
    bool drawn;
  };
  set_frame_rate_cap(100);
  // The cap of 100 gives 10 ms, which the cases with a refresh of 0 show plainly. The others fit
  // whole refreshes less half of one: at 16.667 ms that is 8.33 ms, between 8 and 9; at 6.944 ms
  // one refresh is too short for the cap, and two less a half are 10.42 ms, between 10 and 10.5.
  const Case cases[] = {{16'667, 8ms, false},   {16'667, 9ms, true}, {6'944, 10ms, false},
                        {6'944, 10500us, true}, {0, 9ms, false},     {0, 10ms, true}};
  for (const Case& c : cases) {
    ShownView<DrawnPage> shown(empty);
    frame_pacing.vsync_interval_us = c.refresh_us;
    shown.system->request_frame({.force_draw = true});
    shown.with_window([](Window& window, App&) { window.refresh(); });
    shown.platform->fake_dispatcher->advance(c.since_last);
    int before = shown.system->frames_drawn;
    shown.system->request_frame();
    EXPECT_EQ(shown.system->frames_drawn > before, c.drawn) << c.refresh_us;
    // Whoever has just typed doesn't wait.
    shown.system->input(KeyRelease{});
    shown.with_window([](Window& window, App&) { window.refresh(); });
    shown.system->request_frame();
    // `drawn` counts as 0 or 1: a frame held back above is made up for by this one, so the total
    // is one or two more than `before`.
    EXPECT_EQ(shown.system->frames_drawn, before + 1 + c.drawn);
    // The key release would lift the limit for the next case too.
    frame_pacing.last_input.set({});
  }
}

TEST_F(Frames, AreDrawnOnlyWhenThereIsSomethingNew) {
  int renders = 0;
  ShownView<DrawnPage> shown([&](Window&, App&) { return ++renders, AnyElement(div()); });
  EXPECT_EQ(renders, 1);
  EXPECT_EQ(shown.system->frames_drawn, 1);
  // `pass` asks for a frame that must be presented, yet the old scene will do, so nothing is
  // rendered.
  shown.pass(1s);
  shown.system->request_frame();
  EXPECT_EQ(renders, 1);
  shown.update([](DrawnPage&, auto& cx) { cx.notify(); });
  shown.pass(1s);
  EXPECT_EQ(renders, 2);
}

TEST_F(Frames, ThatCouldNotBeShownAreShownAtTheNextRequest) {
  int renders = 0;
  ShownView<DrawnPage> shown([&](Window&, App&) { return ++renders, AnyElement(div()); });
  shown.system->can_draw = false;
  shown.update([](DrawnPage&, auto& cx) { cx.notify(); });
  shown.pass(1s);
  shown.system->can_draw = true;
  // Only time passes here, as `pass` would demand a presentation. The plain request has to find by
  // itself that a frame is still due.
  shown.platform->fake_dispatcher->advance(1s);
  shown.system->request_frame();
  EXPECT_EQ(shown.system->frames_drawn, 2);
  EXPECT_EQ(renders, 2);
}

TEST_F(Frames, GoOnWhileAViewMoves) {
  int left = 3;
  ShownView<DrawnPage> shown([&](Window& window, App&) {
    // Opening the window takes `left` to 2, and the next two frames to 1 and 0. The last asks for
    // no more, so further passes must not render, or `left` would fall below 0.
    if (--left > 0) window.request_animation_frame();
    return AnyElement(div());
  });
  for (int i = 0; i < 9; ++i) shown.pass(100ms);
  EXPECT_EQ(left, 0);
}

TEST_F(Frames, DrawDeferredElementsInFrontByTheirPriority) {
  ShownView<DrawnPage> shown([](Window&, App&) -> AnyElement {
    auto deferring = [](const Hsla& color, uint64_t priority) -> AnyElement {
      return canvas(
          [=](const Bounds&, Window& window, App& app) {
            // The box has no parent to lay it out, so it is measured as a root before it is handed
            // over.
            AnyElement box = div().size(10).bg(color);
            box.layout_as_root({}, window, app);
            window.defer_draw(box, {5, 5}, priority);
            return true;
          },
          [](const Bounds&, bool, Window&, App&) {});
    };
    return div()
        .child(deferring(red, 2))
        .child(deferring(green, 1))
        .child(deferring(blue, 1))
        .child(div().size(20).bg(red));
  });
  // The 20x20 square comes first though it is the last child, since it isn't deferred. Then come
  // green and blue, with equal priority in the order they were deferred, and red with priority 2
  // on top.
  EXPECT_EQ(shown.seen(),
            "quad 0,0 20x20 #ff0000\n"
            "quad 5,5 10x10 #00ff00\n"
            "quad 5,5 10x10 #0000ff\n"
            "quad 5,5 10x10 #ff0000\n");
}

TEST_F(Frames, StopAtPhasesOutOfOrder) {
  ShownView<DrawnPage> shown(empty);
  // Gives back a function that runs `f` on a fresh element within the window. Each death statement
  // runs in a child process, so the state it breaks doesn't reach the next check.
  auto with_element = [&](auto f) {
    return [&shown, f] {
      shown.with_window([&](Window& window, App& app) { f(AnyElement(div()), window, app); });
    };
  };
  EXPECT_DEATH(with_element([](auto element, Window& window, App& app) {
                 element.request_layout(window, app);
                 element.request_layout(window, app);
               })(),
               "must call request_layout only once");
  EXPECT_DEATH(
      with_element([](auto element, Window& window, App& app) { element.prepaint(window, app); })(),
      "must call request_layout before prepaint");
  EXPECT_DEATH(with_element([](auto element, Window& window, App& app) {
                 element.request_layout(window, app);
                 element.paint(window, app);
               })(),
               "must call prepaint before paint");
  EXPECT_DEATH(with_element([](auto element, Window& window, App& app) {
                 element.prepaint_as_root({}, {}, window, app);
                 element.layout_as_root({}, window, app);
               })(),
               "cannot measure after painting");
  EXPECT_DEATH(with_element([](auto element, Window& window, App& app) {
                 reset_element_arena();
                 element.request_layout(window, app);
               })(),
               "attempted to dereference an ArenaRef after its Arena was cleared");
}

TEST_F(Frames, CanHoldThousandsOfElementsInsideEachOther) {
  ShownView<DrawnPage> shown([](Window&, App&) -> AnyElement {
    // A pointer, because a reference couldn't be turned to the next outer div in the loop. 3,000
    // paddings of 0.01 put the innermost at 30, and `seen` rounds away the error of the sum.
    Div* inner = &div().size(1).bg(red);
    for (int i = 0; i < 3000; ++i) inner = &div().pl(0.01f).child(*inner);
    return *inner;
  });
  EXPECT_EQ(shown.seen(), "quad 30,0 1x1 #ff0000\n");
}

TEST_F(Frames, TellWhoHasGotTheFocusAndWhoLostIt) {
  std::optional<FocusHandle> outer, inner;
  bool shows_inner = true;
  ShownView<DrawnPage> shown([&](Window&, App& app) -> AnyElement {
    if (!outer) outer = app.new_focus_handle(), inner = app.new_focus_handle();
    Div& box = div().track_focus(*outer);
    // Without the inner element the page is a bare div, so the outer handle is gone from the frame
    // too.
    return shows_inner ? box.child(div().track_focus(*inner)) : div();
  });
  std::string log;
  auto [changed, lost] = shown.with_window([&](Window& window, App&) {
    return std::pair(window.observe_focus([&](const FocusChange& change, Window&, App&) {
      // The lengths of the focus paths: `0>2` goes from no focus to inner within outer.
      log += fmt::format("{}>{} ", change.previous.size(), change.current.size());
      return true;
    }),
                     window.observe_focus_lost([&](Window& window, App&) {
                       log += "lost ";
                       window.focus(*outer);  // the next frame has it
                       return true;
                     }));
  });
  shown.with_window([&](Window& window, App&) { window.focus(*inner); });
  shown.draw();
  shown.with_window([&](Window& window, App& app) {
    EXPECT_TRUE(window.contains_focused(*outer, app));
    EXPECT_FALSE(window.is_within_focused(*outer, app));
    EXPECT_TRUE(window.is_within_focused(*inner, app));
  });
  shown.draw();
  EXPECT_EQ(log, "0>2 ");
  shown.system->set_active(false);
  shown.draw();
  EXPECT_EQ(log, "0>2 2>0 ");
  log.clear();
  shows_inner = false;
  shown.with_window([](Window& window, App&) { window.refresh(); });
  shown.draw();
  // Both are 0: the inactive window already counted as without focus, and the new frame holds
  // neither handle.
  EXPECT_EQ(log, "lost 0>0 ");
}

TEST_F(Frames, FollowTheWindow) {
  Size size;
  ShownView<DrawnPage> shown([&](Window& window, App&) {
    size = window.viewport_size();
    return AnyElement(div());
  });
  std::string log;
  auto note = [&](std::string text) {
    return [&, text](Window&, App&) { return log += text, true; };
  };
  auto subscriptions = shown.with_window([&](Window& window, App&) {
    std::vector<Subscription> all;
    all.push_back(window.observe_bounds(note("bounds ")));
    all.push_back(window.observe_activation(note("active ")));
    all.push_back(window.observe_appearance(note("appearance ")));
    return all;
  });
  shown.system->resize({300, 50});
  shown.draw();
  EXPECT_EQ(size, (Size{300, 50}));
  shown.system->set_active(false);
  shown.system->appearance = WindowAppearance::Dark;
  shown.system->callbacks->on_appearance_changed();
  // The second `bounds` comes without another resize: those who observe the bounds hear of one of
  // the other changes as well.
  EXPECT_EQ(log, "bounds active bounds appearance ");
  EXPECT_EQ(shown.with_window([](Window& window, App&) { return window.appearance(); }),
            WindowAppearance::Dark);
}

TEST_F(Frames, EndWithTheWindow) {
  ShownView<DrawnPage> shown(empty);
  bool may_close = false;
  shown.with_window([&](Window& window, App&) {
    window.on_should_close = [&](Window&, App&) { return may_close; };
  });
  int closed = 0;
  Subscription subscription = shown.app->on_window_closed([&](App&) { return ++closed, true; });
  EXPECT_FALSE(shown.system->close());
  may_close = true;
  // Kept from before the closing, to play a system that calls late.
  auto callbacks = shown.system->callbacks;
  EXPECT_TRUE(shown.system->close());
  EXPECT_TRUE(shown.system->closed);
  EXPECT_EQ(closed, 1);
  EXPECT_THAT(shown.app->window_handles(), testing::IsEmpty());
  // What the system still sends finds nobody.
  callbacks->on_request_frame({});
  EXPECT_TRUE(callbacks->on_input(KeyPress{}).propagate);
}

TEST_F(Frames, NeedAWindowThatTheSystemOpens) {
  auto platform = std::make_shared<FakePlatform>();
  auto app = App::create(platform);
  platform->open_window_error = "no display";
  auto window =
      open_window(*app, {}, [](Window&, App& app) { return app.create_entity<DrawnPage>(empty); });
  // The system's error comes through as it is, and the failed window leaves no handle behind.
  EXPECT_EQ(window.error().text, "no display");
  EXPECT_THAT(app->window_handles(), testing::IsEmpty());

  // Without a wish: in the middle of the display, and the next one a little below.
  for (float top : {108.0f, 143.0f}) {
    (void)open_window(*app, {},
                      [](Window&, App& app) { return app.create_entity<DrawnPage>(empty); });
    // Margins of 192 and 108 centre 1536x864 on a display of 1920x1080. The next window opens 35
    // lower: 108 + 35 = 143.
    EXPECT_EQ(platform->windows.back()->window_bounds.bounds, (Bounds{{192, top}, {1536, 864}}));
  }
}

}  // namespace
}  // namespace vantor
