// One window: what it shows, and whom its input reaches.
//
// Whenever the system asks for a frame and something has changed, `draw` renders
// the root view into a tree of elements and takes it through its phases
// (element.h). What the elements enter makes the next frame (frame.h), which then
// takes the place of the one on screen. Input goes to the frame on screen.
//
//   open_window.h   opens one              text_target.h   typing into a view
//   style.h         how a box looks        cached_view.h  views drawn once
//
// Main thread only. Nobody keeps a reference to a window: `App::update_window`
// lends it, and listeners and views are handed it.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "vantor/app/app.h"
#include "vantor/app/element_state.h"
#include "vantor/text/window_text_system.h"
#include "vantor/values/path.h"
#include "vantor/window/active_drag.h"
#include "vantor/window/arena_list.h"
#include "vantor/window/frame.h"
#include "vantor/window/frame_schedule.h"
#include "vantor/window/render_image.h"
#include "vantor/window/scoped.h"
#include "vantor/window/style.h"

namespace vantor {

/// The content of a leaf of the layout: text, or a list. It lives as long as its element.
class MeasuredContent {
 public:
  /// In logical pixels, like the request.
  virtual Size measure(const layout::MeasureRequest& request, Window& window, App& app) = 0;

 protected:
  ~MeasuredContent() = default;
};

/// What tasks hold of a window.
class AsyncWindowContext : public AsyncContext {
 public:
  AsyncWindowContext(AsyncContext app, WindowId window)
      : AsyncContext(std::move(app)), window_(window) {}

  /// Calls `f(window, app)`, as `AsyncContext::update_window` does.
  template <class F>
  auto update(F&& f) const {
    return update_window(window_, std::forward<F>(f));
  }

 private:
  WindowId window_;
};

/// The ids of the focusable elements from the root to the focused one. Empty where the
/// window isn't the active one.
struct FocusChange {
  std::span<const FocusId> previous;
  std::span<const FocusId> current;
};

/// How the lines of a paragraph stand below each other.
struct LinePlace {
  float line_height = 0;
  TextAlign align = TextAlign::Left;
  /// The room that they are aligned in, where it isn't the one that they were wrapped for.
  std::optional<float> align_width;
};

struct ImageOptions {
  Corners corner_radii;
  size_t frame_index = 0;
  bool grayscale = false;
  /// Enlarged pixels stay sharp.
  bool keep_texels = false;
};

/// Where in the tree of ids the elements stand that are being drawn.
struct OpenPath {
  ElementPath path;
  /// Elements without a name that were given a path of their own.
  uint64_t unnamed = 0;
};

class Window final : public WindowBase {
 public:
  Window(WindowId id, std::unique_ptr<PlatformWindow> platform_window, App& app);
  ~Window() override;

  const WindowId id;
  const std::shared_ptr<FrameSchedule> schedule = std::make_shared<FrameSchedule>();
  /// Its lines are remembered from frame to frame.
  WindowTextSystem text_system;
  /// For a window that draws its own title bar.
  std::shared_ptr<CaptionState> caption_state;
  /// Answers whether the user may close the window now.
  std::function<bool(Window&, App&)> on_should_close;

  void set_root(const AnyView& view);

  // ---- The window as it is. Positions and sizes are logical pixels. ----

  Size viewport_size() const { return viewport_size_; }
  /// Device pixels in a logical one.
  float scale_factor() const { return scale_factor_; }
  std::optional<uint32_t> display_id() const { return display_id_; }
  WindowAppearance appearance() const { return appearance_; }
  bool is_active() const { return active_; }
  /// The pointer is over the window.
  bool is_hovered() const { return hovered_; }
  bool is_maximized() const { return platform_window->is_maximized(); }
  bool is_fullscreen() const { return platform_window->is_fullscreen(); }
  GlassStatus glass_status() const { return platform_window->glass_status(); }
  std::optional<GpuDriverInfo> gpu_description() const {
    return platform_window->gpu_driver_info();
  }
  NativeWindowHandle window_handle() const { return platform_window->native_handle(); }
  Point mouse_position() const { return mouse_position_; }
  const Modifiers& modifiers() const { return modifiers_; }
  bool caps_lock() const { return caps_lock_; }

  void set_title(std::string_view title) { platform_window->set_title(title); }
  void activate() { platform_window->activate(); }
  void iconify() { platform_window->minimize(); }
  void toggle_fullscreen() { platform_window->toggle_fullscreen(); }
  void begin_window_move() { platform_window->begin_window_move(); }
  void begin_window_resize(ResizeEdge edge) { platform_window->begin_window_resize(edge); }
  /// None follows the system.
  void set_appearance_preference(std::optional<WindowAppearance> preference);

  // What the system tells.
  void bounds_changed(App& app);
  void appearance_changed(App& app);
  void active_changed(bool active, App& app);
  void hover_changed(bool hovered, App& app);

  /// Answers whether it wants to stay.
  using Observer = std::move_only_function<bool(Window&, App&)>;
  Subscription observe_activation(Observer f);
  /// Hears when the window's place, size, scale or display has changed.
  Subscription observe_bounds(Observer f);
  Subscription observe_appearance(Observer f);
  /// Hears when `pending_keystrokes` may have changed.
  Subscription observe_pending_input(Observer f);
  Subscription observe_focus(std::move_only_function<bool(const FocusChange&, Window&, App&)> f);
  /// Hears when no element has the focus any more.
  Subscription observe_focus_lost(Observer f);

  // ---- Frames ----

  /// Builds a frame. The caller shows it, and then clears the element arena.
  void draw(App& app);
  void present();
  AsyncWindowContext to_async_context(App& app) const { return {app.to_async_context(), id}; }
  /// Calls `f(window, app)` when the system next asks for a frame.
  void on_next_frame(FrameSchedule::Callback f);
  /// Draws the view that is being rendered again in the next frame.
  void request_animation_frame();

  // ---- Focus ----

  /// Drops the keystrokes of an unfinished binding when the focus moves.
  void focus(const FocusHandle& handle);
  // In the order of the Tab key.
  void focus_next() { move_focus(true); }
  void focus_previous() { move_focus(false); }
  std::optional<FocusHandle> focused(const App& app) const;
  bool is_focused(const FocusHandle& handle) const { return focus_id == handle.id(); }
  /// The focused element is this one, or lies in it.
  bool contains_focused(const FocusHandle& handle, const App& app) const;
  /// This element is the focused one, or lies in it.
  bool is_within_focused(const FocusHandle& handle, const App& app) const;

  // ---- Input ----

  DispatchOutcome dispatch_input(const InputEvent& event, App& app);
  /// Keeps the elements around from what they would do by themselves, like taking the focus.
  void prevent_default() { default_prevented_ = true; }
  bool default_prevented() const { return default_prevented_; }
  /// Hands out the command soon, along the path to the element that has the focus now.
  void dispatch_action(const UiAction& action, App& app) override;
  /// Whether an element on that path listens for the command.
  bool is_action_available(const UiAction& action, App& app) override;
  std::span<const Keystroke> pending_keystrokes() const;
  void clear_pending_keystrokes() override { pending_.reset(); }
  /// The part of the window's own title bar under the pointer.
  CaptionHit caption_hit() const;

  // ---- Questions in front of the window ----

  /// Shows `view` above all else and keeps input from what lies behind, until
  /// `close_prompt`. It takes the place of another one. `keys` gets the focus, which then
  /// returns to where it was before the first one.
  void show_prompt(const AnyView& view, const FocusHandle& keys, App& app);
  void close_prompt(const AnyEntity& view);
  bool has_prompt() const { return prompt_.has_value(); }

  // ---- For elements. The rest is only called while a frame is drawn. ----

  // What holds within a scope: Scoped clip = window.clip_to(bounds);

  /// What can show here.
  const Bounds& content_mask() const { return content_mask_; }
  Scoped<Bounds> clip_to(const Bounds& bounds);
  /// Elements laid out from now on are moved by this, on top of what holds already.
  Scoped<Point> offset_by(Point offset);
  Point element_offset() const { return element_offset_; }
  const TextStyle& current_text_style() const { return *text_style_; }
  Scoped<const TextStyle*> refine_text_style(const std::optional<TextStyleRefinement>& refinement);
  float rem_size() const { return rem_size_; }
  Scoped<float> use_rem_size(float size) { return Scoped(rem_size_, size); }
  float opacity() const { return opacity_; }
  Scoped<float> fade_to(float opacity) { return Scoped(opacity_, opacity_ * opacity); }
  /// The view that is being drawn.
  EntityId current_view() const;

  // Layout.
  LayoutId request_layout(const Style& style, const ArenaList<AnyElement>& children, App& app);
  LayoutId request_layout(const Style& style) { return add_layout_node(style, {}); }
  LayoutId request_measured_layout(const Style& style, MeasuredContent& content);
  void compute_layout(LayoutId node, const AvailableSpace& space, App& app);
  Bounds layout_bounds(LayoutId node) const;

  /// Elements made within the scope are told apart from those of the same name outside.
  Scoped<OpenPath> enter(const ElementId& id) { return {path_, {path_.path / id}}; }
  /// For one of many rows: those without a name are told apart by their number.
  Scoped<OpenPath> enter_row(const AnyElement& row, size_t number) {
    return {path_, row.id() ? path_ : OpenPath{path_.path / number}};
  }
  /// What an element remembers from frame to frame under its id. `f(std::optional<S>)`
  /// gets what it gave last, and gives a pair of the result and the state to keep.
  template <class S, class F>
  auto with_element_state(const ElementId& id, F&& f) {
    return element_states.access<S>(path_.path / id, std::forward<F>(f));
  }
  ElementStates element_states;

  // Prepaint.
  Hitbox insert_hitbox(const Bounds& bounds, HitboxBehavior behavior = HitboxBehavior::Normal);
  /// The current element takes the keys when `handle` has the focus.
  void track_focus(const FocusHandle& handle);
  /// Draws the element after all others, in front of them.
  void defer_draw(const AnyElement& element, Point origin, uint64_t priority = 0);
  /// Shows the view beside the pointer, unless `is_visible` says no. Gives the tooltip's id.
  uint64_t set_tooltip(const AnyView& view, Point mouse_position,
                       std::function<bool(const Bounds&, Window&, App&)> is_visible);
  bool is_tooltip_hovered(uint64_t tooltip) const;
  /// Asks the lists around to scroll until `bounds` show.
  void request_autoscroll(const Bounds& bounds) { autoscroll_ = bounds; }
  std::optional<Bounds> take_autoscroll() { return std::exchange(autoscroll_, std::nullopt); }
  /// Calls `f()`. Where it answers false, whatever it entered into the frame is taken back.
  template <class F>
  bool transact(F&& f) {
    PrepaintPosition start = prepaint_position();
    bool succeeded = f();
    if (!succeeded) roll_back(start);
    return succeeded;
  }

  // Paint: who listens. Listeners are called from the outside in first (capture), and
  // then from the inside out (bubble), until one stops it.

  /// f(const E&, DispatchPhase, Window&, App&), for a kind of pointer event.
  template <class E, class F>
  void on_mouse_event(F f) {
    on_element_event<E>(HitboxId::None, [f = std::move(f)](const E& event, DispatchPhase phase,
                                                           HitboxId, Window& window, App& app) {
      f(event, phase, window, app);
    });
  }
  /// f(const E&, DispatchPhase, Window&, App&), for KeyPress or KeyRelease while the focus is
  /// in the current element.
  template <class E, class F>
  void on_key_event(F f) {
    next_frame_->dispatch_tree.add_key_listener(KeyListener(
        next_frame_->arena,
        [f = std::move(f)](const InputEvent& event, DispatchPhase phase, Window& window, App& app) {
          if (auto* key = std::get_if<E>(&event)) f(*key, phase, window, app);
        }));
  }
  /// f(const A&, DispatchPhase, Window&, App&), for a command.
  template <ActionType A, class F>
  void on_action(F f) {
    next_frame_->dispatch_tree.add_action_listener(
        type_id<A>, ActionListener(next_frame_->arena,
                                   [f = std::move(f)](const UiAction& action, DispatchPhase phase,
                                                      Window& window, App& app) {
                                     f(action.as<A>(), phase, window, app);
                                   }));
  }
  /// The field takes what is typed while `handle` has the focus.
  void handle_input(const FocusHandle& handle, TextTarget field);
  void set_cursor_style(CursorStyle style, std::optional<HitboxId> hitbox = {});
  void set_caption_region(CaptionHit hit, const Hitbox& hitbox);

  bool is_hovered(HitboxId hitbox) const { return mouse_hit_test_.is_hovered(hitbox); }
  /// Hovered, or only beneath something that blocks hovering.
  bool is_hit(HitboxId hitbox) const { return mouse_hit_test_.is_hit(hitbox); }
  /// The pointer is within the box on screen, whatever lies in front of it there.
  bool is_pointer_within(HitboxId hitbox) const;

  // Paint: what is seen. All of it is clipped to the content mask and fades with the opacity.
  // Errors are those of the text system and of the atlas.

  Scene& scene() { return next_frame_->scene; }
  /// An element's box. `f()` paints what lies between its background and its border.
  template <class F>
  void paint_box(const Style& style, const Bounds& bounds, F&& f) {
    if (style.display == Display::None || style.visibility == Visibility::Hidden) return;
    Scoped fade = fade_to(style.opacity.value_or(1));
    style.paint_behind(bounds, *this);
    f();
    style.paint_border(bounds, *this);
  }
  void insert_quad(const PaintQuad& quad);
  void paint_shadows(const Bounds& bounds, const Corners& corner_radii, const BoxShadows& shadows);
  void paint_path(Path path, const Background& color);
  void paint_underline(Point origin, float width, const UnderlineStyle& style);
  void paint_strikethrough(Point origin, float width, const StrikethroughStyle& style);
  /// A shaped line, from its top left corner: glyphs, underlines and strikethroughs. What lies
  /// behind them is painted before.
  base::Result<> paint_line(const ShapedLine& line, Point origin, float line_height);
  base::Result<> paint_line(const WrappedLine& line, Point origin, const LinePlace& place);
  void paint_line_background(const ShapedLine& line, Point origin, float line_height);
  void paint_line_background(const WrappedLine& line, Point origin, const LinePlace& place);
  /// `origin` lies on the base line.
  base::Result<> paint_glyph(Point origin, FontId font, GlyphId glyph, float font_size,
                             const Hsla& color);
  /// What that paints, for those who stamp a glyph in many places; none for a blank one. Its tile
  /// is good until the frame is drawn.
  base::Result<std::optional<MonochromeSprite>> glyph_sprite(Point origin, FontId font,
                                                             GlyphId glyph, float font_size,
                                                             const Hsla& color);
  base::Result<> paint_emoji(Point origin, FontId font, GlyphId glyph, float font_size);
  base::Result<> paint_image(const Bounds& bounds, const RenderImage& image,
                             const ImageOptions& options = {});
  /// Frees the picture's place on the GPU now, not only when nobody holds it any more.
  void drop_image(const RenderImage& image);
  /// A drawing of the program's asset source in one colour, as large as fits.
  base::Result<> paint_svg(const Bounds& bounds, const SharedText& path, const Hsla& color,
                           App& app);
  /// The place of a mask in the atlas; `build` draws one that is new. The window forgets masks
  /// that it no longer shows: between frames, and then `mask_epoch` changes.
  base::Result<std::optional<AtlasTile>> find_mask(const AtlasKey& key,
                                                   const SpriteAtlas::Build& build);
  uint64_t mask_epoch() const { return mask_epoch_; }
  /// Such a mask in a colour. Its corner lies on the device pixel at `origin`.
  base::Result<> paint_mask(Point origin, const AtlasKey& key, const Hsla& color,
                            const SpriteAtlas::Build& build);

  // ---- For the elements layer ----

  /// The frame that is being built.
  Frame& next_frame() { return *next_frame_; }
  /// Adds f(const E&, DispatchPhase, HitboxId, Window&, App&) for the element with the hitbox.
  template <class E, class F>
  void on_element_event(HitboxId hitbox, F f) {
    next_frame_->listeners.push_back(
        {type_id<E>, hitbox,
         Listener::Function(next_frame_->arena,
                            [f = std::move(f)](const void* event, DispatchPhase phase,
                                               HitboxId target, Window& window, App& app) {
                              f(*static_cast<const E*>(event), phase, target, window, app);
                            })});
  }
  /// Tells the listeners of one element what became of the events.
  template <class E>
  void tell_element(HitboxId hitbox, const E& event, App& app) {
    tell_element(hitbox, type_id<E>, &event, app);
  }
  /// Elements of a named group react to each other; a name holds inside of its element.
  std::optional<HitboxId> group_hitbox(const SharedText& group) const;
  bool is_group_hovered(const SharedText& group) const {
    std::optional<HitboxId> hitbox = group_hitbox(group);
    return hitbox && is_hovered(*hitbox);
  }
  void open_group(SharedText group, HitboxId hitbox);
  void close_group() { groups_.pop_back(); }

 private:
  friend class AnyElement;
  friend class ViewElement;

  struct Prompt {
    AnyView view;
    FocusHandle keys;
    std::optional<FocusHandle> previous_focus;
  };
  struct PendingKeystrokes {
    std::vector<Keystroke> keystrokes;
    std::optional<FocusId> focus;
    TaskHandle<void> timeout;
  };
  struct Glyph {
    DevicePoint origin;
    /// None for a blank one.
    std::optional<AtlasTile> tile;
  };

  Window& as_window() override { return *this; }

  void move_focus(bool forward);
  bool focus_contains(FocusId outer, FocusId inner) const;
  bool lies_behind_prompt(FocusId focus) const;
  /// Takes the focus back from an element behind the prompt that got it before it was drawn.
  void keep_focus_in_prompt(App& app);

  // draw.cc
  void find_dirty_views();
  /// Whether one of the entities has changed since the last frame, or a view inside of one.
  bool has_changed(const std::vector<EntityId>& entities) const;
  void check_atlas();
  void find_hovered(const Frame& frame);
  bool is_reused_hover_outdated(HitboxId first_new) const;
  void prepaint_deferred(App& app);
  void paint_deferred(App& app);
  std::optional<AnyElement> prepaint_overlay(App& app);
  std::optional<AnyElement> prepaint_tooltip(App& app);
  std::vector<size_t> deferred_order() const;
  void fill_caption_state();
  void offer_text_target(std::unique_ptr<TextInputHandler> handler, App& app);
  void forget_unused_glyphs();
  void forget_dead_images();
  base::Result<> replace_last_image(const ImageKey& key, const RenderImage& image);
  void tell_focus(bool was_active, App& app);
  void update_cursor(App& app);

  // reuse.cc
  PrepaintPosition prepaint_position() const;
  PaintPosition paint_position() const;
  template <class Range>
  void reuse_states(const Range& range, const typename Range::Position& base);
  void reuse_prepaint(const PrepaintRange& range);
  void reuse_paint(const PaintRange& range);
  void roll_back(const PrepaintPosition& position);

  // layout.cc
  LayoutId add_layout_node(const Style& style, std::span<const LayoutId> children);

  // pointer_input.cc
  Point pointer_place() const;
  void dispatch_pointer_event(const InputEvent& event, App& app);
  void tell_element(HitboxId hitbox, TypeId type, const void* event, App& app);

  // key_input.cc
  using NodePath = std::vector<DispatchNodeId>;
  void dispatch_key_event(const InputEvent& event, App& app);
  void draw_for_keys(App& app);
  std::optional<Keystroke> keystroke_of(const InputEvent& event);
  DispatchNodeId key_target(std::optional<FocusId> focus) const;
  void dispatch_action_on_node(DispatchNodeId node, const UiAction& action, App& app);
  void dispatch_key_listeners(const InputEvent& event, const NodePath& path, App& app);
  void dispatch_key_event_on_path(const InputEvent& event, const NodePath& path,
                                  std::vector<KeyContext> contexts, App& app);
  void notify_keystroke_observers(const InputEvent& event, const UiAction* action,
                                  std::vector<KeyContext> contexts, App& app);
  void wait_for_more_keystrokes(std::vector<Keystroke> keystrokes, App& app);
  void flush_pending_keystrokes(App& app);
  void replay_pending_keystrokes(const std::vector<Replay>& items, App& app);
  void replay_keystroke(const Replay& item, App& app);

  // paint.cc
  Bounds device_mask() const { return content_mask_ * scale_factor_; }
  base::Result<Glyph> find_glyph(const RenderGlyphParams& params);
  base::Result<Glyph> find_glyph_at(Point device, FontId font, GlyphId id, float font_size);
  MonochromeSprite sprite_of(const Glyph& glyph, Point device, const Hsla& color) const;

  // What the platform window reported last.
  Size viewport_size_;
  float scale_factor_ = 1;
  std::optional<uint32_t> display_id_;
  WindowAppearance appearance_ = WindowAppearance::Light;
  bool active_ = false;
  bool hovered_ = false;

  // Input.
  Point mouse_position_;
  Modifiers modifiers_;
  bool caps_lock_ = false;
  bool default_prevented_ = false;
  HitTest mouse_hit_test_;
  HitTest last_hit_test_;  // the one before
  std::optional<PendingKeystrokes> pending_;
  /// A modifier that is pressed and let go without another key is a keystroke too.
  Modifiers tapped_modifiers_;
  bool key_since_modifier_ = false;
  /// A prompt came or went. What a key repeats that was pressed before is for nobody.
  bool drops_held_key_ = false;

  SubscriberSet<Window&, App&> activation_;
  SubscriberSet<Window&, App&> bounds_;
  SubscriberSet<Window&, App&> appearances_;
  SubscriberSet<Window&, App&> pending_input_;
  SubscriberSet<Window&, App&> focus_lost_;
  SubscriberSet<const FocusChange&, Window&, App&> focus_changes_;

  // Frames.
  std::optional<AnyView> root_view_;
  std::optional<Prompt> prompt_;
  std::unique_ptr<Frame> rendered_frame_;
  std::unique_ptr<Frame> next_frame_;
  uint64_t frame_number_ = 0;
  /// What the lists of the frame on screen hold.
  PrepaintPosition rendered_prepaint_;
  PaintPosition rendered_paint_;
  /// Entities that changed since the last frame, and the views around them.
  std::vector<EntityId> dirty_views_;
  uint64_t next_hitbox_ = 1;
  uint64_t next_tooltip_ = 1;
  struct Tooltip {
    uint64_t id;
    Bounds bounds;
  };
  std::optional<Tooltip> shown_tooltip_;
  std::vector<FocusId> focus_path_;
  std::vector<FocusId> last_focus_path_;

  layout::LayoutTree layout_;
  bool computing_layout_ = false;
  std::vector<LayoutId> child_layouts_;  // of all elements whose children are being asked

  const std::shared_ptr<SpriteAtlas> atlas_;
  uint64_t atlas_generation_ = 0;
  std::unordered_map<RenderGlyphParams, Glyph> glyphs_;
  std::unordered_map<AtlasKey, AtlasTile> masks_;
  size_t most_glyphs_ = 512;  // and masks
  uint64_t mask_epoch_ = 0;
  struct ImageTile {
    ImageKey key;
    AtlasTile tile;
    std::weak_ptr<const RenderImage> image;
    uint64_t version = 0;
  };
  std::vector<ImageTile> images_;

  // Within scopes.
  Bounds content_mask_;
  Point element_offset_;
  const TextStyle default_text_style_;
  const TextStyle* text_style_ = &default_text_style_;
  float rem_size_ = 16;
  float opacity_ = 1;
  EntityId view_;
  OpenPath path_;
  std::vector<std::pair<SharedText, HitboxId>> groups_;
  std::optional<Bounds> autoscroll_;
};

}  // namespace vantor
