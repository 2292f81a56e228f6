/*
 * Tests which reason is given for missing glass, and then the bar as its owner uses it. The host
 * sits in a fake window, hands its facts to a cached bar in each frame and writes down the actions
 * that come back, so one test covers the way from a changed fact to the drawn text and from a
 * click to its action.
 */
#include "corvel/status_bar/view/status_bar_view.h"

#include <gtest/gtest.h>

#include "vantor/elements/div.h"
#include "vantor/elements/fake/shown_view.h"
#include "vantor/window/cached_view.h"

namespace corvel {
namespace {

TEST(GlassReason, IsToldWhereThereCouldBeGlass) {
  struct Case {
    vantor::GlassStatus status;
    std::string_view reason;
  };
  // The cases fix the order of the reasons: glass that is on silences high contrast, which in turn
  // is told even where glass is not possible. The third and the fourth differ in nothing but that
  // possibility.
  const Case cases[] = {
      {{.glass_on = true, .high_contrast = true, .is_possible = true}, ""},
      {{.high_contrast = true}, "Без стекла: высокая контрастность"},
      {{.transparency_reduced = true, .settings_read = true}, ""},
      {{.transparency_reduced = true, .settings_read = true, .is_possible = true},
       "Без стекла: уменьшена прозрачность"},
      {{.transparency_reduced = false, .settings_read = true, .is_possible = true},
       "Без стекла: недоступно"},
      {{.is_possible = true}, "Без стекла: настройки не прочитаны"},
  };
  for (const Case& c : cases) EXPECT_EQ(glass_reason(c.status), c.reason);
}

/// A window with nothing but the bar, which is told anew in each frame.
struct Host {
  // The size of 15 makes sure that there is a zoom chip from the first frame on.
  StatusFacts facts{.source_caption = "local", .session = "Проект", .font_size = 15, .width = 800};
  std::string clicks;
  vantor::Entity<StatusBar> bar;

  // The host owns the bar, so the bar's handler holds the host weakly; otherwise the two would
  // keep each other alive.
  explicit Host(vantor::EntityContext<Host>& cx)
      : bar(cx.app().create_entity<StatusBar>(
            [host = cx.weak()](StatusChipAction action, vantor::Window&, vantor::App& app) {
              (void)host.update(app, [&](Host& self) {
                // Appended as numbers, so that one string tells which chips were clicked and in
                // what order.
                self.clicks += std::to_string(static_cast<int>(action));
              });
            })) {}
  vantor::AnyElement render(vantor::Window&, vantor::EntityContext<Host>& cx) {
    vantor::AnyView view = vantor::cached(bar, vantor::style().w(800).h(36));
    // Has to run before the view is drawn: the number returned is what makes the cache draw the
    // bar again in this very frame.
    view.cache_revision = bar.update(cx, [&](StatusBar& bar, auto&) { return bar.show(facts); });
    return vantor::div().size_full().child(view);
  }
};

TEST(StatusBar, ShowsAChangeInTheSameFrameAndCarriesOutItsChips) {
  vantor::ShownView<Host> shown;
  shown.system->resize({800, 36});
  EXPECT_NE(shown.seen().find("Масштаб 107 %"), std::string::npos);
  // Only the host is notified. 16 of 14 points are 114.29, so the text has to go from 107 to 114.
  shown.update([](Host& host, auto& cx) {
    host.facts.font_size = 16;
    cx.notify();
  });
  const std::string scene = shown.seen();
  // Searches backwards from the label to the start of its entry, which holds the place where the
  // text was drawn.
  const size_t line = scene.rfind("text ", scene.find("Масштаб 114 %"));
  ASSERT_NE(line, std::string::npos) << scene;
  vantor::Point place;
  ASSERT_EQ(std::sscanf(scene.c_str() + line, "text %f,%f", &place.x, &place.y), 2);
  // A little to the right of that place and above it, to hit the letters.
  shown.click(place + vantor::Point{3, -3});
  shown.click({20, 18});  // where one is
  EXPECT_EQ(shown.update([](Host& host, auto&) { return host.clicks; }),
            std::to_string(static_cast<int>(StatusChipAction::ResetFontSize)) +
                std::to_string(static_cast<int>(StatusChipAction::OpenSettings)));
}

}  // namespace
}  // namespace corvel
