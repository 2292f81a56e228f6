// The numbers of a control sequence: parameters separated by ';', each with its
// sub-parameters separated by ':'. "38:2:1;5" is the groups [38, 2, 1] and [5].
#pragma once
#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

namespace parvex {

class Params {
 public:
  static constexpr size_t capacity = 32;
  using Group = std::span<const uint16_t>;

  bool is_full() const { return size_ == capacity; }
  size_t size() const { return size_; }

  void clear() { size_ = joined_ = 0; }
  /// The record must not be full. `joins`: the next value belongs to the same group.
  void push(uint16_t value, bool joins) {
    values_[size_] = value;
    joined_ |= uint32_t{joins} << size_;
    ++size_;
  }

  /// The first value of group `index`, or `fallback` where it is 0 or absent.
  int first_of(size_t index, int fallback) const {
    size_t at = index;
    if (joined_ != 0) [[unlikely]] {
      for (at = 0; index > 0 && at < size_; --index) at += group_at(at).size();
    }
    return at < size_ && values_[at] != 0 ? values_[at] : fallback;
  }

  /// Calls `visit(group)` for each group in order.
  template <class Visit>
  void for_each(Visit visit) const {
    for (size_t at = 0; at < size_; at += group_at(at).size()) visit(group_at(at));
  }

  uint16_t value_at(size_t index) const { return values_[index]; }
  /// Whether the next value belongs to the same group as this one.
  bool joins_next(size_t index) const { return (joined_ >> index & 1) != 0; }
  /// The values from `start` to the end of their group.
  Group group_at(size_t start) const {
    if (joined_ == 0) return {values_.data() + start, 1};
    size_t length = std::countr_one(joined_ >> start) + 1;
    return {values_.data() + start, std::min(length, size_ - start)};
  }
  /// The values from `start` to the end of the sequence, whatever their groups.
  Group values_from(size_t start) const { return {values_.data() + start, size_ - start}; }

  /// For the log: "[38:2:1;5]".
  std::string to_string() const;

 private:
  std::array<uint16_t, capacity> values_{};
  size_t size_ = 0;
  uint32_t joined_ = 0;  // a bit for each value that the next one shares its group with
};

}  // namespace parvex
