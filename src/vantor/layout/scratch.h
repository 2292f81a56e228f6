// Short-lived arrays for steps that call each other: taken and given back like a
// stack, and no trip to the heap once it has grown.
#pragma once
#include <cstddef>
#include <memory>
#include <span>
#include <type_traits>
#include <vector>

namespace vantor::layout {

class Scratch {
 public:
  /// Gives back all that was taken after it began.
  class Scope {
   public:
    explicit Scope(Scratch& scratch)
        : scratch_(scratch), block_(scratch.block_), used_(scratch.used_) {}
    ~Scope() {
      scratch_.block_ = block_;
      scratch_.used_ = used_;
    }
    Scope(const Scope&) = delete;

   private:
    Scratch& scratch_;
    size_t block_, used_;
  };

  /// An array of fresh values; it stays where it is until its scope ends.
  template <class T>
  std::span<T> take(size_t count) {
    static_assert(std::is_trivially_destructible_v<T> && alignof(T) <= alignment);
    T* first = static_cast<T*>(take_bytes(count * sizeof(T)));
    std::uninitialized_value_construct_n(first, count);
    return {first, count};
  }

 private:
  static constexpr size_t alignment = alignof(std::max_align_t);

  struct Block {
    std::unique_ptr<std::byte[]> bytes;
    size_t size;
  };

  void* take_bytes(size_t size);

  std::vector<Block> blocks_;
  size_t block_ = 0;  // the one in use
  size_t used_ = 0;   // of it
};

}  // namespace vantor::layout
