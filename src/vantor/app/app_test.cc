/*
 * Exercises the application layer on a fake platform: entities and observers, the effect queue,
 * globals, windows and tabs, commands, key bindings, tasks and shutdown. The fixture owns the
 * platform, the application and a text log. Callbacks append words to the log, and a test compares
 * it with the expected text to prove both what ran and in which order. Timers follow the fake
 * dispatcher's clock, so hours pass at once. The small Window and AnyElement are defined here,
 * ahead of the tests that use them.
 */
#include "vantor/app/app.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "vantor/app/application.h"
#include "vantor/app/view.h"
#include "vantor/app/window_tabs.h"
#include "vantor/platform/fake/fake_platform.h"

namespace vantor {

/// The least that the application can work with.
class Window final : public WindowBase {
 public:
  using WindowBase::WindowBase;
  Window& as_window() override { return *this; }
  void dispatch_action(const UiAction& action, App&) override { log += action.name(); }
  bool is_action_available(const UiAction&, App&) override { return available; }
  void clear_pending_keystrokes() override { log += "cleared"; }

  // Commands and cleared keystrokes in the order they came, without separators.
  std::string log;
  bool available = false;
};

class AnyElement {
 public:
  // Converts implicitly, so that a view's `render` can return a plain string.
  AnyElement(std::string text) : text(std::move(text)) {}
  std::string text;
};

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

struct Save {
  static constexpr std::string_view action_name = "test::Save";
};

struct Open {
  static constexpr std::string_view action_name = "test::Open";
  std::string file;
  friend bool operator==(const Open&, const Open&) = default;
};

struct Counter {
  int count = 0;
  std::string* log = nullptr;

  Counter(int count = 0, std::string* log = nullptr) : count(count), log(log) {}
  // No copies, so that one entity writes exactly one farewell to the log.
  Counter(const Counter&) = delete;
  // The string must still exist at this point. The fixture's `log` is declared after `app` and
  // destroyed before it, so an entity that was given `&log` has to be released within its test.
  ~Counter() {
    if (log) *log += "~" + std::to_string(count) + " ";
  }
  void add(EntityContext<Counter>& cx) {
    ++count;
    // Changing the count alone tells nobody; observers hear only of the notification.
    cx.notify();
  }
};

struct Changed {
  int count;
};

class Apps : public testing::Test {
 public:
  std::shared_ptr<FakePlatform> platform = std::make_shared<FakePlatform>();
  std::shared_ptr<App> app = App::create(platform);
  std::string log;

  // Each note ends in a space, which is why the expected texts do too.
  void note(std::string_view text) { (log += text) += " "; }
  // Empties the log, so the next check sees only what came after this one.
  std::string read_log() { return std::exchange(log, {}); }

  // Static, so it can be passed as a plain function, even from a coroutine that has no fixture at
  // hand.
  static void add(Counter& self, EntityContext<Counter>& cx) { self.add(cx); }

  WindowId open_window(const AnyEntity& root) {
    // The id comes first because the platform's window is opened under it. The root is set before
    // the window is added, so the application never holds one without a root.
    WindowId id = app->reserve_window();
    auto window = std::make_unique<Window>(platform->open_window(id, {}, {}).value());
    window->root = root;
    app->add_window(id, std::move(window));
    return id;
  }
};

// ---- Entities ----

TEST_F(Apps, ObserversHearOfChangesOnceAndAfterTheUpdate) {
  Entity<Counter> counter = app->create_entity<Counter>();
  Subscription subscription = app->observe_entity(counter, [&](App& app) {
    note("seen " + std::to_string(counter.read(app)->count));
    return true;
  });
  counter.update(*app, [&](Counter& self, EntityContext<Counter>& cx) {
    // Two notifications for one entity in one update merge: the observer runs once, after
    // "updated", and sees 2.
    self.add(cx);
    self.add(cx);
    note("updated");
  });
  EXPECT_EQ(read_log(), "updated seen 2 ");

  // Changing it again from its own observer delivers a second time.
  Subscription again = app->observe_entity(counter, [&](App& app) {
    // The limit ends the chain. At 3 this observer raises the count to 4 and so queues another
    // delivery; at 4 it leaves it alone.
    if (counter.read(app)->count < 4) counter.update(app, add);
    return true;
  });
  counter.update(*app, add);
  EXPECT_EQ(read_log(), "seen 3 seen 4 ");
}

TEST_F(Apps, WhoSubscribesDuringAnUpdateMissesWhatWasQueuedBefore) {
  Entity<Counter> counter = app->create_entity<Counter>();
  Subscription subscription;
  app->update([&](App& app) {
    // Queued before the subscription below becomes active, so it passes unheard although it is
    // delivered later.
    counter.update(app, [](Counter&, auto& cx) { cx.emit(Changed{1}); });
    subscription = app.subscribe_event<Changed>(counter, [&](const Changed& event, App&) {
      note(std::to_string(event.count));
      return true;
    });
    counter.update(app, [](Counter&, auto& cx) { cx.emit(Changed{2}); });
    // Subscribers are chosen by the type of the event, so this one reaches nobody.
    counter.update(app, [](Counter&, auto& cx) { cx.emit(std::string("another type")); });
  });
  EXPECT_EQ(read_log(), "2 ");
}

TEST_F(Apps, AChangeAfterSubscribingIsHeardThoughOneIsQueuedAlready) {
  Entity<Counter> counter = app->create_entity<Counter>();
  Subscription subscription;
  app->update([&](App& app) {
    // This leaves a notification in the queue ahead of the new observer. The second change must be
    // queued anew and not merge with it, or the observer would hear nothing.
    counter.update(app, add);
    subscription = app.observe_entity(counter, [&](App&) { return note("heard"), true; });
    counter.update(app, add);
  });
  EXPECT_EQ(read_log(), "heard ");
}

TEST_F(Apps, EffectsAreDeliveredInTheOrderOfTheirQueueing) {
  Entity<Counter> counter = app->create_entity<Counter>();
  // `update_global` needs a value that exists already.
  app->set_global(std::string("x"));
  Subscription a = app->observe_entity(counter, [&](App&) { return note("changed"), true; });
  Subscription b = app->observe_global<std::string>([&](App&) { return note("global"), true; });
  Subscription c = app->subscribe_event<Changed>(counter, [&](auto&, App& app) {
    // Deferred during delivery, so it goes behind everything that is queued by then.
    app.defer([&](App&) { note("last"); });
    return note("event"), true;
  });
  // Five kinds of work are queued here, and two of them twice. The second global change and the
  // second notification merge with the first ones and keep their earlier places, so "global"
  // precedes "changed" and each appears once.
  app->update([&](App& app) {
    app.defer([&](App&) { note("first"); });
    counter.update(app, [](Counter&, auto& cx) { cx.emit(Changed{}); });
    app.update_global<std::string>([](std::string& text, App&) { text += "y"; });
    app.notify(counter.entity_id());
    app.set_global(std::string("z"));
    app.notify(counter.entity_id());
  });
  EXPECT_EQ(read_log(), "first event global changed last ");
  EXPECT_EQ(app->global<std::string>(), "z");
}

TEST_F(Apps, AnEntityIsReleasedByTheFlushAfterItsLastHandle) {
  // Held in an optional so that the last handle can be dropped in the middle of an update.
  std::optional<Entity<Counter>> counter = app->create_entity<Counter>(7, &log);
  WeakEntity<Counter> weak = counter->downgrade();
  Subscription released = app->on_release(
      *counter, [&](Counter& self, App&) { note("releasing " + std::to_string(self.count)); });
  Subscription observer = app->observe_entity(*counter, [&](App&) { return note("never"), true; });
  app->update([&](App& app) {
    app.notify(counter->entity_id());
    // The weak handle fails from here on, though the value lives until the flush. There the queued
    // notification finds no entity to report, the release listener still sees the 7, and the
    // destructor comes last.
    counter.reset();
    EXPECT_FALSE(weak.upgrade());
    EXPECT_EQ(weak.update(app, [](Counter&) {}).error().text, "entity released");
    note("gone");
  });
  EXPECT_EQ(read_log(), "gone releasing 7 ~7 ");

  // The next entity takes its place, and the weak handle doesn't find that one.
  Entity<Counter> next = app->create_entity<Counter>();
  EXPECT_FALSE(weak.upgrade());
}

TEST_F(Apps, EntitiesHoldEachOtherAndGoTogether) {
  struct Parent {
    Entity<Counter> child;
    // The child is made inside the parent's constructor, a creation nested in another. Its only
    // handle is in the parent, so the two are released together.
    Parent(EntityContext<Parent>& cx, std::string* log)
        : child(cx.app().create_entity<Counter>(1, log)) {}
  };
  std::optional parent = app->create_entity<Parent>(&log);
  EXPECT_EQ(parent->read(*app)->child.read(*app)->count, 1);
  // The last handle goes on another thread, but the value has to wait for a flush of the
  // application.
  std::thread([kept = app->create_entity<Counter>(2, &log)] {}).join();  // dropped elsewhere
  parent.reset();
  EXPECT_EQ(log, "");
  app->update([](App&) {});
  // The counter that was dropped first goes first. The child's handle is dropped only with its
  // parent, yet the same flush releases it as well.
  EXPECT_EQ(read_log(), "~2 ~1 ");
}

TEST_F(Apps, AnEntityCanObserveAnotherAndListenForElements) {
  struct Mirror {
    int seen = 0;
    // Kept in the entity itself, so observing ends when the mirror does.
    Subscription subscription;
    Mirror(EntityContext<Mirror>& cx, const Entity<Counter>& counter)
        : subscription(cx.observe(counter, [](Mirror& self, const Entity<Counter>& other,
                                              auto& cx) { self.seen = other.read(cx)->count; })) {}
  };
  Entity<Counter> counter = app->create_entity<Counter>();
  std::optional mirror = app->create_entity<Mirror>(counter);
  counter.update(*app, add);
  EXPECT_EQ(mirror->read(*app)->seen, 1);

  auto listener = mirror->update(*app, [](Mirror&, EntityContext<Mirror>& cx) {
    return cx.listener([](Mirror& self, const KeyPress&, Window&, auto&) { self.seen = 99; });
  });
  // The listener just passes the window along, so one without a platform window will do.
  Window window(nullptr);
  listener(KeyPress{}, window, *app);
  EXPECT_EQ(mirror->read(*app)->seen, 99);
  // Neither the listener nor the observation keeps the mirror alive. Both are set off once more
  // below and must do nothing.
  mirror.reset();
  listener(KeyPress{}, window, *app);  // nobody is there
  counter.update(*app, add);
}

TEST_F(Apps, AViewDrawsItsEntity) {
  // It has no constructor that takes a context, so `create_entity` builds it from the text alone.
  struct Label {
    std::string text;
    std::string render(Window&, EntityContext<Label>&) { return "<" + text + ">"; }
  };
  AnyView view = app->create_entity<Label>("Save");
  Window window(nullptr);
  EXPECT_EQ(view.render(view, window, *app).text, "<Save>");
}

TEST_F(Apps, OneEntityIsNeverUpdatedTwiceAtOnce) {
  Entity<Counter> counter = app->create_entity<Counter>();
  auto nested = [&](auto inner) {
    // Gives a function that runs `inner` while the counter is being updated. The death tests run
    // it in a child process, so the counter stays usable here.
    return [&, inner] { counter.update(*app, [&](Counter&) { inner(); }); };
  };
  EXPECT_DEATH(nested([&] { counter.update(*app, [](Counter&) {}); })(),
               "cannot update vantor::.*Counter while it is already being updated");
  EXPECT_DEATH(nested([&] { (void)counter.read(*app); })(),
               "cannot read vantor::.*Counter while it is already being updated");
  // The value that was read is still in scope and counts as a reader, which is enough to refuse an
  // update.
  EXPECT_DEATH(
      {
        auto value = counter.read(*app);
        counter.update(*app, [](Counter&) {});
      },
      "cannot update vantor::.*Counter");
}

TEST_F(Apps, NewEntitiesAreAnnouncedWithTheirWindow) {
  Subscription subscription =
      app->observe_new<Counter>([&](const Entity<Counter>& entity, Window* window, App& app) {
        note(std::to_string(entity.read(app)->count) + (window ? " in a window" : " alone"));
      });
  // The flush at the end settles what subscribing has queued before the first counter is made.
  app->update([](App&) {});
  Entity<Counter> root = app->create_entity<Counter>(1);
  WindowId window = open_window(root);
  // Holds the new counters, so they are still alive when they are announced.
  std::vector<Entity<Counter>> kept;
  (void)app->update_window(
      window, [&](Window&, App& app) { kept.push_back(app.create_entity<Counter>(2)); });
  EXPECT_EQ(read_log(), "1 alone 2 in a window ");
  (void)app->update_window(window, [&](Window& self, App& app) {
    // Made in a window that is closed by the same update. The announcement comes after the window
    // is gone, so the observer is given none.
    kept.push_back(app.create_entity<Counter>(3));
    self.removed = true;
  });
  EXPECT_EQ(read_log(), "3 alone ");
}

// ---- Windows ----

TEST_F(Apps, AWindowIsOutOfReachWhileItIsUpdated) {
  WindowId id = open_window(app->create_entity<Counter>());
  auto result = app->update_window(id, [&](Window&, App& app) {
    // The window is lent to the outer update, so a nested one gets an error and not a second
    // reference. Its handle is listed all the same.
    EXPECT_EQ(app.update_window(id, [](Window&, App&) {}).error().text, "window not found");
    EXPECT_EQ(app.window_handles().size(), 1u);
    return 5;
  });
  EXPECT_EQ(result.value(), 5);
}

TEST_F(Apps, AClosedWindowIsAnnouncedAndNeverFoundAgain) {
  WindowId first = open_window(app->create_entity<Counter>());
  WindowId second = open_window(app->create_entity<Counter>());
  // It closes the other one too: that is announced by itself.
  Subscription subscription = app->on_window_closed([&](App& app) {
    // Closing the first window leaves 1 and closes the second from here. That brings a second call
    // with 0 left, whose own attempt finds no window, and so the chain ends.
    note("closed, " + std::to_string(app.window_handles().size()) + " left");
    (void)app.update_window(second, [](Window& window, App&) { window.removed = true; });
    return true;
  });
  (void)app->update_window(first, [](Window& window, App&) { window.removed = true; });
  EXPECT_EQ(read_log(), "closed, 1 left closed, 0 left ");
  EXPECT_TRUE(platform->windows[0]->closed);

  // A new window must not answer to the id of a closed one, even if it takes over its place.
  WindowId third = open_window(app->create_entity<Counter>());
  EXPECT_NE(third, first);
  EXPECT_EQ(app->update_window(first, [](Window&, App&) {}).error().text, "window not found");
}

TEST_F(Apps, ARootViewIsUpdatedByItsType) {
  WindowHandle<Counter> window{open_window(app->create_entity<Counter>())};
  // The root is updated with its own type, its window and a context, and the answer comes back
  // inside a result.
  auto count = window.update(*app, [](Counter& root, Window&, auto& cx) {
    root.add(cx);
    return root.count;
  });
  EXPECT_EQ(count.value(), 1);
  // The root is a Counter, so asking for a string is an error and the function isn't called.
  auto wrong = app->update_root<std::string>(window.id, [](auto&, Window&, auto&) {});
  EXPECT_EQ(wrong.error().text, "the type of the window's root view has changed");
  EXPECT_THAT(app->window_handles(), ElementsAre(AnyWindowHandle(window)));
}

TEST_F(Apps, AChangeMarksTheWindowsThatDrewTheEntity) {
  Entity<Counter> shown = app->create_entity<Counter>();
  Entity<Counter> hidden = app->create_entity<Counter>();
  Subscription subscription =
      app->observe_entity(shown, [&](App&) { return note("changed"), true; });
  WindowId id = open_window(shown);
  std::shared_ptr<WindowInvalidator> marks;
  (void)app->update_window(id, [&](Window& window, App& app) {
    // The marks are shared with the window, so the test can look at them between updates.
    marks = window.invalidator;
    // What is read between the start and the end of the frame is tied to this window. Only `shown`
    // is, so a change of `hidden` leaves the window unmarked.
    app.begin_frame();
    (void)shown.read(app)->count;
    app.end_frame(id, window);
  });
  hidden.update(*app, add);
  EXPECT_FALSE(marks->dirty);
  shown.update(*app, add);
  EXPECT_TRUE(marks->dirty && marks->urgent);
  EXPECT_THAT(marks->dirty_entities, ElementsAre(shown.entity_id()));
  EXPECT_EQ(read_log(), "changed ");

  // While the only window that drew it draws, the change is its own business.
  *marks = {.draw_phase = DrawPhase::Paint};
  // The reset cleared the marks and put the window into its paint phase. The change is then
  // recorded in `dirty_entities`, but the window isn't marked dirty and the observer isn't called.
  shown.update(*app, add);
  EXPECT_FALSE(marks->dirty);
  EXPECT_EQ(marks->dirty_entities.size(), 1u);
  EXPECT_EQ(read_log(), "");
  // An explicit refresh marks the window even in that phase, once the queue is drained.
  app->queue_window_refresh();
  app->update([](App&) {});
  EXPECT_TRUE(marks->dirty);
}

TEST_F(Apps, ReleasedFocusIsTakenFromTheWindows) {
  FocusHandle field = app->new_focus_handle();
  FocusId id = field.id();
  WindowId window = open_window(app->create_entity<Counter>());
  (void)app->update_window(window, [&](Window& self, App&) { self.focus_id = id; });
  EXPECT_EQ(app->focus_handle(id), field);
  app->update([&](App& app) {
    // The copy keeps the old focus alive after `field` has moved on. It goes at the end of this
    // function, and the flush then finds the id without handles.
    FocusHandle copy = field;
    field = app.new_focus_handle();
  });
  EXPECT_EQ(app->focus_handle(id), std::nullopt);
  (void)app->update_window(window, [&](Window& self, App&) {
    // The window had the released id as its focus: it loses it and is drawn again.
    EXPECT_EQ(self.focus_id, std::nullopt);
    EXPECT_TRUE(self.refreshing);
  });
}

TEST_F(Apps, WindowsStandInGroupsOfTabs) {
  using Tabs = SystemWindowTabController;
  std::vector<SystemWindowTab> tabs;
  for (int i = 0; i < 3; ++i)
    tabs.push_back({{open_window(app->create_entity<Counter>()), {}}, ""});
  WindowId first = tabs[0].window.id, last = tabs[2].window.id;
  // Cleared so that the checks below show which window a tab command has activated.
  for (auto& state : platform->windows) state->is_active = false;

  EXPECT_TRUE(Tabs::select_next_tab(*app, first).has_value());  // in no group yet
  Tabs::store_group(*app, first, tabs);
  // Selection wraps around: after the last of the three comes window 0, and before the first comes
  // window 2.
  EXPECT_TRUE(Tabs::select_next_tab(*app, last).has_value());
  EXPECT_TRUE(platform->windows[0]->is_active);
  EXPECT_TRUE(Tabs::select_previous_tab(*app, first).has_value());
  EXPECT_TRUE(platform->windows[2]->is_active);

  // The last tab leaves the group of three and stands alone in group 1, behind the other two in
  // group 0. Merging then puts the tab that asked for it at the front.
  Tabs::move_tab_to_new_group(*app, last);
  EXPECT_EQ(app->global<Tabs>().find_group(last), 1u);
  Tabs::merge_all_groups(*app, last);
  EXPECT_EQ(app->global<Tabs>().groups.at(0)[0].window.id, last);
  EXPECT_TRUE(Tabs::remove_tab(*app, last));
  // A tab that has been removed already is reported as not found.
  EXPECT_FALSE(Tabs::remove_tab(*app, last));
}

// ---- Commands ----

TEST_F(Apps, ACommandWithoutAWindowGoesToTheGlobalListeners) {
  auto listen = [&](std::string name, auto body) {
    app->add_action_listener(type_id<Save>,
                             [this, name, body](auto&, DispatchPhase phase, App& app) {
                               note(name + (phase == DispatchPhase::Capture ? " in" : " out"));
                               body(phase, app);
                             });
  };
  // Without listeners the command isn't available, and dispatching it must simply do nothing.
  EXPECT_FALSE(app->is_action_available(Save{}));
  app->dispatch_action(Save{});
  listen("a", [](auto, App&) {});
  listen("b", [&](DispatchPhase phase, App& app) {
    if (phase == DispatchPhase::Capture) return;
    // Added while the listeners are being called, which mustn't disturb the round in progress; it
    // isn't called in that round.
    app.on_action<Save>([](const Save&, App&) {});  // a newcomer
    app.stop_propagation();
  });
  EXPECT_TRUE(app->is_action_available(Save{}));
  app->dispatch_action(Save{});
  // The capture phase goes through a and then b. The bubble phase goes backwards, so b is first
  // and stops it before a is reached.
  EXPECT_EQ(read_log(), "a in b in b out ");

  // A typed listener gets the command with its data, here the name of the file.
  app->on_action<Open>([&](const Open& open, App&) { note(open.file); });
  app->dispatch_action(Open{"notes.txt"});
  EXPECT_EQ(read_log(), "notes.txt ");
}

TEST_F(Apps, ACommandGoesToTheActiveWindow) {
  WindowId id = open_window(app->create_entity<Counter>());
  // A window is open, so the menu's command goes to it and not to global listeners. Opening the
  // menu makes it forget half-typed keystrokes.
  platform->callbacks.on_app_menu_action(Save{});
  platform->callbacks.on_will_open_app_menu();
  (void)app->update_window(id, [](Window& window, App&) {
    EXPECT_EQ(window.log, "test::Savecleared");
    // The menu asks the active window whether a command is available, so this answer must come
    // through the platform's callback.
    window.available = true;
  });
  EXPECT_TRUE(platform->callbacks.on_validate_app_menu_action(Save{}));
}

TEST_F(Apps, KeyBindingsFollowTheKeyboard) {
  uint64_t version = app->keymap().version();
  app->bind_keys({KeyBinding::create("cmd-=", Save{}).value()});
  // Binding keys changes the version, by which others can tell that the keymap isn't the one they
  // knew.
  EXPECT_NE(app->keymap().version(), version);
  Subscription subscription = app->on_keyboard_layout_change(
      [&](App& app) { return note(app.keyboard_layout().id), true; });
  // The layout has to change before the callback, since the observer asks for the current one.
  platform->layout.id = "ru";
  platform->callbacks.on_keyboard_layout_change();
  EXPECT_EQ(read_log(), "ru ");
}

// ---- Tasks and the end ----

TEST_F(Apps, TasksComeBackIntoTheApplication) {
  Entity<Counter> counter = app->create_entity<Counter>();
  counter
      .update(*app,
              [](Counter&, EntityContext<Counter>& cx) {
                // The coroutine has no captures. It resumes after this lambda is gone, while its
                // parameters live in its own frame.
                return cx.spawn([](WeakEntity<Counter> self, AsyncContext cx) -> Future<void> {
                  co_await cx.timer(1s);
                  EXPECT_TRUE(self.update(cx, Apps::add));
                });
              })
      .detach();
  // Advancing by 2 s passes the 1 s timer, so the task resumes and adds 1 without any real
  // waiting.
  platform->fake_dispatcher->advance(2s);
  EXPECT_EQ(counter.read(*app)->count, 1);

  WindowId window = open_window(counter);
  AsyncContext cx = app->to_async_context();
  EXPECT_TRUE(cx.update_window(window, [](Window&, App&) {}).has_value());
  // In the middle of an update the two calls differ: `update_window` returns an error, while
  // `update` ends the process.
  app->update([&](App&) {
    EXPECT_EQ(cx.update_window(window, [](Window&, App&) {}).error().text,
              "app is already being updated");
    EXPECT_DEATH((void)cx.update([](App&) {}), "the application is already being updated");
  });
  // The context doesn't keep the application alive. The platform outlives it too, and its
  // callbacks must then do nothing or answer false.
  app.reset();
  EXPECT_EQ(cx.update([](App&) {}).error().text, "app was released");
  platform->callbacks.on_keyboard_layout_change();
  EXPECT_FALSE(platform->callbacks.on_validate_app_menu_action(Save{}));
}

TEST_F(Apps, QuittingWaitsAMomentForTheLastWork) {
  // The window has the only handle to this counter, so closing the windows releases it.
  open_window(app->create_entity<Counter>(3, &log));
  // The inner coroutine outlives this callback, so it takes the fixture and the context as
  // parameters instead of capturing them.
  app->on_quit([&](App& app) -> Future<void> {
       return [](Apps* self, AsyncContext cx) -> Future<void> {
         co_await cx.timer(50ms);
         // The application is free to be used meanwhile.
         (void)cx.update([&](App&) { self->note("saved"); });
       }(this, app.to_async_context());
     })
      .detach();
  Instant start = platform->fake_dispatcher->now();
  app->shutdown();
  // The windows and their entities go first; the work for quitting finishes while shutdown waits.
  EXPECT_EQ(read_log(), "~3 saved ");
  // The wait ends as soon as the work is done, not when the time allowed for it is up.
  EXPECT_EQ(platform->fake_dispatcher->now() - start, 50ms);
  EXPECT_TRUE(app->window_handles().empty());

  std::string errors;
  base::set_log_sink([&](auto, std::string_view target, std::string_view text) {
    errors += fmt::format("{}: {}", target, text);
  });
  // An hour is more than shutdown waits for, so it gives up with an error instead of hanging.
  app->on_quit([](App& app) -> Future<void> {
       return
           [](AsyncContext cx) -> Future<void> { co_await cx.timer(1h); }(app.to_async_context());
     })
      .detach();
  app->shutdown();
  // The sink writes to a local string, so it is removed before that string goes.
  base::set_log_sink({});
  EXPECT_EQ(errors, "vantor::app: timed out waiting on app_will_quit");
}

TEST_F(Apps, AnApplicationRunsFromLaunchToQuit) {
  Application application(platform);
  application.run([&](App& app) {
    note("launched");
    // The task starts after the launch function has returned, so its context is free to update the
    // application. The quit that it requests lets `run` return.
    app.spawn([&](AsyncContext cx) -> Future<void> {
         note("working");
         (void)cx.update([](App& app) { app.request_quit(); });
         co_return;
       })
        .detach();
  });
  EXPECT_EQ(read_log(), "launched working ");
  // Creating an application on any other thread ends the process.
  EXPECT_DEATH(std::thread([&] { App::create(platform); }).join(),
               "must construct App on main thread");
}

}  // namespace
}  // namespace vantor
