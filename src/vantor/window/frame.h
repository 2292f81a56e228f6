// What a window records while it draws a frame: what to show, and whom events
// reach. There are two of these: the one on screen, which answers to input, and
// the one being built, which nothing reaches before it is drawn.
//
// What a view recorded lies together in each list. So the frame on screen can hand
// over the part of a view that hasn't changed, instead of drawing it again.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "vantor/app/element_id.h"
#include "vantor/app/view.h"
#include "vantor/keymap/dispatch_tree.h"
#include "vantor/scene/scene.h"
#include "vantor/values/arena.h"
#include "vantor/values/caption_buttons.h"
#include "vantor/values/cursor_style.h"
#include "vantor/window/element.h"
#include "vantor/window/hitbox.h"
#include "vantor/window/tab_stop_map.h"
#include "vantor/window/text_target.h"

namespace vantor {

struct TextStyle;

/// How much each list holds that prepaint fills.
struct PrepaintPosition {
  enum List { Lines, WrappedLines, Hitboxes, Tooltips, DeferredDraws, DispatchNodes, States };
  std::array<size_t, 7> at{};
};

/// How much each list holds that paint fills.
struct PaintPosition {
  enum List {
    Lines,
    WrappedLines,
    Scene,
    Listeners,
    TextFields,
    Cursors,
    CaptionRegions,
    States,
    TabStops
  };
  std::array<size_t, 9> at{};
};

/// What was recorded between two positions.
template <class P>
struct FrameRange {
  using Position = P;
  Position start, end;

  size_t first(size_t list) const { return start.at[list]; }
  size_t last(size_t list) const { return end.at[list]; }
  /// The part of one of the lists.
  template <class T>
  std::span<T> of(std::vector<T>& entries, size_t list) const {
    return std::span(entries).subspan(first(list), last(list) - first(list));
  }
  /// Whether it lies within a frame of this length.
  bool fits(const Position& length) const {
    for (size_t i = 0; i < start.at.size(); ++i) {
      if (start.at[i] > end.at[i] || end.at[i] > length.at[i]) return false;
    }
    return true;
  }
  /// The same part where what began at `from` now begins at `to`. None when it doesn't
  /// lie behind `from`.
  std::optional<FrameRange> moved(const Position& from, const Position& to) const {
    FrameRange range = *this;
    for (Position* position : {&range.start, &range.end}) {
      for (size_t i = 0; i < from.at.size(); ++i) {
        if (position->at[i] < from.at[i]) return std::nullopt;
        position->at[i] = position->at[i] - from.at[i] + to.at[i];
      }
    }
    return range;
  }
};
using PrepaintRange = FrameRange<PrepaintPosition>;
using PaintRange = FrameRange<PaintPosition>;

/// Listens for one type of pointer event, or for what an element makes of them.
struct Listener {
  using Function = ArenaFunction<void(const void* event, DispatchPhase, HitboxId, Window&, App&)>;

  TypeId event = nullptr;
  /// The hitbox of the element that listens.
  HitboxId hitbox = HitboxId::None;
  Function call;
};

/// The shape of the pointer over a hitbox, or everywhere.
struct CursorRequest {
  std::optional<HitboxId> hitbox;
  CursorStyle style = CursorStyle::Arrow;
};

/// A part of the window's own title bar.
struct CaptionRegion {
  CaptionHit hit = CaptionHit::None;
  HitboxId hitbox = HitboxId::None;
  /// The part of it that shows.
  Bounds bounds;
};

struct TooltipRequest {
  uint64_t id = 0;
  AnyView view;
  Point mouse_position;
  /// Asked whether the tooltip is shown, with the place where it would stand.
  std::function<bool(const Bounds&, Window&, App&)> is_visible;
};

/// An element that is drawn after all others, in front of them.
struct DeferredDraw {
  /// None where the part of the last frame is used again.
  std::optional<AnyElement> element;
  /// The highest one lies on top.
  uint64_t priority = 0;
  Point origin;
  // Where it stands in the tree.
  EntityId view;
  DispatchNodeId parent_node = 0;
  ElementPath path;
  const TextStyle* text_style = nullptr;

  /// All entities that were read for the element, sorted.
  std::vector<EntityId> entities;
  PrepaintRange prepaint_range;
  PaintRange paint_range;
};

struct Frame {
  Scene scene;
  KeyDispatchTree dispatch_tree;
  /// Whatever listens to this frame lies here.
  Arena arena{64 << 10};

  std::vector<Hitbox> hitboxes;
  std::vector<TooltipRequest> tooltips;
  std::vector<DeferredDraw> deferred_draws;

  std::vector<Listener> listeners;
  std::vector<TextTarget> text_targets;
  std::vector<CursorRequest> cursors;
  std::vector<CaptionRegion> caption_regions;
  TabStopMap tab_stops;

  /// The focused element, if the frame has it.
  std::optional<FocusId> focus;
  bool window_active = false;

  /// What a prompt entered begins here. The rest lies behind it, where no key reaches.
  struct {
    DispatchNodeId node = 0;
    size_t text_target = 0;
    size_t tab_stop = 0;
  } front;

  /// The field that takes what is typed; null where there is none.
  const TextTarget* text_target() const {
    return text_targets.size() > front.text_target ? &text_targets.back() : nullptr;
  }
  void clear();
};

}  // namespace vantor
