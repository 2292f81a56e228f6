/*
 * Builds the application object, connects it to the platform's callbacks, and looks after its
 * entities, focus handles, commands and quit work. create() installs the callbacks only once a
 * shared pointer owns the App, because weak_from_this() yields nothing before. Activations of
 * entity observers and news of new entities go through the effect queue, while keyboard and quit
 * observers are called directly. shutdown() closes the windows under a borrow, then gives that up
 * and lets the main thread work on for the quit callbacks.
 */
#include "vantor/app/app.h"

#include <algorithm>

#include "vantor/app/effects.h"
#include "vantor/app/window_tabs.h"
#include "vantor/platform/log_error.h"

namespace vantor {

using namespace std::chrono_literals;

std::vector<Font> fallback_fonts() {
  std::vector<Font> fonts;
  for (SharedText family : {SharedText(".KelmMono"), SharedText(".KelmSans"),
                            SharedText("Helvetica"), SharedText("Segoe UI"), SharedText("Ubuntu"),
                            SharedText("Adwaita Sans"), SharedText("Cantarell"),
                            SharedText("Noto Sans"), SharedText("DejaVu Sans"), SharedText("Arial"),
                            // The program brings this one itself.
                            SharedText("Corvel Embedded Mono")}) {
    fonts.push_back({.family = std::move(family)});
  }
  return fonts;
}

// ---- Start ----

std::shared_ptr<App> App::create(std::shared_ptr<Platform> platform,
                                 std::shared_ptr<AssetSource> assets,
                                 std::shared_ptr<HttpClient> http) {
  if (!platform->background_executor().dispatcher()->is_main_thread())
    base::fatal("must construct App on main thread");
  std::shared_ptr<App> app(new App(std::move(platform), std::move(assets), std::move(http)));
  app->install_platform_callbacks();
  app->set_global(SystemWindowTabController{});
  return app;
}

// Members are initialized in the order of their declaration, so svg_renderer finds asset_source
// ready. The parameter platform is empty after its move, hence this->platform.
App::App(std::shared_ptr<Platform> platform, std::shared_ptr<AssetSource> assets,
         std::shared_ptr<HttpClient> http)
    : platform(std::move(platform)),
      asset_source(std::move(assets)),
      svg_renderer(asset_source),
      http_client(std::move(http)),
      keyboard_layout_(this->platform->keyboard_layout()),
      keyboard_mapper_(this->platform->keyboard_mapper()) {}

void App::install_platform_callbacks() {
  AsyncContext cx = to_async_context();
  PlatformCallbacks& callbacks = platform->callbacks;
  callbacks.on_app_menu_action = [cx](const UiAction& action) {
    log_error_with_module(cx.update([&](App& app) { app.dispatch_action(action); }));
  };
  callbacks.on_validate_app_menu_action = [cx](const UiAction& action) {
    return cx.update([&](App& app) { return app.is_action_available(action); }).value_or(false);
  };
  callbacks.on_will_open_app_menu = [cx] {
    (void)cx.update([](App& app) {
      for (WindowId id : app.windows_.ids()) {
        if (WindowLoan window(app, id); window) window->clear_pending_keystrokes();
      }
    });
  };
  callbacks.on_keyboard_layout_change = [cx] {
    (void)cx.update([](App& app) {
      app.keyboard_layout_ = app.platform->keyboard_layout();
      app.keyboard_mapper_ = app.platform->keyboard_mapper();
      app.keyboard_layout_observers_.notify(app);
    });
  };
  // The App holds the platform and with it this callback, so a strong pointer here would be a
  // cycle that keeps the App alive.
  callbacks.on_quit = [weak = weak_from_this()] {
    if (auto app = weak.lock()) app->shutdown();
  };
}

AsyncContext App::to_async_context() {
  return AsyncContext(weak_from_this(), platform->background_executor(),
                      platform->foreground_executor());
}

AppBorrow::AppBorrow(App& app) : app_(app) {
  if (!possible(app)) base::fatal("the application is already being updated");
  app.borrowed_ = true;
}

// ---- Entities ----

std::shared_ptr<detail::EntityToken> App::reserve_entity(TypeId type) {
  EntityId id = entities_.emplace();
  return std::make_shared<detail::EntityToken>(id, type, entities_.find(id), dropped_entities_);
}

void App::finish_entity(const AnyEntity& entity) {
  mark_accessed(*entity.token_);
  // Nobody can ask for new entities of a type later and still hear of this one.
  auto observers = new_entity_observers_.find(entity.entity_type());
  if (observers == new_entity_observers_.end()) return;
  std::optional<WindowId> window;
  if (!updating_windows_.empty()) window = updating_windows_.back();
  effects_.push_back({Effect::NewEntity{entity, window}});
}

void App::extend_accessed(std::span<const EntityId> entities) {
  for (EntityId id : entities) {
    detail::EntitySlot* slot = entities_.find(id);
    // The epoch stamp marks what is in accessed_ already: of the unread ids 7, 7, 9 the second 7
    // carries the current epoch and is passed over. Ids without a slot are skipped.
    if (!slot || slot->access_epoch == access_epoch_) continue;
    slot->access_epoch = access_epoch_;
    accessed_.push_back(id);
  }
}

// The activation takes its own turn in the queue, so what was queued before it is delivered while
// the subscription still sleeps.
Subscription App::activate_later(Subscription subscription) {
  defer([activate = subscription.activation()](App&) { activate(); });
  return subscription;
}

Subscription App::observe_entity(const AnyEntity& entity,
                                 std::move_only_function<bool(App&)> callback) {
  detail::EntitySlot& slot = *entity.token_->slot;
  // A change from now on is news to this observer, also when one is queued already.
  slot.notification_queued = false;
  // With a notification queued before, the queue holds that one, this activation and then the next
  // notification: the observer misses the first and hears the last.
  return activate_later(slot.observers.insert(std::move(callback)));
}

SubscriberSet<const void*, App&>& App::event_subscribers(const AnyEntity& entity, TypeId event) {
  auto& all = entity.token_->slot->event_subscribers;
  auto known = std::ranges::find(all, event, [](const auto& entry) { return entry.first; });
  if (known != all.end()) return known->second;
  return all.emplace_back(event, SubscriberSet<const void*, App&>()).second;
}

// ---- Focus ----

FocusHandle App::new_focus_handle() {
  auto token = std::make_shared<detail::FocusToken>();
  // The table gets a weak pointer and so doesn't keep the token alive; focus_handle() locks it and
  // returns none once the last handle is gone.
  token->id = focus_table_.emplace(token);
  token->dropped = dropped_focus_;
  return FocusHandle(std::move(token));
}

std::optional<FocusHandle> App::focus_handle(FocusId id) const {
  const std::weak_ptr<detail::FocusToken>* entry = focus_table_.find(id);
  auto token = entry ? entry->lock() : nullptr;
  return token ? std::optional(FocusHandle(std::move(token))) : std::nullopt;
}

// ---- Commands and keys ----

void App::bind_keys(std::vector<KeyBinding> bindings) {
  keymap_.add(std::move(bindings));
  queue_window_refresh();
}

Subscription App::on_keyboard_layout_change(std::move_only_function<bool(App&)> callback) {
  Subscription subscription = keyboard_layout_observers_.insert(std::move(callback));
  // Active at once, unlike activate_later(): the layout callback notifies these observers
  // directly, so nothing old for them waits in the queue.
  subscription.activate();
  return subscription;
}

void App::add_action_listener(TypeId action, GlobalActionListener listener) {
  action_listeners_[action].push_back(std::move(listener));
}

void App::run_action_listeners(const UiAction& action, DispatchPhase phase, bool first_ends) {
  auto entry = action_listeners_.find(action.type());
  if (entry == action_listeners_.end()) return;
  // Out of the table while they run: newcomers wait for the next command.
  std::vector<GlobalActionListener> listeners = std::exchange(entry->second, {});
  size_t count = listeners.size();
  for (size_t i = 0; i < count; ++i) {
    // With first_ends each listener starts from false and must call propagate() to let the next
    // one run. Without it the flag is left alone, and stop_propagation() ends the phase.
    if (first_ends) propagate_event = false;
    // Three listeners run as 0, 1, 2 in the capture phase and as 2, 1, 0 in the bubble phase.
    size_t place = phase == DispatchPhase::Capture ? i : count - 1 - i;
    listeners[place](action, phase, *this);
    if (!propagate_event) break;
  }
  // Looked up anew, since a listener may have added other commands and a rehash makes `entry`
  // invalid. Newcomers go behind the old ones, which keeps the order of registration.
  std::vector<GlobalActionListener>& newcomers = action_listeners_[action.type()];
  std::ranges::move(newcomers, std::back_inserter(listeners));
  newcomers = std::move(listeners);
}

void App::dispatch_action(const UiAction& action) {
  UpdateScope scope(*this);
  if (std::optional<WindowId> active = platform->active_window()) {
    WindowLoan window(*this, *active);
    if (window) {
      window->dispatch_action(action, *this);
    } else {
      log_error_with_module(detail::window_not_found());
    }
    // A window that can't be had ends the matter too: the global listeners below are for the case
    // without an active window.
    return;
  }
  // An earlier command may have left it false, which would skip the bubble phase.
  propagate_event = true;
  run_action_listeners(action, DispatchPhase::Capture, false);
  if (propagate_event) run_action_listeners(action, DispatchPhase::Bubble, false);
}

bool App::is_action_available(const UiAction& action) {
  UpdateScope scope(*this);
  if (std::optional<WindowId> active = platform->active_window()) {
    WindowLoan window(*this, *active);
    if (window && window->is_action_available(action, *this)) return true;
  }
  // The key stays in the table while run_action_listeners() has the list out, so the command
  // counts as available then too.
  return action_listeners_.contains(action.type());
}

base::Receiver<ChosenPaths> App::prompt_for_paths(PathPromptOptions options) {
  return platform->prompt_for_paths(std::move(options));
}

// ---- The end ----

Subscription App::on_quit(std::function<Future<void>(App&)> callback) {
  Subscription subscription = quit_observers_.insert(
      [callback = std::move(callback)](std::vector<Future<void>>& work, App& app) {
        // The future is only collected here; shutdown() spawns it. False drops the observer after
        // its one call.
        work.push_back(callback(app));
        return false;
      });
  subscription.activate();
  return subscription;
}

void App::shutdown() {
  std::vector<Future<void>> work;
  {
    AppBorrow borrow(*this);
    // Declared after the borrow, so it ends first, while the App is still borrowed. Both must be
    // gone before the wait below: the quit work may want to update the App, and a second borrow is
    // fatal.
    UpdateScope scope(*this);
    quit_observers_.notify(work, *this);
    for (WindowId id : windows_.ids()) windows_.remove(id);
    window_roots_.clear();
  }

  // The main thread goes on working meanwhile: what it waits for may need it.
  quitting_ = true;
  std::vector<TaskHandle<void>> tasks;
  for (Future<void>& future : work)
    tasks.push_back(platform->foreground_executor().spawn(std::move(future)));
  auto finished = [&] { return std::ranges::all_of(tasks, &TaskHandle<void>::is_finished); };
  PlatformDispatcher& dispatcher = *platform->foreground_executor().dispatcher();
  // The 100 milliseconds are for all tasks together, as the deadline is fixed before the wait.
  // With no tasks finished() is true at once and nothing waits.
  if (!finished()) dispatcher.run_main_thread_until(dispatcher.now() + 100ms, finished);
  if (!finished())
    base::log(base::LogLevel::Error, "vantor::app", "timed out waiting on app_will_quit");
  quitting_ = false;
}

App::~App() {
  // Values and callbacks may hold handles and subscriptions: they find an
  // application that still has its tables.
  effects_.clear();
  for (WindowId id : windows_.ids()) windows_.remove(id);
  for (EntityId id : entities_.ids()) {
    // The slot moves out of the table into a local that is destroyed at the end of each round. A
    // value that lets go of other handles then does so after its own removal is complete.
    std::optional<detail::EntitySlot> entity = entities_.remove(id);
    (void)entity;
  }
}

}  // namespace vantor
