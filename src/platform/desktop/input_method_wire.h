// The numbers and texts of the X input method protocol, in the byte order of this machine.
#pragma once
#include <bit>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>
#include <type_traits>

namespace platform {

class WireWriter {
 public:
  template <class Number>
  WireWriter& add(std::type_identity_t<Number> number) {
    bytes_.append(reinterpret_cast<const char*>(&number), sizeof number);
    return *this;
  }
  WireWriter& add(std::string_view text) {
    bytes_ += text;
    return *this;
  }
  /// Up to a whole number of 4 bytes, counted from the beginning.
  WireWriter& pad() {
    bytes_.resize((bytes_.size() + 3) & ~size_t{3});
    return *this;
  }
  const std::string& bytes() const { return bytes_; }

 private:
  std::string bytes_;
};

/// What is missing at the end reads as 0 and as empty text.
class WireReader {
 public:
  explicit WireReader(std::string_view bytes) : rest_(bytes), size_(bytes.size()) {}

  template <class Number>
  Number take() {
    Number number{};
    std::string_view bytes = take_text(sizeof number);
    if (bytes.size() == sizeof number) std::memcpy(&number, bytes.data(), sizeof number);
    return number;
  }
  std::string_view take_text(size_t size) {
    std::string_view text = rest_.substr(0, size);
    rest_.remove_prefix(text.size());
    return text;
  }
  void skip_pad() { take_text((4 - (size_ - rest_.size()) % 4) % 4); }
  bool at_end() const { return rest_.empty(); }

 private:
  std::string_view rest_;
  size_t size_;
};

}  // namespace platform
