/*
 * Checks how keystrokes become actions: bindings are parsed from text, matched against a path of
 * key contexts, run press by press through a dispatch tree, and built by name from a registry.
 * Small actions, told apart by name, stand at the end of these paths, and helpers unwrap what is
 * parsed so that tests can write keys as text. State that a caller has to carry is carried by hand
 * here: the pending keystrokes of one dispatch go into the next.
 */
#include "vantor/keymap/keymap.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "vantor/keymap/action_registry.h"
#include "vantor/keymap/dispatch_tree.h"

namespace vantor {

// The tree only passes these on.
class App {};
class Window {};

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct Save {
  static constexpr std::string_view action_name = "test::Save";
};
struct Find {
  static constexpr std::string_view action_name = "test::Find";
};
// The action with data of its own, which shows that JSON reaches an action and that its value
// counts in a comparison.
struct GoTo {
  static constexpr std::string_view action_name = "test::GoTo";
  int64_t line = 0;
  static base::Result<GoTo> from_json(const json::Value& data) {
    auto line = data.i64();
    if (!line) return base::fail(base::ErrorKind::InvalidData, "expected a line");
    return GoTo{*line};
  }
  friend bool operator==(const GoTo&, const GoTo&) = default;
};

Keystroke key(std::string_view text) {
  return Keystroke::parse(text).value();
}
std::vector<Keystroke> keys(std::initializer_list<const char*> texts) {
  std::vector<Keystroke> all;
  for (const char* text : texts) all.push_back(key(text));
  return all;
}

KeyBinding bind(std::string_view keystrokes, UiAction action,
                std::optional<ContextPredicate> context = {}) {
  return KeyBinding::create(keystrokes, std::move(action), std::move(context)).value();
}

// Keeps the order of the bindings, so that `ElementsAre` checks which one wins as well as which
// ones match. The names are copied and don't depend on the match.
std::vector<std::string> names(const std::vector<KeyBinding>& bindings) {
  std::vector<std::string> all;
  for (const KeyBinding& binding : bindings) all.emplace_back(binding.action.name());
  return all;
}

// From the root inwards: the window, then an editor that also carries `mode`. The last entry is
// the place of the key press.
const std::vector<KeyContext> in_editor = {{{"Window"}}, {{"Editor"}, {"mode", "full"}}};

TEST(KeyBinding, ReadsSeveralKeystrokes) {
  // White space at the ends and mixed in the middle makes no empty keystrokes: two remain.
  EXPECT_EQ(bind(" ctrl-k \t ctrl-c ", Save{}).keystrokes.size(), 2u);
  // The error names the one keystroke that can't be read, not the whole series.
  auto refused = KeyBinding::create("ctrl-k ctrl-x-y", Save{});
  ASSERT_FALSE(refused.has_value());
  EXPECT_EQ(refused.error().keystroke, "ctrl-x-y");
}

TEST(ContextPredicate, LooksAtTheWayFromTheRoot) {
  struct Case {
    const char* name;
    ContextPredicate predicate;
    bool holds;
  };
  // A plain name looks at the innermost context, but a negation looks at the whole way. So
  // `Window` and `!Window` are both false here: the window isn't innermost, yet it is on the way.
  // A key that is missing counts as different from any value.
  const Case cases[] = {
      {"innermost", context_is("Editor"), true},
      {"further out", context_is("Window"), false},
      {"value", context_equals("mode", "full"), true},
      {"other value", context_equals("mode", "read"), false},
      {"missing key differs", context_differs("size", "big"), true},
      {"same value doesn't differ", context_differs("mode", "full"), false},
      {"inside", context_inside(context_is("Window"), context_is("Editor")), true},
      {"the wrong way round", context_inside(context_is("Editor"), context_is("Window")), false},
      {"nowhere on the way", !context_is("Menu"), true},
      {"somewhere on the way", !context_is("Window"), false},
      {"both", context_is("Editor") && !context_is("Menu"), true},
      {"either", context_is("Menu") || context_is("Editor"), true},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(c.predicate.holds(in_editor), c.holds) << c.name;
    // Without contexts no predicate holds, not even the negated and differing ones.
    EXPECT_FALSE(c.predicate.holds({})) << c.name;
  }
}

TEST(Keymap, TheInnermostAndLatestBindingComesFirst) {
  Keymap keymap;
  // Depth counts before order. `Find` has no context and ranks with the innermost; it was added
  // after `GoTo`, so it wins that tie. `Save` is the latest but holds further out, at the window,
  // and comes last.
  keymap.add({bind("ctrl-s", GoTo{1}, context_is("Editor")), bind("ctrl-s", Find{}),
              bind("ctrl-s", Save{}, context_is("Window"))});
  auto match = keymap.bindings_for_input(keys({"ctrl-s"}), in_editor);
  EXPECT_THAT(names(match.bindings), ElementsAre("test::Find", "test::GoTo", "test::Save"));
  EXPECT_FALSE(match.pending);
  // With no contexts, just the binding that asks for none is left.
  match = keymap.bindings_for_input(keys({"ctrl-s"}), {});
  EXPECT_THAT(names(match.bindings), ElementsAre("test::Find"));
}

TEST(Keymap, NoActionUnbinds) {
  Keymap keymap;
  keymap.add({bind("ctrl-s", Save{}), bind("ctrl-k ctrl-c", Find{})});
  EXPECT_TRUE(keymap.bindings_for_input(keys({"ctrl-k"}), {}).pending);
  uint64_t version = keymap.version();
  // A later `NoAction` on the same keys hides the earlier binding, and isn't returned as a match
  // itself.
  keymap.add({bind("ctrl-s", NoAction{}), bind("ctrl-k ctrl-c", NoAction{})});
  EXPECT_NE(keymap.version(), version);
  EXPECT_THAT(keymap.bindings_for_input(keys({"ctrl-s"}), {}).bindings, IsEmpty());
  // The longer series must stop counting as pending too, or ctrl-k would be held back for a series
  // that no longer does anything.
  EXPECT_FALSE(keymap.bindings_for_input(keys({"ctrl-k"}), {}).pending);

  // With `meta` set to 1 this `NoAction` leaves `Find`, which has no `meta`, in force, although it
  // comes after it. The `NoAction` from before can't hide `Find` either, since it is the earlier
  // one.
  KeyBinding ignored = bind("ctrl-s", NoAction{});
  ignored.meta = 1;
  keymap.add({bind("ctrl-s", Find{}), ignored});
  EXPECT_THAT(names(keymap.bindings_for_input(keys({"ctrl-s"}), {}).bindings),
              ElementsAre("test::Find"));
}

TEST(Keymap, APressMatchesByItsCharacterOrByItsKey) {
  Keystroke one{{.shift = true}, "1", "!"};
  Keystroke a{{.shift = true}, "a", "A"};
  struct Case {
    Keystroke press;
    const char* binding;
    bool matches;
  };
  // Shift is either used up by the character or named with the key: a press of shift and 1 matches
  // `!` and `shift-1`. A bare `1` must not match, since that would drop the shift.
  const Case cases[] = {{one, "!", true}, {one, "shift-1", true}, {one, "1", false},
                        {a, "A", true},   {a, "shift-a", true},   {a, "a", false}};
  for (const Case& c : cases) {
    Keymap keymap;
    keymap.add({bind(c.binding, Save{})});
    // The single press is passed as a span of length one over the case's own keystroke.
    EXPECT_EQ(keymap.bindings_for_input({&c.press, 1}, {}).bindings.size(), c.matches ? 1u : 0u)
        << c.binding;
  }
}

TEST(KeyDispatchTree, AnUnfinishedSeriesIsHeldBackAndReplayed) {
  Keymap keymap;
  keymap.add({bind("ctrl-k", Find{}), bind("ctrl-k ctrl-c", Save{})});
  KeyDispatchTree tree;
  // The braces make a vector that holds the root's id, not one of that length.
  std::vector path{tree.push_node()};

  // ctrl-k is a binding and also the start of a longer one, so it is reported as `Find` and held
  // back at the same time.
  DispatchResult first = tree.dispatch_key(keymap, {}, key("ctrl-k"), path);
  EXPECT_EQ(first.pending.size(), 1u);
  EXPECT_THAT(names(first.bindings), ElementsAre("test::Find"));

  // The held keystrokes and the new one together complete the series, and nothing stays pending.
  DispatchResult second = tree.dispatch_key(keymap, first.pending, key("ctrl-c"), path);
  EXPECT_THAT(second.pending, IsEmpty());
  EXPECT_THAT(names(second.bindings), ElementsAre("test::Save"));

  // Starts again from the same `first.pending`, as if ctrl-c had not been pressed. No binding goes
  // on with x, so ctrl-k comes back for replay with the binding it had alone, and x itself finds
  // none.
  DispatchResult other = tree.dispatch_key(keymap, first.pending, key("x"), path);
  ASSERT_EQ(other.replay.size(), 1u);
  EXPECT_EQ(other.replay[0].keystroke, key("ctrl-k"));
  EXPECT_THAT(names(other.replay[0].bindings), ElementsAre("test::Find"));
  EXPECT_THAT(other.pending, IsEmpty());
  EXPECT_THAT(other.bindings, IsEmpty());
}

TEST(KeyDispatchTree, KnowsTheWayToTheFocus) {
  // `unknown` is never given to a node, to see what a search without a result leaves behind.
  constexpr FocusId outer{1, 1}, inner{2, 1}, unknown{3, 1};
  constexpr EntityId view{7, 1};
  KeyDispatchTree tree;
  DispatchNodeId root = tree.push_node();
  tree.set_view_id(view);
  tree.set_focus_id(outer);
  tree.set_key_context({{"Window"}});
  tree.push_node();
  // The first node with a view keeps it: `node_for_view` must still answer with the root below.
  tree.set_view_id(view);  // the same view again
  tree.pop_node();
  DispatchNodeId field = tree.push_node();
  tree.set_focus_id(inner);
  tree.set_key_context({{"Editor"}});

  std::vector<FocusId> focused;
  tree.focus_path(inner, focused);
  EXPECT_THAT(focused, ElementsAre(outer, inner));
  // The vector still holds the path from before; a failed search has to empty it.
  tree.focus_path(unknown, focused);
  EXPECT_THAT(focused, IsEmpty());
  EXPECT_EQ(tree.node_for_view(view), root);
  // The way to `field` is the root and `field`; the node popped before it is a sibling and adds
  // nothing.
  EXPECT_EQ(tree.context_stack(tree.dispatch_path(field)).size(), 2u);

  tree.pop_node();
  tree.pop_node();
  // Everything was popped, so this makes `field` the current node again and the next push becomes
  // its child.
  tree.move_to_node(field);
  DispatchNodeId inside = tree.push_node();
  EXPECT_THAT(tree.dispatch_path(inside), ElementsAre(root, field, inside));

  // Drops `field` and the nodes after it, together with their focus entries; what the root
  // registered stays.
  tree.truncate(field);
  EXPECT_EQ(tree.node_for_focus(inner), std::nullopt);
  EXPECT_EQ(tree.node_for_focus(outer), root);
}

TEST(KeyDispatchTree, ReusedNodesKeepTheirShapeAndTheirListeners) {
  App app;
  Window window;
  std::string log;
  Arena last_arena, next_arena;
  KeyDispatchTree last, next;
  // The listener takes whatever arguments it is called with and just writes its name to the log,
  // so the log shows which ran and in what order.
  auto listener = [&](Arena& arena, std::string name) {
    return ActionListener(arena, [&log, name = std::move(name)](auto&&...) { log += name; });
  };
  last.push_node();
  DispatchNodeId start = last.push_node();
  last.set_focus_id({4, 1});
  last.add_action_listener(type_id<Save>, listener(last_arena, "save "));
  last.add_action_listener(type_id<Find>, listener(last_arena, "find "));
  last.add_action_listener(type_id<Save>, listener(last_arena, "save again "));
  last.push_node();
  last.add_key_listener(KeyListener(last_arena, [&log](auto&&...) { log += "key "; }));

  next.push_node();
  next.push_node();
  // Takes nodes 1 and 2 of `last` to the end of `next`, where they become 2 and 3 below its
  // current node 1. Clearing the old tree and its arena straight afterwards means that the calls
  // below can't lean on either.
  next.reuse_nodes(last, start, static_cast<DispatchNodeId>(last.size()), next_arena);
  last.clear();
  last_arena.clear();

  EXPECT_THAT(next.dispatch_path(3), ElementsAre(0, 1, 2, 3));
  EXPECT_EQ(next.node_for_focus({4, 1}), 2u);
  // Listeners of one action run in the order they were added, and `find` is passed over. Returning
  // true lets the next one run.
  next.for_each_action_listener(2, type_id<Save>, [&](const ActionListener& call) {
    call(Save{}, DispatchPhase::Bubble, window, app);
    return true;
  });
  next.for_each_key_listener(3, [&](const KeyListener& call) {
    call(KeyPress{}, DispatchPhase::Bubble, window, app);
    return true;
  });
  EXPECT_EQ(log, "save save again key ");
}

TEST(ActionRegistry, FindsActionsByName) {
  ActionRegistry registry;
  registry.add<GoTo>({.deprecated_aliases = {"test::Jump"},
                      .deprecation_message = "use the command GoTo in its place"});
  EXPECT_EQ(registry.build("test::Jump", json::Value(7)).value(), UiAction(GoTo{7}));
  EXPECT_EQ(registry.build("test::GoTo").error().text, "expected a line");
  EXPECT_FALSE(registry.build("test::Nothing").has_value());
  // This action is there without being added, and doesn't mind data that it has no use for.
  EXPECT_TRUE(is_no_action(registry.build("kelm::NoAction", json::Value(1)).value()));
  EXPECT_EQ(registry.name_of(type_id<GoTo>), "test::GoTo");
  EXPECT_EQ(registry.name_of(type_id<Save>), std::nullopt);
  EXPECT_EQ(registry.deprecated_alias("test::Jump"), "test::GoTo");
  EXPECT_EQ(registry.deprecation_message("test::Jump"), "use the command GoTo in its place");
  // An alias stands before the name of its own action, so the list isn't sorted by letter.
  EXPECT_THAT(registry.all_names(), ElementsAre("kelm::NoAction", "test::Jump", "test::GoTo"));

  // Death tests run their statement in a child process, so `registry` is unchanged for the next
  // check. That one shows that an alias may not take the name of another action.
  EXPECT_DEATH(registry.add<GoTo>(), "Action with name `test::GoTo` already registered");
  EXPECT_DEATH(registry.add<Save>({.deprecated_aliases = {"test::GoTo"}}),
               "`test::GoTo` is specified in .* for action `test::Save`");
}

}  // namespace
}  // namespace vantor
