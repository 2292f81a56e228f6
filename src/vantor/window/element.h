// The building block of a frame. Views describe themselves anew for each frame as
// a tree of elements, which the window then takes through three phases:
//
//   request_layout   says how large it wants to be, and asks its children first
//   prepaint         learns its place; whatever the pointer or keys can reach is entered
//   paint            draws, and listens
//
// Elements live in the frame's arena (`element_arena`) until the frame is on
// screen. Parents hold them by `AnyElement`, which keeps the phases in order.
#pragma once
#include <concepts>
#include <optional>

#include "vantor/app/element_id.h"
#include "vantor/app/focus_handle.h"
#include "vantor/app/view.h"
#include "vantor/keymap/dispatch_tree.h"
#include "vantor/layout/tree.h"
#include "vantor/values/arena.h"

namespace vantor {

using LayoutId = layout::NodeId;
using layout::Available;
using layout::AvailableSpace;

class Element {
 public:
  Element(const Element&) = delete;
  Element& operator=(const Element&) = delete;

 protected:
  Element() = default;
  ~Element() = default;

  // What a kind of element does. Positions are those of the window.
  virtual LayoutId request_layout(Window& window, App& app) = 0;
  virtual void prepaint(const Bounds& bounds, Window& window, App& app) = 0;
  virtual void paint(const Bounds& bounds, Window& window, App& app) = 0;

  /// The name among its siblings.
  virtual const ElementId* element_id() const { return nullptr; }
  /// Whether it has to find its state again, though it has no name.
  virtual bool needs_path() const { return false; }
  /// Known from `request_layout` on, for an element that has a name or needs a path.
  const std::optional<ElementPath>& path() const { return path_; }

 private:
  friend class AnyElement;
  enum class Phase : uint8_t { Fresh, LayoutRequested, Measured, Prepainted, Done };

  Phase phase_ = Phase::Fresh;
  DispatchNodeId dispatch_node_ = 0;
  LayoutId layout_id_{};
  AvailableSpace space_;
  Bounds bounds_;
  std::optional<ElementPath> path_;
};

/// An element of any kind. A phase out of order stops the process, as does an
/// element that is used after its frame.
class AnyElement {
 public:
  AnyElement(Element& element) : element_(element_arena(), &element) {}
  AnyElement(const AnyView& view);
  template <class V>
  AnyElement(const Entity<V>& view) : AnyElement(AnyView(view)) {}

  /// The name among its siblings, if it has one.
  const ElementId* id() const { return element_->element_id(); }
  LayoutId request_layout(Window& window, App& app) const;
  /// Lays out the element by itself, in logical pixels. Again only for another space.
  Size layout_as_root(const AvailableSpace& space, Window& window, App& app) const;
  /// Gives the element that got the focus by this, if one did.
  std::optional<FocusHandle> prepaint(Window& window, App& app) const;
  /// The same for an element laid out by itself, which goes to `origin`.
  std::optional<FocusHandle> prepaint_at(Point origin, Window& window, App& app) const;
  std::optional<FocusHandle> prepaint_as_root(Point origin, const AvailableSpace& space,
                                              Window& window, App& app) const;
  void paint(Window& window, App& app) const;
  /// Its place, once it is laid out.
  Bounds layout_bounds(const Window& window) const;

  /// The element itself; null when it is of another kind.
  template <std::derived_from<Element> T>
  T* as() const {
    return dynamic_cast<T*>(&*element_);
  }

 private:
  ArenaRef<Element> element_;
};

/// Makes an element in the frame's arena.
template <std::derived_from<Element> T, class... Args>
T& make_element(Args&&... args) {
  return *element_arena().emplace<T>(std::forward<Args>(args)...);
}

/// Takes no room and shows nothing.
class EmptyElement final : public Element {
 protected:
  LayoutId request_layout(Window& window, App& app) override;
  void prepaint(const Bounds&, Window&, App&) override {}
  void paint(const Bounds&, Window&, App&) override {}
};

}  // namespace vantor
