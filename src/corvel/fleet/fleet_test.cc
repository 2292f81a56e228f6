/*
 * Plays out the calls that come late, twice or after a view was left, and checks what a Fleet
 * shows and answers then; the last test does the same for the views that ParkedViews keeps.
 * Nothing is fetched or connected here. Each test begins a fetch or an opening and finishes it
 * with a result of its own choice, so it alone decides which answer comes first.
 */
#include "corvel/fleet/fleet.h"

#include <gtest/gtest.h>

#include "corvel/fleet/parked_views.h"

namespace corvel {
namespace {

using enum Fleet::FetchFor;
using Opened = Fleet::Opened;

// The local place has revision 0 and each machine revision 1, which is why the tests open {"a", 1}
// and find nothing at {"a", 2}.
Fleet::Catalog catalog(std::vector<std::string> machines) {
  Fleet::Catalog catalog{.places = {{{"local", 0}, "Headless"}}};
  for (std::string& id : machines) catalog.places.push_back({{std::move(id), 1}, "machine"});
  return catalog;
}
// Its own words aren't expected on the screen: the tests look for no_catalog instead.
const base::Result<Fleet::Catalog> failure = base::fail(base::ErrorKind::Other, "old gateway");
constexpr char no_catalog[] =
    "Каталог машин недоступен. Проверьте права и версию Headless; старый шлюз поддерживает только "
    "локальные сессии.";

// Fixed, so that next_fetch() can be compared exactly with the end of a rest.
constexpr base::Instant now{std::chrono::hours(1)};

// A whole fetch in one step. The view must not have been left and no other fetch may be under way,
// as begin_fetch() would then give nothing to dereference.
void load(Fleet& fleet, std::vector<std::string> machines) {
  fleet.finish_fetch(*fleet.begin_fetch(Itself), catalog(std::move(machines)), now);
}

TEST(Fleet, TheListIsFetchedAgainAfterARest) {
  Fleet fleet;
  auto first = fleet.begin_fetch(User);
  ASSERT_TRUE(first);
  EXPECT_EQ(fleet.notice(), "Получаем каталог машин…");
  EXPECT_FALSE(fleet.begin_fetch(User)) << "one at a time";
  auto news = fleet.finish_fetch(*first, catalog({"a"}), now);
  EXPECT_TRUE(news.changes_view && news.is_followed);
  EXPECT_EQ(fleet.notice(), "");
  EXPECT_EQ(fleet.next_fetch(), now + Fleet::rest);

  // Held until the end, so that comparing the pointers tells the same object from a new one with
  // equal contents.
  auto shown = fleet.catalog();
  auto second = fleet.begin_fetch(Itself);
  // The first fetch is over by now. Its number must neither end the second one nor bring in the
  // empty list.
  EXPECT_FALSE(fleet.finish_fetch(*first, catalog({}), now).is_followed);
  news = fleet.finish_fetch(*second, catalog({"a"}), now);
  EXPECT_FALSE(news.changes_view);
  EXPECT_TRUE(news.is_followed);
  EXPECT_EQ(fleet.catalog(), shown) << "nothing is new, so nothing is drawn";
}

TEST(Fleet, AFailureTakesTheListAwayAndIsToldOnce) {
  Fleet fleet;
  load(fleet, {"a"});
  // The first failure removes the list and brings the notice; the second finds both as they are,
  // so there is nothing to redraw.
  for (bool is_news : {true, false}) {
    auto news = fleet.finish_fetch(*fleet.begin_fetch(Itself), failure, now);
    EXPECT_EQ(news.changes_view, is_news);
    EXPECT_FALSE(news.is_followed);
    EXPECT_FALSE(fleet.catalog());
    EXPECT_EQ(fleet.notice(), no_catalog);
    EXPECT_GT(fleet.next_fetch(), now) << "it may have been one login too many";
  }
  // The outcome is the same for the third time, but a user who asked has to see an answer.
  EXPECT_TRUE(fleet.finish_fetch(*fleet.begin_fetch(User), failure, now).changes_view);
}

TEST(Fleet, AViewThatWasLeftHearsNothing) {
  Fleet fleet;
  load(fleet, {"a"});
  auto fetch = fleet.begin_fetch(Itself);
  auto opening = fleet.begin_opening({"a", 1});
  fleet.leave();
  EXPECT_TRUE(fetch->cancel.stop_requested() && opening->cancel.stop_requested());
  // Both answers are successes, so only the leaving can be what makes them count for nothing.
  EXPECT_FALSE(fleet.finish_fetch(*fetch, catalog({"b"}), now).changes_view);
  EXPECT_EQ(fleet.finish_opening(*opening, true, false), Opened::Ignored);
  EXPECT_FALSE(fleet.begin_fetch(User));
  fleet.come_back("Машина недоступна");
  EXPECT_EQ(fleet.notice(), "Машина недоступна");
  EXPECT_TRUE(fleet.begin_fetch(Itself));
}

TEST(Fleet, OnlyTheMachineThatWasChosenLastIsShown) {
  Fleet fleet;
  load(fleet, {"a", "b"});
  EXPECT_FALSE(fleet.begin_opening({"a", 2})) << "another revision is another machine";
  auto first = fleet.begin_opening({"a", 1});
  auto second = fleet.begin_opening({"b", 1});
  EXPECT_TRUE(first->cancel.stop_requested());
  EXPECT_EQ(fleet.finish_opening(*first, true, false), Opened::Ignored);
  EXPECT_EQ(fleet.notice(), "Подключение…");
  EXPECT_EQ(fleet.finish_opening(*second, true, false), Opened::Shown);
  EXPECT_EQ(fleet.notice(), "");

  // The machine was reached, but the user is busy in the view: it stays, and "Подключение…" goes
  // without a word in its place.
  EXPECT_EQ(fleet.finish_opening(*fleet.begin_opening({"a", 1}), true, true), Opened::NotShown);
  EXPECT_EQ(fleet.notice(), "");
  EXPECT_EQ(fleet.finish_opening(*fleet.begin_opening({"a", 1}), false, false), Opened::NotShown);
  EXPECT_EQ(fleet.notice(),
            "Машина недоступна или её маршрут изменился. Текущая сессия сохранена.");
  // The machine leaves the list while it is being opened, so even a success doesn't show it.
  auto gone = fleet.begin_opening({"a", 1});
  load(fleet, {"b"});
  EXPECT_EQ(fleet.finish_opening(*gone, true, false), Opened::NotShown);
  EXPECT_EQ(fleet.notice(), "");

  fleet.leave();
  fleet.come_back("Связь потеряна");
  load(fleet, {"b"});
  EXPECT_EQ(fleet.notice(), "Связь потеряна") << "a new list doesn't hide why";
}

TEST(ParkedViews, TheServersViewWaitsWhateverMachinesAreLookedAt) {
  ParkedViews<std::string> views("server");
  EXPECT_EQ(views.open_place("a"), std::nullopt);
  EXPECT_EQ(views.open_place("b"), "a");
  EXPECT_EQ(views.go_back("a"), std::nullopt) << "it is not shown any more";
  EXPECT_EQ(views.go_back("b"), "b");
  EXPECT_EQ(views.current(), "server");
  EXPECT_EQ(views.go_back("b"), std::nullopt);

  // The server's view is parked again. Once stay() has handed it out, nothing is left to go back
  // to, and "a" remains.
  views.open_place("a");
  EXPECT_EQ(views.stay("a"), "server");
  EXPECT_EQ(views.go_back("a"), std::nullopt);
  EXPECT_EQ(views.current(), "a");
}

}  // namespace
}  // namespace corvel
