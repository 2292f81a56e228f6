// A value that one thread provides later, and others may look for from the start.
#pragma once
#include <atomic>
#include <mutex>
#include <optional>
#include <utility>

#include "base/fatal.h"

namespace corvel {

template <class T>
class WriteOnce {
 public:
  void fill(T value) {
    std::lock_guard lock(lock_);
    if (value_) base::fatal("a value was written that may be written once");
    value_ = std::move(value);
    filled_ = true;
  }
  /// Null until the value is there. What it points to never changes.
  const T* get() const { return filled_ ? &*value_ : nullptr; }

 private:
  std::mutex lock_;
  std::optional<T> value_;
  std::atomic<bool> filled_ = false;
};

}  // namespace corvel
