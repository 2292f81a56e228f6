// One frame of a window, from the root view to what the platform is told.
#include <algorithm>
#include <numeric>
#include <ranges>
#include <set>
#include <tuple>

#include "base/fatal.h"
#include "base/log.h"
#include "vantor/platform/log_error.h"
#include "vantor/window/window.h"

namespace vantor {
namespace {

AvailableSpace exactly(Size size) {
  return {Available::exactly(size.width), Available::exactly(size.height)};
}
constexpr AvailableSpace as_small_as_possible{Available::min_content(), Available::min_content()};

}  // namespace

// Run on the older frame right after the swap, so that the next draw starts with empty lists.
// `window_active` needs no reset, as each draw sets it before swapping.
void Frame::clear() {
  front = {};
  scene.clear();
  dispatch_tree.clear();
  arena.clear();
  hitboxes.clear();
  tooltips.clear();
  deferred_draws.clear();
  listeners.clear();
  text_targets.clear();
  cursors.clear();
  caption_regions.clear();
  tab_stops.clear();
  focus.reset();
}

// Fills `next_frame_` in two phases, swaps it with `rendered_frame_` and then tells the platform
// and the listeners. The steps after the swap read the new frame as `rendered_frame_`.
void Window::draw(App& app) {
  if (!root_view_) base::fatal("a window without a root view was drawn");
  // Has to come before any view is prepainted, since `can_reuse` asks `has_changed`, which looks
  // through the list made here.
  find_dirty_views();
  app.begin_frame();
  invalidator->dirty = invalidator->urgent = false;
  check_atlas();
  // Taken back for the length of the draw; `offer_text_target` returns it if the new frame has a
  // text target.
  std::unique_ptr<TextInputHandler> text_input = platform_window->take_input_handler();

  invalidator->draw_phase = DrawPhase::Prepaint;
  content_mask_ = {{0, 0}, viewport_size_};
  shown_tooltip_.reset();
  // Hitboxes made in this frame get ids from here on; a lower id marks one that was taken over.
  HitboxId first_new{next_hitbox_};
  AnyElement root(*root_view_);
  root.prepaint_as_root({0, 0}, exactly(viewport_size_), *this, app);
  // The root comes first because its prepaint collects the deferred elements, and the overlay
  // comes last because it lies over both.
  prepaint_deferred(app);
  std::optional<AnyElement> overlay = prepaint_overlay(app);
  rendered_prepaint_ = prepaint_position();
  // Needs the hitboxes of all three layers, so it waits for the end of prepaint.
  find_hovered(*next_frame_);
  bool hover_is_outdated = is_reused_hover_outdated(first_new);

  invalidator->draw_phase = DrawPhase::Paint;
  root.paint(*this, app);
  paint_deferred(app);
  if (prompt_) {
    // The prompt is painted next, so its own entries start at these indices: with 3 text targets
    // so far, the prompt's first is number 3.
    next_frame_->front.text_target = next_frame_->text_targets.size();
    next_frame_->front.tab_stop = next_frame_->tab_stops.size();
  }
  if (overlay) overlay->paint(*this, app);
  rendered_paint_ = paint_position();
  next_frame_->window_active = active_;
  next_frame_->scene.finish();
  text_system.finish_frame();
  element_states.finish_frame();
  layout_.clear();

  invalidator->draw_phase = DrawPhase::Finishing;
  // Read before the swap, after which `rendered_frame_` is the new frame.
  bool was_active = rendered_frame_->window_active;
  std::swap(rendered_frame_, next_frame_);
  next_frame_->clear();
  ++frame_number_;
  fill_caption_state();
  offer_text_target(std::move(text_input), app);
  forget_unused_glyphs();
  forget_dead_images();
  app.end_frame(id, *this);
  // Kept up to here because cached views consult it throughout prepaint.
  refreshing = false;
  schedule->needs_present = true;

  // What the listeners change now belongs to the next frame.
  invalidator->draw_phase = DrawPhase::None;
  if (hover_is_outdated) refresh();
  keep_focus_in_prompt(app);
  update_cursor(app);
  tell_focus(was_active, app);
}

void Window::present() {
  base::Result<> shown = platform_window->draw(rendered_frame_->scene);
  // A frame that failed stays due, for the next time that the system asks.
  schedule->needs_present = !shown;
  log_error_with_module(std::move(shown));
}

// Collects the changed entities together with the views around them in the last frame, since a
// view that encloses a changed one must not be reused either.
void Window::find_dirty_views() {
  dirty_views_.clear();
  auto add = [&](EntityId view) {
    bool is_new = std::ranges::find(dirty_views_, view) == dirty_views_.end();
    if (is_new) dirty_views_.push_back(view);
    return is_new;
  };
  const KeyDispatchTree& tree = rendered_frame_->dispatch_tree;
  for (EntityId entity : invalidator->dirty_entities) {
    if (!add(entity)) continue;
    // Climbs towards the root and stops at a view that is already listed, because an earlier climb
    // went on from there. If A holds B and C and both changed, B adds B and A; C adds itself,
    // meets A and stops. The entity's own node is passed over, or the climb would end where it
    // starts.
    for (auto node = tree.node_for_view(entity); node; node = tree.parent(*node)) {
      std::optional<EntityId> view = tree.view_of(*node);
      if (view && *view != entity && !add(*view)) break;
    }
  }
  invalidator->dirty_entities.clear();
  // What a deferred element read is the business of the view that deferred it.
  for (const DeferredDraw& draw : rendered_frame_->deferred_draws) {
    // Relies on the loop above having filled `dirty_views_`.
    if (has_changed(draw.entities)) add(draw.view);
  }
}

// The binary search needs `entities` sorted; `dirty_views_` is in no order and is walked through.
// It also holds changed entities that are not views, so a view is drawn again for any changed
// entity that it read.
bool Window::has_changed(const std::vector<EntityId>& entities) const {
  return std::ranges::any_of(
      dirty_views_, [&](EntityId view) { return std::ranges::binary_search(entities, view); });
}

// Runs before prepaint, so that no cached view takes over sprites whose tiles are gone.
void Window::check_atlas() {
  if (atlas_generation_ == atlas_->generation()) return;
  atlas_generation_ = atlas_->generation();
  glyphs_.clear();
  masks_.clear();
  images_.clear();
  ++mask_epoch_;
  refreshing = true;  // the tiles of the last frame are void
}

void Window::find_hovered(const Frame& frame) {
  // Keeps the previous result for `is_reused_hover_outdated`, which compares the two.
  std::swap(last_hit_test_, mouse_hit_test_);
  if (hovered_) {
    hit_test(frame.hitboxes, pointer_place(), mouse_hit_test_);
  } else {
    mouse_hit_test_ = {};
  }
}

/// Whether something came between the pointer and a view that was taken over from the last
/// frame, or went: its elements look as if nothing had.
bool Window::is_reused_hover_outdated(HitboxId first_new) const {
  if (mouse_hit_test_ == last_hit_test_) return false;
  // With `first_new` 40, hitbox 12 counts if it was hovered before and is not now, or the reverse.
  // Hitbox 41 does not count: its element is painted after the new hit test.
  return std::ranges::any_of(next_frame_->hitboxes, [&](const Hitbox& hitbox) {
    return hitbox.id < first_new &&
           last_hit_test_.is_hovered(hitbox.id) != mouse_hit_test_.is_hovered(hitbox.id);
  });
}

// ---- Deferred elements ----

std::vector<size_t> Window::deferred_order() const {
  // Sorts indices rather than the draws, which stay where they are. Higher priorities come later
  // and so are painted over lower ones; equal ones keep the order in which they were deferred.
  // Priorities 1, 0, 1 give the order 1, 0, 2.
  std::vector<size_t> order(next_frame_->deferred_draws.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, {},
                           [&](size_t i) { return next_frame_->deferred_draws[i].priority; });
  return order;
}

void Window::prepaint_deferred(App& app) {
  size_t count = next_frame_->deferred_draws.size();
  for (size_t i : deferred_order()) {
    DeferredDraw& draw = next_frame_->deferred_draws[i];
    // The element is drawn outside of its parent's call, so the ids, the view and the dispatch
    // node around it are put back as they were when it was deferred.
    Scoped path(path_, OpenPath{draw.path});
    Scoped view(view_, draw.view);
    next_frame_->dispatch_tree.move_to_node(draw.parent_node);
    PrepaintPosition start = prepaint_position();
    if (draw.element) {
      Scoped style(text_style_, draw.text_style);
      app.record_accessed(draw.entities, [&] {
        draw.element->prepaint_at(draw.origin, *this, app);
        if (next_frame_->deferred_draws.size() != count)  // `draw` may have moved
          base::fatal("cannot call defer_draw during deferred drawing");
      });
    } else {
      // Without an element the draw was taken over along with a reused view, and its range still
      // points into the last frame.
      reuse_prepaint(draw.prepaint_range);
      app.extend_accessed(draw.entities);
    }
    // Replaces the old range only after it was used above; the next frame can then reuse this one.
    draw.prepaint_range = {start, prepaint_position()};
  }
}

void Window::paint_deferred(App& app) {
  for (size_t i : deferred_order()) {
    DeferredDraw& draw = next_frame_->deferred_draws[i];
    Scoped path(path_, OpenPath{draw.path});
    Scoped view(view_, draw.view);
    next_frame_->dispatch_tree.move_to_node(draw.parent_node);
    PaintPosition start = paint_position();
    if (draw.element) {
      Scoped style(text_style_, draw.text_style);
      app.record_accessed(draw.entities, [&] { draw.element->paint(*this, app); });
    } else {
      reuse_paint(draw.paint_range);
    }
    draw.paint_range = {start, paint_position()};
  }
}

// ---- What lies in front of everything: a prompt, a drag or a tooltip ----

std::optional<AnyElement> Window::prepaint_overlay(App& app) {
  // Outside of the root view's nodes: keys don't pass through it.
  next_frame_->dispatch_tree.leave_all_nodes();
  // The first that applies is shown alone: a prompt before a drag, a drag before a tooltip.
  if (prompt_) {
    // Taken before the prompt adds its nodes, so this is the number that its first node will get.
    next_frame_->front.node = static_cast<DispatchNodeId>(next_frame_->dispatch_tree.size());
    // Entered ahead of the prompt's own hitboxes, so that it lies behind them and over the rest of
    // the window.
    insert_hitbox({{0, 0}, viewport_size_}, HitboxBehavior::BlockMouse);
    AnyElement prompt(prompt_->view);
    prompt.prepaint_as_root({0, 0}, exactly(viewport_size_), *this, app);
    return prompt;
  }
  // The copied pointer keeps the drag alive while its view is rendered, even if `active_drag` is
  // reset meanwhile.
  if (std::shared_ptr<ActiveDrag> drag = app.active_drag) {
    AnyElement preview(drag->view);
    // With the pointer at (300, 200) and an offset of (20, 10), the preview's corner goes to (280,
    // 190).
    preview.prepaint_as_root(mouse_position_ - drag->cursor_offset, as_small_as_possible, *this,
                             app);
    return preview;
  }
  return prepaint_tooltip(app);
}

// Tries the latest request first and shows the first that is visible. Each has to be laid out
// before it is asked, because the answer may depend on its bounds.
std::optional<AnyElement> Window::prepaint_tooltip(App& app) {
  // Copies: what a tooltip shows may have tooltips too.
  for (const TooltipRequest& request : std::vector(next_frame_->tooltips) | std::views::reverse) {
    AnyElement tooltip(request.view);
    Size size = tooltip.layout_as_root(as_small_as_possible, *this, app);
    // Below and to the right of the pointer, or on the other side where that has no room.
    auto place = [](float pointer, float length, float room) {
      // With a pointer at 900, a length of 200 and room for 1000, 1101 is too far, so the tooltip
      // starts at 699. Where neither side has room it starts at 0 and may cover the pointer.
      if (pointer + 1 + length <= room) return pointer + 1;
      return std::max(0.0f, pointer - length - 1);
    };
    Point mouse = request.mouse_position;
    Bounds bounds{{place(mouse.x, size.width, viewport_size_.width),
                   place(mouse.y, size.height, viewport_size_.height)},
                  size};
    if (!request.is_visible(bounds, *this, app)) continue;
    shown_tooltip_ = {request.id, bounds};
    tooltip.prepaint_at(bounds.origin, *this, app);
    return tooltip;
  }
  return std::nullopt;
}

// ---- After painting ----

void Window::fill_caption_state() {
  if (!caption_state) return;
  CaptionRegions& regions = caption_state->regions;
  regions.buttons.clear();
  regions.drag_area.reset();
  for (const CaptionRegion& region : rendered_frame_->caption_regions) {
    if (region.hit == CaptionHit::DragArea) {
      // Of several drag areas the one painted last stays.
      regions.drag_area = region.bounds;
    } else {
      regions.buttons.push_back({region.hit, region.bounds});
    }
  }
}

// Without a text target the old handler is destroyed here and the platform gets none.
void Window::offer_text_target(std::unique_ptr<TextInputHandler> handler, App& app) {
  const TextTarget* field = rendered_frame_->text_target();
  if (!field) return;
  // The handler is always one that was made here.
  if (!handler) handler = std::make_unique<FocusedTextTarget>(app.to_async_context(), id);
  static_cast<FocusedTextTarget&>(*handler).field = *field;
  platform_window->set_input_handler(std::move(handler));
}

// Sweeps only above a limit, and drops what the scene now on screen does not use. It must run
// after the swap, since it reads `rendered_frame_`.
void Window::forget_unused_glyphs() {
  if (glyphs_.size() + masks_.size() <= most_glyphs_) return;
  auto name = [](const AtlasTile& tile) {
    return std::tuple(tile.texture_id.kind, tile.texture_id.index, tile.tile_id);
  };
  std::set<std::tuple<AtlasTextureKind, uint32_t, uint32_t>> used;
  auto use = [&](const auto& sprites) {
    for (const auto& sprite : sprites) used.insert(name(sprite.tile));
  };
  SceneBatches batches = rendered_frame_->scene.batches();
  while (std::optional<SceneBatch> batch = batches.next()) {
    if (auto* glyphs = std::get_if<std::span<const MonochromeSprite>>(&*batch)) use(*glyphs);
    if (auto* emoji = std::get_if<std::span<const PolychromeSprite>>(&*batch)) use(*emoji);
  }
  std::erase_if(glyphs_, [&](const auto& entry) {
    const auto& [params, glyph] = entry;
    if (glyph.tile && used.contains(name(*glyph.tile))) return false;
    // A glyph may have no tile; its entry goes too, but the atlas holds nothing to remove.
    if (glyph.tile) atlas_->remove(params);
    return true;
  });
  size_t forgotten = std::erase_if(masks_, [&](const auto& entry) {
    const auto& [key, tile] = entry;
    if (used.contains(name(tile))) return false;
    atlas_->remove(key);
    return true;
  });
  if (forgotten > 0) ++mask_epoch_;
  // Twice what is left, so that a scene with many glyphs doesn't cause a sweep in each frame: 1000
  // kept entries allow 2000, while 100 allow 512.
  most_glyphs_ = std::max<size_t>(512, 2 * (glyphs_.size() + masks_.size()));
}

void Window::tell_focus(bool was_active, App& app) {
  last_focus_path_.swap(focus_path_);
  rendered_frame_->dispatch_tree.focus_path(rendered_frame_->focus.value_or(FocusId{}),
                                            focus_path_);
  bool active = rendered_frame_->window_active;
  if (focus_path_ == last_focus_path_ && active == was_active) return;
  // Tells of focus that went away altogether, whether or not the window is active, and before the
  // general notice.
  if (!last_focus_path_.empty() && focus_path_.empty()) focus_lost_.notify(*this, app);
  auto seen = [](const std::vector<FocusId>& path, bool active) {
    // An inactive window counts as having no focus. If the path stays the same while the window
    // becomes inactive, listeners see it change from that path to an empty one.
    return active ? std::span(path) : std::span<const FocusId>();
  };
  focus_changes_.notify({seen(last_focus_path_, was_active), seen(focus_path_, active)}, *this,
                        app);
}

void Window::update_cursor(App& app) {
  if (!hovered_) return;
  auto applies = [&](const CursorRequest& request) {
    // A request without a hitbox applies wherever the pointer is in the window. Searching from the
    // back lets the latest request win.
    return !request.hitbox || is_hovered(*request.hitbox);
  };
  auto latest = std::ranges::find_if(rendered_frame_->cursors | std::views::reverse, applies);
  bool found = latest != rendered_frame_->cursors.rend();
  app.platform->set_cursor_style(found ? latest->style : CursorStyle::Arrow);
}

}  // namespace vantor
