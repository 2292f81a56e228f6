// What a window owes its views, whatever they are made of.
#include "vantor/window/window.h"

#include <gtest/gtest.h>

#include "vantor/elements/canvas.h"
#include "vantor/elements/div.h"
#include "vantor/elements/fake/colors.h"
#include "vantor/elements/fake/empty_view.h"
#include "vantor/elements/fake/shown_view.h"
#include "vantor/window/cached_view.h"

namespace vantor {
namespace {

// ---- Views that are taken over from frame to frame ----

/// Two bars. Their widths are read only when they are painted, the second one's in front of
/// everything else.
struct Bars {
  // An entity of its own, so a width can change and notify without `Bars` itself being notified.
  // Only the read during paint ties the view to it.
  Entity<float> behind;
  Entity<float> in_front;

  explicit Bars(EntityContext<Bars>& cx)
      : behind(cx.app().create_entity<float>(1)), in_front(cx.app().create_entity<float>(1)) {}

  static AnyElement bar(const Entity<float>& width, const Hsla& color) {
    // The paint function runs after `render` has returned, so it holds the entity and colour by
    // value. Reading the width in `render` instead would no longer test what painting depends on.
    return canvas([=](const Bounds& bounds, Window& window, App& app) {
             window.insert_quad(fill({bounds.origin, {*width.read(app), 5}}, color));
           })
        .size(20);
  }
  AnyElement render(Window&, EntityContext<Bars>&) {
    // Runs in prepaint, where an element may be deferred. The bar is laid out as a root of its own
    // and put at 0,50. The paint function beside it is empty, since the deferred bar paints
    // itself.
    auto defer = [width = in_front](const Bounds&, Window& window, App& app) {
      AnyElement front = bar(width, green);
      front.layout_as_root({}, window, app);
      window.defer_draw(front, {0, 50});
      return true;
    };
    return div()
        .child(bar(behind, red))
        .child(canvas(defer, [](const Bounds&, bool, Window&, App&) {}));
  }
};

/// Lights up under the pointer.
struct Lamp {
  AnyElement render(Window&, EntityContext<Lamp>&) {
    return div().size_full().bg(red).hover(style().bg(green));
  }
};

/// Keeps the drawing of a view, and may lay something over it.
template <class V>
struct Keeper {
  // Made once, so each render hands `cached` the same entity.
  Entity<V> view;
  bool covers = false;

  explicit Keeper(EntityContext<Keeper>& cx) : view(cx.app().template create_entity<V>()) {}
  AnyElement render(Window&, EntityContext<Keeper>&) {
    Div& page = div().child(cached(view, style().size(50)));
    // Lies exactly over the kept view and blocks the pointer. It has no background, so it adds no
    // quad to what the test sees.
    if (covers) page.child(div().absolute().top(0).left(0).size(50).occlude());
    return page;
  }
};

TEST(CachedViews, AreDrawnAgainWhenSomethingChangesThatTheyPainted) {
  ShownView<Keeper<Bars>> shown;
  Entity<Bars> bars = shown.update([](auto& keeper, auto&) { return keeper.view; });
  auto widths = [&](float behind, float in_front) {
    return fmt::format("quad 0,0 {}x5 #ff0000\nquad 0,50 {}x5 #00ff00\n", behind, in_front);
  };
  auto widen = [&](Entity<float> Bars::*bar) {
    // Notifies the keeper but not the bars, so this frame can take their drawing over. What they
    // read while painting has to be carried along with it, or the change below would go unnoticed.
    shown.update([](auto&, auto& cx) { cx.notify(); });
    shown.draw();  // with what the last frame has
    Entity<float> width = (*bars.read(*shown.app)).*bar;
    width.update(*shown.app, [](float& width, auto& cx) {
      ++width;
      cx.notify();
    });
  };
  EXPECT_EQ(shown.seen(), widths(1, 1));
  widen(&Bars::behind);
  EXPECT_EQ(shown.seen(), widths(2, 1));
  // The first bar keeps its width of 2 and the deferred one goes from 1 to 2, so its reads have to
  // count as well.
  widen(&Bars::in_front);
  EXPECT_EQ(shown.seen(), widths(2, 2));
}

TEST(CachedViews, AreDrawnAgainWhenSomethingComesBetweenThemAndThePointer) {
  ShownView<Keeper<Lamp>> shown;
  // The pointer stays at 10,10 from here on, and the lamp is not notified. Only the cover that
  // comes and goes decides whether it is red or green.
  shown.move({10, 10});
  for (bool covers : {true, false}) {
    shown.update([&](auto& keeper, auto& cx) {
      keeper.covers = covers;
      cx.notify();
    });
    shown.draw();
    EXPECT_EQ(shown.seen(), covers ? "quad 0,0 50x50 #ff0000\n" : "quad 0,0 50x50 #00ff00\n");
  }
}

// ---- Input ----

TEST(FileDrags, EndWithTheWindowOrWhenTheNextOneComes) {
  struct Basket {
    std::string file;
    AnyElement render(Window&, EntityContext<Basket>& cx) {
      return div().size(50).on_drop<ExternalPaths>(
          cx.listener([](Basket& self, const ExternalPaths& files, Window&, auto&) {
            self.file = files.paths.front();
          }));
    }
  };
  ShownView<Basket> shown;
  (void)open_window(*shown.app, {},
                    [](Window&, App& app) { return app.create_entity<EmptyView>(); });
  // The window opened last. `shown` has its own, which stays open for the second half.
  FakeWindowState& closing = *shown.platform->windows.back();
  using enum FileDragging::Phase;
  closing.input(FileDragging{Enter, {3, 3}, {{"left behind"}}});
  closing.close();
  // The drag belongs to the app, not to the window, so closing the window has to end it.
  EXPECT_EQ(shown.app->active_drag, nullptr);

  shown.input(FileDragging{Enter, {3, 3}, {{"never let go"}}});
  shown.input(FileDragging{Enter, {3, 3}, {{"new"}}});
  // The drop brings no paths. The basket gets those of the latest `Enter`, hence "new".
  shown.input(FileDragging{Drop, {3, 3}, {}});
  EXPECT_EQ(shown.update([](Basket& basket, auto&) { return basket.file; }), "new");
}

TEST(Windows, MayChangeTheQuestionWhetherTheyMayCloseWhileItIsAsked) {
  ShownView<EmptyView> shown;
  std::string heard;
  shown.with_window([&](Window& window, App&) {
    std::string warning = "A program is still running in this window.";
    window.on_should_close = [&heard, warning](Window& window, App&) {
      // Replaces the function that is running. `warning` is a capture of it and is read on the
      // next line, so the caller has to keep the function alive until it returns.
      window.on_should_close = nullptr;
      heard = warning;
      return false;
    };
  });
  EXPECT_FALSE(shown.system->close());
  EXPECT_EQ(heard, "A program is still running in this window.");
  // Nothing is left to ask, so the window may close.
  EXPECT_TRUE(shown.system->close());
}

struct Jump {
  static constexpr std::string_view action_name = "test::Jump";
};

/// Two fields. The command leads from one to the other.
struct Form {
  FocusHandle first;
  FocusHandle second;
  std::string log;

  explicit Form(EntityContext<Form>& cx)
      : first(cx.app().new_focus_handle()), second(cx.app().new_focus_handle()) {}

  AnyElement render(Window&, EntityContext<Form>& cx) {
    auto field = [&](const FocusHandle& handle, std::string name) -> AnyElement {
      return div().track_focus(handle).on_key_down(
          cx.listener([name](Form& self, const KeyPress& press, Window&, auto&) {
            self.log += press.keystroke.key + " in the " + name;
          }));
    };
    // The command is heard around both fields, so it arrives whichever of them has the focus.
    return div()
        .on_action<Jump>(cx.listener(
            [](Form& self, const Jump&, Window& window, auto&) { window.focus(self.second); }))
        .child(field(first, "first"))
        .child(field(second, "second"));
  }
};

TEST(Keys, GoWhereThoseBeforeThemHaveLed) {
  ShownView<Form> shown;
  // The first binding is also the start of the second, so ctrl-k alone has to wait. The x doesn't
  // continue it: `Jump` runs first and moves the focus, and then x goes to the second field.
  shown.app->bind_keys({KeyBinding::create("ctrl-k", Jump{}).value(),
                        KeyBinding::create("ctrl-k ctrl-c", Jump{}).value()});
  FocusHandle first = shown.update([](Form& form, auto&) { return form.first; });
  shown.with_window([&](Window& window, App&) { window.focus(first); });
  // No frame is drawn between the two. The second one shows that the first is complete.
  for (const char* key : {"ctrl-k", "x"})
    shown.system->input(KeyPress{.keystroke = Keystroke::parse(key).value()});
  EXPECT_EQ(shown.update([](Form& form, auto&) { return form.log; }), "x in the second");
}

}  // namespace
}  // namespace vantor
