// The elements of a frame that take part in keyboard handling, as a tree. A
// window fills one while its elements are drawn; the tree of the last frame then
// says which way a key goes, what it means there, and who listens.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "vantor/keymap/keymap.h"
#include "vantor/values/arena.h"
#include "vantor/values/ids.h"
#include "vantor/values/input_event.h"

namespace vantor {

class App;
class Window;

/// Events pass from the root inwards first, then back out.
enum class DispatchPhase : uint8_t { Bubble, Capture };

// Listeners live in the arena of the frame that they belong to.
using KeyListener = ArenaFunction<void(const InputEvent&, DispatchPhase, Window&, App&)>;
using ModifiersListener = ArenaFunction<void(const ModifierChange&, Window&, App&)>;
using ActionListener = ArenaFunction<void(const UiAction&, DispatchPhase, Window&, App&)>;

using DispatchNodeId = uint32_t;

/// A keystroke that was held back and is now delivered after all.
struct Replay {
  Keystroke keystroke;
  std::vector<KeyBinding> bindings;
};

struct DispatchResult {
  /// Wait for more: these belong to a longer binding.
  std::vector<Keystroke> pending;
  std::vector<KeyBinding> bindings;
  /// Keystrokes that were held back, to be delivered first.
  std::vector<Replay> replay;
  std::vector<KeyContext> context_stack;
};

class KeyDispatchTree {
 public:
  // ---- While the frame is drawn ----

  /// A node inside the current one; becomes the current one.
  DispatchNodeId push_node();
  void pop_node();
  // These describe the current node.
  void set_key_context(KeyContext context);
  void set_focus_id(FocusId focus);
  /// Ignored inside of a node that has this view already.
  void set_view_id(EntityId view);
  void add_key_listener(KeyListener listener);
  void add_modifiers_listener(ModifiersListener listener);
  void add_action_listener(TypeId action, ActionListener listener);

  /// Makes an existing node the current one, with its ancestors around it.
  void move_to_node(DispatchNodeId node);
  /// The next node has no parent.
  void leave_all_nodes() { open_.clear(); }
  /// One must be open.
  DispatchNodeId current_node() const;
  /// Takes the nodes from `start` to `end` over from the tree of the last frame, under the
  /// current node; their listeners move into `arena`.
  void reuse_nodes(KeyDispatchTree& last, DispatchNodeId start, DispatchNodeId end, Arena& arena);
  /// Drops the nodes from `length` on.
  void truncate(size_t length);
  void clear();
  size_t size() const { return nodes_.size(); }

  // ---- Once it is drawn ----

  std::optional<DispatchNodeId> node_for_focus(FocusId focus) const;
  std::optional<DispatchNodeId> node_for_view(EntityId view) const;
  std::optional<DispatchNodeId> parent(DispatchNodeId node) const;
  std::optional<EntityId> view_of(DispatchNodeId node) const;
  /// From the root to the node.
  std::vector<DispatchNodeId> dispatch_path(DispatchNodeId node) const;
  /// Fills `ids` with the focus ids on the way from the root to this one; with none when it
  /// isn't in the tree.
  void focus_path(FocusId focus, std::vector<FocusId>& ids) const;
  std::vector<KeyContext> context_stack(std::span<const DispatchNodeId> path) const;

  // In the order in which they were added. The lists may grow meanwhile.
  template <class F>
  void for_each_key_listener(DispatchNodeId node, F&& visit) const {
    for_each(key_listeners_, at(node).key_listeners, visit);
  }
  template <class F>
  void for_each_modifiers_listener(DispatchNodeId node, F&& visit) const {
    for_each(modifiers_listeners_, at(node).modifiers_listeners, visit);
  }
  /// Visits only the listeners for this command.
  template <class F>
  void for_each_action_listener(DispatchNodeId node, TypeId action, F&& visit) const {
    for_each(action_listeners_, at(node).action_listeners, [&](const TypedActionListener& typed) {
      return typed.action != action || visit(typed.listener);
    });
  }

  /// What `keystroke` means after the `pending` ones.
  DispatchResult dispatch_key(const Keymap& keymap, std::vector<Keystroke> pending,
                              const Keystroke& keystroke,
                              std::span<const DispatchNodeId> path) const;
  /// Gives up waiting: the keystrokes with what each of them means by itself.
  std::vector<Replay> flush(const Keymap& keymap, std::vector<Keystroke> pending,
                            std::span<const DispatchNodeId> path) const;

 private:
  static constexpr uint32_t none = UINT32_MAX;

  /// A node's listeners are a chain through a list that all nodes share.
  template <class T>
  struct Link {
    T value;
    uint32_t next = none;
  };
  struct Chain {
    uint32_t first = none;
    uint32_t last = none;
  };
  struct TypedActionListener {
    TypeId action;
    ActionListener listener;
  };
  struct Node {
    uint32_t parent = none;
    Chain key_listeners;
    Chain modifiers_listeners;
    Chain action_listeners;
    KeyContext context;
    FocusId focus;
    EntityId view;
  };

  Node& current();
  const Node& at(DispatchNodeId node) const;

  template <class T>
  static void append(std::vector<Link<T>>& links, Chain& chain, T value);
  template <class T, class F>
  static void for_each(const std::vector<Link<T>>& links, Chain chain, F&& visit) {
    for (uint32_t i = chain.first; i != none;) {
      T value = links[i].value;  // a copy: the list may move
      i = links[i].next;
      if (!visit(value)) return;
    }
  }

  std::vector<Node> nodes_;
  std::vector<DispatchNodeId> open_;  // from the root to the current node
  std::vector<Link<KeyListener>> key_listeners_;
  std::vector<Link<ModifiersListener>> modifiers_listeners_;
  std::vector<Link<TypedActionListener>> action_listeners_;
  // Few enough to search from the end; there the latest one counts.
  std::vector<DispatchNodeId> focusable_;
  std::vector<DispatchNodeId> views_;
};

}  // namespace vantor
