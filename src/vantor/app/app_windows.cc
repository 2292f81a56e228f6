// The application's windows.
#include <algorithm>

#include "vantor/app/app.h"

namespace vantor {

base::Error detail::window_not_found() {
  return {base::ErrorKind::NotFound, 0, "window not found"};
}

base::Error detail::root_has_changed() {
  return {base::ErrorKind::Other, 0, "the type of the window's root view has changed"};
}

base::Error detail::app_was_released() {
  return {base::ErrorKind::NotFound, 0, "app was released"};
}

base::Error detail::app_in_use() {
  return {base::ErrorKind::WouldBlock, 0, "app is already being updated"};
}

// Moves the window out of its slot but leaves the slot there, empty. A second loan of the same id
// then finds a null pointer and stays empty, as does a loan of an unknown id or of one that is
// reserved but not yet filled.
WindowLoan::WindowLoan(App& app, WindowId id) : app_(app), id_(id) {
  std::unique_ptr<WindowBase>* place = app.windows_.find(id);
  if (!place || !*place) return;
  window_ = std::move(*place);
  if (!window_->root) base::fatal("a window without a root view was updated");
  app.updating_windows_.push_back(id);
}

WindowLoan::~WindowLoan() {
  if (!window_) return;
  // Takes off the last id without comparing it, so loans must end in the reverse order of their
  // start.
  app_.updating_windows_.pop_back();
  if (!window_->removed) {
    if (std::unique_ptr<WindowBase>* place = app_.windows_.find(id_)) *place = std::move(window_);
    return;
  }
  // The window is still alive here, so its entities can forget it before the slot goes. The
  // announcement comes last, when the window is no longer among the handles.
  app_.set_window_entities(id_, *window_, {});
  app_.release_window(id_);
  app_.announce_window_closed();
}

WindowId App::reserve_window() {
  return windows_.emplace();
}

void App::add_window(WindowId id, std::unique_ptr<WindowBase> window) {
  if (!window->root) base::fatal("a window needs a root view");
  // The root's type is kept outside of the window, so that `window_handles` can still list a
  // window whose slot is empty during a loan.
  window_roots_.emplace_back(id, window->root->entity_type());
  *windows_.find(id) = std::move(window);
}

void App::release_window(WindowId id) {
  windows_.remove(id);
  std::erase_if(window_roots_, [&](const auto& entry) { return entry.first == id; });
  if (drag_window == id) active_drag = nullptr;
}

void App::announce_window_closed() {
  // A window that an observer closes is announced when this round has ended.
  if (++unannounced_closed_windows_ > 1) return;
  // If an observer closes a second window, the count goes from 1 to 2 and the nested call returns;
  // this round then leaves 1, so the loop notifies once more and ends at 0.
  while (unannounced_closed_windows_ > 0) {
    window_closed_observers_.notify(*this);
    --unannounced_closed_windows_;
  }
}

Subscription App::on_window_closed(std::move_only_function<bool(App&)> callback) {
  Subscription subscription = window_closed_observers_.insert(std::move(callback));
  subscription.activate();
  return subscription;
}

std::vector<AnyWindowHandle> App::window_handles() const {
  std::vector<AnyWindowHandle> handles;
  for (WindowId id : windows_.ids()) {
    auto root = std::ranges::find(window_roots_, id, [](const auto& entry) { return entry.first; });
    if (root != window_roots_.end()) handles.push_back({id, root->second});
  }
  return handles;
}

std::optional<AnyWindowHandle> App::active_window() const {
  std::optional<WindowId> active = platform->active_window();
  if (!active) return std::nullopt;
  for (const AnyWindowHandle& handle : window_handles()) {
    if (handle.id == *active) return handle;
  }
  return std::nullopt;
}

Bounds App::centered_window_bounds(std::optional<uint32_t> display_id, Size size) const {
  return vantor::centered_window_bounds(display_id, size, platform->displays(),
                                        platform->primary_display());
}

void App::begin_frame() {
  accessed_.clear();
  ++access_epoch_;
  in_frame_ = true;
}

void App::end_frame(WindowId id, WindowBase& window) {
  // `std::unique` drops only equal neighbours, so sorting comes first: reads of B, A, B become A,
  // B. The fixed order also makes the comparison with the last frame's list independent of the
  // order of reads.
  std::ranges::sort(accessed_);
  accessed_.erase(std::unique(accessed_.begin(), accessed_.end()), accessed_.end());
  // A steady frame reads what the last one read.
  if (accessed_ != window.entities) set_window_entities(id, window, accessed_);
  in_frame_ = false;
}

void App::set_window_entities(WindowId id, WindowBase& window, std::vector<EntityId> entities) {
  // Old entries go first, so that an entity in both lists doesn't hold the window twice. Ids
  // without a slot are skipped.
  for (EntityId entity : window.entities) {
    detail::EntitySlot* slot = entities_.find(entity);
    if (slot) std::erase_if(slot->windows, [&](const auto& entry) { return entry.first == id; });
  }
  for (EntityId entity : entities) {
    detail::EntitySlot* slot = entities_.find(entity);
    if (slot) slot->windows.emplace_back(id, window.invalidator);
  }
  window.entities = std::move(entities);
}

}  // namespace vantor
