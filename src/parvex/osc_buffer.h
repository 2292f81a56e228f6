// The text of an operating-system command while it arrives, cut into fields at each ';'.
#pragma once
#include <array>
#include <cstddef>
#include <span>
#include <string>
#include <string_view>

namespace parvex {

class OscBuffer {
 public:
  /// Text behind the last field's end is dropped.
  static constexpr size_t max_fields = 16;
  /// A longer command is dropped as a whole.
  static constexpr size_t max_size = 8 << 20;

  /// Takes bytes up to one that may end the command: a control character.
  const char* read(const char* at, const char* end);
  /// The fields of the complete command; none when it was too long. Valid until `clear`.
  std::span<const std::string_view> finish();
  void clear();

 private:
  void append(std::string_view text);
  void end_field();

  std::string text_;  // without the separators
  std::array<size_t, max_fields> field_ends_{};
  std::array<std::string_view, max_fields> fields_{};
  size_t field_count_ = 0;
  bool too_long_ = false;
};

}  // namespace parvex
