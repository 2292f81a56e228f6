// The display list of one frame. Painting inserts primitives in device pixels;
// what can't be seen is dropped, the rest gets its place in the drawing order.
// After `finish` the renderer walks the scene in batches that one pipeline each
// can draw.
//
//   scene.clear();
//   scene.push_layer();            // everything up to pop_layer gets one order
//   scene.insert_quad(quad);
//   scene.pop_layer();
//   scene.finish();
//
// A window keeps its last scene, so that what hasn't changed can be copied from
// it (`replay_range`) instead of being painted again.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <tuple>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "vantor/scene/bounds_tree.h"
#include "vantor/scene/primitives.h"

namespace vantor {

class SceneBatches;

class Scene {
 public:
  void insert_shadow(const Shadow& shadow) { insert(shadow); }
  void insert_quad(const Quad& quad) { insert(quad); }
  void insert_underline(const Underline& underline) { insert(underline); }
  void insert_monochrome_sprite(const MonochromeSprite& sprite) { insert(sprite); }
  void insert_polychrome_sprite(const PolychromeSprite& sprite) { insert(sprite); }
  void insert_path(Path path) { insert(std::move(path)); }
  void insert_surface(const Surface& surface) { insert(surface); }
  void insert_mesh(Mesh mesh) { insert(std::move(mesh)); }
  void insert_post_region(const Bounds& bounds, const PostEffects& effects, float scale);

  /// Layers nest. The content of each gets one order, given when the outermost closes.
  void push_layer();
  void pop_layer();

  /// Empties the scene for another frame and keeps its memory.
  void clear();
  /// After the last insertion.
  void finish();
  SceneBatches batches() const;

  /// How much has been painted; two such positions name a range to replay.
  size_t paint_position() const { return paint_order_.size(); }
  /// Paints again what lies between two positions of the previous frame's scene.
  void replay_range(const Scene& previous, size_t start, size_t end);

  /// How many there are of each kind.
  std::array<size_t, primitive_kinds> counts() const;

 private:
  friend class SceneBatches;

  /// One step of painting.
  struct PaintEntry {
    enum class Step : uint8_t { Primitive, LayerStart, LayerEnd, Waiting };
    Step step = Step::Primitive;
    PrimitiveKind kind = PrimitiveKind::Shadow;
    uint32_t index = 0;  // in its kind's list, as painted
  };
  static_assert(sizeof(PaintEntry) == 8);

  /// Plain records in the order of drawing, and once more as painted where that differs.
  template <class T>
  struct Records {
    std::vector<T> drawn;
    std::vector<T> painted;
  };
  /// Things that own memory stay where they are; pointers to them are put in order.
  template <class T>
  struct Objects {
    std::vector<const T*> drawn;
    std::vector<T> painted;
  };
  template <class T>
  using List = std::conditional_t<std::is_trivially_copyable_v<T>, Records<T>, Objects<T>>;

  struct Layer {
    Bounds bounds;  // empty while the layer is
    PrimitiveKind highest_kind = PrimitiveKind::Shadow;
    PrimitiveKind shares_with = PrimitiveKind::PostRegion;
    uint32_t first_waiting = none;
    uint32_t last_waiting = none;
  };
  /// Painted into a group of nested layers. Joins its list when the group closes,
  /// so that there the layers lie one after the other.
  struct Waiting {
    Primitive primitive;
    uint32_t position = 0;  // in the paint order
    uint32_t next = none;   // of the same layer
  };
  static constexpr uint32_t none = 0xFFFFFFFF;

  template <class T>
  void insert(T primitive);
  template <class T>
  PaintEntry store(T& primitive);
  void close_group();
  template <class T>
  void sort(Records<T>& list);
  template <class T>
  void sort(Objects<T>& list);

  BoundsTree tree_;
  std::vector<PaintEntry> paint_order_;
  // In the order of PrimitiveKind.
  std::tuple<List<Shadow>, List<Quad>, List<Path>, List<Underline>, List<MonochromeSprite>,
             List<PolychromeSprite>, List<Surface>, List<Mesh>, List<PostRegion>>
      lists_;

  std::vector<Layer> layers_;          // of the group that is open, as they were opened
  std::vector<uint32_t> open_layers_;  // their places in it
  std::vector<Waiting> waiting_;
  // While a group has one layer, what is painted needn't wait: it is stored at
  // these places of the paint order and gets the layer's order afterwards.
  size_t stored_start_ = 0;
  size_t stored_end_ = 0;
  std::vector<uint64_t> sort_keys_;
};

/// A stretch of primitives of one kind, and sprites of one texture, for one pipeline.
using SceneBatch =
    std::variant<std::span<const Shadow>, std::span<const Quad>, std::span<const Path* const>,
                 std::span<const Underline>, std::span<const MonochromeSprite>,
                 std::span<const PolychromeSprite>, std::span<const Surface>, const PostRegion*,
                 const Mesh*>;

/// Walks a finished scene in drawing order.
class SceneBatches {
 public:
  explicit SceneBatches(const Scene& scene) : scene_(scene) {}
  std::optional<SceneBatch> next();

 private:
  const Scene& scene_;
  std::array<size_t, primitive_kinds> drawn_{};  // how many of each kind
};

inline SceneBatches Scene::batches() const {
  return SceneBatches(*this);
}

}  // namespace vantor
