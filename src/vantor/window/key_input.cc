// The way of keys and commands: from bindings to the focused element and those
// around it.
#include <ranges>

#include "vantor/platform/log_error.h"
#include "vantor/window/window.h"

namespace vantor {

using namespace std::chrono_literals;

// Nodes numbered below front.node lie behind a prompt and get no keys. With front.node at 40, a
// focus at node 57 stays there, while one at node 12, or none at all, leads to 40.
DispatchNodeId Window::key_target(std::optional<FocusId> focus) const {
  DispatchNodeId first = rendered_frame_->front.node;
  auto node = focus ? rendered_frame_->dispatch_tree.node_for_focus(*focus) : std::nullopt;
  return node && *node >= first ? *node : first;
}

// Takes a key through its stages: interceptors, bindings, then the listeners along the path, and
// observers at the end. The path depends on the rendered frame and the focus, so it has to be
// found anew whenever a draw or a replay may have changed either.
void Window::dispatch_key_event(const InputEvent& event, App& app) {
  if (auto* press = std::get_if<KeyPress>(&event)) {
    // Once set, the flag swallows the repeats of a key that is still held. The first press that
    // isn't a repeat clears it and goes through.
    drops_held_key_ = drops_held_key_ && press->is_held;
    if (drops_held_key_) {
      app.propagate_event = false;
      return;
    }
  }
  if (auto* change = std::get_if<ModifierChange>(&event)) {
    modifiers_ = change->modifiers;
    caps_lock_ = change->caps_lock;
  }
  // The first key to meet a dirty window only marks it urgent and still uses the old tree. If the
  // window is still dirty at the next one, it is drawn first, so that key finds the tree that the
  // earlier changes led to.
  if (invalidator->dirty && invalidator->urgent) {
    draw_for_keys(app);
  } else if (invalidator->dirty) {
    invalidator->urgent = true;
  }

  NodePath path = rendered_frame_->dispatch_tree.dispatch_path(key_target(focus_id));
  std::vector<KeyContext> contexts = rendered_frame_->dispatch_tree.context_stack(path);
  std::optional<Keystroke> keystroke = keystroke_of(event);
  if (keystroke && std::holds_alternative<KeyPress>(event))
    app.keystroke_interceptors.notify({*keystroke, std::nullopt, contexts}, *this, app);
  if (!keystroke || !app.propagate_event) {
    dispatch_key_event_on_path(event, path, std::move(contexts), app);
    return;
  }

  std::vector<Keystroke> begun;
  // Earlier keystrokes count as the start of this binding only if they began without a focus or
  // with the one that is still there. Otherwise the new key starts from nothing.
  if (pending_ && (!pending_->focus || pending_->focus == focus_id))
    begun = std::move(pending_->keystrokes);
  pending_.reset();
  DispatchResult match =
      rendered_frame_->dispatch_tree.dispatch_key(app.keymap(), std::move(begun), *keystroke, path);
  // The earlier keystrokes turned out not to lead on with this one, so they are carried out first.
  // That can move the focus and draw a new frame, hence the second match with a new path and no
  // earlier keystrokes.
  if (!match.replay.empty()) {
    replay_pending_keystrokes(match.replay, app);
    // A replayed key that was handled leaves this false, which would otherwise stop the new key
    // too.
    app.propagate_event = true;
    // The new key is for whoever has the focus after that.
    path = rendered_frame_->dispatch_tree.dispatch_path(key_target(focus_id));
    match = rendered_frame_->dispatch_tree.dispatch_key(app.keymap(), {}, *keystroke, path);
  }
  // The key is held back as the possible start of a longer binding and counts as handled until the
  // next key or the timeout decides.
  if (!match.pending.empty()) {
    wait_for_more_keystrokes(std::move(match.pending), app);
    pending_input_.notify(*this, app);
    app.propagate_event = false;
    return;
  }
  // Bindings are tried in their order until one is handled. dispatch_action_on_node sets
  // propagate_event to true at its start, so finding it still true afterwards means that nobody
  // took the command.
  for (const KeyBinding& binding : match.bindings) {
    dispatch_action_on_node(path.back(), binding.action, app);
    if (app.propagate_event) continue;
    notify_keystroke_observers(event, &binding.action, std::move(match.context_stack), app);
    pending_input_.notify(*this, app);
    return;
  }
  dispatch_key_event_on_path(event, path, std::move(match.context_stack), app);
  pending_input_.notify(*this, app);
}

// Only draws and doesn't present: what is needed here is the new dispatch tree. The arena is reset
// after the draw, as in handle_frame_request.
void Window::draw_for_keys(App& app) {
  draw(app);
  reset_element_arena();
}

// Besides key presses, a modifier that is pressed and let go with no key between them makes a
// keystroke. Shift down and up gives one on release; Shift down, A, Shift up gives only that of A.
std::optional<Keystroke> Window::keystroke_of(const InputEvent& event) {
  if (auto* press = std::get_if<KeyPress>(&event)) {
    key_since_modifier_ = true;
    return press->keystroke;
  }
  auto* change = std::get_if<ModifierChange>(&event);
  if (!change) return std::nullopt;
  // Stored at each change, tap or not, since the next change is compared with it.
  Modifiers before = std::exchange(tapped_modifiers_, change->modifiers);
  std::optional<Keystroke> tap;
  if (!change->modifiers.any() && before.count() == 1 && !key_since_modifier_) {
    for (const ModifierName& modifier : modifier_names) {
      if (before.*modifier.flag) tap = Keystroke{.key = std::string(modifier.name)};
    }
  }
  // Only going from no modifier to one starts a new attempt. Adding a second modifier after a key
  // was pressed doesn't make a tap possible again.
  if (!before.any() && change->modifiers.count() == 1) key_since_modifier_ = false;
  return tap;
}

// ---- Keystrokes that may begin a longer binding ----

std::span<const Keystroke> Window::pending_keystrokes() const {
  return pending_ ? std::span<const Keystroke>(pending_->keystrokes) : std::span<const Keystroke>();
}

// Holds the keystrokes back for one second at most. The task keeps the window's id and not a
// pointer, because the window may be closed before the time is up.
void Window::wait_for_more_keystrokes(std::vector<Keystroke> keystrokes, App& app) {
  TaskHandle<void> timeout = app.spawn([id = id](AsyncContext cx) -> Future<void> {
    co_await cx.timer(1s);
    (void)cx.update_window(id,
                           [](Window& window, App& app) { window.flush_pending_keystrokes(app); });
  });
  pending_ = PendingKeystrokes{std::move(keystrokes), focus_id, std::move(timeout)};
}

void Window::flush_pending_keystrokes(App& app) {
  if (!pending_) return;
  // Taken out before anything is replayed, so the handlers that run below don't find these
  // keystrokes still pending.
  PendingKeystrokes pending = *std::exchange(pending_, std::nullopt);
  pending.timeout.detach();  // it is what calls this
  if (pending.focus != focus_id) return;
  const KeyDispatchTree& tree = rendered_frame_->dispatch_tree;
  std::vector<Replay> items = tree.flush(app.keymap(), std::move(pending.keystrokes),
                                         tree.dispatch_path(key_target(focus_id)));
  pending_input_.notify(*this, app);
  replay_pending_keystrokes(items, app);
}

void Window::replay_pending_keystrokes(const std::vector<Replay>& items, App& app) {
  for (const Replay& item : items) {
    std::optional<FocusId> focus = focus_id;
    replay_keystroke(item, app);
    if (focus_id != focus) draw_for_keys(app);  // the next one goes to the new place
  }
}

// Gives one keystroke the rest of its way without matching it again: first the bindings found for
// it, then the key listeners, and last the text field, if the key has a character to insert.
void Window::replay_keystroke(const Replay& item, App& app) {
  const DispatchNodeId target = key_target(focus_id);
  InputEvent event = KeyPress{.keystroke = item.keystroke, .pressed_at = app.now()};
  app.propagate_event = true;
  for (const KeyBinding& binding : item.bindings) {
    dispatch_action_on_node(target, binding.action, app);
    if (app.propagate_event) continue;
    notify_keystroke_observers(event, &binding.action, {}, app);
    return;
  }
  dispatch_key_listeners(event, rendered_frame_->dispatch_tree.dispatch_path(target), app);
  if (!app.propagate_event || !item.keystroke.key_char) return;
  if (const TextTarget* field = rendered_frame_->text_target()) {
    field->update(*this, app, [&](TextInputHandler& input) {
      input.insert_text(std::nullopt, *item.keystroke.key_char);
    });
  }
}

// ---- Along the path ----

void Window::dispatch_key_listeners(const InputEvent& event, const NodePath& path, App& app) {
  // Goes down the path in the capture phase and back up in the bubble phase. A listener that
  // clears propagate_event ends both the walk over its node and the one over the path.
  const KeyDispatchTree& tree = rendered_frame_->dispatch_tree;
  auto call_at = [&](DispatchNodeId node, DispatchPhase phase) {
    tree.for_each_key_listener(node, [&](const KeyListener& listener) {
      listener(event, phase, *this, app);
      return app.propagate_event;
    });
    return app.propagate_event;
  };
  for (DispatchNodeId node : path) {
    if (!call_at(node, DispatchPhase::Capture)) return;
  }
  for (DispatchNodeId node : path | std::views::reverse) {
    if (!call_at(node, DispatchPhase::Bubble)) return;
  }
}

void Window::dispatch_key_event_on_path(const InputEvent& event, const NodePath& path,
                                        std::vector<KeyContext> contexts, App& app) {
  dispatch_key_listeners(event, path, app);
  // Listeners for modifiers have no capture phase: they are called from the target outwards, after
  // the key listeners have let the event pass.
  if (auto* change = std::get_if<ModifierChange>(&event)) {
    for (DispatchNodeId node : path | std::views::reverse) {
      if (!app.propagate_event) break;
      rendered_frame_->dispatch_tree.for_each_modifiers_listener(
          node, [&](const ModifiersListener& listener) {
            listener(*change, *this, app);
            return app.propagate_event;
          });
    }
  }
  if (app.propagate_event) notify_keystroke_observers(event, nullptr, std::move(contexts), app);
}

void Window::notify_keystroke_observers(const InputEvent& event, const UiAction* action,
                                        std::vector<KeyContext> contexts, App& app) {
  auto* press = std::get_if<KeyPress>(&event);
  // Observers hear only of real presses, so a tapped modifier that ran a command isn't reported
  // here.
  if (!press) return;
  app.keystroke_observers.notify(
      {press->keystroke, action ? std::optional(*action) : std::nullopt, std::move(contexts)},
      *this, app);
}

// ---- Commands ----

void Window::dispatch_action(const UiAction& action, App& app) {
  std::optional<FocusHandle> handle = focused(app);
  std::optional<FocusId> focus = handle ? std::optional(handle->id()) : std::nullopt;
  // The focus is read now, but its node is looked up only when the deferred call runs, since a
  // node id belongs to one frame and another may have been drawn by then.
  app.defer([id = id, focus, action](App& app) {
    log_error_with_module(app.update_window(id, [&](Window& window, App& app) {
      window.dispatch_action_on_node(window.key_target(focus), action, app);
    }));
  });
}

// The app's listeners enclose the path: they come first in the capture phase and last in the
// bubble phase. Afterwards propagate_event tells the caller whether the command is still
// unhandled.
void Window::dispatch_action_on_node(DispatchNodeId target, const UiAction& action, App& app) {
  const KeyDispatchTree& tree = rendered_frame_->dispatch_tree;
  const NodePath path = tree.dispatch_path(target);
  app.propagate_event = true;
  app.run_action_listeners(action, DispatchPhase::Capture, false);

  auto call_at = [&](DispatchNodeId node, DispatchPhase phase) {
    tree.for_each_action_listener(node, action.type(), [&](const ActionListener& listener) {
      // Whoever handles a command ends its way, unless it asks to go on.
      if (phase == DispatchPhase::Bubble) app.propagate_event = false;
      listener(action, phase, *this, app);
      return app.propagate_event;
    });
    return app.propagate_event;
  };
  if (!app.propagate_event) return;
  for (DispatchNodeId node : path) {
    if (!call_at(node, DispatchPhase::Capture)) return;
  }
  for (DispatchNodeId node : path | std::views::reverse) {
    if (!call_at(node, DispatchPhase::Bubble)) return;
  }
  app.run_action_listeners(action, DispatchPhase::Bubble, true);
}

bool Window::is_action_available(const UiAction& action, App& app) {
  std::optional<FocusHandle> handle = focused(app);
  const KeyDispatchTree& tree = rendered_frame_->dispatch_tree;
  bool found = false;
  for (DispatchNodeId node :
       tree.dispatch_path(key_target(handle ? std::optional(handle->id()) : std::nullopt))) {
    // The callback sets found and returns false, so one listener on a node is enough.
    tree.for_each_action_listener(node, action.type(),
                                  [&](const ActionListener&) { return !(found = true); });
  }
  return found;
}

}  // namespace vantor
