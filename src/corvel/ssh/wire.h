// How SSH writes numbers and texts: in its keys, and in its packets.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace corvel {

void append_u32(std::string& bytes, uint32_t number);
/// The length, then the text.
void append_string(std::string& bytes, std::string_view text);

/// Takes one after the other off the bytes. After one that isn't there whole, the rest means
/// nothing.
class WireReader {
 public:
  explicit WireReader(std::string_view bytes) : rest_(bytes) {}

  std::optional<uint32_t> u32();
  std::optional<std::string_view> string();
  /// What is left.
  std::string_view rest() const { return rest_; }

 private:
  std::optional<std::string_view> take(size_t count);

  std::string_view rest_;
};

}  // namespace corvel
