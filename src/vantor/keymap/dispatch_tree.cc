/*
 * Builds the tree of a frame and works out from it what a keystroke means. `open_` holds the way
 * from the root to the current node: `push_node` extends it, `pop_node` shortens it, and the
 * setters write to the node at its end. Parents sit at lower indexes than their children, and
 * listeners lie in lists shared by all nodes, chained by index. `node_for_focus` and
 * `dispatch_path` give a way through the tree, and `dispatch_key` looks up bindings in the
 * contexts along it.
 */
#include "vantor/keymap/dispatch_tree.h"

#include <algorithm>
#include <ranges>

#include "base/fatal.h"

namespace vantor {

DispatchNodeId KeyDispatchTree::current_node() const {
  if (open_.empty()) base::fatal("the key dispatch tree has no open node");
  return open_.back();
}

KeyDispatchTree::Node& KeyDispatchTree::current() {
  return nodes_[current_node()];
}

const KeyDispatchTree::Node& KeyDispatchTree::at(DispatchNodeId node) const {
  if (node >= nodes_.size())
    base::fatal("the key dispatch tree has {} nodes and no node {}", nodes_.size(), node);
  return nodes_[node];
}

// A chain knows its last link, so adding needs no walk. An empty chain gets `place` as its first
// link; otherwise the former last link points to it, even with links of other nodes in between.
template <class T>
void KeyDispatchTree::append(std::vector<Link<T>>& links, Chain& chain, T value) {
  auto place = static_cast<uint32_t>(links.size());
  links.push_back({std::move(value)});
  (chain.last == none ? chain.first : links[chain.last].next) = place;
  chain.last = place;
}

DispatchNodeId KeyDispatchTree::push_node() {
  auto node = static_cast<DispatchNodeId>(nodes_.size());
  nodes_.emplace_back().parent = open_.empty() ? none : open_.back();
  open_.push_back(node);
  return node;
}

void KeyDispatchTree::pop_node() {
  current();
  open_.pop_back();
}

void KeyDispatchTree::set_key_context(KeyContext context) {
  current().context = std::move(context);
}

void KeyDispatchTree::set_focus_id(FocusId focus) {
  current().focus = focus;
  focusable_.push_back(open_.back());
}

// The nearest node on the way out that has a view decides, the current one included. The same view
// further out, with another between, is recorded again.
void KeyDispatchTree::set_view_id(EntityId view) {
  for (DispatchNodeId node : open_ | std::views::reverse) {
    if (!nodes_[node].view) continue;
    if (nodes_[node].view == view) return;
    break;
  }
  current().view = view;
  views_.push_back(open_.back());
}

void KeyDispatchTree::add_key_listener(KeyListener listener) {
  append(key_listeners_, current().key_listeners, std::move(listener));
}

void KeyDispatchTree::add_modifiers_listener(ModifiersListener listener) {
  append(modifiers_listeners_, current().modifiers_listeners, std::move(listener));
}

void KeyDispatchTree::add_action_listener(TypeId action, ActionListener listener) {
  append(action_listeners_, current().action_listeners, {action, std::move(listener)});
}

// Pops until the parent of `node` is on top: with 0, 1, 4 open and 5 a child of 1, only 4 goes and
// 5 follows. A root, or a node whose parent isn't open, empties `open_`, which is then rebuilt
// from its ancestors.
void KeyDispatchTree::move_to_node(DispatchNodeId node) {
  // Mostly a child or a sibling of the current one.
  while (!open_.empty() && open_.back() != at(node).parent) open_.pop_back();
  if (!open_.empty()) {
    open_.push_back(node);
    return;
  }
  for (DispatchNodeId next = node; next != none; next = at(next).parent) open_.push_back(next);
  std::ranges::reverse(open_);
}

void KeyDispatchTree::reuse_nodes(KeyDispatchTree& last, DispatchNodeId start, DispatchNodeId end,
                                  Arena& arena) {
  if (start > end || end > last.nodes_.size())
    base::fatal("no nodes from {} to {} in the last frame's key dispatch tree", start, end);
  auto base = static_cast<DispatchNodeId>(nodes_.size());
  for (DispatchNodeId source = start; source < end; ++source) {
    Node& old = last.nodes_[source];
    DispatchNodeId place = source - start + base;
    Node& node = nodes_.emplace_back();
    // Indexes all shift by the same distance: with `start` 5 and `base` 2, node 6 under node 5
    // becomes node 3 under node 2. A parent before `start` wasn't taken along, so the current node
    // stands in.
    node.parent = old.parent != none && old.parent >= start ? old.parent - start + base
                  : open_.empty()                           ? none
                                                            : open_.back();
    node.context = old.context;
    node.focus = old.focus;
    node.view = old.view;
    if (node.focus) focusable_.push_back(place);
    if (node.view) views_.push_back(place);

    for_each(last.key_listeners_, old.key_listeners, [&](const KeyListener& listener) {
      append(key_listeners_, node.key_listeners, listener.moved_to(arena));
      return true;
    });
    for_each(last.modifiers_listeners_, old.modifiers_listeners, [&](const auto& listener) {
      append(modifiers_listeners_, node.modifiers_listeners, listener.moved_to(arena));
      return true;
    });
    for_each(last.action_listeners_, old.action_listeners, [&](const TypedActionListener& typed) {
      append(action_listeners_, node.action_listeners,
             {typed.action, typed.listener.moved_to(arena)});
      return true;
    });
    // The listeners now belong to this tree; with empty chains the old one no longer reaches them.
    old.key_listeners = old.modifiers_listeners = old.action_listeners = {};
  }
}

// Only the ends of the two search lists are checked, which counts on rising indexes there. `open_`
// is left alone, so no dropped node may still be open. Links of dropped nodes stay in their lists
// until `clear`.
void KeyDispatchTree::truncate(size_t length) {
  while (!focusable_.empty() && focusable_.back() >= length) focusable_.pop_back();
  while (!views_.empty() && views_.back() >= length) views_.pop_back();
  if (length < nodes_.size()) nodes_.resize(length);
}

void KeyDispatchTree::clear() {
  nodes_.clear();
  open_.clear();
  key_listeners_.clear();
  modifiers_listeners_.clear();
  action_listeners_.clear();
  focusable_.clear();
  views_.clear();
}

std::optional<DispatchNodeId> KeyDispatchTree::node_for_focus(FocusId focus) const {
  for (DispatchNodeId node : focusable_ | std::views::reverse) {
    if (nodes_[node].focus == focus) return node;
  }
  return std::nullopt;
}

std::optional<DispatchNodeId> KeyDispatchTree::node_for_view(EntityId view) const {
  for (DispatchNodeId node : views_ | std::views::reverse) {
    if (nodes_[node].view == view) return node;
  }
  return std::nullopt;
}

std::optional<DispatchNodeId> KeyDispatchTree::parent(DispatchNodeId node) const {
  DispatchNodeId parent = at(node).parent;
  return parent == none ? std::nullopt : std::optional(parent);
}

std::optional<EntityId> KeyDispatchTree::view_of(DispatchNodeId node) const {
  EntityId view = at(node).view;
  return view ? std::optional(view) : std::nullopt;
}

std::vector<DispatchNodeId> KeyDispatchTree::dispatch_path(DispatchNodeId node) const {
  std::vector<DispatchNodeId> path;
  for (DispatchNodeId next = node; next != none; next = at(next).parent) path.push_back(next);
  std::ranges::reverse(path);
  return path;
}

void KeyDispatchTree::focus_path(FocusId focus, std::vector<FocusId>& ids) const {
  ids.clear();
  std::optional<DispatchNodeId> node = node_for_focus(focus);
  for (DispatchNodeId step = node.value_or(none); step != none; step = nodes_[step].parent) {
    if (nodes_[step].focus) ids.push_back(nodes_[step].focus);
  }
  std::ranges::reverse(ids);
}

std::vector<KeyContext> KeyDispatchTree::context_stack(std::span<const DispatchNodeId> path) const {
  std::vector<KeyContext> contexts;
  // Nodes without a context are left out, so a depth in this list counts contexts, not nodes.
  for (DispatchNodeId node : path) {
    if (!at(node).context.empty()) contexts.push_back(at(node).context);
  }
  return contexts;
}

DispatchResult KeyDispatchTree::dispatch_key(const Keymap& keymap, std::vector<Keystroke> pending,
                                             const Keystroke& keystroke,
                                             std::span<const DispatchNodeId> path) const {
  pending.push_back(keystroke);
  DispatchResult result{.context_stack = context_stack(path)};
  KeyMatch match = keymap.bindings_for_input(pending, result.context_stack);
  // With `ctrl-k` held back and no binding for `ctrl-k x`, pressing `x` flushes `ctrl-k` and looks
  // `x` up afresh. That second call has a single keystroke, so it can't come here again.
  if (!match.pending && match.bindings.empty() && pending.size() > 1) {
    // The new key belongs to nothing that was begun: deliver that, and begin with the key.
    pending.pop_back();
    std::vector<Replay> held_back = flush(keymap, std::move(pending), path);
    result = dispatch_key(keymap, {}, keystroke, path);
    result.replay.insert(result.replay.begin(), std::make_move_iterator(held_back.begin()),
                         std::make_move_iterator(held_back.end()));
    return result;
  }
  result.bindings = std::move(match.bindings);
  // `bindings` may be filled too, when a shorter binding matches while a longer one is still
  // possible.
  if (match.pending) result.pending = std::move(pending);
  return result;
}

std::vector<Replay> KeyDispatchTree::flush(const Keymap& keymap, std::vector<Keystroke> pending,
                                           std::span<const DispatchNodeId> path) const {
  std::vector<Replay> replays;
  std::vector<KeyContext> contexts = context_stack(path);
  std::span<const Keystroke> rest = pending;
  while (!rest.empty()) {
    Replay replay{rest.front(), {}};
    size_t taken = 1;
    // The longest beginning with a binding is taken as one: of `a b c` with a binding for `a b`,
    // the first replay carries `b` and those bindings, the next one `c`. Where no beginning
    // matches, the first keystroke goes out alone without bindings, so each round takes at least
    // one.
    for (size_t length = rest.size(); length > 0; --length) {
      KeyMatch match = keymap.bindings_for_input(rest.first(length), contexts);
      if (match.bindings.empty()) continue;
      replay = {rest[length - 1], std::move(match.bindings)};
      taken = length;
      break;
    }
    replays.push_back(std::move(replay));
    rest = rest.subspan(taken);
  }
  return replays;
}

}  // namespace vantor
