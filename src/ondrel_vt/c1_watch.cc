/*
 * Runs two small state machines, one for a CSI and one for a DCS, over text that arrives in
 * pieces. While either is under way, read() feeds them character by character; otherwise it
 * searches backwards from the end of the text for a control that may still be open. An ESC has to
 * be told through start_escape(), as the text holds none.
 */
#include "ondrel_vt/c1_watch.h"

#include <algorithm>
#include <array>

#include "ondrel_vt/text_unit.h"

namespace ondrel_vt {
namespace {

constexpr char32_t csi_control = 0x9B;
constexpr char32_t dcs_control = 0x90;
constexpr int digit_limit = 1024;

bool is_dcs_digit(char32_t code) {
  return (code >= '0' && code <= '9') || (code >= 'a' && code <= 'f') ||
         (code >= 'A' && code <= 'F') || code == ';';
}

/// Bytes that may follow the control without ending what is watched for.
constexpr std::array<bool, 256> may_follow = [] {
  std::array<bool, 256> follows{};
  for (unsigned char byte : std::string_view("0123456789abcdefABCDEF;>+q")) follows[byte] = true;
  return follows;
}();

bool is_c1(char32_t code) {
  return code >= 0x80 && code <= 0x9F;
}

}  // namespace

void C1Watch::read(std::string_view text) {
  while (is_active() && !text.empty()) {
    TextUnit unit = first_unit(text);
    read_char(unit.code);
    text.remove_prefix(unit.length);
  }
  // Only a control with nothing but its own characters after it matters any more.
  size_t end = text.size();
  while (end > 0 && may_follow[static_cast<unsigned char>(text[end - 1])]) --end;
  // A byte below 0x80 here is one that ends a sequence, so nothing before it can still be open.
  if (end == 0 || static_cast<unsigned char>(text[end - 1]) < 0x80) return;
  char32_t control = last_unit(text.substr(0, end)).code;
  if (!is_c1(control)) return;
  read_char(control);
  for (char c : text.substr(end)) read_char(static_cast<unsigned char>(c));
}

void C1Watch::read_char(char32_t code) {
  if (is_c1(code)) {
    csi_ = code == csi_control;
    dcs_ = code == dcs_control;
    digits_ = 0;
    return;
  }
  csi_ = csi_ == 1 && code == '>' ? 2 : csi_ >= 2 && code == '0' ? 3 : 0;
  // The count stops at 1024: the next digit takes the other branch, where state 3 goes back to 0.
  if (dcs_ == 3 && is_dcs_digit(code) && digits_ < digit_limit) {
    ++digits_;
  } else {
    dcs_ = dcs_ == 1 && code == '+' ? 2 : dcs_ == 2 && code == 'q' ? 3 : 0;
  }
}

void C1Watch::start_escape() {
  csi_ = 0;
  dcs_ = dcs_ == 3 ? 4 : 0;
}

}  // namespace ondrel_vt
