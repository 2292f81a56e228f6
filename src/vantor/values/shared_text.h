// Text that doesn't change and is passed around without copying.
//
//   SharedText label = "Save";                         // a literal: never copied
//   SharedText title = fmt::format("{} files", n);     // one counted copy
#pragma once
#include <atomic>
#include <compare>
#include <cstddef>
#include <functional>
#include <string>
#include <string_view>
#include <utility>

namespace vantor {

/// Copies share the bytes; any thread may hold one. Longer texts than 4 GiB don't occur.
class SharedText {
 public:
  constexpr SharedText() = default;
  /// Only for literals; a `const char*` known at run time goes through a string.
  consteval SharedText(const char* literal)
      : data_(literal), size_(std::char_traits<char>::length(literal)) {}
  SharedText(const std::string& text) : SharedText(copy_of(text)) {}
  static SharedText copy_of(std::string_view text);

  constexpr SharedText(const SharedText& other)
      : data_(other.data_), size_(other.size_), counter_(other.counter_) {
    if (counter_) retain();
  }
  constexpr SharedText(SharedText&& other) noexcept { swap(other); }
  constexpr SharedText& operator=(SharedText other) noexcept {
    swap(other);
    return *this;
  }
  constexpr ~SharedText() {
    if (counter_) release();
  }

  constexpr std::string_view view() const { return {data_, size_}; }
  constexpr operator std::string_view() const { return view(); }
  constexpr size_t size() const { return size_; }
  constexpr bool empty() const { return size_ == 0; }
  std::string into_string() const { return std::string(view()); }

  friend constexpr bool operator==(const SharedText& a, const SharedText& b) {
    return a.view() == b.view();
  }
  friend constexpr auto operator<=>(const SharedText& a, const SharedText& b) {
    return a.view() <=> b.view();
  }

 private:
  constexpr void swap(SharedText& other) {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    std::swap(counter_, other.counter_);
  }
  void retain() const { counter_->fetch_add(1, std::memory_order_relaxed); }
  void release() const;

  const char* data_ = "";
  size_t size_ = 0;
  // In front of the copied bytes, in the same block; none for a literal.
  std::atomic<size_t>* counter_ = nullptr;
};

/// The text between double quotes.
std::string debug_text(const SharedText& text);

}  // namespace vantor

template <>
struct std::hash<vantor::SharedText> {
  size_t operator()(const vantor::SharedText& text) const {
    return std::hash<std::string_view>()(text);
  }
};
