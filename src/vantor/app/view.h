// A view: an entity that can be drawn. Any entity whose type has
//
//   AnyElement render(Window&, EntityContext<V>&)
//
// turns into one by itself. The window layer draws it, and keeps what it drew for
// the next frame where it may.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>

#include "vantor/app/app.h"

namespace vantor {

class AnyElement;        // elements/
struct StyleRefinement;  // elements/

struct AnyView {
  AnyEntity entity;
  AnyElement (*render)(const AnyView&, Window&, App&);
  /// With a style for its place, the view is only rendered again when it changed.
  std::shared_ptr<const StyleRefinement> cached_style = nullptr;
  std::optional<uint64_t> cache_revision = std::nullopt;
  bool refresh_children = false;

  template <class V>
  AnyView(const Entity<V>& view) : entity(view), render(&render_as<V, AnyElement>) {}

 private:
  // `Element` is `AnyElement`, which this layer doesn't know yet.
  template <class V, class Element>
  static Element render_as(const AnyView& self, Window& window, App& app) {
    return self.entity.downcast<V>()->update(
        app, [&](V& view, EntityContext<V>& cx) { return Element(view.render(window, cx)); });
  }
};

}  // namespace vantor
