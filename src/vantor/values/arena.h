// Memory for what lives exactly one frame. Taking some of it moves a pointer;
// everything is given back in one sweep, and whoever still refers to it then is
// stopped with a message instead of reading what came after.
//
//   ArenaRef<Label> label = element_arena().alloc(Label{"Save"});
//   label->text ...
//   element_arena().clear();      // runs the destructors, in the order of allocation
//
// One thread only.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <type_traits>
#include <utility>
#include <vector>

namespace vantor {

template <class T>
class ArenaRef;

class Arena {
 public:
  explicit Arena(size_t chunk_size = 1 << 20);
  ~Arena() { clear(); }
  Arena(const Arena&) = delete;
  Arena& operator=(const Arena&) = delete;

  template <class T>
  ArenaRef<std::remove_cvref_t<T>> alloc(T&& value) {
    return emplace<std::remove_cvref_t<T>>(std::forward<T>(value));
  }
  /// Makes the value where it stays.
  template <class T, class... Args>
  ArenaRef<T> emplace(Args&&... args) {
    T* place = new (allocate(sizeof(T), alignof(T))) T(std::forward<Args>(args)...);
    if constexpr (!std::is_trivially_destructible_v<T>)
      drops_.push_back({[](void* object) { static_cast<T*>(object)->~T(); }, place});
    return ArenaRef<T>(*this, place);
  }

  /// The memory stays for the next frame.
  void clear();

  /// Another one after each `clear`.
  uint64_t epoch() const { return epoch_; }
  size_t capacity() const { return chunks_.size() * chunk_size_; }

 private:
  struct Drop {
    void (*destroy)(void*);
    void* object;
  };

  void* allocate(size_t size, size_t alignment);
  void* try_allocate(size_t size, size_t alignment);
  std::byte* chunk() const { return chunks_[current_].get(); }

  const size_t chunk_size_;
  std::vector<std::unique_ptr<std::byte[]>> chunks_;
  size_t current_ = 0;  // the chunk that memory is taken from
  size_t used_ = 0;     // of that chunk
  std::vector<Drop> drops_;
  uint64_t epoch_ = 1;
  bool clearing_ = false;
};

namespace detail {
[[noreturn]] void stale_arena_reference();
}

/// A reference into an arena. It must not outlive the arena itself.
template <class T>
class ArenaRef {
 public:
  ArenaRef() = default;
  ArenaRef(const Arena& arena, T* value) : arena_(&arena), epoch_(arena.epoch()), value_(value) {}
  template <class Derived>
    requires std::is_convertible_v<Derived*, T*>
  ArenaRef(const ArenaRef<Derived>& other)
      : arena_(other.arena_), epoch_(other.epoch_), value_(other.value_) {}

  T& operator*() const { return *get(); }
  T* operator->() const { return get(); }
  explicit operator bool() const { return value_ != nullptr; }
  /// The same place without its type.
  ArenaRef<std::byte> bytes() const {
    return ArenaRef<std::byte>(*arena_, reinterpret_cast<std::byte*>(get()));
  }

 private:
  template <class U>
  friend class ArenaRef;

  T* get() const {
    if (!arena_ || arena_->epoch() != epoch_) detail::stale_arena_reference();
    return value_;
  }

  const Arena* arena_ = nullptr;
  uint64_t epoch_ = 0;
  T* value_ = nullptr;
};

/// A function object in an arena. Copies refer to the same object, so that lists
/// of listeners cost no memory of their own.
template <class Signature>
class ArenaFunction;

template <class R, class... Args>
class ArenaFunction<R(Args...)> {
 public:
  ArenaFunction() = default;
  template <class F>
  ArenaFunction(Arena& arena, F function) : ArenaFunction(arena.alloc(std::move(function))) {}

  R operator()(Args... args) const { return kind_->call(&*object_, std::forward<Args>(args)...); }
  explicit operator bool() const { return kind_ != nullptr; }

  /// The object itself, moved to another arena: for a listener that lives one frame longer.
  ArenaFunction moved_to(Arena& arena) const { return kind_->move(&*object_, arena); }

 private:
  struct Kind {
    R (*call)(std::byte*, Args...);
    ArenaFunction (*move)(std::byte*, Arena&);
  };
  template <class F>
  static constexpr Kind kind_of{
      [](std::byte* object, Args... args) -> R {
        return (*reinterpret_cast<F*>(object))(std::forward<Args>(args)...);
      },
      [](std::byte* object, Arena& arena) {
        return ArenaFunction(arena, std::move(*reinterpret_cast<F*>(object)));
      }};

  template <class F>
  explicit ArenaFunction(ArenaRef<F> function) : object_(function.bytes()), kind_(&kind_of<F>) {}

  ArenaRef<std::byte> object_;
  const Kind* kind_ = nullptr;
};

/// The calling thread's arena for the elements of the frame being built.
Arena& element_arena();
/// Clears that arena. Called after a frame was drawn and shown.
void reset_element_arena();

}  // namespace vantor
