// A value that holds inside of a scope; the one before returns at its end.
//
//   Scoped clip = window.clip_to(bounds);
#pragma once
#include <utility>

namespace vantor {

template <class T>
class [[nodiscard]] Scoped {
 public:
  Scoped(T& place, T value) : place_(place), before_(std::exchange(place, std::move(value))) {}
  ~Scoped() { place_ = std::move(before_); }
  Scoped(const Scoped&) = delete;
  Scoped& operator=(const Scoped&) = delete;

 private:
  T& place_;
  T before_;
};

}  // namespace vantor
