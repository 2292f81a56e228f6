// The part of a window that the application itself handles. `Window`
// (window/window.h) is built on it and is the only kind there is.
#pragma once
#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

#include "vantor/app/entity.h"
#include "vantor/platform/window.h"
#include "vantor/values/action.h"

namespace vantor {

class Window;

enum class DrawPhase : uint8_t { None, Prepaint, Paint, Finishing };

/// What has changed since a window's last frame. Shared by the window, its frame
/// callback and the entities that it drew.
struct WindowInvalidator {
  /// A new frame has to be drawn.
  bool dirty = false;
  /// The new frame has to be drawn before the next key press is handled.
  bool urgent = false;
  DrawPhase draw_phase = DrawPhase::None;
  /// The entities that changed.
  std::vector<EntityId> dirty_entities;

  void mark() { dirty = urgent = true; }
  void add_entity(EntityId entity) {
    if (std::ranges::find(dirty_entities, entity) == dirty_entities.end())
      dirty_entities.push_back(entity);
  }
};

/// The type of a root view is part of a window's name.
struct AnyWindowHandle {
  WindowId id;
  TypeId root_type = nullptr;
  friend bool operator==(const AnyWindowHandle&, const AnyWindowHandle&) = default;
};

class WindowBase {
 public:
  explicit WindowBase(std::unique_ptr<PlatformWindow> platform_window)
      : platform_window(std::move(platform_window)) {}
  virtual ~WindowBase() = default;
  WindowBase(const WindowBase&) = delete;
  WindowBase& operator=(const WindowBase&) = delete;

  virtual Window& as_window() = 0;
  /// Hands the command to the elements on the focus path of the last frame.
  virtual void dispatch_action(const UiAction& action, App& app) = 0;
  virtual bool is_action_available(const UiAction& action, App& app) = 0;
  /// Forgets the keystrokes of an unfinished binding.
  virtual void clear_pending_keystrokes() = 0;

  /// Asks for a new frame in which no view is reused. Ignored while one is drawn.
  void refresh() {
    if (invalidator->draw_phase != DrawPhase::None) return;
    refreshing = true;
    invalidator->mark();
  }

  const std::unique_ptr<PlatformWindow> platform_window;
  const std::shared_ptr<WindowInvalidator> invalidator = std::make_shared<WindowInvalidator>();
  /// The entity of the root view. Missing only while the window is built.
  std::optional<AnyEntity> root;
  /// The element that has the focus.
  std::optional<FocusId> focus_id;
  bool focus_enabled = true;
  /// No view is reused in the next frame.
  bool refreshing = false;
  /// Set it to close the window: it goes when its update ends.
  bool removed = false;
  /// The entities that the last frame was built from.
  std::vector<EntityId> entities;
};

}  // namespace vantor
