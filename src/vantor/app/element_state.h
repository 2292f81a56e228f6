// What elements remember from frame to frame. The tree of elements is built anew
// for every frame; an element at the same path with the same type of state gets
// back what it gave in the last frame. What nobody asks for is gone.
//
//   bool was_hovered = states.access<Hover>(path, [&](std::optional<Hover> last) {
//     Hover hover = last.value_or(Hover{});
//     ...
//     return std::pair(result, hover);
//   });
//
// A steady frame allocates nothing: the entries wander between the two frames.
#pragma once
#include <memory>
#include <optional>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "vantor/app/element_id.h"
#include "vantor/values/type_id.h"

namespace vantor {

struct ElementStateKey {
  ElementPath path;
  TypeId type = nullptr;
  friend constexpr bool operator==(const ElementStateKey&, const ElementStateKey&) = default;
};

class ElementStates {
 public:
  /// Calls `f(std::optional<S> last)`, which gives a pair of the result and the state
  /// to keep. An access inside of another to the same state finds none; the last one
  /// to end is kept.
  template <class S, class F>
  auto access(const ElementPath& path, F&& f) {
    // Entries keep their address while `f` adds others.
    std::shared_ptr<void>& entry = enter({path, type_id<S>});
    if (!entry) entry = std::make_shared<std::optional<S>>();
    auto& state = *static_cast<std::optional<S>*>(entry.get());
    auto [result, next] = std::forward<F>(f)(std::exchange(state, std::nullopt));
    state = std::move(next);
    return std::move(result);
  }

  /// A state of this or the last frame where it lies; null when it is gone.
  template <class S>
  S* find(const ElementStateKey& key) {
    if (key.type != type_id<S>) return nullptr;
    auto* state = static_cast<std::optional<S>*>(find_entry(key));
    return state && *state ? &**state : nullptr;
  }

  /// What was asked for, in order, with repetitions: in this frame and in the last one.
  std::span<const ElementStateKey> accessed() const { return accessed_; }
  std::span<const ElementStateKey> last_accessed() const { return last_accessed_; }
  /// Keeps the states behind a part of `last_accessed`, whose elements didn't run
  /// because what they drew is used again.
  void reuse(size_t start, size_t end);
  /// This frame becomes the last one.
  void finish_frame();
  /// How many states the last frame left.
  size_t size() const { return last_.size(); }

 private:
  struct Hash {
    size_t operator()(const ElementStateKey& key) const {
      return key.path.low ^ reinterpret_cast<uintptr_t>(key.type);
    }
  };
  using Map = std::unordered_map<ElementStateKey, std::shared_ptr<void>, Hash>;

  std::shared_ptr<void>& enter(const ElementStateKey& key);
  void* find_entry(const ElementStateKey& key);
  void carry_over(const ElementStateKey& key);

  Map building_;
  Map last_;
  std::vector<ElementStateKey> accessed_;
  std::vector<ElementStateKey> last_accessed_;
};

}  // namespace vantor
