// A view as an element of its parent. A plain one is rendered with every frame. One
// with a cached style takes the room that the style says; as long as nothing that it
// depends on changes, what it drew is taken over from frame to frame and none of its
// code runs.
//
//   div().child(cached(sidebar, style().w(200).h(part(1))))
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "vantor/window/element.h"
#include "vantor/window/frame.h"
#include "vantor/window/style.h"

namespace vantor {

/// The view, to be drawn again only when it changed, in a place of this style. Views that
/// share a style save its copies.
AnyView cached(AnyView view, std::shared_ptr<const StyleRefinement> style);
inline AnyView cached(AnyView view, const StyleRefinement& style) {
  return cached(std::move(view), std::make_shared<const StyleRefinement>(style));
}

/// What the window remembers of a cached view.
struct CachedViewState {
  /// What the view drew in one phase, and in which frame it still did.
  template <class Range>
  struct Drawn {
    Range range;
    uint64_t frame = UINT64_MAX;
  };

  // It is drawn again when one of these changes.
  TextStyle text_style;
  std::optional<uint64_t> cache_revision;
  Bounds bounds;
  Bounds content_mask;
  float rem_size = 0;
  float opacity = 0;
  /// All entities that were read for the view, sorted.
  std::vector<EntityId> entities;

  Drawn<PrepaintRange> prepainted;
  Drawn<PaintRange> painted;

  Drawn<PrepaintRange>& drawn(const PrepaintRange&) { return prepainted; }
  Drawn<PaintRange>& drawn(const PaintRange&) { return painted; }
};

/// The element that draws a view.
class ViewElement final : public Element {
 public:
  explicit ViewElement(const AnyView& view) : view_(view), id_(view.entity.entity_id()) {}

 protected:
  const ElementId* element_id() const override { return &id_; }
  LayoutId request_layout(Window& window, App& app) override;
  void prepaint(const Bounds& bounds, Window& window, App& app) override;
  void paint(const Bounds& bounds, Window& window, App& app) override;

 private:
  bool can_reuse(const CachedViewState& last, const Bounds& bounds, const Window& window) const;
  void render_alone(CachedViewState& state, const Bounds& bounds, Window& window, App& app);

  AnyView view_;
  ElementId id_;
  /// What the view rendered; none while the last frame's part is used.
  std::optional<AnyElement> content_;
};

}  // namespace vantor
