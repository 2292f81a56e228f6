// The way of a key: bindings first, then listeners, then the text field.
#include <gtest/gtest.h>

#include "vantor/elements/canvas.h"
#include "vantor/elements/div.h"
#include "vantor/elements/fake/shown_view.h"

namespace vantor {
namespace {

using namespace std::chrono_literals;

// An observer gets this name from `action->name()`; ObserversHearWhatBecameOfAKey expects it in
// its text.
struct Save {
  static constexpr std::string_view action_name = "test::Save";
};
struct Quit {
  static constexpr std::string_view action_name = "test::Quit";
};

/// A text field in a box, each with a listener for everything.
struct Editor {
  FocusHandle field;
  FocusHandle box;
  std::string text;
  // Lies at the end of `text` whenever it is set. Offsets in this view count bytes, which match
  // UTF-16 units as long as the text is ASCII, as "ni" is.
  std::optional<Utf16Range> composed;
  // One word for each listener that ran, each followed by a space, so expected logs end in a
  // space.
  std::string log;
  // An action ends at its first listener unless that one calls `propagate`.
  bool passes_actions_on = false;

  using Context = EntityContext<Editor>;
  explicit Editor(Context& cx)
      : field(cx.app().new_focus_handle()), box(cx.app().new_focus_handle()) {}

  // The `const auto&` lets one closure serve actions, keys and modifiers alike.
  auto note(Context& cx, std::string text) {
    return cx.listener([text](Editor& self, const auto&, Window&, Context& cx) {
      self.log += text + " ";
      if (self.passes_actions_on) cx.app().propagate();
    });
  }

  // The contexts nest, "Box" around "Field", so a key in the field sees a stack of two. The box
  // listens in the capture phase, hence "before" precedes "key". The canvas ties text input to the
  // field's handle; with the focus on the box there is no input handler.
  AnyElement render(Window&, Context& cx) {
    return div()
        .size_full()
        .track_focus(box)
        .key_context({{"Box"}})
        .on_action<Save>(note(cx, "box-saves"))
        .on_action<Quit>(note(cx, "box-quits"))
        .capture_key_down(note(cx, "before"))
        .child(div()
                   .size(50)
                   .track_focus(field)
                   .key_context({{"Field"}})
                   .on_action<Save>(note(cx, "field-saves"))
                   .on_key_down(note(cx, "key"))
                   .on_modifiers_changed(note(cx, "modifiers"))
                   .child(canvas([self = cx.entity(), handle = field](const Bounds& bounds,
                                                                      Window& window, App&) {
                            window.handle_input(handle, TextTarget(self, bounds));
                          }).size(10)));
  }

  std::optional<Utf16Selection> selection(Window&, Context&) {
    return Utf16Selection{{text.size(), text.size()}};
  }
  std::optional<Utf16Range> composition(Window&, Context&) { return composed; }
  std::optional<std::string> text_for_range(Utf16Range range, Window&, Context&) {
    return text.substr(range.start, range.end - range.start);
  }
  // Ignores the range: it replaces the composition if there is one and appends otherwise. With
  // "ni" composed at {0, 2}, inserting "你" cuts the text to nothing and leaves "你".
  void insert_text(std::optional<Utf16Range>, std::string_view typed, Window&, Context& cx) {
    if (composed) text.resize(composed->start);
    composed.reset();
    text += typed;
    cx.notify();
  }
  void set_composition(std::optional<Utf16Range> range, std::string_view typed,
                       std::optional<Utf16Range>, Window& window, Context& cx) {
    // Has to come first, as it cuts off the old composition and resets `composed`. The new range
    // is then the tail just added: {0, 2} for "ni", and {0, 3} once "nih" has replaced it.
    insert_text(range, typed, window, cx);
    composed = {text.size() - typed.size(), text.size()};
  }
  void clear_composition(Window&, Context&) { composed.reset(); }
  std::optional<Bounds> composition_bounds(Utf16Range, const Bounds& element, Window&, Context&) {
    return element;
  }
  std::optional<size_t> index_for_point(Point, Window&, Context&) { return 0; }
};

// Each test begins with the field focused and one frame drawn, so that the key listeners and the
// input handler are in place.
class Keyboard : public testing::Test {
 protected:
  Keyboard() {
    // "ctrl-k s" makes "ctrl-k" a key to wait after, and "w" is a letter that is bound everywhere.
    // "q" quits in the box, but `NoAction` takes that binding away inside the field, where it is
    // typed.
    shown.app->bind_keys({KeyBinding::create("ctrl-s", Save{}).value(),
                          KeyBinding::create("ctrl-k s", Save{}).value(),
                          KeyBinding::create("w", Save{}).value(),
                          KeyBinding::create("q", Quit{}, context_is("Box")).value(),
                          KeyBinding::create("q", NoAction{}, context_is("Field")).value()});
    focus(&Editor::field);
    shown.draw();
  }
  void focus(FocusHandle Editor::* handle) {
    shown.with_window([&](Window& window, App& app) {
      window.focus((*window.root->downcast<Editor>()->read(app)).*handle);
    });
  }
  // Draws as well, unlike `focus`, so the frame already knows of the new focus.
  void focus_box() {
    focus(&Editor::box);
    shown.draw();
  }
  // Empties the log, so each check sees just what came since the last one.
  std::string read_log() {
    return shown.update([](Editor& self, auto&) { return std::exchange(self.log, {}); });
  }
  std::string text() {
    return shown.update([](Editor& self, auto&) { return self.text; });
  }

  ShownView<Editor> shown;
};

TEST_F(Keyboard, TypesIntoTheFocusedField) {
  shown.type("a");
  EXPECT_EQ(text(), "a");
  EXPECT_EQ(read_log(), "before key ");
  focus_box();
  EXPECT_EQ(shown.system->input_handler, nullptr);
  shown.type("b");
  EXPECT_EQ(text(), "a");
}

TEST_F(Keyboard, ABindingBeatsTheTextFieldWhereItHolds) {
  shown.type("w");
  EXPECT_EQ(read_log(), "field-saves ");
  shown.type("q");
  // Also shows that the "w" before it was never typed.
  EXPECT_EQ(text(), "q");
  EXPECT_EQ(read_log(), "before key ");
  focus_box();
  shown.type("q");
  EXPECT_EQ(read_log(), "box-quits ");
  EXPECT_EQ(text(), "q");
}

TEST_F(Keyboard, ACommandGoesOutwardsUntilSomebodyHandlesIt) {
  shown.type("ctrl-s");
  EXPECT_EQ(read_log(), "field-saves ");
  // Stays on for the rest of the test.
  shown.update([](Editor& self, auto&) { self.passes_actions_on = true; });
  shown.app->on_action<Save>([&](const Save&, App& app) {
    shown.app->default_global<int>() += 1;
    app.stop_propagation();
  });
  shown.type("ctrl-s");
  EXPECT_EQ(read_log(), "field-saves box-saves ");
  // The first "ctrl-s" came before this handler was added, so just the second one counts.
  EXPECT_EQ(shown.app->default_global<int>(), 1);

  shown.with_window([](Window& window, App& app) {
    EXPECT_TRUE(window.is_action_available(Save{}, app));
    // What counts is a listener around the focus, not a key: "q" does nothing but type in the
    // field, yet the box listens for `Quit`.
    EXPECT_TRUE(window.is_action_available(Quit{}, app));
    EXPECT_FALSE(window.is_action_available(NoAction{}, app));
    window.dispatch_action(Quit{}, app);  // from a menu: once this update is over
  });
  EXPECT_EQ(read_log(), "box-quits ");
}

TEST_F(Keyboard, WaitsForTheRestOfALongerBinding) {
  int changes = 0;
  Subscription subscription = shown.with_window([&](Window& window, App&) {
    // The comma counts the call and then returns true, which keeps the observer.
    return window.observe_pending_input([&](Window&, App&) { return ++changes, true; });
  });
  shown.type("ctrl-k");
  EXPECT_EQ(read_log(), "");
  shown.with_window(
      [](Window& window, App&) { EXPECT_EQ(window.pending_keystrokes().size(), 1u); });
  shown.type("s");
  EXPECT_EQ(read_log(), "field-saves ");
  EXPECT_EQ(text(), "");
  // Once when "ctrl-k" began to wait and once when "s" ended it.
  EXPECT_EQ(changes, 2);

  // What belongs to no binding after all is typed.
  shown.type("ctrl-k");
  shown.type("x");
  // Both keys are delivered late, but "ctrl-k" adds no text.
  EXPECT_EQ(read_log(), "before key before key ");
  EXPECT_EQ(text(), "x");
}

TEST_F(Keyboard, DeliversWhatItHeldBackAfterASecond) {
  shown.app->bind_keys({KeyBinding::create("j k", Save{}).value()});
  shown.type("j");
  EXPECT_EQ(text(), "");
  shown.pass(900ms);
  EXPECT_EQ(text(), "");
  // 900 ms and 200 ms make 1100 ms, past the second.
  shown.pass(200ms);
  EXPECT_EQ(text(), "j");

  // A key that was held back isn't typed once the focus has moved on.
  shown.type("j");
  focus_box();
  shown.pass(2s);
  EXPECT_EQ(text(), "j");
}

TEST_F(Keyboard, KeepsTheKeysOfAComposition) {
  TextInputHandler* field = shown.system->input_handler.get();
  ASSERT_NE(field, nullptr);
  field->set_composition(std::nullopt, "ni", std::nullopt);
  shown.draw();
  // Taken from the system again, since a draw may put another handler in place; `field` isn't used
  // after it.
  EXPECT_EQ(shown.system->input_handler->composition(), (Utf16Range{0, 2}));
  shown.system->input_handler->set_composition(std::nullopt, "nih", std::nullopt);
  shown.system->input_handler->insert_text(std::nullopt, "你");
  EXPECT_EQ(text(), "你");
  EXPECT_EQ(shown.system->input_handler->composition(), std::nullopt);
  EXPECT_EQ(shown.system->input_handler->composition_bounds({0, 1}), (Bounds{{0, 0}, {10, 10}}));
}

TEST_F(Keyboard, AModifierAloneIsAKeyOfItsOwn) {
  shown.app->bind_keys({KeyBinding::create("shift", Save{}).value()});
  // Sends all the modifiers that are down, so `{}` lets go of them.
  auto hold = [&](Modifiers modifiers) { shown.input(ModifierChange{.modifiers = modifiers}); };
  hold({.shift = true});
  EXPECT_EQ(read_log(), "modifiers ");
  hold({});
  // The binding runs when shift comes up, and the listener then hears nothing of that change.
  EXPECT_EQ(read_log(), "field-saves ");
  // A modifier that was held for another key is no key of its own, and neither is one of two.
  hold({.shift = true});
  shown.type("shift-a");
  hold({});
  hold({.control = true});
  hold({.control = true, .shift = true});
  hold({});
  // Shift down, then "before key" for the letter, then four changes: shift up, control down, shift
  // added, both up.
  EXPECT_EQ(read_log(), "modifiers before key modifiers modifiers modifiers modifiers ");
}

TEST_F(Keyboard, ObserversHearWhatBecameOfAKey) {
  // Declared before the subscriptions, so it outlives the observers that write to it.
  std::string heard;
  shown.app->keystroke_observers
      .insert([&](const KeystrokeEvent& event, Window&, App&) {
        heard += event.keystroke.key;
        heard += event.action ? event.action->name() : " ";
        return true;
      })
      .activate();  // and gone with its subscription
  shown.type("a");
  EXPECT_EQ(heard, "");

  Subscription observer =
      shown.app->keystroke_observers.insert([&](const KeystrokeEvent& event, Window&, App&) {
        heard += fmt::format("{}={} in {} ", event.keystroke.key,
                             event.action ? event.action->name() : "-", event.context_stack.size());
        return true;
      });
  observer.activate();
  Subscription interceptor =
      shown.app->keystroke_interceptors.insert([&](const KeystrokeEvent& event, Window&, App& app) {
        if (event.keystroke.key == "z") app.stop_propagation();
        return true;
      });
  interceptor.activate();
  shown.type("a");
  shown.type("ctrl-s");
  // Two contexts, Box and Field; the "a" has no action, hence the dash.
  EXPECT_EQ(heard, "a=- in 2 s=test::Save in 2 ");
  read_log();
  shown.type("z");
  // Not even the box's capture listener hears a key that an interceptor has stopped.
  EXPECT_EQ(read_log(), "");
}

TEST_F(Keyboard, APressFindsWhatChangedBeforeIt) {
  // The key belongs to the box, though no frame has been drawn since.
  focus(&Editor::box);
  // With the field's context "q" would have been typed, as `NoAction` holds there.
  shown.system->input(KeyPress{.keystroke = Keystroke::parse("q").value()});
  EXPECT_EQ(read_log(), "box-quits ");
}

}  // namespace
}  // namespace vantor
