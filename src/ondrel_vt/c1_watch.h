// Notices that the text ends inside a control sequence of the 8-bit form, which this
// terminal does not act on but others do: CSI > 0... and DCS + q followed by
// hexadecimal digits. A screen that is written out at such a moment can't say so.
#pragma once
#include <cstdint>
#include <string_view>

namespace ondrel_vt {

class C1Watch {
 public:
  bool is_active() const { return csi_ != 0 || dcs_ != 0; }

  /// Looks at a run of text without ESC. Costs next to nothing where no such
  /// sequence can be under way.
  void read(std::string_view text);
  void read_char(char32_t code);
  /// ESC ends every sequence but may begin the end of a DCS. Whatever it begins
  /// leaves nothing under way: start afresh then.
  void start_escape();

 private:
  uint8_t csi_ = 0;  // 1: after the control, 2: after '>', 3: after a '0'
  uint8_t dcs_ = 0;  // 1: after the control, 2: after '+', 3: after 'q', 4: after ESC
  uint16_t digits_ = 0;
};

}  // namespace ondrel_vt
