#include "corvel/wsl/output.h"

#include <algorithm>
#include <ranges>

#include "base/byte_set.h"
#include "base/control_chars.h"
#include "base/trim.h"
#include "base/utf16.h"
#include "base/utf8.h"
#include "corvel/backend/worker_event.h"

namespace corvel {
namespace {

/// The text without white space, byte-order marks and zero bytes at its ends.
std::string_view trim(std::string_view text) {
  constexpr std::string_view byte_order_mark = "\uFEFF";
  for (size_t size = text.size() + 1; text.size() < size;) {
    size = text.size();
    text = base::trim(text);
    if (text.starts_with(byte_order_mark)) text.remove_prefix(byte_order_mark.size());
    if (text.ends_with(byte_order_mark)) text.remove_suffix(byte_order_mark.size());
    if (text.starts_with('\0')) text.remove_prefix(1);
    if (text.ends_with('\0')) text.remove_suffix(1);
  }
  return text;
}

/// The lines that aren't blank, without the white space around them.
std::vector<std::string_view> lines_of(std::string_view text) {
  std::vector<std::string_view> lines;
  for (auto part : std::views::split(text, '\n')) {
    if (std::string_view line = trim(std::string_view(part)); !line.empty()) lines.push_back(line);
  }
  return lines;
}

bool is_utf16(std::string_view bytes) {
  if (bytes.starts_with("\xFF\xFE")) return true;
  if (bytes.size() % 2 != 0) return false;
  for (size_t at = 1; at < bytes.size(); at += 2) {
    if (bytes[at] == 0) return true;  // the upper half of a letter
  }
  return false;
}

bool is_distribution_name(std::string_view line) {
  constexpr base::ByteSet of_paths("/\\:");
  return !base::has_control(line) && !of_paths.is_in(line) && !line.ends_with('.') &&
         !line.ends_with('!');
}

}  // namespace

std::string wsl_output_text(std::string_view bytes) {
  if (!is_utf16(bytes)) return base::repair_utf8(bytes);
  std::u16string units = base::utf16_from_bytes(bytes);
  if (units.starts_with(u'\uFEFF')) units.erase(0, 1);
  return base::from_utf16(units);
}

std::string first_diagnostic_line(std::string_view text) {
  constexpr size_t longest = 120;
  std::vector<std::string_view> lines = lines_of(text);
  std::string shown;
  size_t count = 0;
  for (std::string_view rest = lines.empty() ? "" : lines.front(); !rest.empty(); ++count) {
    base::DecodedChar next = base::decode_char(rest);
    if (count == longest) return shown.empty() ? brain_not_running : shown + "…";
    if (!base::is_control(next.code)) base::append_char(shown, next.code);
    rest.remove_prefix(next.length);
  }
  return shown.empty() ? brain_not_running : shown;
}

std::optional<std::string> first_output_line(std::string_view bytes) {
  std::string text = wsl_output_text(bytes);
  if (lines_of(text).empty()) return std::nullopt;
  return first_diagnostic_line(text);
}

std::vector<std::string> parse_wsl_list_output(std::string_view text) {
  std::vector<std::string> names;
  for (std::string_view line : lines_of(text)) {
    if (is_distribution_name(line)) names.emplace_back(line);
  }
  return names;
}

}  // namespace corvel
