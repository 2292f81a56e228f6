// The application: everything that the user interface knows, in one place, on
// the main thread. A first view:
//
//   struct Counter {
//     int count = 0;
//     AnyElement render(Window&, EntityContext<Counter>& cx) {
//       return div().child(fmt::format("{} clicks", count))
//           .on_click(cx.listener([](Counter& self, const ClickEvent&, Window&, auto& cx) {
//             ++self.count;
//             cx.notify();                                  // draws it again
//           }));
//     }
//   };
//
//   int main() {
//     Application(std::make_shared<WindowsPlatform>()).run([](App& app) {
//       open_window(app, {}, [](Window&, App& app) { return app.create_entity<Counter>(); });
//     });
//   }
//
// How changes travel: code changes entities inside updates. What it has to tell
// (`notify`, `emit`, `defer`, ...) waits in a queue. When the outermost update
// ends, the queue is delivered in order, with all that the listeners add to it.
//
//   entity.h           values with handles         subscriptions.h   who listens
//   entity_context.h   what an update is given     async_context.h   tasks
//   application.h      start and end               window_base.h     windows, seen from here
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <source_location>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/fatal.h"
#include "base/log.h"
#include "base/result.h"
#include "vantor/app/async_context.h"
#include "vantor/app/entity.h"
#include "vantor/app/focus_handle.h"
#include "vantor/app/services.h"
#include "vantor/app/subscriptions.h"
#include "vantor/app/svg_renderer.h"
#include "vantor/app/window_base.h"
#include "vantor/keymap/action_registry.h"
#include "vantor/keymap/dispatch_tree.h"
#include "vantor/keymap/keymap.h"
#include "vantor/platform/platform.h"

namespace vantor {

class TextSystem;
struct ActiveDrag;

/// What keystroke observers hear.
struct KeystrokeEvent {
  Keystroke keystroke;
  /// The command that it triggered.
  std::optional<UiAction> action;
  std::vector<KeyContext> context_stack;
};

class App : public std::enable_shared_from_this<App> {
 public:
  /// On the main thread, once. `main` holds the only lasting handle to it.
  static std::shared_ptr<App> create(
      std::shared_ptr<Platform> platform,
      std::shared_ptr<AssetSource> assets = std::make_shared<AssetSource>(),
      std::shared_ptr<HttpClient> http = std::make_shared<NullHttpClient>());
  ~App();

  const std::shared_ptr<Platform> platform;
  const std::shared_ptr<AssetSource> asset_source;
  const SvgRenderer svg_renderer;
  const std::shared_ptr<HttpClient> http_client;
  /// Shared by all windows. The window layer makes it, with `fallback_fonts()`.
  std::shared_ptr<TextSystem> text_system;

  // ---- Entities ----

  /// Makes a `T` from the arguments, with its context in front where it takes one.
  template <class T, class... Args>
  Entity<T> create_entity(Args&&... args);
  /// Something about the entity changed: its observers hear it, once, and the
  /// windows that drew it draw again.
  void notify(EntityId entity) { mark_entity_changed(entity, true); }
  void mark_entity_changed(EntityId entity, bool urgent);
  /// Sends the event to those who subscribed to the entity's events of this type.
  template <class E>
  void emit(const AnyEntity& entity, E event);

  // Subscribers hear what is queued after they subscribed. They answer whether
  // they want to stay. `EntityContext` has forms that call an entity back.
  Subscription observe_entity(const AnyEntity& entity,
                              std::move_only_function<bool(App&)> callback);
  template <class E, class F>  // F: bool(const E&, App&)
  Subscription subscribe_event(const AnyEntity& entity, F callback);
  /// Called with the value when it is released.
  template <class T, class F>  // F: void(T&, App&)
  Subscription on_release(const Entity<T>& entity, F callback);
  /// Called for every new `T`, with the window in whose update it was made, if any.
  template <class T, class F>  // F: void(const Entity<T>&, Window*, App&)
  Subscription observe_new(F callback);

  // ---- Globals: one value per type ----

  template <class T>
  void set_global(T value);
  template <class T>
  bool has_global() const;
  /// It must have been set.
  template <class T>
  const T& global() const;
  /// Made on first use.
  template <class T>
  T& default_global();
  /// Calls `f(value, app)`; the value is out of reach meanwhile.
  template <class T, class F>
  auto update_global(F&& f);
  template <class T>
  Subscription observe_global(std::move_only_function<bool(App&)> callback);

  // ---- Updates and their queue ----

  /// Calls `f(app)` as an update of its own.
  template <class F>
  auto update(F&& f);
  /// Calls it after what is queued now.
  void defer(std::move_only_function<void(App&)> callback);
  void queue_window_refresh();

  // ---- Tasks ----

  AsyncContext to_async_context();
  /// Runs the coroutine `f(AsyncContext)` on the main thread.
  template <class F>
  auto spawn(F f, std::source_location site = std::source_location::current());

  // ---- Windows ----

  /// Calls `f(window, app)`. "window not found" when it is gone, or being updated already.
  template <class F>
  auto update_window(WindowId window, F&& f)
      -> base::Result<std::invoke_result_t<F, Window&, App&>>;
  /// Calls `f(root, window, context)` for a root view of type `V`.
  template <class V, class F>
  auto update_root(WindowId window, F&& f)
      -> base::Result<std::invoke_result_t<F, V&, Window&, EntityContext<V>&>>;
  std::vector<AnyWindowHandle> window_handles() const;
  std::optional<AnyWindowHandle> active_window() const;
  /// Calls `f(window)` for every window, at last for the one that is being updated.
  template <class F>
  void broadcast_to_windows(F&& f, Window* current = nullptr);
  Subscription on_window_closed(std::move_only_function<bool(App&)> callback);

  // For the window layer: a window's id exists before the window does.
  WindowId reserve_window();
  void add_window(WindowId id, std::unique_ptr<WindowBase> window);
  void release_window(WindowId id);
  /// The entities read between the two are those that the window depends on.
  void begin_frame();
  void end_frame(WindowId id, WindowBase& window);
  /// Calls `f()`, which draws a part of the frame, and adds what it reads to the sorted list.
  template <class F>
  void record_accessed(std::vector<EntityId>& entities, F&& f);
  /// Counts the entities as read, for a part that is taken over from the last frame.
  void extend_accessed(std::span<const EntityId> entities);

  // ---- Focus ----

  FocusHandle new_focus_handle();
  /// None when its last handle is gone.
  std::optional<FocusHandle> focus_handle(FocusId id) const;

  // ---- Commands and keys ----

  ActionRegistry actions;
  const Keymap& keymap() const { return keymap_; }
  void bind_keys(std::vector<KeyBinding> bindings);

  /// Listens for a command wherever the focus is. F: void(const A&, App&)
  template <ActionType A, class F>
  void on_action(F listener);
  using GlobalActionListener = std::function<void(const UiAction&, DispatchPhase, App&)>;
  void add_action_listener(TypeId action, GlobalActionListener listener);
  /// Sends the command to the active window, or to the listeners above where there is none.
  void dispatch_action(const UiAction& action);
  bool is_action_available(const UiAction& action);
  /// Calls those listeners for one phase, the latest first in the bubble phase. With
  /// `first_ends` a listener ends the phase unless it asks to go on.
  void run_action_listeners(const UiAction& action, DispatchPhase phase, bool first_ends);

  /// A listener keeps what it handled from the others.
  void stop_propagation() { propagate_event = false; }
  /// A command's listener lets others handle it too.
  void propagate() { propagate_event = true; }
  bool propagate_event = true;

  // Called by windows: before a key press is matched, and after it was handled.
  SubscriberSet<const KeystrokeEvent&, Window&, App&> keystroke_interceptors;
  SubscriberSet<const KeystrokeEvent&, Window&, App&> keystroke_observers;

  const KeyboardLayout& keyboard_layout() const { return keyboard_layout_; }
  const KeyboardMapper& keyboard_mapper() const { return *keyboard_mapper_; }
  Subscription on_keyboard_layout_change(std::move_only_function<bool(App&)> callback);

  /// What is being dragged; the window layer defines it.
  std::shared_ptr<ActiveDrag> active_drag;
  /// The window that it is over, and ends with.
  WindowId drag_window;

  // ---- The system ----

  std::optional<PlatformDisplay> primary_display() const { return platform->primary_display(); }
  /// A place of this size in the middle of that display, or of the primary one.
  Bounds centered_window_bounds(std::optional<uint32_t> display_id, Size size) const;
  void open_url(std::string_view url) { platform->open_url(url); }
  void set_flag(bool flag) { platform->set_flag(flag); }
  base::Receiver<ChosenPaths> prompt_for_paths(PathPromptOptions options);
  /// Tests can make it stand still.
  Instant now() const { return platform->foreground_executor().dispatcher()->now(); }
  void write_to_clipboard(ClipboardItem item) { platform->write_to_clipboard(std::move(item)); }
  std::optional<ClipboardItem> read_from_clipboard() { return platform->read_from_clipboard(); }
  base::Result<std::optional<std::string>> read_text_from_clipboard() {
    return platform->read_text_from_clipboard();
  }

  // ---- The end ----

  void request_quit() { platform->quit(); }
  /// F: Future<void>(App&). The program waits 100 milliseconds for them all.
  Subscription on_quit(std::function<Future<void>(App&)> callback);
  bool is_quitting() const { return quitting_; }
  /// Closes the windows and waits for the quit callbacks. Called by the platform's end.
  void shutdown();

 private:
  template <class T>
  friend class Entity;
  template <class T>
  friend class EntityRef;
  friend class AppBorrow;
  friend class UpdateScope;
  friend class EntityLease;
  friend class WindowLoan;

  struct Effect;  // effects.h

  struct Global {
    std::shared_ptr<void> value;
    bool change_queued = false;
    SubscriberSet<App&> observers;
  };

  App(std::shared_ptr<Platform> platform, std::shared_ptr<AssetSource> assets,
      std::shared_ptr<HttpClient> http);
  void install_platform_callbacks();

  std::shared_ptr<detail::EntityToken> reserve_entity(TypeId type);
  void finish_entity(const AnyEntity& entity);
  void mark_accessed(const detail::EntityToken& token);
  SubscriberSet<const void*, App&>& event_subscribers(const AnyEntity& entity, TypeId event);
  void push_event(const AnyEntity& entity, TypeId type, std::shared_ptr<const void> event);
  Subscription activate_later(Subscription subscription);
  void push_global_change(TypeId type);
  const Global* find_global(TypeId type) const;

  void end_update();
  void drain_effects();
  bool release_dropped_entities();
  void release_dropped_focus();
  void deliver(Effect& effect);
  void announce_window_closed();
  void set_window_entities(WindowId id, WindowBase& window, std::vector<EntityId> entities);

  int update_depth_ = 0;
  bool flushing_ = false;
  bool borrowed_ = false;
  bool quitting_ = false;
  // What waits in the queue. All before `next_effect_` was delivered.
  std::vector<Effect> effects_;
  size_t next_effect_ = 0;

  SlotMap<detail::EntitySlot, EntityId> entities_;
  std::shared_ptr<detail::DroppedIds<EntityId>> dropped_entities_ =
      std::make_shared<detail::DroppedIds<EntityId>>();
  bool in_frame_ = false;
  std::vector<EntityId> accessed_;  // in this frame
  uint64_t access_epoch_ = 1;

  SlotMap<std::weak_ptr<detail::FocusToken>, FocusId> focus_table_;
  std::shared_ptr<detail::DroppedIds<FocusId>> dropped_focus_ =
      std::make_shared<detail::DroppedIds<FocusId>>();

  // An empty place belongs to a window that is being updated, or built.
  SlotMap<std::unique_ptr<WindowBase>, WindowId> windows_;
  std::vector<std::pair<WindowId, TypeId>> window_roots_;
  std::vector<WindowId> updating_windows_;
  int unannounced_closed_windows_ = 0;

  std::unordered_map<TypeId, Global> globals_;
  std::unordered_map<TypeId, SubscriberSet<const AnyEntity&, Window*, App&>> new_entity_observers_;
  std::unordered_map<TypeId, std::vector<GlobalActionListener>> action_listeners_;
  SubscriberSet<App&> window_closed_observers_;
  SubscriberSet<App&> keyboard_layout_observers_;
  SubscriberSet<std::vector<Future<void>>&, App&> quit_observers_;

  Keymap keymap_;
  KeyboardLayout keyboard_layout_;
  std::shared_ptr<const KeyboardMapper> keyboard_mapper_;
};

/// The name of a window whose root view is a `V`.
template <class V>
struct WindowHandle {
  WindowId id;

  /// `App::update_root` for this window.
  template <class F>
  auto update(App& app, F&& f) const {
    return app.update_root<V>(id, std::forward<F>(f));
  }
  operator AnyWindowHandle() const { return {id, type_id<V>}; }
};

/// Looked through in this order when a font is missing.
std::vector<Font> fallback_fonts();

}  // namespace vantor

#include "vantor/app/app_inline.h"
#include "vantor/app/entity_context.h"
