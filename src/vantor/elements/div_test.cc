/*
 * Checks boxes and canvases by what they paint and by what their listeners hear. A test renders a
 * small view in a fake window, feeds it input or lets time pass, and compares either the listing
 * from seen(), which counts in device pixels, or a log that the listeners write. Reading the log
 * empties it, so a check speaks only of what came since the last one. Where a test changes a
 * captured variable that the view reads, it refreshes the window so that the view is rendered with
 * the new value.
 */
#include "vantor/elements/div.h"

#include <gtest/gtest.h>

#include "vantor/elements/canvas.h"
#include "vantor/elements/caption_glyph.h"
#include "vantor/elements/fake/colors.h"
#include "vantor/elements/fake/shown_view.h"

namespace vantor {
namespace {

/// A view that renders what the test says.
struct Drawing {
  // Runs at each render. Tests let it capture their locals by reference, so those must be declared
  // before the view and outlive it.
  std::function<AnyElement(Window&, EntityContext<Drawing>&)> draw;
  std::string log;

  explicit Drawing(decltype(draw) draw) : draw(std::move(draw)) {}
  AnyElement render(Window& window, EntityContext<Drawing>& cx) { return draw(window, cx); }

  /// A listener that writes `text` into the log.
  static auto note(EntityContext<Drawing>& cx, std::string text) {
    // The event's type is left open, so the same helper serves clicks, presses and drops.
    return cx.listener([text](Drawing& self, const auto&, Window&, auto&) { self.log += text; });
  }
};

using Context = EntityContext<Drawing>;

class Shown : public ShownView<Drawing> {
 public:
  // Most tests need no window while rendering, so this takes a function of the context alone and
  // wraps it into the one that Drawing expects.
  template <class F>
  explicit Shown(F draw)
      : ShownView([draw](Window&, EntityContext<Drawing>& cx) { return draw(cx); }) {}

  std::string read_log() {
    return update([](Drawing& self, auto&) { return std::exchange(self.log, {}); });
  }
};

// ---- How it looks ----

struct Counter {
  int count = 0;
  AnyElement render(Window&, EntityContext<Counter>& cx) {
    return div()
        .child(fmt::format("{} clicks", count))
        .on_click(cx.listener([](Counter& self, const ClickEvent&, Window&, auto& cx) {
          ++self.count;
          // Tells the framework that the view has changed; raising the count alone would leave the
          // old text on the screen.
          cx.notify();
        }));
  }
};

TEST(Containers, DrawAViewAgainWhenItWasClicked) {
  ShownView<Counter> counter;
  EXPECT_EQ(counter.seen(), "text 0,17 0 clicks\n");
  counter.click({10, 10});
  counter.click({10, 10});
  EXPECT_EQ(counter.seen(), "text 0,17 2 clicks\n");
}

TEST(Containers, LayOutAndPaintWhatTheyHold) {
  Shown shown([](Context&) -> AnyElement {
    // The window is 200 wide. After a padding of 5, a box of 30 and a gap of 10 the second box
    // starts at 45, and it takes what is left before the right padding: 195 - 45 = 150.
    return div()
        .row()
        .size_full()
        .gap(10)
        .p(5)
        .bg(blue)
        .child(div().w(30).border(2).border_color(green))
        .child(div().flex_1().rounded(4).bg(red).child("ab"));
  });
  EXPECT_EQ(shown.seen(),
            "quad 0,0 200x100 #0000ff\n"
            // The border of one box, once for each of its sides.
            "border 5,5 30x90 of which 5,5 30x2 #00ff00\n"
            "border 5,5 30x90 of which 33,7 2x86 #00ff00\n"
            "border 5,5 30x90 of which 5,93 30x2 #00ff00\n"
            "border 5,5 30x90 of which 5,7 2x86 #00ff00\n"
            "quad 45,5 150x90 #ff0000\n"
            "text 45,22 ab\n");
}

TEST(Containers, HideClipAndFadeTheirContent) {
  Shown shown([](Context&) -> AnyElement {
    auto box = [](float size) -> Div& { return div().size(size).bg(red); };
    // The first row is 20 high and clips its box of 50. The hidden one takes no room, the
    // invisible one keeps its 10, so the last starts at 30. Nested opacities multiply: 0.5 * 0.5
    // is 25%.
    return div()
        .child(div().h(20).overflow_hidden().child(box(50)))
        .child(div().hidden().child(box(10)))
        .child(div().invisible().child(box(10)))
        .child(div().opacity(0.5f).child(div().opacity(0.5f).child(box(10))));
  });
  EXPECT_EQ(shown.seen(),
            "quad 0,0 50x50 of which 0,0 50x20 #ff0000\n"
            "quad 0,30 10x10 #ff0000 25%\n");
}

TEST(Containers, UseTheScaleOfTheScreenAndTheBaseFont) {
  Shown shown(
      [](Context&) -> AnyElement { return div().w(rems(2)).h(part(0.5f)).rounded(3).bg(red); });
  shown.system->scale_factor = 1.5f;
  shown.system->resize({200, 100});
  // Two rems at a base font of 16 are 32, times 1.5 gives 48. Half of the height of 100 is 50,
  // which gives 75.
  EXPECT_EQ(shown.seen(), "quad 0,0 48x75 #ff0000\n");
}

TEST(Containers, HaveABorderThatIsEquallyWideAllAround) {
  Shown shown([](Context&) -> AnyElement { return div().size(10).border().border_color(red); });
  shown.system->scale_factor = 1.5f;
  shown.system->resize({200, 100});
  // The box of 10 becomes 15 device pixels. Each side is a whole 2 wide, and the left and right
  // ones fill what remains between top and bottom: 15 - 2 - 2 = 11.
  EXPECT_EQ(shown.seen(),
            "border 0,0 15x15 of which 0,0 15x2 #ff0000\n"
            "border 0,0 15x15 of which 13,2 2x11 #ff0000\n"
            "border 0,0 15x15 of which 0,13 15x2 #ff0000\n"
            "border 0,0 15x15 of which 0,2 2x11 #ff0000\n");
}

TEST(Containers, DrawTheirShadowOnlyWhereItIsSeen) {
  const BoxShadows shadow = {{.color = blue, .blur_radius = 2}};
  Hsla background = red;
  Shown shown([&](Context&) -> AnyElement {
    return div().size_full().p(20).child(
        div().size_full().rounded(10).bg(background).shadow(shadow));
  });
  // An opaque background covers the middle of the shadow, so only four strips of 4 along the edges
  // are drawn. The right one starts at 20 + 160 - 4 = 176, and the upright ones are 60 - 8 = 52
  // high.
  EXPECT_EQ(shown.seen(),
            "shadow 20,20 160x60 of which 20,20 160x4\n"
            "shadow 20,20 160x60 of which 176,24 4x52\n"
            "shadow 20,20 160x60 of which 20,76 160x4\n"
            "shadow 20,20 160x60 of which 20,24 4x52\n"
            "quad 20,20 160x60 #ff0000\n");
  // Now the shadow shows through the box, so it has to be drawn whole. The view captured the
  // variable by reference and sees the new value at its next render.
  background.alpha = 0.5f;
  shown.with_window([](Window& window, App&) { window.refresh(); });
  shown.draw();
  EXPECT_EQ(shown.seen(),
            "shadow 20,20 160x60\n"
            "quad 20,20 160x60 #ff0000 50%\n");
}

TEST(Containers, TellWhereTheirChildrenAre) {
  // The listener appends and nothing clears the string, so the comparison also fails if it is
  // called a second time.
  std::string places;
  Shown shown([&](Context&) -> AnyElement {
    return div()
        .row()
        .children(std::vector<SharedText>{"a", "bc"})
        .on_children_prepainted([&](std::span<const Bounds> bounds, Window&, App&) {
          for (const Bounds& child : bounds)
            places += fmt::format("{}+{} ", child.left(), child.size.width);
        });
  });
  EXPECT_EQ(places, "0+8 8+16 ");
}

TEST(Canvases, PaintBetweenTheirBackgroundAndTheirBorder) {
  Shown shown([](Context&) -> AnyElement {
    // The first function's result, 20 / 2 = 10, comes back as `half` in the second and sets the
    // size of the red square.
    return canvas([](const Bounds& bounds, Window&, App&) { return bounds.size.width / 2; },
                  [](const Bounds& bounds, float half, Window& window, App&) {
                    window.insert_quad(fill({bounds.origin, {half, half}}, red));
                  })
        .w(20)
        .h(10)
        .bg(blue)
        .border(1)
        .border_color(green);
  });
  std::string seen = shown.seen();
  // Only the beginning is compared: the order of background, content and border matters here, not
  // how the border is split into sides.
  EXPECT_TRUE(seen.starts_with("quad 0,0 20x10 #0000ff\nquad 0,0 10x10 #ff0000\nborder")) << seen;
}

TEST(Canvases, HideAndFade) {
  Shown shown([](Context&) -> AnyElement {
    auto box = []() -> auto& {
      return canvas([](const Bounds& bounds, Window& window, App&) {
               window.insert_quad(fill({bounds.origin, {4, 4}}, red));
             })
          .h(10)
          .bg(blue);
    };
    // Of the three only the hidden one takes no room, so the faded one starts at 10. Its opacity
    // applies to the background and to the quad from the paint function alike.
    return div().w(10).child(box().hidden()).child(box().invisible()).child(box().opacity(0.5f));
  });
  EXPECT_EQ(shown.seen(), "quad 0,10 10x10 #0000ff 50%\nquad 0,10 4x4 #ff0000 50%\n");
}

TEST(Canvases, DrawTheSignsOfTheTitleBarOnePixelThin) {
  Shown shown([](Context&) -> AnyElement {
    return div()
        .row()
        .child(caption_glyph(CaptionGlyph::Minimize, red))
        .child(caption_glyph(CaptionGlyph::Maximize, red));
  });
  shown.system->scale_factor = 1.25f;
  shown.system->resize({200, 100});
  // The bar starts at 2 * 1.25 = 2.5, rounded to 3, and is 12 * 1.25 = 15 wide. The square of the
  // second sign, which begins at 16, runs from 19 * 1.25 = 23.75 to 29 * 1.25 = 36.25, so from 24
  // to 36.
  EXPECT_EQ(shown.seen(), "quad 3,10 15x1 #ff0000\nborder 24,4 12x12 #ff0000\n");
}

// ---- The pointer ----

TEST(Containers, AClickReachesTheInnermostListenerAndStopsThere) {
  Shown shown([](Context& cx) -> AnyElement {
    return div()
        .size_full()
        .on_click(Drawing::note(cx, "outer "))
        .child(div().size(50).on_click([inner = Drawing::note(cx, "inner ")](
                                           const ClickEvent& click, Window& window, App& app) {
          // The listener from note() lets the click travel on, so it is wrapped here to stop it
          // afterwards. Without the stop, "outer " would follow in the log.
          inner(click, window, app);
          app.stop_propagation();
        }));
  });
  shown.click({10, 10});
  EXPECT_EQ(shown.read_log(), "inner ");
  shown.click({60, 60});
  EXPECT_EQ(shown.read_log(), "outer ");
}

TEST(Containers, AClickIsAPressAndItsReleaseOnOneElement) {
  Shown shown([](Context& cx) -> AnyElement {
    return div()
        .row()
        .child(div().size(50).on_click(Drawing::note(cx, "a")))
        .child(div().size(50).on_click(Drawing::note(cx, "b")));
  });
  // Press and release lie on different boxes, so neither of them was clicked.
  shown.press({10, 10});
  shown.release({60, 10});
  EXPECT_EQ(shown.read_log(), "");
  shown.release({10, 10});  // nothing is left of the press
  EXPECT_EQ(shown.read_log(), "");
  // Another button doesn't end it.
  shown.press({60, 10});
  // The left button is still held, so the release of the right one must neither click nor use up
  // the press.
  shown.input(ButtonRelease{.button = MouseButton::Right, .position = {60, 10}});
  EXPECT_EQ(shown.read_log(), "");
  // The pointer has moved by one pixel in each direction since the press, which still makes a
  // click.
  shown.release({61, 11});
  EXPECT_EQ(shown.read_log(), "b");
}

TEST(Containers, OneOfTwoThatTouchIsClicked) {
  // At 1.25 a box of 11 ends at 13.75, between two device pixels. An empty log would mean a gap
  // between neighbours, and "xx" an overlap.
  for (float scale : {1.0f, 1.25f, 1.5f, 1.75f}) {
    Shown shown([](Context& cx) -> AnyElement {
      Div& row = div().row();
      // Ten boxes of 11 are 110 wide, so even at a scale of 1 each of the 100 pixels tried below
      // lies on one of them.
      for (int i = 0; i < 10; ++i) row.child(div().size(11).on_click(Drawing::note(cx, "x")));
      return row;
    });
    shown.system->scale_factor = scale;
    shown.system->resize({200, 100});
    for (int pixel = 0; pixel < 100; ++pixel) {
      shown.click({static_cast<float>(pixel) / scale, 5});
      EXPECT_EQ(shown.read_log(), "x") << "pixel " << pixel << " at " << scale;
    }
  }
}

TEST(Containers, LookPressedNoLongerThanTheButtonIsDown) {
  Shown shown([](Context&) -> AnyElement {
    return div().id("key").size(10).bg(blue).active(style().bg(red));
  });
  // Both come between two frames.
  shown.system->input(ButtonPress{.position = {5, 5}});
  shown.system->input(ButtonRelease{.position = {5, 5}});
  // The style for a pressed box must not linger when press and release are both over before a
  // frame could show it.
  EXPECT_EQ(shown.seen(), "quad 0,0 10x10 #0000ff\n");
}

TEST(Containers, ForgetAPressWhoseReleaseWentElsewhere) {
  Shown shown([](Context& cx) -> AnyElement {
    return div()
        .size(50)
        .bg(blue)
        .active(style().bg(red))
        .on_click(Drawing::note(cx, "click"))
        .on_drag(7, [](int, Window&, App& app) {
          return app.create_entity<Drawing>([](Window&, auto&) -> AnyElement { return div(); });
        });
  });
  shown.press({10, 10});
  EXPECT_EQ(shown.seen(), "quad 0,0 50x50 #ff0000\n");
  // A move that names no button means that none is held any more. The press is dropped: no drag
  // begins, although the pointer went 20 pixels, the pressed look ends, and the later release is
  // no click.
  shown.move({30, 10});
  EXPECT_EQ(shown.app->active_drag, nullptr);
  EXPECT_EQ(shown.seen(), "quad 0,0 50x50 #0000ff\n");
  shown.release({30, 10});
  EXPECT_EQ(shown.read_log(), "");
}

TEST(Containers, APressOnWhatLiesInTheirBoxIsNotOutside) {
  Shown shown([](Context& cx) -> AnyElement {
    return div()
        .size(50)
        .on_mouse_down_out(Drawing::note(cx, "out "))
        .child(div().size(20).occlude());
  });
  // The child occludes the box here, yet the point lies within the box's bounds, and that is what
  // counts for "outside".
  shown.press({10, 10});
  shown.press({30, 30});
  EXPECT_EQ(shown.read_log(), "");
  // The box covers x from 0 up to but not including 50, so this is the first point beyond its
  // edge.
  shown.press({50, 10});
  EXPECT_EQ(shown.read_log(), "out ");
}

TEST(Containers, KeepThePointerFromWhatLiesBeneath) {
  for (bool occludes : {false, true}) {
    Shown shown([&](Context& cx) -> AnyElement {
      // The lid lies exactly over the box below, so the press is on both, and only occlude()
      // decides whether the lower one hears of it.
      Div& lid =
          div().absolute().size(50).on_mouse_down(MouseButton::Left, Drawing::note(cx, "lid "));
      if (occludes) lid.occlude();
      return div()
          .child(div().size(50).on_mouse_down(MouseButton::Left, Drawing::note(cx, "box ")))
          .child(div().absolute().top(0).child(lid));
    });
    shown.press({10, 10});
    // Without occlusion both hear the press, the upper one first.
    EXPECT_EQ(shown.read_log(), occludes ? "lid " : "lid box ");
  }
}

TEST(Containers, LookAsThePointerFindsThem) {
  Shown shown([](Context&) -> AnyElement {
    return div().group("card").size(50).child(div()
                                                  .id("key")
                                                  .size(10)
                                                  .bg(blue)
                                                  .cursor(CursorStyle::PointingHand)
                                                  .group_hover("card", style().bg(green))
                                                  .active(style().bg(red)));
  });
  EXPECT_EQ(shown.seen(), "quad 0,0 10x10 #0000ff\n");
  // The pointer is on the card but not on the key. The group's style applies already, while the
  // cursor, which belongs to the key alone, stays an arrow.
  shown.move({30, 30});
  EXPECT_EQ(shown.seen(), "quad 0,0 10x10 #00ff00\n");
  EXPECT_EQ(shown.platform->cursor, CursorStyle::Arrow);
  shown.move({5, 5});
  EXPECT_EQ(shown.platform->cursor, CursorStyle::PointingHand);
  // The pointer is still within the group, so the pressed style has to win over the one for the
  // group's hover.
  shown.press({5, 5});
  EXPECT_EQ(shown.seen(), "quad 0,0 10x10 #ff0000\n");
  // Released away from the key but still on the card: the pressed look ends and the group's comes
  // back.
  shown.release({30, 30});
  EXPECT_EQ(shown.seen(), "quad 0,0 10x10 #00ff00\n");
  // The pointer leaves the window.
  shown.system->callbacks->on_hover_status_change(false);
  EXPECT_EQ(shown.seen(), "quad 0,0 10x10 #0000ff\n");
}

TEST(Containers, SayWhenThePointerComesAndGoes) {
  Shown shown([](Context& cx) -> AnyElement {
    return div()
        .size(50)
        .on_hover(cx.listener([](Drawing& self, bool hovered, Window&, auto&) {
          self.log += hovered ? "in " : "out ";
        }))
        .on_scroll_wheel([](const WheelScroll&, Window&, App& app) { app.stop_propagation(); });
  });
  shown.move({10, 10});
  // A move within the box changes nothing, so the listener stays silent; it hears only of changes.
  shown.move({20, 20});
  shown.move({60, 60});
  EXPECT_EQ(shown.read_log(), "in out ");
  shown.move({10, 10});
  // The box stops this event from travelling on. Its hover state must not suffer from that, or the
  // "out " below would be lost.
  shown.input(WheelScroll{.position = {10, 10}});  // nobody else hears of it
  shown.system->callbacks->on_hover_status_change(false);
  EXPECT_EQ(shown.read_log(), "in out ");
}

TEST(Containers, CanBeDraggedOntoEachOther) {
  struct Tab {
    int number;
  };
  Shown shown([](Context& cx) -> AnyElement {
    return div()
        .row()
        .child(div()
                   .size(50)
                   .bg(blue)
                   .on_click(Drawing::note(cx, "click "))
                   .on_drag(Tab{7},
                            [](const Tab&, Window&, App& app) {
                              return app.create_entity<Drawing>([](Window&, auto&) -> AnyElement {
                                return div().size(8).bg(red);
                              });
                            }))
        .child(div()
                   .size(50)
                   .drag_over<Tab>([](const Tab&) { return style().bg(green); })
                   .on_drop<Tab>(cx.listener([](Drawing& self, const Tab& tab, Window&, auto&) {
                     self.log += fmt::format("tab {} ", tab.number);
                   })))
        .child(div()
                   .size(50)
                   .can_drop([](const ActiveDrag&, Window&, App&) { return false; })
                   .on_drop<Tab>(Drawing::note(cx, "never ")));
  });
  // Two pixels are a click yet.
  shown.press({10, 10});
  // With the button named, the move counts as one with the left button held.
  shown.move({12, 10}, MouseButton::Left);
  shown.release({12, 10});
  EXPECT_EQ(shown.read_log(), "click ");

  shown.press({10, 10});
  // The third pixel begins the drag, and from here on the release is a drop instead of a click.
  shown.move({13, 10}, MouseButton::Left);
  // The drag began with the pointer at 13,10 from the corner of the dragged box, and its picture
  // keeps that distance: 60 - 13 = 47 and 20 - 10 = 10.
  shown.move({60, 20}, MouseButton::Left);
  EXPECT_EQ(shown.seen(),
            "quad 0,0 50x50 #0000ff\nquad 50,0 50x50 #00ff00\n"
            "quad 47,10 8x8 #ff0000\n");  // as far from the pointer as when it began
  shown.release({60, 20});
  EXPECT_EQ(shown.read_log(), "tab 7 ");
  EXPECT_EQ(shown.app->active_drag, nullptr);

  shown.press({10, 10});
  shown.move({20, 10}, MouseButton::Left);
  // Over the third box, which refuses everything. The listener for the drop stays silent, and the
  // dragged box doesn't take the release for a click either.
  shown.release({110, 10});
  EXPECT_EQ(shown.read_log(), "");
  EXPECT_EQ(shown.seen(), "quad 0,0 50x50 #0000ff\n");

  shown.press({10, 10});
  shown.move({20, 10}, MouseButton::Left);
  // No button is held in this move, so the drag ends: its picture is gone and the box under the
  // pointer isn't lit.
  shown.move({60, 20});  // the release went elsewhere
  EXPECT_EQ(shown.seen(), "quad 0,0 50x50 #0000ff\n");
}

TEST(Containers, TakeFilesFromOtherPrograms) {
  Shown shown([](Context& cx) -> AnyElement {
    return div().size(50).on_drop<ExternalPaths>(
        cx.listener([](Drawing& self, const ExternalPaths& files, Window&, auto&) {
          self.log += files.paths.front();
        }));
  });
  using Phase = FileDragging::Phase;
  // Only this first event carries the paths, and it lies outside the box. The later ones come
  // without, so the paths have to be kept until the drop.
  shown.input(FileDragging{Phase::Enter, {80, 10}, {{"C:\\a.txt"}}});
  shown.input(FileDragging{Phase::Over, {10, 10}, {}});
  shown.input(FileDragging{Phase::Drop, {10, 10}, {}});
  EXPECT_EQ(shown.read_log(), "C:\\a.txt");
  shown.input(FileDragging{Phase::Enter, {80, 10}, {{"C:\\a.txt"}}});
  // The files leave without a drop, and the drag that their arrival began must end with them.
  shown.input(FileDragging{Phase::Leave, {}, {}});
  EXPECT_EQ(shown.app->active_drag, nullptr);
}

TEST(Containers, ShowATooltipAfterAWhile) {
  using namespace std::chrono_literals;
  for (bool hoverable : {false, true}) {
    Shown shown([&](Context&) -> AnyElement {
      auto tip = [](Window&, App& app) {
        return app.create_entity<Drawing>(
            [](Window&, auto&) -> AnyElement { return div().size(50).bg(red); });
      };
      Div& box = div().size(50);
      // The padding puts the box at x from 150 to 200, against the right edge of the window.
      return div().pl(150).child(hoverable ? box.hoverable_tooltip(tip) : box.tooltip(tip));
    });
    shown.move({160, 10});
    shown.pass(400ms);
    EXPECT_EQ(shown.seen(), "");
    // That makes 600 ms of rest in all; after 400 the tooltip was still held back. To the right it
    // would need 161 + 50 = 211 of 200 pixels, so it ends one pixel left of the pointer: 160 - 1 -
    // 50 = 109.
    shown.pass(200ms);
    // There is no room to the right of the pointer.
    EXPECT_EQ(shown.seen(), "quad 109,11 50x50 #ff0000\n");
    // This point is outside the box but within the tooltip, which covers x from 109 to 159. Only a
    // hoverable one may stay for that.
    shown.move({140, 20});  // onto the tooltip
    EXPECT_EQ(shown.seen(), hoverable ? "quad 109,11 50x50 #ff0000\n" : "");
    // Away from both the box and the tooltip, where even the hoverable one goes once time has
    // passed.
    shown.move({10, 90});
    shown.pass(600ms);
    EXPECT_EQ(shown.seen(), "");
    // A press ends the waiting, and a tooltip that is there.
    shown.move({160, 10});
    shown.pass(600ms);
    EXPECT_NE(shown.seen(), "");
    shown.press({160, 10});
    // Only the plain tooltip goes at the press; the hoverable one stays.
    EXPECT_EQ(shown.seen() == "", !hoverable);
  }
}

// ---- Scrolling ----

struct Scrolled {
  // Declared before the view, whose function reads it through `this`. For the same reason a
  // Scrolled must not be moved or copied.
  ScrollHandle handle;
  std::optional<Shown> shown;

  explicit Scrolled(bool nested = false) {
    shown.emplace([this, nested](auto&) {
      Div& rows = div().h(60).overflow_y(Overflow::Scroll).track_scroll(handle);
      // Five rows of 20 in a height of 60 leave 40 to scroll. Without flex_none() the rows could
      // shrink to fit, and nothing would be left to scroll.
      for (int i = 0; i < 5; ++i) rows.child(div().h(20).flex_none());
      if (!nested) return AnyElement(rows);
      // The outer box is 50 high around one of 60, so it can itself scroll by 10.
      return AnyElement(div().id("outer").h(50).overflow_y(Overflow::Scroll).child(rows));
    });
  }
  // Negative lines move towards the end of the content, and the handle's offset then falls below
  // zero.
  void wheel(float lines) {
    shown->input(
        WheelScroll{.position = {10, 10}, .delta = {ScrollDelta::Unit::Lines, {0, lines}}});
  }
};

TEST(Containers, ScrollWithTheWheelUpToTheirEnds) {
  Scrolled list;
  EXPECT_EQ(list.handle.max_offset(), Size(0, 40));
  list.wheel(-1);
  // One line is 26 pixels here. The first row ends at 20 and is out of sight, so row 1 is the top
  // one.
  EXPECT_EQ(list.handle.offset().y, -26);
  EXPECT_EQ(list.handle.top_item(), 1u);
  list.wheel(-1);
  // Two lines would be 52, but the offset stops at the greatest one, 40.
  EXPECT_EQ(list.handle.offset().y, -40);
  EXPECT_EQ(list.handle.bottom_item(), 4u);
  list.wheel(9);
  EXPECT_EQ(list.handle.offset().y, 0);
}

TEST(Containers, ScrollTheMarginAboveTheirFirstChildToo) {
  for (bool has_height : {false, true}) {
    ScrollHandle handle;
    Shown shown([&](Context&) -> AnyElement {
      return div()
          .h(50)
          .p(5)
          .border(2)
          .overflow_y(Overflow::Scroll)
          .track_scroll(handle)
          .child(div().mt(10).h(has_height ? 5 : 0))
          .child(div().mt(10).h(60));
    });
    // Without height, the margins above and below are one.
    EXPECT_EQ(handle.max_offset().height, 14 + (has_height ? 10 + 5 : 0) + 10 + 60 - 50);
  }
}

TEST(Containers, ScrollAsTheirHandleSays) {
  Scrolled list;
  // A request is carried out when the box is next drawn, so the offset is read only after a
  // refresh and a draw.
  auto offset_after = [&](auto request) {
    request(list.handle);
    list.shown->with_window([](Window& window, App&) { window.refresh(); });
    list.shown->draw();
    return list.handle.offset().y;
  };
  // Row 3 lies from 60 to 80 in a view of 60, so moving by 20 is just enough to show it whole.
  EXPECT_EQ(offset_after([](ScrollHandle& handle) { handle.scroll_to_item(3); }), -20);
  EXPECT_EQ(offset_after([](ScrollHandle& handle) { handle.scroll_to_item(2); }), -20);  // is seen
  EXPECT_EQ(offset_after([](ScrollHandle& handle) { handle.scroll_to_top_of_item(0); }), 0);
  EXPECT_EQ(offset_after([](ScrollHandle& handle) { handle.scroll_to_bottom(); }), -40);
  // An offset above zero would leave a gap before the first row, so it is held at 0.
  EXPECT_EQ(offset_after([](ScrollHandle& handle) { handle.set_offset({0, 99}); }), 0);
  EXPECT_EQ(offset_after([](ScrollHandle& handle) { handle.scroll_to_item(9); }), 0);  // waits
}

TEST(Containers, OneOfTwoScrollingBoxesTakesATurnOfTheWheel) {
  Scrolled list(true);
  // Two lines are 52 and the inner box can use only 40. The remaining 12 are not handed on: the
  // outer box is still at 0 below.
  list.wheel(-2);  // the inner one, to its end
  EXPECT_EQ(list.handle.offset().y, -40);
  float top = list.handle.bounds().top();
  // The inner box is at its end now, so this turn goes to the outer one, which stops at its own
  // limit of 10.
  list.wheel(-1);
  EXPECT_EQ(top, 0);
  EXPECT_EQ(list.handle.bounds().top(), -10);
}

// ---- Keyboard ----

TEST(Containers, TakeTheFocusAtAPressTheInnermostFirst) {
  Shown shown([](Context&) -> AnyElement {
    return div()
        .id("outer")
        .focusable()
        .size(80)
        .focus(style().bg(red))
        .in_focus(style().bg(blue))
        .child(div().id("inner").focusable().size(20).focus(style().bg(green)));
  });
  // The focus is on the outer box itself, so its `focus` style is the one to be seen.
  shown.press({50, 50});
  EXPECT_EQ(shown.seen(), "quad 0,0 80x80 #ff0000\n");
  // Now the inner box takes the focus, and the outer one changes to `in_focus` because it merely
  // contains it.
  shown.press({10, 10});
  EXPECT_EQ(shown.seen(), "quad 0,0 80x80 #0000ff\nquad 0,0 20x20 #00ff00\n");
}

TEST(Containers, GiveTheFocusToNoNeighbourWhenOneComesAbove) {
  bool more = false;
  Shown shown([&](Context&) -> AnyElement {
    // A row without an id has nothing by which it could be recognised in the next frame, so a
    // press gives it no focus.
    auto row = [](std::optional<ElementId> id) -> Div& {
      Div& row = div().size(20).bg(blue).focusable().focus(style().bg(red));
      return id ? row.id(*id) : row;
    };
    Div& page = div();
    if (more) page.child(row({})).child(row("new"));
    return page.child(row({})).child(row("old"));
  });
  shown.press({10, 10});
  EXPECT_EQ(shown.with_window([](Window& window, App& app) { return window.focused(app); }),
            std::nullopt);
  shown.press({10, 30});
  // Two rows come in above, and "old" moves from y = 20 to 60. The focus must follow the id, not
  // the position.
  more = true;
  shown.with_window([](Window& window, App&) { window.refresh(); });
  EXPECT_EQ(shown.seen(),
            "quad 0,0 20x20 #0000ff\nquad 0,20 20x20 #0000ff\n"
            "quad 0,40 20x20 #0000ff\nquad 0,60 20x20 #ff0000\n");
}

TEST(Containers, AreClickedByTheKeyboardWhileTheyHaveTheFocus) {
  Shown shown([](Context& cx) -> AnyElement {
    return div().id("key").focusable().size(50).on_click(
        cx.listener([](Drawing& self, const ClickEvent& click, Window&, auto&) {
          self.log +=
              fmt::format("{} at {} ", click.is_keyboard() ? "key" : "mouse", click.position().x);
        }));
  });
  // Nothing has the focus yet, so the key clicks nothing.
  shown.type("enter");
  EXPECT_EQ(shown.read_log(), "");
  shown.click({10, 10});
  shown.type("enter");
  shown.type("space");
  shown.type("shift-enter");
  // The mouse click reports its own position, the clicks by key report the middle of the box, 50 /
  // 2 = 25. With shift held, enter is no click.
  EXPECT_EQ(shown.read_log(), "mouse at 10 key at 25 key at 25 ");
}

TEST(Containers, AreWalkedByTheTabKeyInTheOrderOfTheirIndices) {
  std::vector<FocusHandle> handles;
  Shown shown([&](Context& cx) -> AnyElement {
    while (handles.size() < 4) handles.push_back(cx.app().new_focus_handle());
    auto field = [&](size_t i, int64_t index) -> Div& {
      // Fields with an odd number get their index through the element, the others through the
      // handle, so both ways are covered.
      if (i % 2) return div().track_focus(handles[i]).tab_index(index);
      handles[i].set_tab_index(index).set_tab_stop(true);
      return div().track_focus(handles[i]);
    };
    return div()
        .child(field(0, 3))
        .child(div().tab_group(1).child(field(1, 9)).child(field(2, 2)))
        .child(field(3, 2));
  });
  auto walk = [&](bool forward) {
    return shown.with_window([&](Window& window, App&) {
      std::string order;
      for (int i = 0; i < 5; ++i) {
        forward ? window.focus_next() : window.focus_previous();
        for (size_t field = 0; field < handles.size(); ++field)
          if (window.is_focused(handles[field])) order += std::to_string(field);
      }
      return order;
    });
  };
  // The group has index 1 and comes first, with field 2 (index 2) before field 1 (index 9). Then
  // come field 3 (index 2) and field 0 (index 3), and the fifth step wraps around to field 2.
  EXPECT_EQ(walk(true), "21302");
  // Goes on from field 2, where the walk forward ended, so the first step back wraps around to
  // field 0.
  EXPECT_EQ(walk(false), "03120");
}

}  // namespace
}  // namespace vantor
