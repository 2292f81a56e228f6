/*
 * Draws a view as an element and, for one with a cached style, decides in prepaint whether to run
 * its code or take over what it drew in the last frame. Layout of a cached view needs its style
 * alone, so nothing is rendered before that decision. Paint follows the decision by whether
 * `content_` is set. What was drawn, under which conditions and from which entities, is handed
 * from phase to phase and frame to frame through `window.element_states`, under the element's
 * path.
 */
#include "vantor/window/cached_view.h"

#include "vantor/window/window.h"

namespace vantor {

AnyElement::AnyElement(const AnyView& view) : AnyElement(make_element<ViewElement>(view)) {}

AnyView cached(AnyView view, std::shared_ptr<const StyleRefinement> style) {
  view.cached_style = std::move(style);
  return view;
}

LayoutId ViewElement::request_layout(Window& window, App& app) {
  Scoped view(window.view_, view_.entity.entity_id());
  if (view_.cached_style) {
    Style style;
    style.refine(*view_.cached_style);
    return window.request_layout(style);
  }
  content_ = view_.render(view_, window, app);
  return content_->request_layout(window, app);
}

void ViewElement::prepaint(const Bounds& bounds, Window& window, App& app) {
  Scoped view(window.view_, view_.entity.entity_id());
  window.next_frame_->dispatch_tree.set_view_id(view_.entity.entity_id());
  if (!view_.cached_style) {
    content_->prepaint(window, app);
    return;
  }
  window.element_states.access<CachedViewState>(*path(), [&](std::optional<CachedViewState> last) {
    CachedViewState state = std::move(last).value_or(CachedViewState{});
    if (can_reuse(state, bounds, window)) {
      PrepaintPosition start = window.prepaint_position();
      window.reuse_prepaint(state.prepainted.range);
      // No code runs here that would read these entities, so the remembered reads are handed on to
      // whatever records around this view.
      app.extend_accessed(state.entities);
      state.prepainted = {{start, window.prepaint_position()}, window.frame_number_};
    } else {
      render_alone(state, bounds, window, app);
    }
    return std::pair(true, std::move(state));
  });
}

bool ViewElement::can_reuse(const CachedViewState& last, const Bounds& bounds,
                            const Window& window) const {
  // Ranges point into the last frame, so both phases must have been recorded there: while frame 7
  // is drawn, both must say 6. A fresh record holds UINT64_MAX, which wraps to 0 and fits no later
  // frame.
  return last.prepainted.frame + 1 == window.frame_number_ &&
         last.painted.frame + 1 == window.frame_number_ && last.bounds == bounds &&
         last.content_mask == window.content_mask_ && last.rem_size == window.rem_size_ &&
         last.opacity == window.opacity_ && last.text_style == *window.text_style_ &&
         last.cache_revision == view_.cache_revision && !window.refreshing &&
         !window.has_changed(last.entities) &&
         last.prepainted.range.fits(window.rendered_prepaint_) &&
         last.painted.range.fits(window.rendered_paint_);
}

void ViewElement::render_alone(CachedViewState& state, const Bounds& bounds, Window& window,
                               App& app) {
  // While this is set, `can_reuse` refuses for the cached views inside as well.
  Scoped refreshing(window.refreshing, window.refreshing || view_.refresh_children);
  PrepaintPosition start = window.prepaint_position();
  AvailableSpace space{Available::exactly(bounds.size.width),
                       Available::exactly(bounds.size.height)};
  state.entities.clear();
  app.record_accessed(state.entities, [&] {
    content_ = view_.render(view_, window, app);
    content_->prepaint_as_root(bounds.origin, space, window, app);
  });

  state.text_style = window.current_text_style();
  state.cache_revision = view_.cache_revision;
  state.bounds = bounds;
  state.content_mask = window.content_mask();
  state.rem_size = window.rem_size();
  state.opacity = window.opacity();
  state.prepainted = {{start, window.prepaint_position()}, window.frame_number_};
  // Void until `paint` fills it in, so a view that is not painted in this frame cannot be reused
  // in the next.
  state.painted = {};
}

void ViewElement::paint(const Bounds&, Window& window, App& app) {
  Scoped view(window.view_, view_.entity.entity_id());
  if (!view_.cached_style) {
    content_->paint(window, app);
    return;
  }
  window.element_states.access<CachedViewState>(*path(), [&](std::optional<CachedViewState> last) {
    CachedViewState& state = last.value();
    PaintPosition start = window.paint_position();
    if (content_) {
      Scoped refreshing(window.refreshing, window.refreshing || view_.refresh_children);
      // Reads made while painting join those of prepaint, which is why the list is cleared in
      // `render_alone` and not here.
      app.record_accessed(state.entities, [&] { content_->paint(window, app); });
    } else {
      window.reuse_paint(state.painted.range);
    }
    state.painted = {{start, window.paint_position()}, window.frame_number_};
    return std::pair(true, std::move(state));
  });
}

}  // namespace vantor
