// A few bytes to look for. std::string_view::find_first_of asks for each byte of the text anew
// which ones these were; this is a look into a table.
//
//   constexpr base::ByteSet blanks(" \t");
//   size_t end = blanks.find_in(line, start);
#pragma once
#include <array>
#include <cstddef>
#include <string_view>

namespace base {

class ByteSet {
 public:
  constexpr explicit ByteSet(std::string_view bytes) { add(bytes); }

  constexpr ByteSet& add(std::string_view bytes) {
    for (char byte : bytes) has_[static_cast<unsigned char>(byte)] = true;
    return *this;
  }
  constexpr ByteSet& add_range(unsigned char first, unsigned char last) {
    for (size_t byte = first; byte <= last; ++byte) has_[byte] = true;
    return *this;
  }

  constexpr bool contains(char byte) const { return has_[static_cast<unsigned char>(byte)]; }
  /// The place of the first one; npos where there is none.
  constexpr size_t find_in(std::string_view text, size_t from = 0) const {
    for (size_t at = from; at < text.size(); ++at) {
      if (contains(text[at])) return at;
    }
    return std::string_view::npos;
  }
  constexpr bool is_in(std::string_view text) const {
    return find_in(text) != std::string_view::npos;
  }

 private:
  std::array<bool, 256> has_{};
};

}  // namespace base
