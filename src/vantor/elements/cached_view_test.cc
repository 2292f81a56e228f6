// Views that are drawn once and then taken over from frame to frame.
#include "vantor/window/cached_view.h"

#include <gtest/gtest.h>

#include "vantor/elements/canvas.h"
#include "vantor/elements/div.h"
#include "vantor/elements/fake/colors.h"
#include "vantor/elements/fake/shown_view.h"

namespace vantor {
namespace {

// Bound to ctrl-s in one of the tests, to see whether a leaf that was taken over still hears
// actions.
struct SaveLeaf {
  static constexpr std::string_view action_name = "test::SaveLeaf";
};

/// A view that counts how often it is rendered.
struct Leaf {
  std::string name;
  // Points into the log of the view that created the leaf, so that view's renders and the leaf's
  // stand in one string, in order.
  std::string* log;
  std::optional<Entity<std::string>> model;
  FocusHandle focus;

  Leaf(EntityContext<Leaf>& cx, std::string name, std::string* log)
      : name(std::move(name)), log(log), focus(cx.app().new_focus_handle()) {}

  // Each render appends the name, so a leaf that was taken over from the last frame leaves no
  // trace in the log.
  AnyElement render(Window& window, EntityContext<Leaf>& cx) {
    *log += name + " ";
    // The event is taken as `const auto&`, so one helper makes listeners for clicks and for
    // actions alike.
    auto note = [&](std::string what) {
      return cx.listener(
          [what](Leaf& self, const auto&, Window&, auto&) { *self.log += what + " "; });
    };
    return div()
        .id("leaf")
        .size_full()
        .track_focus(focus)
        .cursor(CursorStyle::IBeam)
        .hover(style().bg(red))
        .window_control(CaptionHit::Close)
        .on_click(note("click"))
        .on_action<SaveLeaf>(note("save"))
        .child(model ? *model->read(cx) : name)
        .child(canvas(
            [](const Bounds&, Window& window, App& app) {
              // Built and laid out apart from the leaf's own tree and drawn later, so that a
              // cached leaf also has a deferred part to take over.
              AnyElement flag = div().size(5).bg(red);
              flag.layout_as_root({}, window, app);
              window.defer_draw(flag, {90, 0});
              return true;
            },
            [](const Bounds&, bool, Window&, App&) {}))
        .opacity(window.is_active() ? 1 : 0.5f);
  }
};

struct Root {
  // Both leaves keep the address of this string, so a Root must stay where it was constructed.
  std::string log;
  Entity<Leaf> a;
  Entity<Leaf> b;
  float height = 20;

  explicit Root(EntityContext<Root>& cx)
      : a(cx.app().create_entity<Leaf>("a", &log)), b(cx.app().create_entity<Leaf>("b", &log)) {}

  AnyElement render(Window&, EntityContext<Root>&) {
    log += "root ";
    // The style is handed to cached() along with the view, so a new height alone has to make both
    // leaves render again.
    StyleSteps place = style().w(50).h(height);
    return div().column().child(cached(a, place)).child(cached(b, place));
  }
};

class CachedViews : public testing::Test {
 protected:
  ShownView<Root> shown;

  // Gives the names of the views rendered because of `change`. The log is cleared first, which
  // drops renders from before, and emptied again when it is read.
  std::string drawn_after(auto change) {
    shown.update([&](Root& root, EntityContext<Root>& cx) {
      root.log.clear();
      change(root, cx);
    });
    shown.draw();
    return shown.update([](Root& root, auto&) { return std::exchange(root.log, {}); });
  }
  // For the cases where something outside of the views has already asked for the new frame.
  static void nothing(Root&, EntityContext<Root>&) {}
};

TEST_F(CachedViews, AreRenderedAgainOnlyWhenTheyChanged) {
  std::string first = shown.seen();
  EXPECT_EQ(drawn_after([](Root&, auto& cx) { cx.notify(); }), "root ");
  EXPECT_EQ(shown.seen(), first);
  // Root is rendered too, because it holds the leaf that changed; the other leaf is taken over.
  EXPECT_EQ(drawn_after([](Root& root, auto& cx) { cx.app().notify(root.b.entity_id()); }),
            "root b ");
  EXPECT_EQ(shown.seen(), first);
  EXPECT_EQ(drawn_after([](Root& root, auto& cx) {
              root.height = 30;
              cx.notify();
            }),
            "root a b ");
  EXPECT_EQ(drawn_after([](Root&, auto& cx) { cx.app().queue_window_refresh(); }), "root a b ");
  // The colours of the system are in all that was drawn.
  shown.system->callbacks->on_appearance_changed();
  EXPECT_EQ(drawn_after(nothing), "root a b ");
}

TEST_F(CachedViews, FollowWhatTheyHaveRead) {
  Entity<std::string> model = shown.app->create_entity<std::string>("one");
  drawn_after([&](Root& root, EntityContext<Root>& cx) {
    for (const Entity<Leaf>& leaf : {root.a, root.b}) {
      leaf.update(cx, [&](Leaf& self, EntityContext<Leaf>& cx) {
        self.model = model;
        cx.notify();
      });
    }
  });
  // Both hear of it, though the first one has read it for the frame already.
  EXPECT_EQ(drawn_after([&](Root&, EntityContext<Root>& cx) {
              model.update(cx, [](std::string& text, auto& cx) {
                text = "two";
                cx.notify();
              });
            }),
            "root a b ");
  EXPECT_NE(shown.seen().find("two"), std::string::npos);
}

TEST_F(CachedViews, GoOnToListen) {
  // Draws three frames in which both leaves are taken over, so the listeners tested below must
  // have survived that.
  for (int i = 0; i < 3; ++i) drawn_after([](Root&, auto& cx) { cx.notify(); });
  auto log_of = [&](auto act) {
    act();
    return shown.update([](Root& root, auto&) { return std::exchange(root.log, {}); });
  };
  // Leaf a covers y from 0 to 20 and b from 20 to 40, so this lands on b. The single "click" shows
  // that no listener was doubled by the frames before.
  EXPECT_EQ(log_of([&] { shown.click({10, 30}); }), "root b root a b click ");  // hovered, focused
  EXPECT_EQ(shown.platform->cursor, CursorStyle::IBeam);
  drawn_after([](Root&, auto& cx) { cx.notify(); });
  shown.app->bind_keys({KeyBinding::create("ctrl-s", SaveLeaf{}).value()});
  shown.draw();
  // One more frame with the leaves taken over, after the key was bound, so that the action has to
  // find its way through a reused part.
  drawn_after([](Root&, auto& cx) { cx.notify(); });
  EXPECT_EQ(log_of([&] { shown.type("ctrl-s"); }), "save ");
  EXPECT_EQ(shown.system->callbacks->on_hit_test_window_control(), CaptionHit::Close);
}

TEST_F(CachedViews, KeepTheViewsInsideOfThem) {
  struct Outer {
    std::string* log;
    Entity<Leaf> inner;
    Outer(EntityContext<Outer>& cx, std::string* log)
        : log(log), inner(cx.app().create_entity<Leaf>("inner", log)) {}
    AnyElement render(Window&, EntityContext<Outer>&) {
      *log += "outer ";
      return div().child(cached(inner, style().size(10)));
    }
  };
  struct Top {
    std::string log;
    Entity<Outer> outer;
    int boxes = 0;
    // Top itself writes nothing into the log, so an empty log below means that neither outer nor
    // inner was rendered.
    explicit Top(EntityContext<Top>& cx) : outer(cx.app().create_entity<Outer>(&log)) {}
    AnyElement render(Window&, EntityContext<Top>&) {
      // What comes before it moves its part of the frame.
      Div& row = div().row();
      // Absolute boxes take no room in the row. The outer view keeps its place and size while the
      // number of quads and hitboxes before it changes.
      for (int i = 0; i < boxes; ++i) row.child(div().absolute().bg(red).size(1).id(i).occlude());
      return row.child(cached(outer, style().size(20)));
    }
  };
  ShownView<Top> nested;
  // Unlike the fixture's function, this one notifies the top view each time, so its frame is
  // always built anew.
  auto drawn_after = [&](auto change) {
    nested.update([&](Top& top, EntityContext<Top>& cx) {
      top.log.clear();
      change(top, cx);
      cx.notify();
    });
    nested.draw();
    return nested.update([](Top& top, auto&) { return top.log; });
  };
  // Starting from none, the boxes grow, shrink, grow and stay equal, so the reused part moves both
  // ways within the frame.
  for (int boxes : {3, 1, 5, 5}) {
    EXPECT_EQ(drawn_after([&](Top& top, auto&) { top.boxes = boxes; }), "");
  }
  EXPECT_EQ(drawn_after([](Top& top, auto& cx) { cx.app().notify(top.outer.entity_id()); }),
            "outer ");
  // A change inside reaches outwards: the outer view is rendered again as well, since its reused
  // drawing would contain the old inner one.
  EXPECT_EQ(drawn_after([](Top& top, EntityContext<Top>& cx) {
              cx.app().notify(top.outer.read(cx)->inner.entity_id());
            }),
            "outer inner ");
}

TEST_F(CachedViews, AreDrawnAgainOnceTheGpuHasLostTheirGlyphs) {
  // A new generation stands for an atlas that has lost its contents, so drawings that refer to the
  // old one can't be reused.
  ++shown.system->atlas->current_generation;
  EXPECT_EQ(drawn_after([](Root&, auto& cx) { cx.notify(); }), "root a b ");
  // The frame before has taken up the new generation, so reuse sets in again at once.
  EXPECT_EQ(drawn_after([](Root&, auto& cx) { cx.notify(); }), "root ");
}

}  // namespace
}  // namespace vantor
