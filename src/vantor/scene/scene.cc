/*
 * Collects primitives into one list per kind, gives each a drawing order from the bounds tree and
 * hands them out in batches. Outside of layers the order is known at once; inside, it is set when
 * the outermost layer closes. The paint order records layers and kept primitives in sequence,
 * which is what replaying reads. `finish` sorts each list by order, and `SceneBatches::next`
 * merges the sorted lists. So painting comes first, then one `finish`, then the batches.
 */
#include "vantor/scene/scene.h"

#include <algorithm>

#include "base/fatal.h"

namespace vantor {
namespace {

// Searches the variant for `T` and takes its place there as the kind, so `Primitive` and
// `PrimitiveKind` must list the same things in the same order.
template <class T, size_t kind = 0>
constexpr PrimitiveKind kind_of() {
  if constexpr (std::is_same_v<T, std::variant_alternative_t<kind, Primitive>>) {
    return static_cast<PrimitiveKind>(kind);
  } else {
    return kind_of<T, kind + 1>();
  }
}

/// Up to which kind a primitive may have the same order as what it covers. Sprites
/// of one kind may not: they can lie in different textures.
constexpr PrimitiveKind shared_kind(PrimitiveKind kind) {
  // At equal order the lower kind is drawn first. A glyph may therefore keep the order of a quad
  // or underline beneath it, while over another glyph it needs a higher one.
  switch (kind) {
    case PrimitiveKind::MonochromeSprite: return PrimitiveKind::Underline;
    case PrimitiveKind::PolychromeSprite: return PrimitiveKind::MonochromeSprite;
    default: return kind;
  }
}

/// Calls `use` with the list of a kind.
template <class Lists, class Use>
decltype(auto) with_list(Lists& lists, PrimitiveKind kind, Use use) {
  switch (kind) {
    case PrimitiveKind::Shadow: return use(std::get<0>(lists));
    case PrimitiveKind::Quad: return use(std::get<1>(lists));
    case PrimitiveKind::Path: return use(std::get<2>(lists));
    case PrimitiveKind::Underline: return use(std::get<3>(lists));
    case PrimitiveKind::MonochromeSprite: return use(std::get<4>(lists));
    case PrimitiveKind::PolychromeSprite: return use(std::get<5>(lists));
    case PrimitiveKind::Surface: return use(std::get<6>(lists));
    case PrimitiveKind::Mesh: return use(std::get<7>(lists));
    case PrimitiveKind::PostRegion: return use(std::get<8>(lists));
  }
  std::unreachable();
}

template <class T>
const T& target(const T& record) {
  return record;
}
template <class T>
const T& target(const T* object) {
  return *object;
}

// Order in the upper half, kind or index in the lower: one comparison goes by order first and
// settles ties by the rest. Order 2 and kind 1 give 0x200000001.
constexpr uint64_t place(uint32_t order, size_t kind) {
  return static_cast<uint64_t>(order) << 32 | kind;
}

bool has_effect(const PostEffects& effects) {
  return effects.force_blur || std::max({effects.level_a, effects.level_b, effects.bloom,
                                         effects.bezel, effects.afterglow}) > 0;
}

}  // namespace

// ---- Painting ----

template <class T>
Scene::PaintEntry Scene::store(T& primitive) {
  auto& list = std::get<List<T>>(lists_);
  PaintEntry entry{PaintEntry::Step::Primitive, kind_of<T>()};
  // Records are moved to their place in the drawing order by `finish`.
  if constexpr (std::is_trivially_copyable_v<T>) {
    entry.index = static_cast<uint32_t>(list.drawn.size());
    list.drawn.push_back(primitive);
  } else {
    entry.index = static_cast<uint32_t>(list.painted.size());
    if constexpr (std::is_same_v<T, Path>) primitive.id = entry.index;
    list.painted.push_back(std::move(primitive));
  }
  return entry;
}

template <class T>
void Scene::insert(T primitive) {
  constexpr PrimitiveKind kind = kind_of<T>();
  constexpr PrimitiveKind shares_with = shared_kind(kind);
  Bounds bounds = clipped_bounds(primitive);
  if (bounds.is_empty()) return;

  if (open_layers_.empty()) {
    primitive.order = tree_.insert(bounds, kind, shares_with);
    paint_order_.push_back(store(primitive));
    return;
  }
  // Only the innermost open layer takes the primitive. Its bounds and kinds grow to cover all that
  // it holds, because the tree sees the layer as one thing.
  Layer& layer = layers_[open_layers_.back()];
  layer.bounds = bounds_union(layer.bounds, bounds);
  layer.highest_kind = std::max(layer.highest_kind, kind);
  layer.shares_with = std::min(layer.shares_with, shares_with);
  if (layers_.size() == 1) {
    paint_order_.push_back(store(primitive));
    return;
  }
  // From the second layer on, the primitive is chained to its layer by index, as `waiting_` can
  // reallocate, and a placeholder keeps its place in the paint order.
  auto index = static_cast<uint32_t>(waiting_.size());
  (layer.last_waiting == none ? layer.first_waiting : waiting_[layer.last_waiting].next) = index;
  layer.last_waiting = index;
  waiting_.push_back({std::move(primitive), static_cast<uint32_t>(paint_order_.size())});
  paint_order_.push_back({PaintEntry::Step::Waiting});
}

void Scene::insert_post_region(const Bounds& bounds, const PostEffects& effects, float scale) {
  if (has_effect(effects)) insert(PostRegion{bounds, 0, scale, effects});
}

void Scene::push_layer() {
  // A second layer ends the stretch that the first one stored directly. This is taken before the
  // new entry, so that the stretch holds nothing but primitives.
  if (layers_.size() == 1) stored_end_ = paint_order_.size();
  open_layers_.push_back(static_cast<uint32_t>(layers_.size()));
  layers_.emplace_back();
  paint_order_.push_back({PaintEntry::Step::LayerStart});
  if (layers_.size() == 1) stored_start_ = paint_order_.size();
}

void Scene::pop_layer() {
  if (!open_layers_.empty()) open_layers_.pop_back();
  // Has to come before the LayerEnd entry, or a lone layer's stored stretch would include it.
  if (open_layers_.empty()) close_group();
  paint_order_.push_back({PaintEntry::Step::LayerEnd});
}

// Layers go into the tree in the order in which they were opened, so the outer one gets its order
// first and an inner one that overlaps it comes to lie above.
void Scene::close_group() {
  if (layers_.size() == 1) stored_end_ = paint_order_.size();
  for (size_t i = 0; i < layers_.size(); ++i) {
    const Layer& layer = layers_[i];
    if (layer.bounds.is_empty()) continue;
    uint32_t order = tree_.insert(layer.bounds, layer.highest_kind, layer.shares_with);
    // Only the first layer has stored primitives; for the others the loop starts at its end.
    for (size_t at = i == 0 ? stored_start_ : stored_end_; at < stored_end_; ++at) {
      const PaintEntry& entry = paint_order_[at];
      with_list(lists_, entry.kind, [&]<class Found>(Found& list) {
        if constexpr (requires { list.drawn[0].order; }) {
          list.drawn[entry.index].order = order;
        } else {
          list.painted[entry.index].order = order;
        }
      });
    }
    for (uint32_t at = layer.first_waiting; at != none; at = waiting_[at].next) {
      std::visit(
          [&]<class T>(T& primitive) {
            primitive.order = order;
            // Replaces the placeholder where the primitive was painted, though its list gets it
            // only now.
            paint_order_[waiting_[at].position] = store(primitive);
          },
          waiting_[at].primitive);
    }
  }
  layers_.clear();
  waiting_.clear();
}

void Scene::clear() {
  tree_.clear();
  paint_order_.clear();
  std::apply([](auto&... lists) { ((lists.drawn.clear(), lists.painted.clear()), ...); }, lists_);
  layers_.clear();
  open_layers_.clear();
  waiting_.clear();
}

// ---- Drawing order ----

template <class T>
void Scene::sort(Records<T>& list) {
  // Returning early leaves `painted` empty, and `replay_range` takes that as the sign that `drawn`
  // is still in painting order.
  if (std::ranges::is_sorted(list.drawn, {}, &T::order)) return;
  sort_keys_.clear();
  // Orders 3, 1, 2 give the indices 1, 2, 0 once the keys are sorted. The index in the lower half
  // also keeps records of equal order as painted, which the sort alone wouldn't.
  for (const T& record : list.drawn) sort_keys_.push_back(place(record.order, sort_keys_.size()));
  std::ranges::sort(sort_keys_);
  list.painted.clear();
  for (uint64_t key : sort_keys_) list.painted.push_back(list.drawn[static_cast<uint32_t>(key)]);
  list.drawn.swap(list.painted);
}

template <class T>
void Scene::sort(Objects<T>& list) {
  // `drawn` is appended to and points into `painted`: sort once after each `clear`, and insert
  // nothing afterwards.
  sort_keys_.clear();
  for (const T& object : list.painted) sort_keys_.push_back(place(object.order, sort_keys_.size()));
  std::ranges::sort(sort_keys_);
  for (uint64_t key : sort_keys_) list.drawn.push_back(&list.painted[static_cast<uint32_t>(key)]);
}

void Scene::finish() {
  std::apply([&](auto&... lists) { (sort(lists), ...); }, lists_);
}

std::array<size_t, primitive_kinds> Scene::counts() const {
  return std::apply([](const auto&... lists) { return std::array{lists.drawn.size()...}; }, lists_);
}

std::optional<SceneBatch> SceneBatches::next() {
  constexpr uint64_t nothing = place(0xFFFFFFFF, 0);
  uint64_t first = nothing;
  uint64_t second = nothing;
  for (size_t i = 0; i < primitive_kinds; ++i) {
    uint64_t here = with_list(scene_.lists_, static_cast<PrimitiveKind>(i), [&](const auto& list) {
      size_t at = drawn_[i];
      return at < list.drawn.size() ? place(target(list.drawn[at]).order, i) : nothing;
    });
    // Keeps the two smallest: for 5, 3, 4 `first` goes from 5 to 3, and `second` from nothing to 5
    // to 4. It needs the old `first`, so it comes before that is updated.
    second = std::min(second, std::max(first, here));
    first = std::min(first, here);
  }
  if (first == nothing) return std::nullopt;

  size_t kind = static_cast<uint32_t>(first);
  return with_list(scene_.lists_, static_cast<PrimitiveKind>(kind),
                   [&](const auto& list) -> SceneBatch {
                     using T = std::remove_cvref_t<decltype(target(list.drawn[0]))>;
                     const auto& drawn = list.drawn;
                     size_t start = drawn_[kind];
                     if constexpr (std::is_same_v<T, PostRegion> || std::is_same_v<T, Mesh>) {
                       ++drawn_[kind];
                       return &target(drawn[start]);
                     } else {
                       size_t end = start + 1;
                       auto belongs = [&](const T& next) {
                         if constexpr (requires { next.tile; }) {
                           if (next.tile.texture_id != target(drawn[start]).tile.texture_id)
                             return false;
                         }
                         // The batch goes on until another kind has to be drawn. With quads of
                         // orders 1, 2 and 4 and a glyph of order 2, it takes the first two quads:
                         // at order 2 the quad still precedes the glyph.
                         return place(next.order, kind) < second;
                       };
                       while (end < drawn.size() && belongs(target(drawn[end]))) ++end;
                       drawn_[kind] = end;
                       return std::span(drawn).subspan(start, end - start);
                     }
                   });
}

// ---- Replaying ----

void Scene::replay_range(const Scene& previous, size_t start, size_t end) {
  // Everything goes through `insert` again, as a copy, and so gets its order from this scene and
  // not from the previous one.
  for (size_t at = start; at < end; ++at) {
    const PaintEntry& entry = previous.paint_order_[at];
    switch (entry.step) {
      case PaintEntry::Step::LayerStart: push_layer(); break;
      case PaintEntry::Step::LayerEnd: pop_layer(); break;
      case PaintEntry::Step::Waiting:
        base::fatal(
            "internal error: entered unreachable code: unbalanced scene layer left a pending "
            "paint operation");
      case PaintEntry::Step::Primitive:
        with_list(previous.lists_, entry.kind, [&](const auto& list) {
          if constexpr (requires { list.drawn[0].order; }) {
            // Indices count in painting order, which after a reordering is kept in `painted`.
            insert((list.painted.empty() ? list.drawn : list.painted)[entry.index]);
          } else {
            insert(list.painted[entry.index]);
          }
        });
    }
  }
}

}  // namespace vantor
